#include <limits>
#include <map>

#include "file_access/open_folders.h"
#include "mount/archive_files.h"
#include "mount/item_partition.h"
#include "mount/mount_errors.h"
#include "mount/preparation.h"

namespace Kernel::Zar::Mount {

namespace {

// Where the archive is read and grows. New volumes go into a union's first folder.
std::unique_ptr<rio_dir> OpenArchiveFolder(const MountContext& context,
                                           std::unique_ptr<rio_dir> archive_folder) {
  if (!context.WritesToMountFolder()) return archive_folder;
  dir_list folders;
  folders.push_back(OpenMountFolder(context));
  folders.push_back(std::move(archive_folder));
  return UniteFolders(std::move(folders));
}

std::unique_ptr<BackupImageMounter> OpenMounter(const MountContext& context) {
  const std::u16string& name = LastArchiveName(context);
  ArchiveFile file = FindArchiveFile(context, name);
  const std::unique_ptr<rio_dir> folder = OpenArchiveFolder(context, std::move(file.folder));
  std::unique_ptr<rio_file> archive;
  if (Common::Error error =
          CreateArchiveWriter(*folder, file.name, MakeArchiveCallback(*folder, context),
                              /*volume_size_limit=*/std::numeric_limits<int64_t>::max(),
                              /*reopen_last_append=*/false, archive)) {
    ThrowAboutPath(Here(), kCannotOpenArchive, name, std::move(error));
  }

  std::unique_ptr<BackupImageMounter> image;
  ThrowIfFailed(Here(), CreateBackupImageMounter(std::move(archive), image));
  if (!context.key.empty()) ThrowIfFailed(Here(), image->OpenWithKey(context.key));
  BackupImageBuilderBase::Parameters parameters;
  parameters.compression = context.mounter_option;
  image->SetParameters(parameters);
  return image;
}

}  // namespace

void MapItemIdsToPartitionIndices(MountContext& context) {
  const std::unique_ptr<BackupImageMounter> image = OpenMounter(context);
  std::map<uint32_t, MountItem*> items;  // the last one of each value
  for (MountItem& item : context.items) {
    OpenItemPartition(*image, item.value);
    items[item.value] = &item;
  }
  if (items.empty()) return;
  ThrowIfFailed(Here(), image->Commit());

  // The copies stand behind the newest point in time.
  for (uint32_t index = image->GetItemCount(); index-- > 0;) {
    const resizer::ImageItemKind kind = image->GetItemKind(index);
    if (kind == resizer::ImageItemKind::kPointInTime) break;
    if (kind != resizer::ImageItemKind::kPartition) continue;
    PartitionInfo info;
    resizer::PartitionDescriptor descriptor;
    ThrowIfFailed(Here(), image->GetPartition(index, info, descriptor));
    const auto item = items.find(descriptor.source_item);
    if (item != items.end()) item->second->value = index;
  }
}

}  // namespace Kernel::Zar::Mount
