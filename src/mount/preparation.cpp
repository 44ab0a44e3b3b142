#include "mount/preparation.h"

#include "file_access/control_requests.h"
#include "fs_drivers/open_driver.h"
#include "mount/archive_files.h"
#include "mount/mount_errors.h"

namespace Kernel::Zar::Mount {

namespace {

bool ArchiveNeedsMountFiles(const MountContext& context) {
  const std::u16string& name = LastArchiveName(context);
  const ArchiveFile file = FindArchiveFile(context, name);
  ArchiveSummary summary;
  if (Common::Error error = OpenArchiveVolume(*file.folder, file.name, summary)) {
    ThrowAboutPath(Here(), kCannotOpenArchive, name, std::move(error));
  }
  return summary.status == ArchiveSummary::Status::kContainer;
}

// All that the call does there goes through one file-system driver: two would not see each other's
// changes.
void MountVolumeFileSystem(MountContext& context) {
  context.volume_root = TryMountFileSystem(*context.volume, 0, SectorCount(*context.volume));
  if (!context.volume_root) throw Common::Error(Here(), kImageFailed);
}

// Tells of changes that do not reach the volume; later, nobody would hear of it.
void FinishVolume(rio_dir& root) {
  DismountRequest request;
  root.control(request);
  ThrowIfFailed(Here(), root.take_error());
}

}  // namespace

void RunMountPreparation(MountContext& context) {
  try {
    if (context.volume) MountVolumeFileSystem(context);
    if (ArchiveNeedsMountFiles(context)) {
      BuildMountFiles(context);
    } else {
      MapItemIdsToPartitionIndices(context);
    }
    if (context.volume_root) FinishVolume(*context.volume_root);
  } catch (const Common::Error& cause) {
    throw Common::Error(Here(), kPreparationFailed).CausedBy(cause);
  }
}

}  // namespace Kernel::Zar::Mount
