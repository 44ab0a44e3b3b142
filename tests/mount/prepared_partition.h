// Reads a partition of an archive through the library's inner parts, as a mounter does after the
// call.
#pragma once

#include <algorithm>
#include <filesystem>
#include <fstream>
#include <limits>
#include <stdexcept>
#include <string>

#include "archive_media/archive_media.h"
#include "file_access/union/list_union_dir.h"
#include "file_access/windows/winnt_dir.h"
#include "image_engine/image_interfaces.h"
#include "platform/paths.h"

namespace prepared_partition {

// Turns a failed status into an exception, so the steps below can follow one another without
// passing errors along. The message names the step and gives the code in decimal.
inline void Check(const Common::Error& error, const char* what) {
  if (error)
    throw std::runtime_error(std::string(what) + ": error " + std::to_string(error.Code()));
}

// A relative path is resolved against the current directory before it is converted, so callers may
// pass either kind. The caller owns the folder that comes back.
inline std::unique_ptr<rio_dir> OpenFolder(const std::string& path) {
  return std::unique_ptr<rio_dir>(winnt_dir::create_root()->open_dir(
      platform::PathFromLinux(std::filesystem::absolute(path).native())));
}

// `name` is the archive's first file. Volumes that the call added lie in the mount folder.
inline std::unique_ptr<ri_file> Open(const std::string& archive_folder,
                                     const std::string& mount_folder, const std::string& name) {
  std::unique_ptr<rio_dir> folder = OpenFolder(archive_folder);
  const std::u16string first = platform::NameFromLinux(name);
  constexpr const char* kNoOpening = "the archive does not open";
  ArchiveSummary summary;
  Check(OpenArchiveVolume(*folder, first, summary), "this is no archive");
  // The summary read from the first volume chooses the path: a container goes through its own
  // opening call on the archive folder alone, anything else through the writer below.
  if (summary.status == ArchiveSummary::Status::kContainer) {
    std::unique_ptr<ri_file> archive;
    Check(CreateContainerArchive(*folder, first, nullptr, /*exclusive=*/true, archive), kNoOpening);
    return archive;
  }

  // The mount folder comes first in the union and the archive folder second. `folder` is empty
  // after the move, so whatever needs it has to run before this.
  dir_list folders;
  folders.push_back(OpenFolder(mount_folder));
  folders.push_back(std::move(folder));
  list_union_dir all(std::make_shared<const dir_list>(std::move(folders)));
  std::unique_ptr<rio_file> archive;
  Check(CreateArchiveWriter(all, first, nullptr, std::numeric_limits<int64_t>::max(),
                            /*reopen_last_append=*/false, archive),
        kNoOpening);
  return archive;
}

// Takes over the archive, writes one partition of it to `target` and throws at the first step that
// fails. An empty key means that none is tried. An existing target is replaced.
inline void Save(std::unique_ptr<ri_file> archive, const std::vector<uint8_t>& key, uint32_t item,
                 const std::string& target) {
  std::unique_ptr<BackupImageReader> image;
  Check(CreateBackupImageReader(std::move(archive), image), "the image does not open");
  if (!key.empty()) {
    Check(image->OpenWithKey(EncryptionKeyBlob(key.begin(), key.end())), "the key does not fit");
  }
  PartitionInfo info;
  resizer::PartitionDescriptor descriptor;
  Check(image->GetPartition(item, info, descriptor), "this is no partition");
  std::unique_ptr<VirtualPartitionImage> disk;
  Check(image->OpenPartitionDisk(item, disk), "the partition does not open");

  // An opening that fails is not noticed here: the stream keeps its failed state, and the flush at
  // the end reports it.
  std::ofstream file(target, std::ios::binary);
  const uint64_t sectors = SectorCount(*disk);
  std::vector<char> buffer(size_t{2048} * disk->GetSectorSize());
  // Copies in pieces of 2048 sectors, the last one shorter: 5000 sectors are read as 2048, 2048
  // and 904.
  for (uint64_t position = 0; position < sectors; position += 2048) {
    const uint64_t count = std::min<uint64_t>(2048, sectors - position);
    Common::Error error;
    disk->Io(error, Fdisk::IoOperation::kRead, position, buffer.data(), count);
    Check(error, "the partition does not read");
    file.write(buffer.data(), static_cast<std::streamsize>(count * disk->GetSectorSize()));
  }
  // The buffered bytes have to reach the file before it is resized by its path, or the stream
  // could write behind the new end when it closes.
  if (!file.flush()) throw std::runtime_error("cannot write " + target);
  // What lies behind the file system is not stored.
  std::filesystem::resize_file(target, info.sector_count * info.sector_size);
}

}  // namespace prepared_partition
