/*
 * Repairs partitions of a container archive without writing to the archive. One reader serves all
 * items; for each item the partition is wrapped in a redirecting disk, so that the repair reads
 * through it and its changes go to a side file of that item in the mount folder. Failures are
 * thrown and end the loop.
 */
#include "image_engine/repair_partition.h"
#include "kernel/text/numbers.h"
#include "mount/archive_files.h"
#include "mount/item_partition.h"
#include "mount/mount_errors.h"
#include "mount/preparation.h"
#include "mount/redirecting_disk.h"

namespace Kernel::Zar::Mount {

namespace {

// Opens the last archive of the context's list. The key, if there is one, is applied here, before
// a caller asks for partitions.
std::unique_ptr<BackupImageReader> OpenReader(const MountContext& context) {
  const std::u16string& name = LastArchiveName(context);
  const ArchiveFile file = FindArchiveFile(context, name);
  std::unique_ptr<ri_file> archive;
  if (Common::Error error = CreateContainerArchive(*file.folder, file.name,
                                                   MakeArchiveCallback(*file.folder, context),
                                                   /*exclusive=*/true, archive)) {
    ThrowAboutPath(Here(), kCannotOpenArchive, name, std::move(error));
  }

  std::unique_ptr<BackupImageReader> image;
  ThrowIfFailed(Here(), CreateBackupImageReader(std::move(archive), image));
  if (!context.key.empty()) ThrowIfFailed(Here(), image->OpenWithKey(context.key));
  return image;
}

// A link is not followed: what it leads to belongs to something else.
void RemoveLink(rio_dir& folder, std::u16string_view name) {
  const std::unique_ptr<i_dir::iterator> entry(folder.find(name));
  if (!entry) return;
  // Links to files and to folders need different calls. An entry that is no link is left to the
  // creation of the file.
  if (entry->kind() == object_kind::file_symlink) folder.delete_file(name);
  if (entry->kind() == object_kind::folder_symlink) folder.remove_dir(name);
}

// A file of that name is replaced.
std::unique_ptr<rio_file> CreateSideFile(rio_dir& folder, std::u16string_view name) {
  RemoveLink(folder, name);
  std::unique_ptr<rio_file> file(folder.create_file(name, /*share=*/false, nullptr));
  // A failed creation may give null or a file that carries the error, so the error is taken from
  // whichever has it.
  if (file_object::failed(file.get())) {
    ThrowAboutPath(Here(), kCannotUseMountFolder, name,
                   file ? file->take_error() : folder.take_error());
  }
  return file;
}

// Everything that changes is in the disk's side file afterwards.
void RepairItem(BackupImageReader& image, uint32_t item, const Bitmap& kept_files,
                SimpleDiskRedirector& disk) {
  // The description comes from the archive, while the repair itself works on the redirected disk.
  PartitionInfo info;
  resizer::PartitionDescriptor descriptor;
  ThrowIfFailed(Here(), image.GetPartition(item, info, descriptor));
  resizer::RepairPartition(info, descriptor, kept_files, disk);
}

}  // namespace

void BuildMountFiles(const MountContext& context) {
  // Checked before anything is opened or created.
  if (!context.WritesToMountFolder()) {
    throw Common::Error(Here(), kInvalidItemFlags.code,
                        u"Only an archive of volumes takes items with flag 0");
  }

  const std::unique_ptr<BackupImageReader> image = OpenReader(context);
  // Side files are named after the first archive, although the reader opens the last. With the
  // base name "data" and item value 2 the file is "data.2.mount".
  const std::u16string base_name = FindArchiveFile(context, context.archive_names.front()).name;
  const std::unique_ptr<rio_dir> mount_folder = OpenMountFolder(context);
  for (const MountItem& item : context.items) {
    std::unique_ptr<VirtualPartitionImage> partition = OpenItemPartition(*image, item.value);
    // Must be asked for now, as the partition is moved into the disk below.
    const Bitmap kept_files = partition->GetKeptFiles();
    const std::u16string name = base_name + u"." + FormatUInt32(item.value) + u".mount";
    const std::unique_ptr<SimpleDiskRedirector> disk =
        MakeSimpleDiskRedirector(std::move(partition), CreateSideFile(*mount_folder, name));
    // Null means that the partition's sector figures cannot be counted in bytes.
    if (!disk) throw Common::Error(Here(), kImageFailed);
    RepairItem(*image, item.value, kept_files, *disk);
  }
  image->Dismount();  // the archive closes its files anyway when it goes
}

}  // namespace Kernel::Zar::Mount
