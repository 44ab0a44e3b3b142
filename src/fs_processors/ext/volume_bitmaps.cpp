/*
 * Turns the bitmaps of an ext volume's groups into bitmaps of the whole volume, and back. Reading
 * checks as it goes: structures must lie in bounds without overlap, and bits that stand for
 * nothing usable must have the expected value. The bitmap of metadata feeds the reading of block
 * bitmaps, where it stands in for groups whose own was never written. Writing goes group by group,
 * inodes before blocks, and sums up what is free for the superblock. The descriptors must name the
 * places of the bitmaps before that.
 */
#include "fs_processors/ext/volume_bitmaps.h"

#include <algorithm>

#include "fs_processors/errors.h"

namespace resizer {

namespace descriptor = ext::descriptor;

namespace {

constexpr uint64_t kMostAtOnce = 128 << 10;  // bytes of bitmaps read together

// Or-s `count` bits into `to`, from `position` on.
void AddBits(Bitmap& to, uint64_t position, const uint8_t* from, uint64_t count) {
  // Groups need not start at a whole byte: with first data block 1, each source byte is spread
  // over two. At position 1, the value 0x81 sets bit 1 of the first byte and bit 0 of the next.
  uint8_t* next = to.bytes() + position / 8;
  const unsigned shift = position % 8;
  for (; count > 0; ++from, ++next) {
    // Of the last byte only the low `count` bits belong to the range; with 3 left, the mask is 7.
    const uint8_t value = count >= 8 ? *from : *from & ((1 << count) - 1);
    next[0] |= value << shift;
    // The next byte is touched only if bits spill into it, as it may lie behind the end of the
    // bitmap.
    if (value >> (8 - shift) != 0) next[1] |= value >> (8 - shift);
    count -= std::min<uint64_t>(count, 8);
  }
}

// Calls `use` with each group's bitmap, unless it was never written. Neighbours are read together.
template <typename Use>
void ForEachBitmap(ExtVolume& volume, descriptor::BlockField field, uint16_t unused, Use use) {
  const uint32_t block_size = volume.block_size();
  const uint32_t groups = volume.geometry().group_count;
  // With blocks of 4096 bytes this is 32 bitmaps; the maximum with 1 keeps progress possible for
  // blocks larger than the limit.
  const uint64_t most = std::max<uint64_t>(1, kMostAtOnce / block_size);
  const GroupDescriptors& descriptors = volume.descriptors();
  AlignedBuffer buffer(most * block_size);
  for (uint32_t group = 0; group < groups;) {
    if (descriptors.HasFlag(group, unused)) {
      ++group;
      continue;
    }
    const uint64_t first = descriptors.Get(group, field);
    uint32_t count = 1;
    // A run goes on while the next group has a written bitmap in the very next block. `use` still
    // gets the groups in ascending order, one at a time.
    while (count < most && group + count < groups && !descriptors.HasFlag(group + count, unused) &&
           descriptors.Get(group + count, field) == first + count) {
      ++count;
    }
    volume.ReadBlocks(first, count, buffer.data());
    for (uint32_t i = 0; i < count; ++i) use(group + i, buffer.data() + uint64_t{i} * block_size);
    group += count;
  }
}

}  // namespace

// Marks the heads of all groups first and then lets each bitmap and inode table claim its place,
// so a collision with a head or with an earlier claim is noticed.
Bitmap CollectMetadata(const ExtVolume& volume) {
  const ext::Geometry& geometry = volume.geometry();
  const GroupDescriptors& descriptors = volume.descriptors();
  Bitmap metadata(geometry.block_count);
  metadata.SetRange(0, geometry.first_data_block, true);
  // First, so that nothing can take the place of a group's head.
  for (uint32_t group = 0; group < geometry.group_count; ++group) {
    const uint64_t start = geometry.GroupStart(group);
    const uint32_t head = geometry.Head(group).BlockCount();
    // A longer head would run into the next group.
    if (head > geometry.GroupSize(group)) throw CorruptGroupDescriptor(Here());
    metadata.SetRange(start, start + head, true);
  }
  // With flexible groups, a group's bitmaps and table may lie in another group, so the bounds
  // widen to the whole volume.
  const bool anywhere = volume.superblock().Has(ext::kFlexibleGroups);
  for (uint32_t group = 0; group < geometry.group_count; ++group) {
    const uint64_t start = anywhere ? geometry.first_data_block : geometry.GroupStart(group);
    const uint64_t end = anywhere ? geometry.block_count : start + geometry.GroupSize(group);
    const auto claim = [&](descriptor::BlockField field, uint64_t count) {
      const uint64_t first = descriptors.Get(group, field);
      // The length is compared with `end - first`, not added to `first`, so a huge value from the
      // descriptor cannot wrap; the tests before it keep that difference above 0.
      if (first < start || first >= end || count > end - first ||
          !metadata.ClaimRange(first, first + count)) {
        throw CorruptGroupDescriptor(Here());
      }
    };
    claim(descriptor::kBlockBitmap, 1);
    claim(descriptor::kInodeBitmap, 1);
    claim(descriptor::kInodeTable, geometry.InodeTableBlocks());
  }
  // This block belongs to no group's descriptor, so it is claimed by itself, after the other
  // structures.
  if (volume.superblock().Has(ext::kMountGuard)) {
    const uint64_t block = volume.superblock().Get(ext::superblock::kMountGuardBlock);
    if (block >= geometry.block_count || !metadata.ClaimRange(block, block + 1)) {
      throw CorruptGroupDescriptor(Here());
    }
  }
  return metadata;
}

Bitmap ReadBlockBitmaps(ExtVolume& volume, const Bitmap& metadata) {
  const ext::Geometry& geometry = volume.geometry();
  Bitmap used(geometry.block_count);
  used.SetRange(0, geometry.first_data_block, true);
  ForEachBitmap(volume, descriptor::kBlockBitmap, descriptor::kBlockBitmapUnused,
                [&](uint32_t group, const uint8_t* bits) {
                  const uint64_t size = geometry.GroupSize(group);
                  // A short last group leaves bits without blocks, and these must all be set. With
                  // 32768 blocks per group and 1000 in the last, 31768 bits are checked.
                  const uint64_t behind = geometry.blocks_per_group - size;
                  if (CountSetBitsInRange(bits, size, size + behind) != behind) {
                    throw CorruptBlockBitmap(Here());
                  }
                  AddBits(used, geometry.GroupStart(group), bits, size);
                });
  const uint32_t reserved =
      volume.superblock().Has(ext::kResizeInode)
          ? volume.superblock().Get(ext::superblock::kReservedDescriptorBlocks)
          : 0;
  // Groups passed over above have no bitmap to read, so their part is made up from the metadata.
  for (uint32_t group = 0; group < geometry.group_count; ++group) {
    if (!volume.descriptors().HasFlag(group, descriptor::kBlockBitmapUnused)) continue;
    const uint64_t start = geometry.GroupStart(group);
    const uint64_t end = start + geometry.GroupSize(group);
    for (const BitRun run : metadata.Runs(start, end)) {
      used.SetRange(run.from, run.to, true);
    }
    // Room behind the descriptors, for those of groups to come.
    if (geometry.HasSuperblockCopy(group)) {
      const uint64_t head = start + geometry.Head(group).BlockCount();
      // This room is not part of the metadata and has to be marked here, or it would look free. It
      // is cut off at the end of the group.
      used.SetRange(head, std::min(head + reserved, end), true);
    }
  }
  return used;
}

// Both readers of inodes can rely on the result not exceeding the group: a larger count of unused
// ones is refused before the subtraction could wrap. 8192 inodes with 8000 unused leave 192.
uint32_t CountInodesToRead(const ExtVolume& volume, uint32_t group) {
  const uint32_t inodes = volume.geometry().inodes_per_group;
  const GroupDescriptors& descriptors = volume.descriptors();
  if (descriptors.HasFlag(group, descriptor::kInodeBitmapUnused)) return 0;
  const uint32_t unused = descriptors.Get(group, descriptor::kUnusedInodes);
  if (unused > inodes) throw CorruptGroupDescriptor(Here());
  return inodes - unused;
}

Bitmap ReadInodeBitmaps(ExtVolume& volume) {
  const uint32_t inodes = volume.geometry().inodes_per_group;
  Bitmap used(volume.geometry().InodeCount());
  ForEachBitmap(volume, descriptor::kInodeBitmap, descriptor::kInodeBitmapUnused,
                [&](uint32_t group, const uint8_t* bits) {
                  // Behind the part that may be in use, no bit up to the group's last inode may be
                  // set.
                  if (CountSetBitsInRange(bits, CountInodesToRead(volume, group), inodes) != 0) {
                    throw CorruptInodeBitmap(Here());
                  }
                  AddBits(used, uint64_t{group} * inodes, bits, inodes);
                });
  return used;
}

namespace {

// A bitmap block with the bits [from, to) of `bits`; everything behind them counts as used.
void FillBitmapBlock(const Bitmap& bits, uint64_t from, uint64_t to, std::span<uint8_t> block) {
  // The order matters: all bits are set, then the group's own part is cleared, then its used runs
  // are set again. For a group of 1000 blocks, the bits from 1000 on stay set.
  std::ranges::fill(block, 0xff);
  ClearBitRange(block.data(), 0, to - from);
  for (const BitRun run : bits.Runs(from, to)) {
    SetBitRange(block.data(), run.from - from, run.to - from);
  }
}

// Whether nothing of the group is in use but what belongs to it, so that its bitmap can be made up
// by whoever needs it. The rules for groups with copies of the superblock are others, and the last
// group never has the flag.
bool HoldsOnlyItself(const ExtVolume& volume, uint32_t group, uint64_t used) {
  const ext::Geometry& geometry = volume.geometry();
  if (geometry.HasSuperblockCopy(group) || group + 1 == geometry.group_count) return false;
  const uint64_t start = geometry.GroupStart(group);
  uint64_t own = geometry.Head(group).BlockCount();
  // With flexible groups, a bitmap or table may lie partly or wholly elsewhere, so just the blocks
  // inside this group count.
  const auto count_inside = [&](descriptor::BlockField field, uint64_t length) {
    const uint64_t first = volume.descriptors().Get(group, field);
    const uint64_t from = std::max(first, start);
    const uint64_t to = std::min(first + length, start + geometry.GroupSize(group));
    if (from < to) own += to - from;
  };
  count_inside(descriptor::kBlockBitmap, 1);
  count_inside(descriptor::kInodeBitmap, 1);
  count_inside(descriptor::kInodeTable, geometry.InodeTableBlocks());
  // Contents, or structures of other groups that lie here, make `used` larger than `own`, and the
  // bitmap then has to be written.
  return used == own;
}

// Writes one group at a time and adds up what is free, so the sums are complete once each group
// was written exactly once. One block buffer serves both kinds of bitmap.
class BitmapWriter {
 public:
  BitmapWriter(ExtVolume& volume, const Bitmap& used_blocks, const Bitmap& used_inodes)
      : volume_(volume),
        used_blocks_(used_blocks),
        used_inodes_(used_inodes),
        block_(volume.block_size()) {}

