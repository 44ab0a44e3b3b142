/*
 * Maps a file's data fork to places on the volume, and reads, writes and resizes it through that
 * map. Locate turns an offset into one contiguous piece, and reading, writing and the allocation
 * map loop over such pieces. Changes of length run as steps of StoreResized, which puts the new
 * extents and size into the overflow file and the catalog record. Resize wraps it in a metadata
 * change and restores the object on failure, while SetFirstContents relies on a change that is
 * already open. Overwriting within the length only sets written_, and Flush stores the dates
 * later.
 */
#include "fs_drivers/hfsplus/hfsplus_file.h"

#include <algorithm>

#include "fs_drivers/failure.h"
#include "fs_drivers/hfsplus/hfsplus_backup.h"
#include "fs_formats/hfsplus/date.h"
#include "kernel/times.h"

namespace hfsplus {

using namespace catalog_record;
using extents_key::ForkType;

void StoreTimes(CatalogEntry& entry, const FileTimes& times) {
  const std::pair<Field<uint32_t>, int64_t> dates[] = {
      {kContentModifyDate, times.modified},
      {kCreateDate, times.created},
      {kAccessDate, times.accessed},
      {kAttributeModifyDate, CurrentTimeMilliseconds()}};
  for (const auto& [date, time] : dates) {
    if (time != 0) date.Set(entry.data(), DateFromMilliseconds(time));
  }
}

HFSPlusFileObject::HFSPlusFileObject(HFSPlusDriver& driver, const CatalogEntry& file)
    : driver_(driver),
      id_(file.id()),
      block_size_(driver.metadata().block_size()),
      stored_blocks_(fork::kTotalBlocks.Get(file.data() + kDataFork)),
      size_(fork::kLogicalSize.Get(file.data() + kDataFork)) {
  HFSPlusMetadata& metadata = driver.metadata();
  // The extents of the record itself are kept apart, as loading the rest may fail halfway through
  // extents_.
  ExtentsDescriptorArray first;
  RequireSound(first.AppendGroup(file.data() + kDataFork + fork::kExtents, metadata.total_blocks()),
               Here());
  try {
    extents_ = first;
    metadata.extents_overflow().Load(id_, ForkType::kData, stored_blocks_, extents_);
  } catch (const Common::Error& error) {
    if (!IsDamage(error)) throw;
    // The file stays open for reading. MayGoOn decides whether the first extents are kept; blocks
    // without a known extent are looked up in the overflow file by Locate when they are needed.
    damage_ = error;
    const bool is_sound = metadata.extents_overflow().MayGoOn(id_, ForkType::kData, first.total());
    extents_ = is_sound ? first : ExtentsDescriptorArray();
  }
  // After an interrupted change the record can name a size that its blocks do not cover, so it is
  // cut to them.
  if (metadata.was_left_in_change()) size_ = std::min(size_, Capacity());
  // With damage Capacity counts only the known extents, so the block count in the record is the
  // limit instead.
  RequireSound(size_ <= (damage_ ? stored_blocks_ * block_size_ : Capacity()), Here());
}

FileSystemDriver::FileObject::Extent HFSPlusFileObject::GetExtent(uint64_t offset) {
  const uint32_t sector_size = driver_.SectorSize();
  if (offset >= size_ || offset % sector_size != 0) Fail(Here(), file_errors::kEndOfFile);
  // Asks for as much as lies together, so the answer may reach past the end of the file to the end
  // of the run.
  const Place place = Locate(offset, ~uint64_t{0});
  return {place.position / sector_size, place.size / sector_size};
}

// Gives one contiguous piece from the offset on, at most `size` long. With blocks of 4096 bytes,
// offset 10000 is byte 1808 of block 2; if the run from there has 3 blocks, 10480 bytes follow.
HFSPlusFileObject::Place HFSPlusFileObject::Locate(uint64_t offset, uint64_t size) {
  const auto block = static_cast<uint32_t>(offset / block_size_);
  const std::optional<hfsplus::Extent> known = extents_.Map(block);
  const hfsplus::Extent run = known ? *known
                                    : driver_.metadata().extents_overflow().Map(
                                          id_, ForkType::kData, stored_blocks_, block);
  const uint64_t skipped = offset % block_size_;
  return {run.start * block_size_ + skipped, std::min(run.count * block_size_ - skipped, size)};
}

uint64_t HFSPlusFileObject::Read(void* buffer, uint64_t offset, uint64_t size) {
  if (offset >= size_) return 0;
  // The difference cannot wrap after the check above, while offset + size could.
  size = std::min(size, size_ - offset);
  auto* const to = static_cast<uint8_t*>(buffer);
  for (uint64_t done = 0; done < size;) {
    const Place place = Locate(offset + done, size - done);
    driver_.ReadBytes(place.position, {to + done, place.size});
    done += place.size;
  }
  return size;
}

// Writes only into blocks that the file already has and leaves size_ alone; callers grow the file
// first.
void HFSPlusFileObject::WriteBytes(uint64_t offset, std::span<const uint8_t> bytes) {
  while (!bytes.empty()) {
    const Place place = Locate(offset, bytes.size());
    driver_.WriteBytes(place.position, bytes.first(place.size));
    offset += place.size;
    bytes = bytes.subspan(place.size);
  }
}

void HFSPlusFileObject::FillWithZeros(uint64_t from, uint64_t to) {
  const std::vector<uint8_t> zeros(std::min<uint64_t>(to - from, 1 << 20));
  while (from < to) {
    // The first piece ends where whole ones can follow.
    const uint64_t now = std::min(to - from, zeros.size() - from % zeros.size());
    WriteBytes(from, std::span(zeros).first(now));
    from += now;
  }
}

// Fetches the record anew and guards changes of contents: a file with incomplete extents, a locked
// one and the journal's own are refused.
CatalogEntry HFSPlusFileObject::GetChangeableEntry() {
  if (damage_) throw damage_;
  CatalogEntry entry = driver_.catalog().GetById(id_);
  const bool is_locked = (kFlags.Get(entry.data()) & kLocked) != 0;
  if (is_locked || entry.IsOfJournal()) Fail(Here(), file_errors::kLockFailed);
  return entry;
}

template <typename Steps>
void HFSPlusFileObject::StoreResized(Steps steps) {
  // The overflow file is updated from the old list to the new one, so the old must be kept before
  // the steps alter it.
  const ExtentsDescriptorArray extents = extents_;
  // Checked before the steps, which may already write to the volume. They must not store this
  // file's record themselves, since the entry fetched here replaces it at the end.
  CatalogEntry entry = GetChangeableEntry();
  steps();
  driver_.metadata().extents_overflow().Store(id_, ForkType::kData, extents, extents_);
  uint8_t* const record = entry.data() + kDataFork;
  fork::kLogicalSize.Set(record, size_);
  fork::kTotalBlocks.Set(record, extents_.total());
  // The record takes just the first group of extents; further ones are the overflow file's part.
  std::ranges::copy(extents_.Group(0), record + fork::kExtents);
  const uint32_t now = DateFromMilliseconds(CurrentTimeMilliseconds());
  for (const auto& date : {kContentModifyDate, kAttributeModifyDate, kAccessDate}) {
    date.Set(entry.data(), now);
  }
  driver_.catalog().Store(entry);
}

template <typename Steps>
void HFSPlusFileObject::Resize(Steps steps) {
  // Undoing the metadata change does not reach these two members, so they are put back by hand.
  const ExtentsDescriptorArray extents = extents_;
  const uint64_t size = size_;
  try {
    driver_.metadata().Change([&] { StoreResized(steps); });
  } catch (...) {
    extents_ = extents;
    size_ = size;
    throw;
  }
}

void HFSPlusFileObject::MakeRoomFor(uint64_t size) {
  // Asks for at least enough: with blocks of 4096 bytes, 1 missing byte asks for 1 block and 8192
  // ask for 3.
  if (size > Capacity()) driver_.metadata().MakeRoomFor((size - Capacity()) / block_size_ + 1);
}

// Within a change. The new blocks hold whatever they held before.
void HFSPlusFileObject::Grow(uint64_t size) {
  if (size <= Capacity()) return;
  const uint32_t more = BlocksFor(size) - extents_.total();
  // Extends extents_ in place; what a failed attempt may leave there is undone by Resize.
  if (!driver_.metadata().allocation().Allocate(more, extents_)) {
    Fail(Here(), file_errors::kDiskFull);
  }
}

void HFSPlusFileObject::SetFirstContents(std::span<const uint8_t> bytes) {
  StoreResized([&] {
    Grow(bytes.size());
    WriteBytes(0, bytes);
    size_ = bytes.size();
  });
}

uint64_t HFSPlusFileObject::Write(const void* buffer, uint64_t offset, uint64_t size) {
  if (size == 0) return 0;
  std::span bytes(static_cast<const uint8_t*>(buffer), size);
  // A sum that wraps comes here too, where the room on the volume bounds it.
  if (offset + size > size_ || offset + size < offset) {
    MakeRoomFor(offset + size);
    Resize([&] {
      // As much as the volume has room for.
      const uint64_t room =
          Capacity() + driver_.metadata().allocation().free_blocks() * block_size_;
      if (offset >= room) Fail(Here(), file_errors::kDiskFull);
      // A full volume shortens the write. With 8 blocks of 4096 bytes in the file and 2 free,
      // 10000 bytes at offset 36000 become 4960, and that count is returned.
      bytes = bytes.first(std::min(size, room - offset));
      Grow(offset + bytes.size());
      // New blocks and the rest of the last one hold old bytes, which must not show in the gap.
      if (offset > size_) FillWithZeros(size_, offset);
      WriteBytes(offset, bytes);
      size_ = std::max(size_, offset + bytes.size());
    });
  } else {
    // Made only for the first write since a flush. Neither extents nor size change here, so no
    // metadata change is opened.
    if (!written_) GetChangeableEntry();
    WriteBytes(offset, bytes);
    written_ = true;
  }
  return bytes.size();
}

void HFSPlusFileObject::SetSize(uint64_t size) {
  if (size == size_) return;
  MakeRoomFor(size);
  Resize([&] {
    if (size > size_) {
      const uint64_t room =
          Capacity() + driver_.metadata().allocation().free_blocks() * block_size_;
      // Unlike Write, this grows by all or nothing.
      if (size > room) Fail(Here(), file_errors::kDiskFull);
      Grow(size);
      FillWithZeros(size_, size);
    } else {
      // Whole blocks are kept: 5000 bytes need 2 blocks of 4096, and 0 needs none. Those cut off
      // become free.
      driver_.metadata().allocation().Free(extents_.Truncate(BlocksFor(size)));
    }
    // Set last, because the zeros start from the old size.
    size_ = size;
  });
}

void HFSPlusFileObject::SetTimes(const FileTimes& times) {
  driver_.metadata().Change([&] {
    CatalogEntry entry = driver_.catalog().GetById(id_);
    StoreTimes(entry, times);
    driver_.catalog().Store(entry);
  });
  // Otherwise a later Flush would replace the times just set with the current one.
  written_ = false;
}

void HFSPlusFileObject::Flush() {
  if (!written_) return;
  driver_.metadata().Change([&] {
    CatalogEntry entry = driver_.catalog().GetById(id_);
    const uint32_t now = DateFromMilliseconds(CurrentTimeMilliseconds());
    for (const auto& date : {kContentModifyDate, kAccessDate}) date.Set(entry.data(), now);
    driver_.catalog().Store(entry);
  });
  // Reached only when the change succeeded, so after a failure the next flush tries again.
  written_ = false;
}

std::vector<AllocatedRange> HFSPlusFileObject::GetAllocationMap(uint64_t offset, uint64_t length) {
  if (length == 0 || offset >= size_) Fail(Here(), file_errors::kNotSupported);
  // The ranges adjoin and cover everything up to this end, each within one run on the volume.
  const uint64_t end = offset + std::min(length, size_ - offset);
  std::vector<AllocatedRange> ranges;
  while (offset < end) {
    const uint64_t size = Locate(offset, end - offset).size;
    ranges.push_back({offset, size});
    offset += size;
  }
  return ranges;
}

std::unique_ptr<FileSystemDriver::BackupObject> HFSPlusFileObject::CreateBackupObject(
    uint32_t flags) {
  // Stores pending dates first, so that the record read next contains them.
  Flush();
  return CreateBackup(driver_, driver_.catalog().GetById(id_), flags);
}

}  // namespace hfsplus
