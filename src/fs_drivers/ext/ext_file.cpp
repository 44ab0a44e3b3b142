/*
 * Gives access to a regular file's bytes through its inode's block map, run by run. MapBlock()
 * tells whether data, unwritten blocks or a hole begin at a block, and how far they go; what has
 * no data reads as zeros. Write() makes each piece a driver_.Change() of its own, together with
 * the file's new size, so that a full volume ends in a short count. It only sets written_; Flush()
 * turns that into new times.
 */
#include "fs_drivers/ext/ext_file.h"

#include <algorithm>
#include <cstring>

#include "fs_drivers/ext/backup_object.h"
#include "fs_drivers/ext/ext_driver.h"
#include "fs_drivers/failure.h"
#include "kernel/rounding.h"

namespace extfs {

ExtfsFile::ExtfsFile(ExtfsDriver& driver, InodeRef inode)
    : driver_(driver), inode_(std::move(inode)) {
  RequireSound(inode_->GetType() == ext::inode::kRegularFile, Here());
}

FileSystemDriver::FileObject::Extent ExtfsFile::GetExtent(uint64_t offset) {
  if (offset >= GetSize() || offset % driver_.SectorSize() != 0) {
    Fail(Here(), file_errors::kEndOfFile);
  }
  const uint64_t sectors = driver_.BlockSectors();
  // In sectors from the start of the block. With blocks of 4096 bytes and sectors of 512, offset
  // 5120 is sector 2 of block 1, and a run of 3 blocks leaves 3 * 8 - 2 = 22 sectors. That may
  // reach behind the file's end.
  const uint64_t within = offset % driver_.block_size() / driver_.SectorSize();
  const BlockRun run = inode_->MapBlock(offset / driver_.block_size());
  return {run.HasData() ? run.physical * sectors + within : Extent::kHole,
          run.count * sectors - within};
}

uint64_t ExtfsFile::Read(void* buffer, uint64_t offset, uint64_t size) {
  const uint64_t end = GetSize();
  if (offset >= end) return 0;
  size = std::min(size, end - offset);
  const uint64_t block_size = driver_.block_size();
  auto* to = static_cast<uint8_t*>(buffer);
  for (uint64_t left = size; left > 0;) {
    const uint64_t within = offset % block_size;
    const BlockRun run = inode_->MapBlock(offset / block_size);
    const uint64_t piece = std::min(left, run.count * block_size - within);
    if (run.HasData()) {
      driver_.ReadBytes(run.physical * block_size + within, {to, piece});
    } else {
      std::memset(to, 0, piece);
    }
    to += piece;
    offset += piece;
    left -= piece;
  }
  return size;
}

uint64_t ExtfsFile::Write(const void* buffer, uint64_t offset, uint64_t size) {
  if (size == 0) return 0;
  const uint64_t largest = inode_->location().GetMaxBlocks() * driver_.block_size();
  if (offset > largest || size > largest - offset) Fail(Here(), file_errors::kSeekFailed);
  const auto* from = static_cast<const uint8_t*>(buffer);
  uint64_t done = 0;
  uint64_t most = size;  // to be tried at once: less, when there is no room for all that it needs
  while (done < size) {
    try {
      done += driver_.Change([&] {
        inode_->ClearBehindEnd(offset + done);
        const uint64_t piece = WritePiece(from + done, offset + done, std::min(most, size - done));
        if (offset + done + piece > GetSize()) inode_->SetSize(offset + done + piece);
        return piece;
      });
      written_ = true;
    } catch (const Common::Error& error) {
      if (!error.Is(file_errors::kDiskFull)) throw;
      if (most <= driver_.block_size()) break;
      // Half of what was really tried, or else the same attempt could come again. For 20000 bytes
      // and blocks of 4096 the tries are 20000, 10000, 5000 and 4096; if that fails too, the count
      // so far is the answer, perhaps 0.
      most = std::max<uint64_t>(std::min(most, size - done) / 2, driver_.block_size());
    }
  }
  return done;
}

uint64_t ExtfsFile::WritePiece(const uint8_t* from, uint64_t offset, uint64_t size) {
  const uint64_t block_size = driver_.block_size();
  const uint64_t within = offset % block_size;
  const BlockRun run = inode_->MapBlock(offset / block_size);
  if (run.HasData()) {
    const uint64_t piece = std::min(size, run.count * block_size - within);
    driver_.WriteBytes(run.physical * block_size + within, {from, piece});
    // Before the file's size tells of them.
    driver_.KeepContentsFirst(run.physical, DivideUp(within + piece, block_size));
    return piece;
  }
  // New blocks become the file's only when they hold its data: nobody shall see what was there
  // before.
  const uint64_t wanted = std::clamp<uint64_t>((within + size) / block_size, 1, run.count);
  const ObjectRun blocks =
      run.unwritten ? ObjectRun{run.physical, wanted} : driver_.block_allocator().Allocate(wanted);
  const uint64_t piece = std::min(size, blocks.count * block_size - within);
  // Only the first block can be covered in part, by a start inside it or by data that ends in it.
  if (piece < blocks.count * block_size) driver_.MakeBlock(blocks.first);
  driver_.WriteBytes(blocks.first * block_size + within, {from, piece});
  inode_->location().MapWritten(offset / block_size, blocks.first, blocks.count,
                                std::max(GetSize(), offset + piece));
  return piece;
}

void ExtfsFile::SetSize(uint64_t size) {
  driver_.Change([&] { inode_->Resize(size); });
}

void ExtfsFile::SetTimes(const FileTimes& times) {
  Flush();  // what was written before must not count as a later change
  inode_->SetTimes(times);
}

void ExtfsFile::Flush() {
  if (written_) inode_->Touch({ext::kModified, ext::kAccessed});
  // Reached only when Touch() has not thrown, so a failed one is tried again.
  written_ = false;
}

std::vector<AllocatedRange> ExtfsFile::GetAllocationMap(uint64_t offset, uint64_t length) {
  if (offset >= GetSize()) Fail(Here(), file_errors::kSeekFailed);
  const uint64_t block_size = driver_.block_size();
  const uint64_t end = offset + std::min(length, GetSize() - offset);
  std::vector<AllocatedRange> ranges;
  while (offset < end) {
    const BlockRun run = inode_->MapBlock(offset / block_size);
    const uint64_t count = std::min(end - offset, run.count * block_size - offset % block_size);
    if (run.HasData()) {
      const bool goes_on = !ranges.empty() && ranges.back().offset + ranges.back().length == offset;
      if (!goes_on) ranges.push_back({offset, 0});
      ranges.back().length += count;
    }
    offset += count;
  }
  return ranges;
}

std::unique_ptr<FileSystemDriver::BackupObject> ExtfsFile::CreateBackupObject(uint32_t flags) {
  // A shared_ptr must own this object, or shared_from_this() throws.
  return CreateBackup(inode_, flags, shared_from_this());
}

}  // namespace extfs
