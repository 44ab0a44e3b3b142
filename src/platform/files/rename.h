// Giving an entry a new name on the same file system, never another entry's. Both answer false with
// errno set.
#pragma once

#include <string>

namespace platform {

bool RenameWithoutReplacing(const std::string& from, const std::string& to);

// What the above does where the file system has no such operation.
bool RenameInSteps(const std::string& from, const std::string& to);

}  // namespace platform
