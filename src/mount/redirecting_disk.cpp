/*
 * Lays a side file over a disk: reads are pieced together from both, while writes are appended to
 * the file and noted in a sorted map of replaced ranges. The constructor loads that map from the
 * table at the file's end, and a commit or the destructor appends it again. The first write after
 * a commit cuts the table off, so that data is not placed behind it. When loading fails, the error
 * is kept and answers each later operation, and the file is not changed.
 */
#include "mount/redirecting_disk.h"

#include <algorithm>
#include <bit>
#include <vector>

#include "kernel/bytes.h"

namespace Kernel::Zar::Mount {

namespace {

// Offset on the disk, length and position in the side file, as three little-endian 64-bit numbers.
constexpr uint64_t kEntrySize = 24;
constexpr uint64_t kTailSize = 16;  // the table's size, then a zero

}  // namespace

std::unique_ptr<SimpleDiskRedirector> MakeSimpleDiskRedirector(
    std::unique_ptr<Fdisk::SimpleDisk> disk, std::unique_ptr<rio_file> side_file) {
  const uint32_t sector_size = disk->GetSectorSize();
  // Keeps the later products of sectors and sector size from overflowing: with 512-byte sectors
  // the last sector must lie below 2^54, which makes at most 2^63 bytes. A sector size of 0 has no
  // single bit, so the division is not reached with it.
  const bool countable =
      std::has_single_bit(sector_size) && disk->LastSector() < (uint64_t{1} << 63) / sector_size;
  if (!countable) return nullptr;
  return std::make_unique<SimpleDiskRedirector>(std::move(disk), std::move(side_file));
}

SimpleDiskRedirector::SimpleDiskRedirector(std::unique_ptr<Fdisk::SimpleDisk> disk,
                                           std::unique_ptr<rio_file> side_file)
    : disk_(std::move(disk)), file_(std::move(side_file)) {
  // The size must be set before the map is loaded, since LoadMap checks the entries against it.
  SetSize(disk_->GetSectorSize(), SectorCount(*disk_));
  load_error_ = LoadMap();
}

SimpleDiskRedirector::~SimpleDiskRedirector() {
  try {
    // After a failed load the map does not describe the file, so no table may be appended.
    if (!load_error_) CommitMap();
  } catch (const std::bad_alloc&) {
    // The side file stays without its table, as after any other failure here.
  }
}

void SimpleDiskRedirector::Io(Common::Error& status, Fdisk::IoOperation operation,
                              uint64_t position, void* buffer, uint64_t count) {
  status = load_error_;
  if (status) return;
  try {
    if (operation == Fdisk::IoOperation::kCommit) {
      status = CommitMap();
      return;
    }
    // The count is compared with the sectors that remain, because position + count could overflow.
    // A position just behind the last sector passes with a count of 0.
    if (position > LastSector() + 1 || count > LastSector() + 1 - position) {
      status = Common::Error(Here(), file_errors::kInvalidUsage);
      return;
    }
    const uint64_t offset = position * GetSectorSize();
    const uint64_t length = count * GetSectorSize();
    uint8_t* const bytes = static_cast<uint8_t*>(buffer);
    status = operation == Fdisk::IoOperation::kRead ? Read(offset, bytes, length)
                                                    : Write(offset, bytes, length);
  } catch (const std::bad_alloc&) {
    status = Common::Error(Here(), file_errors::kNoMemory);
  }
}

// Only the last range that starts at or before `offset` can contain it. With ranges 0 to 1024 and
// 4096 to 5120, offset 512 finds the first and offset 1024 the second, as ends are exclusive.
SimpleDiskRedirector::Replacements::iterator SimpleDiskRedirector::FirstBehind(uint64_t offset) {
  auto next = replacements_.upper_bound(offset);
  if (next == replacements_.begin()) return next;
  const auto previous = std::prev(next);
  return previous->first + previous->second.length > offset ? previous : next;
}

// Takes turns between gaps, which come from the disk, and replaced ranges, which come from the
// file. With 512 bytes replaced at 512, a read of 0 to 2048 takes 512 bytes from the disk, 512
// from the file and 1024 from the disk.
Common::Error SimpleDiskRedirector::Read(uint64_t offset, uint8_t* buffer, uint64_t length) {
  const uint64_t end = offset + length;
  auto next = FirstBehind(offset);
  while (offset < end) {
    const uint64_t start = next == replacements_.end() ? end : std::min(next->first, end);
    Common::Error error;
    uint64_t done = 0;
    if (offset < start) {
      done = start - offset;
      error = ReadDisk(offset, buffer, done);
    } else {
      const auto& [first, replacement] = *next++;
      // The first range may begin before `offset`, so both the length and the file position are
      // counted from `offset`.
      done = std::min(first + replacement.length, end) - offset;
      error = ReadReplaced(replacement.file_position + (offset - first), buffer, done);
    }
    if (error) return error;
    offset += done;
    buffer += done;
  }
  return {};
}

// The divisions lose nothing: requests come in whole sectors, and ranges in the map begin and end
// at sector borders.
Common::Error SimpleDiskRedirector::ReadDisk(uint64_t offset, uint8_t* buffer, uint64_t length) {
  Common::Error error;
  disk_->Io(error, Fdisk::IoOperation::kRead, offset / GetSectorSize(), buffer,
            length / GetSectorSize());
  return error ? Common::Error(Here(), file_errors::kReadFailed).CausedBy(std::move(error))
               : Common::Error();
}

Common::Error SimpleDiskRedirector::ReadReplaced(uint64_t file_position, uint8_t* buffer,
                                                 uint64_t length) {
  Common::Error error = ReadAt(*file_, file_position, {buffer, length});
  return error ? Common::Error(Here(), file_errors::kReadFailed).CausedBy(std::move(error))
               : Common::Error();
}

Common::Error SimpleDiskRedirector::Write(uint64_t offset, const uint8_t* buffer, uint64_t length) {
  if (length == 0) return {};
  // Must come before the end of the file is looked up, or the data would land behind the old
  // table.
  if (Common::Error error = CutTable()) return error;
  const uint64_t file_position = file_->seek_end(0);
  WriteExact(*file_, buffer, length);
  if (file_->has_error()) {
    return Common::Error(Here(), file_errors::kWriteFailed).CausedBy(file_->take_error());
  }
  // The map changes only once the bytes are written, so after a failed write reads still find what
  // was there before.
  Replace(offset, {length, file_position});
  return {};
}

// Makes room for the new range by trimming or splitting those it touches. If 0 to 4096 lies at
// file position 0, writing 1024 to 2048 leaves 0 to 1024 at position 0 and 2048 to 4096 at
// position 2048.
void SimpleDiskRedirector::Replace(uint64_t offset, Replacement replacement) {
  const uint64_t end = offset + replacement.length;
  for (auto next = FirstBehind(offset); next != replacements_.end() && next->first < end;) {
    const uint64_t old_offset = next->first;
    const Replacement old = next->second;
    // Inserting into a std::map leaves iterators valid, so the remaining pieces can be added while
    // `next` already stands behind them.
    next = replacements_.erase(next);
    if (old_offset < offset) {
      replacements_[old_offset] = {offset - old_offset, old.file_position};
    }
    if (old_offset + old.length > end) {
      replacements_[end] = {old_offset + old.length - end, old.file_position + (end - old_offset)};
    }
  }
  replacements_[offset] = replacement;
}

Common::Error SimpleDiskRedirector::CutTable() {
  if (!table_position_) return {};
  file_->set_size(*table_position_);
  if (file_->has_error()) {
    return Common::Error(Here(), file_errors::kSeekFailed).CausedBy(file_->take_error());
  }
  // Forgotten only after the cut has worked; otherwise the next write tries again.
  table_position_.reset();
  return {};
}

Common::Error SimpleDiskRedirector::CommitMap() {
  // A table at the end means that nothing was written since the last commit.
  if (table_position_) return {};
  std::vector<uint8_t> table(replacements_.size() * kEntrySize + kTailSize);
  uint8_t* place = table.data();
  for (const auto& [offset, replacement] : replacements_) {
    StoreLe<uint64_t>(place, offset);
    StoreLe<uint64_t>(place + 8, replacement.length);
    StoreLe<uint64_t>(place + 16, replacement.file_position);
    place += kEntrySize;
  }
  // The size leaves out the tail: two entries give 48, in a block of 64 bytes. The last 8 bytes
  // are still zero from the vector's construction.
  StoreLe<uint64_t>(place, table.size() - kTailSize);

  const uint64_t position = file_->seek_end(0);
  WriteExact(*file_, table.data(), table.size());
  file_->flush();  // a network share tells of a full disk only when it must take the data
  if (file_->has_error()) {
    Common::Error error =
        Common::Error(Here(), file_errors::kWriteFailed).CausedBy(file_->take_error());
    file_->set_size(position);  // so that a later commit starts where this one did
    file_->take_error();
    return error;
  }
  table_position_ = position;
  return {};
}

Common::Error SimpleDiskRedirector::LoadMap() {
  const uint64_t size = file_->size();
  const auto read = [&](uint64_t position, std::span<uint8_t> bytes) {
    return ReadReplaced(position, bytes.data(), bytes.size());
  };
  if (file_->has_error())
    return Common::Error(Here(), file_errors::kReadFailed).CausedBy(file_->take_error());
  // An empty file is a new one and has no table yet.
  if (size == 0) return {};

  uint8_t tail[kTailSize];
  if (size < kTailSize) return Common::Error(Here(), file_errors::kNotSupported);
  if (Common::Error error = read(size - kTailSize, tail)) return error;
  if (LoadLe<uint64_t>(tail + 8) != 0) return Common::Error(Here(), file_errors::kNotSupported);

  const uint64_t table_size = LoadLe<uint64_t>(tail);
  // The size is at least that of the tail here, so the subtraction cannot wrap. A table without
  // entries is valid.
  if (table_size % kEntrySize != 0 || table_size > size - kTailSize) {
    return Common::Error(Here(), file_errors::kFileCorrupted);
  }
  const uint64_t table_position = size - kTailSize - table_size;
  std::vector<uint8_t> table(table_size);
  if (Common::Error error = read(table_position, table)) return error;

  ByteReader reader(table);
  uint64_t free_from = 0;
  while (reader.remaining() > 0) {
    const auto offset = reader.Read<uint64_t>();
    const auto length = reader.Read<uint64_t>();
    const auto position = reader.Read<uint64_t>();
    const uint64_t disk_size = SectorCount(*this) * GetSectorSize();
    // Entries must ascend without overlap and stay on the disk. Differences are compared instead
    // of sums, so huge numbers from the file cannot overflow.
    const bool in_order =
        offset >= free_from && offset < disk_size && length > 0 && length <= disk_size - offset;
    const bool in_sectors = offset % GetSectorSize() == 0 && length % GetSectorSize() == 0;
    // The replacing bytes must lie wholly before the table.
    const bool in_data = position <= table_position && length <= table_position - position;
    if (!in_order || !in_sectors || !in_data)
      return Common::Error(Here(), file_errors::kFileCorrupted);
    replacements_.emplace_hint(replacements_.end(), offset, Replacement{length, position});
    free_from = offset + length;
  }
  // Set once all entries have passed: the file now counts as committed, and the next write cuts
  // the table off.
  table_position_ = table_position;
  return {};
}

}  // namespace Kernel::Zar::Mount
