// The files and folders that a host names.
//
// A host gives plain names. From here on they have the form that all folders of the library take
// and list, so that a name from the archive's folder means the same in the mount folder
// (platform/paths.h).
#pragma once

#include <memory>
#include <string>

#include "archive_media/archive_media.h"
#include "mount/mount_context.h"

namespace Kernel::Zar::Mount {

// A file, as the folder that holds it and its name there. Archive media is given both, so that it
// looks for the archive's other files in the same folder.
struct ArchiveFile {
  std::unique_ptr<rio_dir> folder;
  std::u16string name;
};
ArchiveFile FindArchiveFile(const MountContext& context, const std::u16string& host_name);

// The name that tells what archive it is.
const std::u16string& LastArchiveName(const MountContext& context);

// The folder for everything that is written. It exists.
std::unique_ptr<rio_dir> OpenMountFolder(const MountContext& context);

// Reads the header of every listed file; one that is no volume of an archive ends the call. Files
// beside the last one are looked for in `folder`, which may be a union.
std::unique_ptr<ArchiveCallback> MakeArchiveCallback(ri_dir& folder, const MountContext& context);

}  // namespace Kernel::Zar::Mount
