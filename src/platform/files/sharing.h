// Who may have a file open at the same time: locks on whole files, which end with the descriptor.
#pragma once

#include <sys/types.h>

#include <string>

#include "platform/descriptor.h"

namespace platform {

enum class Sharing { kAlone, kWithOthers };

inline constexpr mode_t kNewFileMode = 0666;  // less the process's mask

// Opens `path` with the flags and creation mode of open(2) and takes its place among those who
// have the file open, or fails with ERROR_SHARING_VIOLATION. Answers the file that has the name
// once the place is taken. Only regular files are guarded, and only where the file system knows
// locks.
Descriptor OpenShared(const std::string& path, int flags, Sharing sharing,
                      mode_t new_mode = kNewFileMode);

// Keeps everybody else out of a file that is about to be removed. Links are not followed.
Descriptor OpenToRemove(const std::string& path);

}  // namespace platform
