#include "kernel/diagnostics/trace.h"

#include <cstdio>
#include <string>

namespace Kernel::UserMode::Diagnostics {
namespace {

std::string_view BaseName(std::string_view path) {
  return path.substr(path.find_last_of("/\\:") + 1);
}

}  // namespace

TraceRedirector& TraceRedirector::Instance() {
  static TraceRedirector instance;
  return instance;
}

void TraceRedirector::Enable(uint32_t levels, uint32_t outputs) {
  levels_ = levels;
  outputs_ = outputs;
}

bool TraceRedirector::IsEnabled(uint32_t level) const {
  return level < 32 && (levels_ >> level & 1) != 0 && outputs_ != 0;
}

void TraceRedirector::Write(const TraceLocation& location, std::string_view text) {
  std::string line = "[] ";  // room for the name of a sink; this one has none
  line.append(location.prefix).append(BaseName(location.file));
  line.append("(").append(std::to_string(location.line)).append("):");
  line.append(BaseName(location.function)).append(": ").append(text);
  // One call for each line: the stream's own lock keeps it whole.
  if (outputs_ & kStandardOutput) std::fwrite(line.data(), 1, line.size(), stdout);
  if (outputs_ & kStandardError) std::fwrite(line.data(), 1, line.size(), stderr);
}

}  // namespace Kernel::UserMode::Diagnostics
