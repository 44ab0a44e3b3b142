// The volume on which a host says that its archive lies.
#pragma once

#include <memory>
#include <string>

#include "fs_formats/sector_device.h"
#include "tovrel/tovrel.h"

namespace Kernel::Zar::Dll {

// Reaches the volume through the library tovrel, which is loaded when the first one is
// opened.
class Volume : public Fdisk::SimpleDisk {
 public:
  // A name of digits alone is a number, unless it is 0 or too large for one. Throws Common::Error.
  explicit Volume(const std::u16string& name);

  void Io(Common::Error& status, Fdisk::IoOperation operation, uint64_t position, void* buffer,
          uint64_t count) override;

 private:
  struct Functions;
  struct Close {
    void operator()(TovrelHandle handle) const;
  };

  static const Functions& Library();
  Common::Error Transfer(Fdisk::IoOperation operation, uint64_t position, void* buffer,
                         uint32_t count);

  std::unique_ptr<TovrelHandleBody, Close> handle_;
  std::u16string name_;  // as the volume calls itself
};

}  // namespace Kernel::Zar::Dll
