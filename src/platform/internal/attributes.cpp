/*
 * Derives Windows attributes from a Linux mode and checks what a name leads to.
 */
#include "platform/internal/attributes.h"

#include <sys/stat.h>

#include "platform/files.h"
#include "platform/folders.h"

namespace platform {

uint32_t AttributesOf(mode_t mode, bool leads_to_folder) {
  uint32_t attributes = 0;
  if (leads_to_folder) attributes |= FILE_ATTRIBUTE_DIRECTORY;
  if (S_ISLNK(mode)) attributes |= FILE_ATTRIBUTE_REPARSE_POINT;
  // Read-only needs all three write bits clear: 0444 is read-only, 0644 is not.
  if (!(mode & 0222)) attributes |= FILE_ATTRIBUTE_READONLY;
  return attributes == 0 ? FILE_ATTRIBUTE_NORMAL : attributes;
}

bool LeadsToFolder(int folder, const char* name) {
  struct stat info;
  // Flags 0 follow links, so a dangling link answers false.
  return fstatat(folder, name, &info, 0) == 0 && S_ISDIR(info.st_mode);
}

}  // namespace platform
