#pragma once

#include <sys/types.h>

#include <cstdint>

namespace platform {

// The Windows attributes of an entry with this mode. A link also has its target's being a folder.
uint32_t AttributesOf(mode_t mode, bool leads_to_folder);

// Whether what `name` in the open folder `folder` (or AT_FDCWD) leads to is a folder.
bool LeadsToFolder(int folder, const char* name);

}  // namespace platform
