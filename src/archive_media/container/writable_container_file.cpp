/*
 * Writes data blocks and then makes them count through a header in the copy that is not current.
 * CommitHeader flushes the data, writes the header and flushes again, so the older copy stays
 * valid until the new one is complete. Failures drop the file and its locks; EnsureOpen opens it
 * again, and CheckReopened decides whether the maps in memory still fit.
 */
#include "archive_media/container/writable_container_file.h"

#include <array>
#include <utility>

#include "kernel/bytes.h"
#include "kernel/random.h"

namespace backupmedia {

WritableContainerFile::WritableContainerFile(std::unique_ptr<rio_dir> folder, std::u16string name,
                                             std::unique_ptr<ArchiveCallback> callback,
                                             bool exclusive)
    : ContainerFile(std::move(folder), std::move(name), std::move(callback), exclusive),
      writable_folder_(dynamic_cast<rio_dir&>(*folder_)) {
  retry_reads_ = false;  // the file stays locked while blocks wait for their header
}

void WritableContainerFile::WriteBlocks(uint64_t block, std::span<const uint8_t> bytes) {
  while (!bytes.empty()) {
    EnsureOpen();
    uint64_t done = 0;
    writable_->seek_set(PositionOf(block, 0));
    writable_->write(bytes.data(), bytes.size(), done);
    // Only whole blocks count. If 10000 bytes of three 4096-byte blocks arrive, two are done and
    // the third is written again from its start. A short write without an error is treated as a
    // full disk, and the owner is asked.
    const uint64_t blocks = done / block_size();
    if (blocks > 0) ++write_count_;
    if (writable_->has_error()) {
      const Common::Error error = writable_->take_error();
      file_.reset();
      throw error;
    }
    block += blocks;
    bytes = bytes.subspan(blocks * block_size());
    if (!bytes.empty()) {
      file_.reset();
      AskOwner(Common::Error(Here(), file_errors::kDiskFull), true);
    }
  }
}

bool WritableContainerFile::LockOutReaders() {
  if (exclusive_) return true;
  EnsureOpen();
  writable_->lock_exclusive(kReaderLock, 1, false);
  // A failed lock is an answer here, not an error. A lock that was won stays until CommitHeader
  // ends.
  readers_locked_out_ = !writable_->take_error();
  return readers_locked_out_;
}

void WritableContainerFile::CommitHeader(ContainerHeader header, std::span<uint8_t> block,
                                         bool reset) try {
  EnsureOpen();
  header.sequence = header_.sequence + 1;
  // The sequence wraps to 0, which ParseHeaderBlock refuses.
  if (header.sequence == 0) header.sequence = 1;
  std::array<uint8_t, 4> random{};
  GenerateRandom(random, false);
  header.random = LoadLe<uint32_t>(random.data());
  header.reset_count = header_.reset_count + (reset ? 1 : 0);
  SealHeaderBlock(header, block);

  // Noted before the first write, so that a header which reached the disk in a failed commit is
  // known again after reopening.
  pending_ = header;
  FlushFile();  // no header may lead to blocks that a power cut could still take away
  WriteCopies(header, block);
  header_ = header;
  pending_.reset();
  if (std::exchange(readers_locked_out_, false)) writable_->unlock(kReaderLock, 1);
} catch (...) {
  file_.reset();  // with its locks
  readers_locked_out_ = false;
  throw;
}

std::unique_ptr<ri_file> WritableContainerFile::OpenFile() {
  std::unique_ptr<rio_file> file(writable_folder_.open_rw(name_, !exclusive_));
  if (!file) throw FileFailure(writable_folder_.take_error());
  if (!exclusive_) file->lock_exclusive(kWriterLock, 1, false);
  ThrowFileError(*file);
  // A plain pointer to what is returned here: once `file_` is reset, it must not be used before
  // EnsureOpen.
  writable_ = file.get();
  return file;
}

void WritableContainerFile::CheckReopened(const LoadedHeader& loaded) {
  if (loaded.header != header_) {
    // A failed commit may have reached the disk; anything else is another writer's.
    if (loaded.header != pending_) throw Common::Error(Here(), file_errors::kLockFailed);
    header_ = loaded.header;
  }
  in_first_copy_ = loaded.in_first_copy;
}

void WritableContainerFile::WriteCopies(const ContainerHeader& header,
                                        std::span<const uint8_t> block) {
  const uint64_t start = block_size();
  // Covers blocks 1 and 2, so that both copies are locked while they change.
  if (!exclusive_) writable_->lock_exclusive(start, 2 * start, true);
  const bool into_first = !in_first_copy_;
  WriteCopy(into_first, block);
  if (header.sequence == 1) {
    // The numbers begin anew; the other copy's would still count as greater.
    FlushFile();
    // The flush before this ensures that one copy is complete on disk while the other is
    // overwritten.
    WriteCopy(!into_first, block);
  }
  if (!exclusive_) writable_->unlock(start, 2 * start);
  FlushFile();
  in_first_copy_ = into_first;
}

void WritableContainerFile::WriteCopy(bool first, std::span<const uint8_t> block) {
  writable_->seek_set(PositionOf(first ? 1 : 2, 0));
  WriteExact(*writable_, block.data(), block.size());
  ThrowFileError(*writable_);
}

void WritableContainerFile::FlushFile() {
  writable_->flush();
  ThrowFileError(*writable_);
}

}  // namespace backupmedia