  void Write(uint32_t group) {
    // Inodes go first, because a block bitmap may be left out only for a group without inodes in
    // use.
    const bool is_empty = WriteInodes(group);
    WriteBlocks(group, is_empty);
  }

  uint64_t free_blocks() const { return free_blocks_; }
  uint32_t free_inodes() const { return free_inodes_; }

 private:
  // Answers whether no inode is in use.
  bool WriteInodes(uint32_t group) {
    GroupDescriptors& descriptors = volume_.descriptors();
    const uint32_t count = volume_.geometry().inodes_per_group;
    const uint64_t first = uint64_t{group} * count;
    const auto free =
        static_cast<uint32_t>(count - used_inodes_.CountSetBits(first, first + count));
    free_inodes_ += free;
    descriptors.Set(group, descriptor::kFreeInodes, free);
    // Without support for flags, no group counts as unused, and both of its bitmaps get written.
    const bool is_unused = free == count && descriptors.HasFlags();
    if (descriptors.HasFlags()) {
      // Either the whole table is unused or none of it is claimed to be; CountInodesToRead then
      // gives 0 or the full number.
      descriptors.Set(group, descriptor::kUnusedInodes, is_unused ? count : 0);
      descriptors.SetFlag(group, descriptor::kInodeBitmapUnused, is_unused);
    }
    if (!is_unused) {
      FillBitmapBlock(used_inodes_, first, first + count, block_);
      volume_.WriteBlocks(descriptors.Get(group, descriptor::kInodeBitmap), 1, block_.data());
    }
    return is_unused;
  }

