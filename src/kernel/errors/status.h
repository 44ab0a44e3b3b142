// Operating-system statuses in error chains, and the number that a host gets for an error.
//
// A status is kept in one form, an HRESULT: a Win32 error as 0x8007xxxx, an NTSTATUS marked by
// bit 28.
#pragma once

#include <cstdint>
#include <string>

#include "kernel/errors/error.h"

inline constexpr uint32_t kNtStatusBit = 0x10000000;

// Errors of 0 and below stay as they are.
constexpr uint32_t Win32ToHresult(int32_t error) {
  return error > 0 ? 0x80070000 | (error & 0xffff) : static_cast<uint32_t>(error);
}

// The Win32 error behind a status: 0 for one that is no failure, 31 (general failure) for one that
// is no Win32 error.
constexpr uint32_t HresultToWin32(uint32_t status) {
  if (static_cast<int32_t>(status) >= 0) return 0;
  return (status & 0x1fff0000) == 0x00070000 ? status & 0xffff : 31;
}

// The system's own text for a status, without line ends and full stop; empty when it has none.
std::u16string StatusText(uint32_t status);

// `text` as the system gives it, made fit to stand within a line: no carriage returns, no last line
// feed, and no full stop after a single line.
std::u16string TrimSystemText(std::u16string text);

namespace Kernel::General::Error {

namespace Track {

class SuberrorProcessor {
 public:
  virtual ~SuberrorProcessor() = default;
  // Gets one link of a chain; answers whether the walk shall go on.
  virtual bool Process(const Common::Error& link) = 0;
};

}  // namespace Track

// Finds the first operating-system status of a chain.
class StatusSearch : public Track::SuberrorProcessor {
 public:
  // 0 for the empty error, 0x8000FFFF when the chain holds no status.
  static uint32_t Run(const Common::Error& error);

  bool Process(const Common::Error& link) override;

 private:
  uint32_t status_ = 0x8000ffff;
};

}  // namespace Kernel::General::Error

// Hands every link of the chain to `processor`, outermost first; true when it stopped the walk.
bool TrackSuberrors(const Common::Error& error,
                    Kernel::General::Error::Track::SuberrorProcessor& processor);

// Whether memory ran out behind an error. Each subsystem has an error of its own for that, without
// a status of the system.
bool IsOutOfMemory(const Common::Error& error);

// What the exported function returns for an error that it caught: never 0.
uint32_t HostResult(const Common::Error& caught);
