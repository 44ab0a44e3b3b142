/*
 * Serves an open file by handing its calls to the data attribute of its record, which Data() looks
 * up anew each time and refuses for a file that holds a reparse point. Write only notes that
 * something was written; Flush later turns that note into a modification time and passes times and
 * sizes to the file object. SetSize does both at once, inside one Change of the driver.
 */
#include "fs_drivers/ntfs/ntfs_file.h"

#include "fs_drivers/failure.h"
#include "fs_drivers/ntfs/backup_object.h"
#include "fs_drivers/ntfs/ntfs_driver.h"
#include "fs_drivers/ntfs/restore_object.h"
#include "kernel/times.h"

namespace ntfs {

Stream& NTFSFile::Data() {
  if (object_.record().Open(AttributeType::kReparsePoint)) {
    Fail(Here(), file_errors::kUnsupportedFileType);
  }
  return object_.record().Require(AttributeType::kData);
}

uint64_t NTFSFile::GetSize() { return Data().GetSize(); }

FileSystemDriver::FileObject::Extent NTFSFile::GetExtent(uint64_t offset) {
  return Data().GetExtent(offset);
}

uint64_t NTFSFile::Read(void* buffer, uint64_t offset, uint64_t size) {
  return Data().Read(buffer, offset, size, Stream::Path::kDirect);
}

uint64_t NTFSFile::Write(const void* buffer, uint64_t offset, uint64_t size) {
  written_ = true;
  return Data().Write(buffer, offset, size, Stream::Path::kDirect);
}

void NTFSFile::SetSize(uint64_t size) {
  // Setting the present size moves no times either.
  if (size == Data().GetSize()) return;
  object_.driver().Change([&] {
    Data().SetSize(size);
    const uint64_t now = CurrentFileTime();
    // The sizes are read back from the stream once it is resized, since the allocated size follows
    // from what it did.
    object_.Update({.modification_time = now,
                    .access_time = now,
                    .data_size = Data().GetSize(),
                    .allocated_size = Data().GetAllocatedSize()});
  });
}

void NTFSFile::SetTimes(const FileTimes& times) {
  const auto convert = [](int64_t time) {
    // Zero means a time that was not given and becomes nullopt; converted, it would read as the
    // start of 1970.
    return time == 0 ? std::nullopt : std::optional<uint64_t>(UnixMsToFileTime(time));
  };
  object_.ApplyTimes({.creation_time = convert(times.created),
                      .modification_time = convert(times.modified),
                      .access_time = convert(times.accessed)});
}

void NTFSFile::Flush() {
  if (object_.record().LinkCount() == 0) return;  // deleted: there is nobody to tell
  const uint64_t now = CurrentFileTime();
  FileMetadataUpdate update{.access_time = now};
  if (written_) update.modification_time = now;
  // Opened without Data(), so that a file with a reparse point can be flushed too; without a data
  // attribute the sizes stay out of the update.
  if (Stream* data = object_.record().Open(AttributeType::kData)) {
    update.data_size = data->GetSize();
    update.allocated_size = data->GetAllocatedSize();
  }
  object_.Update(update);
  // Cleared last: if Update throws, the next Flush still gives a modification time.
  written_ = false;
}

void NTFSFile::Control(control_request& request) {
  if (request.As<ReadStreamsRequest>()) {
    object_.record().ReadStreams();
  } else {
    FileObject::Control(request);
  }
}

std::vector<AllocatedRange> NTFSFile::GetAllocationMap(uint64_t offset, uint64_t length) {
  return Data().GetAllocatedRanges(offset, length);
}

std::unique_ptr<FileSystemDriver::BackupObject> NTFSFile::CreateBackupObject(uint32_t flags) {
  return std::make_unique<BackupObject>(object_, flags);
}

std::unique_ptr<FileSystemDriver::RestoreObject> NTFSFile::CreateRestoreObject(uint32_t flags) {
  // Comes before Clear, so that clearing already runs with the times left alone.
  if (!(flags & RestoreRequest::kNoTimes)) object_.StopMaintainingTimes();
  object_.Clear();  // an older file of this name does not show through
  return std::make_unique<RestoreObject>(object_, flags);
}

}  // namespace ntfs
