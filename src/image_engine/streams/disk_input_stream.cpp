/*
 * Serves sectors of a disk out of compressed chunks, in which each sector carries the low half of
 * its number. Random reads search the chunk map by first sector, then walk the sectors in the
 * chunk; a copy goes through the chunks in order and writes runs of consecutive sectors. Both go
 * through LoadChunk, which keeps one decompressed chunk in `units_`. That buffer is shared state,
 * so Io and CopyTo take the lock before they touch it.
 */
#include "image_engine/streams/disk_input_stream.h"

#include <algorithm>
#include <cstring>
#include <utility>

#include "fs_processors/errors.h"
#include "image_engine/image_io.h"
#include "kernel/aligned_buffer.h"
#include "kernel/bytes.h"

namespace resizer {

namespace {

constexpr uint64_t kLowHalf = 0xffffffff;

DiskChunkMap LoadMap(ri_file& image, ImageRange chunk_index) {
  if (chunk_index.length == 0) {
    ThrowInternalError(Here(), "Internal error: no disk sectors saved");
  }
  ChunkIndex index = ReadChunkIndex(image, chunk_index);
  return LoadDiskChunkMap(index);
}

}  // namespace

DiskInputStream::DiskInputStream(ri_file& image, CriticalSection& lock, const DiskItem& disk)
    : image_(image),
      lock_(lock),
      map_(LoadMap(image, disk.chunk_index)),
      stored_sectors_(disk.descriptor.stored_sectors),
      decompressor_(CreateDecompressor(map_.compression)) {
  // The size is the last sector's number plus one, which would wrap to 0 for the highest number.
  if (disk.descriptor.last_sector == ~uint64_t{0}) throw CorruptImage(Here());
  SetSize(map_.sector_size, disk.descriptor.last_sector + 1);
}

void DiskInputStream::Io(Common::Error& status, Fdisk::IoOperation operation, uint64_t position,
                         void* buffer, uint64_t count) {
  status = CatchErrors([&] {
    if (operation != Fdisk::IoOperation::kRead) {
      ThrowInternalError(Here(), "Internal error: attempt to write to DiskInputStream");
    }
    const CriticalSectionGuard guard(lock_);
    Read(position, count, static_cast<uint8_t*>(buffer));
  });
}

// All sectors of a chunk have the high half of its first one's number.
uint64_t DiskInputStream::SectorOf(size_t unit) const {
  // With a first sector of 0x100000005 and a stored low half of 9, the sector is 0x100000009.
  return (map_.chunks[current_].first_sector & ~kLowHalf) |
         LoadLe<uint32_t>(&units_[unit * unit_size()]);
}

void DiskInputStream::LoadChunk(uint64_t chunk) {
  if (chunk == current_) return;
  const DiskChunkEntry& entry = map_.chunks[chunk];
  // Checked before the read, so that a bad entry cannot ask for a huge buffer.
  if (entry.size == 0 || entry.size > decompressor_->MaxOutputSize(map_.chunk_bytes())) {
    ThrowInternalError(Here(), "Internal error: invalid compressed chunk size in disk stream");
  }
  const std::vector<uint8_t> record = ReadBytes(image_, {entry.position, entry.size});
  // From here on `units_` is overwritten. If a step below throws, no chunk counts as current and
  // the next access loads afresh.
  current_ = kNoChunk;
  units_.resize(map_.chunk_bytes());
  const uint64_t size = decompressor_->Process(record, units_);
  // Only whole units may come out: with 512-byte sectors a unit is 516 bytes, so 3 sectors give
  // 1548. The last chunk may have fewer than the others.
  if (size % unit_size() != 0) {
    ThrowInternalError(Here(), "Internal error: invalid uncompressed chunk size in disk stream");
  }
  unit_count_ = size / unit_size();
  current_ = chunk;
}

void DiskInputStream::Read(uint64_t position, uint64_t count, uint8_t* target) {
  if (count == 0) return;
  // Finds the first chunk that begins behind the position; the one before it is where the sector
  // would be. With first sectors 0, 100 and 200, position 150 gives chunk 1.
  const auto behind =
      std::ranges::upper_bound(map_.chunks, position, {}, &DiskChunkEntry::first_sector);
  if (behind == map_.chunks.begin()) throw SectorNotStored(Here());
  uint64_t chunk = behind - map_.chunks.begin() - 1;
  LoadChunk(chunk);
  // The numbers in a chunk may have gaps, so the place cannot be computed and is searched for.
  size_t unit = 0;
  while (unit < unit_count_ && SectorOf(unit) < position) ++unit;

  for (; count > 0; --count, ++position, ++unit) {
    // A range may go on in the next chunk. Loading it replaces `units_`, which is fine since the
    // sectors before were already copied.
    if (unit == unit_count_ && chunk + 1 < map_.chunks.size()) {
      LoadChunk(++chunk);
      unit = 0;
    }
    // Catches both the end of the chunks and a gap in the numbers. Sectors in front of the gap are
    // in the target by then.
    if (unit >= unit_count_ || SectorOf(unit) != position) throw SectorNotStored(Here());
    std::memcpy(target, DataOf(unit), GetSectorSize());
    target += GetSectorSize();
  }
}

void DiskInputStream::CopyTo(Fdisk::SimpleDisk& target, const CancelFlag* cancel,
                             Progress& progress) {
  if (target.GetSectorSize() != GetSectorSize()) throw SectorSizeMismatch(Here());
  const CriticalSectionGuard guard(lock_);
  // A run never goes beyond its chunk, so room for one chunk's sectors is enough.
  AlignedBuffer buffer(uint64_t{map_.sectors_per_chunk} * GetSectorSize());
  progress.Start(stored_sectors_, GetSectorSize());
  uint64_t done = 0;
  for (uint64_t chunk = 0; chunk < map_.chunks.size(); ++chunk) {
    LoadChunk(chunk);
    WriteChunk(target, cancel, buffer);
    progress.Update(done += unit_count_);
  }
}

void DiskInputStream::WriteChunk(Fdisk::SimpleDisk& target, const CancelFlag* cancel,
                                 std::span<uint8_t> buffer) {
  // Sectors 10, 11, 12 and 20 become a write of 3 at 10 and one of 1 at 20. The inner loop takes
  // at least one sector each time, as the first equals `first`, so the outer one needs no step.
  for (size_t unit = 0; unit < unit_count_;) {
    const uint64_t first = SectorOf(unit);
    uint64_t count = 0;
    for (; unit < unit_count_ && SectorOf(unit) == first + count; ++unit, ++count) {
      std::memcpy(&buffer[count * GetSectorSize()], DataOf(unit), GetSectorSize());
    }
    Common::Error status;
    target.Io(status, Fdisk::IoOperation::kWrite, first, buffer.data(), count);
    if (status) throw WriteError(Here(), std::move(status));
    // Asked after each run, so a cancel leaves the runs before it written.
    if (cancel && *cancel) throw Canceled(Here());
  }
}

}  // namespace resizer
