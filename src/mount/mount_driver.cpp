#include "mount/mount_driver.h"

#include "mount/archive_files.h"
#include "mount/driver_errors.h"

namespace Kernel::Zar::Mount {

namespace {

bool ArchiveNeedsMountFiles(const MountContext& context) {
  const std::u16string& name = LastArchiveName(context);
  const ArchiveFile file = FindArchiveFile(name);
  ArchiveSummary summary;
  if (Common::Error error = OpenArchiveVolume(*file.folder, file.name, summary)) {
    ThrowAboutPath(Here(), kCannotOpenArchive, name, std::move(error));
  }
  return summary.status == ArchiveSummary::Status::kContainer;
}

}  // namespace

void RunMountPreparation(MountContext& context) {
  try {
    if (ArchiveNeedsMountFiles(context)) {
      BuildMountFiles(context);
    } else {
      MapItemIdsToPartitionIndices(context);
    }
  } catch (const Common::Error& cause) {
    Common::Error error(Here(), kDriverFailed);
    error.SetSuberror(cause);
    throw error;
  }
}

}  // namespace Kernel::Zar::Mount
