// Diagnostic lines for developers. Off until somebody enables levels and an output.
//
//   auto& trace = TraceRedirector::Instance();
//   if (trace.IsEnabled(0)) trace.Write({"Error:", __FILE__, __func__, __LINE__}, "...\n");
#pragma once

#include <atomic>
#include <cstdint>
#include <string_view>

namespace Kernel::UserMode::Diagnostics {

// Where a line comes from. Of the file and the function, the last component is shown.
struct TraceLocation {
  std::string_view prefix;
  std::string_view file;
  std::string_view function;
  uint32_t line;
};

class TraceRedirector {
 public:
  static constexpr uint32_t kErrorLevel = 0;

  static constexpr uint32_t kStandardError = 1;
  static constexpr uint32_t kStandardOutput = 2;

  static TraceRedirector& Instance();

  // Bit n of `levels` enables level n, 0 to 31; `outputs` combines the constants above.
  void Enable(uint32_t levels, uint32_t outputs);

  // Whether a line of this level would be seen; ask before building one.
  bool IsEnabled(uint32_t level) const;

  // Writes "[] <prefix><file>(<line>):<function>: <text>" to every enabled output. Lines of
  // different threads do not mix.
  void Write(const TraceLocation& location, std::string_view text);

 private:
  std::atomic<uint32_t> levels_ = 0;
  std::atomic<uint32_t> outputs_ = 0;
};

}  // namespace Kernel::UserMode::Diagnostics