  void WriteBlocks(uint32_t group, bool is_empty) {
    GroupDescriptors& descriptors = volume_.descriptors();
    const uint64_t start = volume_.geometry().GroupStart(group);
    const uint64_t end = start + volume_.geometry().GroupSize(group);
    const uint64_t used = used_blocks_.CountSetBits(start, end);
    free_blocks_ += end - start - used;
    descriptors.Set(group, descriptor::kFreeBlocks, static_cast<uint32_t>(end - start - used));
    // The flag is set or cleared either way, so that one left from before cannot hide the bitmap
    // written below.
    const bool is_unused = is_empty && HoldsOnlyItself(volume_, group, used);
    descriptors.SetFlag(group, descriptor::kBlockBitmapUnused, is_unused);
    if (is_unused) return;
    FillBitmapBlock(used_blocks_, start, end, block_);
    volume_.WriteBlocks(descriptors.Get(group, descriptor::kBlockBitmap), 1, block_.data());
  }

  ExtVolume& volume_;
  const Bitmap& used_blocks_;
  const Bitmap& used_inodes_;
  AlignedBuffer block_;
  uint64_t free_blocks_ = 0;
  uint32_t free_inodes_ = 0;
};

}  // namespace

// Needs at least one used block, for the search for the last one. The descriptors must already
// name the inode tables too, since HoldsOnlyItself looks them up.
void WriteBitmaps(ExtVolume& volume, const Bitmap& used_blocks, const Bitmap& used_inodes) {
  BitmapWriter writer(volume, used_blocks, used_inodes);
  for (uint32_t group = 0; group < volume.geometry().group_count; ++group) writer.Write(group);
  volume.superblock().Set(ext::superblock::kFreeBlocks, writer.free_blocks());
  volume.superblock().Set(ext::superblock::kFreeInodes, writer.free_inodes());
  const uint64_t last = used_blocks.FindNthSetBit(0, used_blocks.CountSetBits() - 1);
  // The last used block counts in full: if it is block 999 and a block has 8 sectors, the result
  // is 8000.
  volume.partition().info().smallest_sector_count = (last + 1) * volume.BlockSectors();
}

}  // namespace resizer
