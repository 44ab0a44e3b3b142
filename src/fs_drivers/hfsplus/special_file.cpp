/*
 * Gives the volume's own files byte access and room to grow. extents_ maps positions in a file to
 * places on the volume, and reads and writes go through the staged blocks, while the size and the
 * first extents live in the shared header. Grow() adds blocks and records them in the header and
 * the extents tree. StoreCopies() puts changed parts into lent blocks and makes the header lead
 * there for the moment. CompleteExtents() has to run before a file with further extents can be
 * used in full.
 */
#include "fs_drivers/hfsplus/special_file.h"

#include <algorithm>
#include <vector>

#include "fs_drivers/failure.h"
#include "fs_drivers/hfsplus/metadata.h"

namespace hfsplus {

namespace {

constexpr uint64_t kLargestGrowth = 64 << 20;  // whatever the file asks for

}  // namespace

// Takes just the group in the header. The rest has to wait for CompleteExtents(), because the tree
// that lists it is read through a SpecialFile itself.
SpecialFile::SpecialFile(HFSPlusMetadata& metadata, uint32_t id, size_t fork)
    : metadata_(metadata), id_(id), fork_(fork) {
  RequireSound(
      extents_.AppendGroup(&metadata_.header[fork_ + fork::kExtents], metadata_.total_blocks()),
      Here());
}

void SpecialFile::CompleteExtents() {
  const uint32_t total = fork::kTotalBlocks.Get(&metadata_.header[fork_]);
  if (extents_.total() != total) {
    metadata_.extents_overflow().Load(id_, extents_key::ForkType::kData, total, extents_);
  }
}

uint64_t SpecialFile::size() const { return fork::kLogicalSize.Get(&metadata_.header[fork_]); }

// Cuts the range where runs of blocks end. With blocks of 4096 and a first run of two at block
// 100, 6000 bytes from position 4000 become 4192 bytes at 413600 and 1808 at the start of the next
// run. The length is checked by subtraction, so that a huge one cannot overflow a sum.
template <typename Byte, typename Access>
void SpecialFile::ForEachPart(uint64_t position, std::span<Byte> bytes, Access access) {
  const uint64_t block_size = metadata_.block_size();
  RequireSound(position <= size() && bytes.size() <= size() - position, Here());
  while (!bytes.empty()) {
    const std::optional<Extent> run = extents_.Map(static_cast<uint32_t>(position / block_size));
    RequireSound(run.has_value(), Here());
    const uint64_t place = position % block_size;
    const auto part = bytes.first(std::min(run->count * block_size - place, bytes.size()));
    access(run->start * block_size + place, part);
    position += part.size();
    bytes = bytes.subspan(part.size());
  }
}

void SpecialFile::Read(uint64_t position, std::span<uint8_t> bytes) {
  ForEachPart(position, bytes,
              [&](uint64_t place, auto part) { metadata_.blocks().Read(place, part); });
}

void SpecialFile::Write(uint64_t position, std::span<const uint8_t> bytes) {
  ForEachPart(position, bytes, [&](uint64_t place, auto part) {
    metadata_.blocks().Write(place, part);
    if (id_ == kExtentsFileId) {
      metadata_.blocks().SetTurn(place, part.size(), StagedBlocks::kExtents);
    }
  });
}

void SpecialFile::SetTurn(uint64_t position, size_t size, uint32_t turn) {
  // The header must not tell of further extents that cannot be found.
  if (id_ == kExtentsFileId && turn == StagedBlocks::kRoot) turn = StagedBlocks::kExtents;
  // Its bytes are not used; it lends its length to ForEachPart().
  const std::vector<uint8_t> range(size);
  ForEachPart(position, std::span(range), [&](uint64_t place, auto part) {
    metadata_.blocks().SetTurn(place, part.size(), turn);
  });
}

// Asks for the clump size rounded down to whole units: a wish of 100000 with units of 8192 and
// blocks of 4096 gives 98304, or 24 blocks with a granule of 2. A wish below one unit becomes one
// unit. If there is no room, one unit is tried, and then a move. Answers the bytes gained.
uint64_t SpecialFile::Grow(uint32_t unit) {
  const uint64_t block_size = metadata_.block_size();
  const uint64_t least = std::max<uint64_t>(unit, block_size);
  const uint64_t wish = fork::kClumpSize.Get(&metadata_.header[fork_]);
  const uint64_t clump = std::clamp(wish / least * least, least, std::max(least, kLargestGrowth));
  const auto granule = static_cast<uint32_t>(least / block_size);

  const ExtentsDescriptorArray old = extents_;
  // Kept from the first growth, since a second one in the same change must not replace what Undo()
  // goes back to.
  if (!before_) before_ = old;
  if (!TryExtend(static_cast<uint32_t>(clump / block_size), granule) &&
      !TryExtend(granule, granule)) {
    MoveElsewhere(granule, granule);
  }
  FillWithZeros(old.total());
  StoreExtents(old);
  return uint64_t{extents_.total() - old.total()} * block_size;
}

// The file of further extents cannot have any itself.
bool SpecialFile::TryExtend(uint32_t blocks, uint32_t granule) {
  ExtentsDescriptorArray extended = extents_;
  if (!metadata_.allocation().Allocate(blocks, extended, granule)) return false;
  if (id_ == kExtentsFileId && extended.GroupCount() > 1) {
    const std::vector<Extent> unused = extended.Truncate(extents_.total());
    metadata_.allocation().Free(unused);
    return false;
  }
  extents_ = std::move(extended);
  return true;
}

// Copies the whole file to where it has fewer extents. Nobody refers to the copy yet, so it need
// not be staged.
void SpecialFile::MoveElsewhere(uint32_t more_blocks, uint32_t granule) {
  const uint64_t block_size = metadata_.block_size();
  ExtentsDescriptorArray moved;
  // For files other than that of further extents, growth ends here with a full disk. Blocks taken
  // for a `moved` of too many groups are not given back here; the error makes Change() undo the
  // allocation.
  const bool fits =
      id_ == kExtentsFileId &&
      metadata_.allocation().Allocate(extents_.total() + more_blocks, moved, granule) &&
      moved.GroupCount() == 1;
  if (!fits) Fail(Here(), file_errors::kDiskFull);

  std::vector<uint8_t> bytes(block_size);
  for (uint32_t block = 0; block < extents_.total(); ++block) {
    // Read through the staged blocks, so that changes not yet on the volume come along.
    metadata_.blocks().Read(extents_.Map(block)->start * block_size, bytes);
    CachedVolume& volume = metadata_.volume();
    const uint64_t sectors = block_size / volume.SectorSize();
    volume.WriteSectors(bytes.data(), moved.Map(block)->start * sectors, sectors);
  }
  metadata_.allocation().Free(extents_.extents());
  extents_ = std::move(moved);
}

// Nobody refers to the new blocks yet, so they need not be staged.
void SpecialFile::FillWithZeros(uint32_t from_block) {
  CachedVolume& volume = metadata_.volume();
  const uint64_t sectors_per_block = metadata_.block_size() / volume.SectorSize();
  const std::vector<uint8_t> zeros(metadata_.block_size());
  for (uint32_t block = from_block; block < extents_.total(); ++block) {
    volume.WriteSectors(zeros.data(), extents_.Map(block)->start * sectors_per_block,
                        sectors_per_block);
  }
}

void SpecialFile::StoreExtents(const ExtentsDescriptorArray& before) {
  uint8_t* const record = &metadata_.header[fork_];
  fork::kLogicalSize.Set(record, uint64_t{extents_.total()} * metadata_.block_size());
  fork::kTotalBlocks.Set(record, extents_.total());
  std::ranges::copy(extents_.Group(0), record + fork::kExtents);
  if (id_ != kExtentsFileId) {
    metadata_.extents_overflow().Store(id_, extents_key::ForkType::kData, before, extents_);
  }
}

// Builds `mixed`, a list of extents as long as the file, in which changed parts lie in lent blocks
// and the rest stays where it is. For ten blocks at 100, with blocks 4 and 5 changed and a loan at
// 500, it becomes {100, 4}, {500, 2}, {106, 4}. extents_ is not touched; the caller saves the
// changed header and then undoes it.
void SpecialFile::StoreCopies(uint32_t unit) {
  const uint64_t block_size = metadata_.block_size();
  const auto granule = static_cast<uint32_t>(std::max<uint64_t>(unit / block_size, 1));
  ExtentsDescriptorArray mixed;
  const auto keep_until = [&](uint32_t block) {
    while (mixed.total() < block) {
      Extent same = *extents_.Map(mixed.total());
      same.count = std::min(same.count, block - mixed.total());
      mixed.Append(same);
    }
  };
  for (const Extent& changed : FindChanges(granule)) {
    keep_until(changed.start);
    // A loan may be shorter than what was asked for, so this goes on until the part is covered.
    while (mixed.total() < changed.End()) {
      const auto more = static_cast<uint32_t>(changed.End() - mixed.total());
      const std::optional<Extent> room = metadata_.allocation().Lend(more, granule);
      if (!room) Fail(Here(), file_errors::kDiskFull);
      std::vector<uint8_t> bytes(room->count * block_size);
      Read(mixed.total() * block_size, bytes);
      metadata_.blocks().StoreNow(room->start * block_size, bytes);
      mixed.Append(*room);
    }
  }
  keep_until(extents_.total());

  std::ranges::copy(mixed.Group(0), &metadata_.header[fork_ + fork::kExtents]);
  if (id_ != kExtentsFileId) {
    metadata_.extents_overflow().Store(id_, extents_key::ForkType::kData, extents_, mixed);
  } else if (mixed.GroupCount() > 1) {
    Fail(Here(), file_errors::kDiskFull);
  }
}

// In blocks of the file.
std::vector<Extent> SpecialFile::FindChanges(uint32_t granule) const {
  const uint64_t block_size = metadata_.block_size();
  // The file of further extents can have only a few, and two more with each device that dies.
  const bool is_short = id_ == kExtentsFileId;
  std::vector<Extent> changes;
  uint32_t first = 0;
  for (const Extent& extent : extents_.extents()) {
    const uint64_t end = extent.End() * block_size;
    for (uint64_t position = extent.start * block_size;; position += block_size) {
      position = metadata_.blocks().NextChange(position, end);
      if (position >= end) break;
      const auto block = static_cast<uint32_t>(first + position / block_size - extent.start);
      // Widened to whole granules: with a granule of 4, block 7 gives 4 up to 8, cut off at the
      // file's end.
      const uint32_t start = block / granule * granule;
      const uint32_t behind = std::min(start + granule, extents_.total());
      // Extents are visited in the file's order, so comparing with the last change is enough. The
      // short file takes in gaps as well: with a granule of 1, changes at 2 and 9 become one range
      // of 8 blocks from 2.
      if (!changes.empty() && (start <= changes.back().End() || is_short)) {
        changes.back().count = behind - changes.back().start;
      } else {
        changes.push_back({start, behind - start});
      }
    }
    first += extent.count;
  }
  // Copying a part from the middle of an extent turns it into three, two more than before. If one
  // group might not hold that, the whole file is copied instead.
  if (is_short && !changes.empty() &&
      extents_.extents().size() + 2 > ExtentsDescriptorArray::kGroupLength) {
    return {{0, extents_.total()}};
  }
  return changes;
}

// Brings back the extents alone; the size and the block count return with the header in
// HFSPlusMetadata::Undo(). Without a growth to take back, nothing changes.
void SpecialFile::Undo() {
  if (before_) extents_ = std::move(*before_);
  before_.reset();
}

}  // namespace hfsplus
