/*
 * Reads inode tables in large pieces and hands each record to a callback, finds the parts of a
 * table that matter, and clears others. ForEachInode reads each group's table up to the count from
 * CountInodesToRead, whereas ForEachInodeIn reads just the runs that FindTableBlocks finds for a
 * bitmap; both pass them to a TableReader, which reuses one buffer for all groups. Blocks are
 * counted from the start of a group's table, but the inode numbers given to callbacks run over the
 * whole volume.
 */
#include "fs_processors/ext/inode_tables.h"

#include <algorithm>

#include "fs_processors/ext/volume_bitmaps.h"
#include "kernel/rounding.h"

namespace resizer {

namespace {

constexpr uint64_t kBufferSize = 1 << 20;

class TableReader {
 public:
  // The buffer holds at least one block; otherwise `most` would be 0 for larger blocks and Read
  // would never get ahead.
  explicit TableReader(ExtVolume& volume)
      : volume_(volume), buffer_(std::max<uint64_t>(kBufferSize, volume.block_size())) {}

  // Blocks `run` of the group's table; inodes from `end` of the group on are left out.
  void Read(uint32_t group, BitRun run, uint32_t end, const UseInode& use) {
    const ext::Geometry& geometry = volume_.geometry();
    const uint64_t table = volume_.descriptors().Get(group, ext::descriptor::kInodeTable);
    const uint64_t most = buffer_.size() / geometry.block_size;
    while (run.length() > 0) {
      const uint64_t count = std::min(most, run.length());
      volume_.ReadBlocks(table + run.from, count, buffer_.data());
      const uint64_t first = run.from * geometry.InodesPerBlock();
      // The last block can hold inodes from `end` on. With 16 per block and an end of 20, two
      // blocks are read but only the inodes 0 to 19 are used.
      const uint64_t behind = std::min<uint64_t>(first + count * geometry.InodesPerBlock(), end);
      for (uint64_t i = first; i < behind; ++i) {
        use(static_cast<uint32_t>(uint64_t{group} * geometry.inodes_per_group + i),
            buffer_.data() + (i - first) * geometry.inode_size);
      }
      run.from += count;
    }
  }

 private:
  ExtVolume& volume_;
  AlignedBuffer buffer_;
};

}  // namespace

void ForEachInode(ExtVolume& volume, const UseInode& use) {
  const ext::Geometry& geometry = volume.geometry();
  TableReader reader(volume);
  for (uint32_t group = 0; group < geometry.group_count; ++group) {
    const uint32_t end = CountInodesToRead(volume, group);
    const uint64_t blocks = DivideUp(end, geometry.InodesPerBlock());
    reader.Read(group, {0, blocks}, end, use);
  }
}

void ForEachInodeIn(ExtVolume& volume, const Bitmap& inodes, const UseInode& use) {
  const ext::Geometry& geometry = volume.geometry();
  TableReader reader(volume);
  // A block read for one marked inode holds its neighbours too, which are left out here.
  const auto use_marked = [&](uint32_t inode, const uint8_t* record) {
    if (inodes.Test(inode)) use(inode, record);
  };
  for (uint32_t group = 0; group < geometry.group_count; ++group) {
    for (BitRun run = FindTableBlocks(geometry, inodes, group, 0); run.length() > 0;
         run = FindTableBlocks(geometry, inodes, group, run.to)) {
      reader.Read(group, run, geometry.inodes_per_group, use_marked);
    }
  }
}

BitRun FindTableBlocks(const ext::Geometry& geometry, const Bitmap& inodes, uint32_t group,
                       uint64_t block) {
  const uint64_t start = uint64_t{group} * geometry.inodes_per_group;
  const uint64_t end = start + geometry.inodes_per_group;
  const uint32_t per_block = geometry.InodesPerBlock();
  const BitRun first = inodes.FindSetRun(start + block * per_block, end);
  if (first.length() == 0) return {};
  // `to` lies behind the last inode, hence the - 1 before the division: with 16 per block, a run
  // that ends at 16 stays within block 0.
  BitRun run = {(first.from - start) / per_block, (first.to - 1 - start) / per_block + 1};
  // Joins runs of inodes whose blocks touch. With 16 per block and the inodes 5, 20 and 70 marked,
  // 5 gives block 0, 20 extends the run to block 1, and 70 in block 4 leaves a gap, so the answer
  // is {0, 2}.
  for (;;) {
    const BitRun next = inodes.FindSetRun(start + run.to * per_block, end);
    if (next.length() == 0 || (next.from - start) / per_block > run.to) return run;
    run.to = (next.to - 1 - start) / per_block + 1;
  }
}

void ClearTable(ExtVolume& volume, uint32_t group, BitRun blocks) {
  // At least 1, as the loop below would not end with a count of 0 when a block is larger than the
  // buffer size.
  const uint64_t most = std::max<uint64_t>(1, kBufferSize / volume.block_size());
  const AlignedBuffer zeros(std::min(most, blocks.length()) * volume.block_size());
  const uint64_t table = volume.descriptors().Get(group, ext::descriptor::kInodeTable);
  while (blocks.length() > 0) {
    const uint64_t count = std::min(most, blocks.length());
    volume.WriteBlocks(table + blocks.from, count, zeros.data());
    blocks.from += count;
  }
}

}  // namespace resizer
