#include "platform/memory.h"

#include <sys/sysinfo.h>

namespace platform {

MemoryStatus GlobalMemoryStatusEx() {
  struct sysinfo info;
  if (::sysinfo(&info) != 0) return {UINT64_MAX};  // a sandbox may refuse it
  return {(uint64_t{info.totalram} + info.totalswap) * info.mem_unit};
}

}  // namespace platform
