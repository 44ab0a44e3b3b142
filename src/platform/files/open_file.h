// What stands behind a FileHandle.
#pragma once

#include <cstdint>

#include "platform/descriptor.h"
#include "platform/files.h"

namespace platform {

class File {
 public:
  explicit File(Descriptor opened) : descriptor(std::move(opened)) {}
  ~File();
  File(const File&) = delete;
  File& operator=(const File&) = delete;

  int fd() const { return descriptor.get(); }

  Descriptor descriptor;
  uint64_t position = 0;   // at most INT64_MAX; the descriptor's own one is not used
  bool lost_data = false;  // a flush failed
  bool has_locks = false;  // on ranges
};

}  // namespace platform
