#include "fs_processors/ext/selection_fixup.h"

#include <algorithm>

#include "fs_processors/ext/analysis.h"
#include "fs_processors/ext/inode_rules.h"
#include "fs_processors/ext/inode_tables.h"
#include "fs_processors/ext/inode_update.h"
#include "fs_processors/ext/journal.h"
#include "fs_processors/ext/volume_bitmaps.h"

namespace resizer {

namespace descriptor = ext::descriptor;

namespace {

class SelectionFixup {
 public:
  SelectionFixup(ExtVolume& volume, const ExtUsage& usage)
      : volume_(volume),
        usage_(usage),
        keep_([this](uint32_t inode) {
          return usage_.inodes.Test(inode) ? inode : ext_inodes::kNone;
        }),
        chain_(usage, keep_) {}

  void Run() {
    UpdateDirectories();
    UpdateAttributes();
    WriteBitmaps(volume_, usage_.AllBlocks(), usage_.inodes);
    for (uint32_t group = 0; group < volume_.geometry().group_count; ++group) UpdateTable(group);
    chain_.WriteTo(volume_.superblock());
    volume_.WriteAllGroupHeads();
  }

 private:
  void UpdateDirectories() {
    const uint64_t size = volume_.block_size();
    AlignedBuffer block(size);
    const Bitmap& references = usage_.references;
    for (const uint64_t at : references.Positions()) {
      if (!usage_.blocks.Test(at)) continue;  // it maps a file
      volume_.ReadBlocks(at, 1, block.data());
      if (UpdateDirectory(block, keep_)) volume_.WriteBlocks(at, 1, block.data());
    }
  }

  void UpdateAttributes() {
    const Bitmap& changed = usage_.missing_attribute_users.not_zero();
    AlignedBuffer block(volume_.block_size());
    for (const uint64_t at : changed.Positions()) {
      volume_.ReadBlocks(at, 1, block.data());
      UpdateAttributeBlock(usage_, at, block);
      volume_.WriteBlocks(at, 1, block.data());
    }
  }

  void UpdateTable(uint32_t group) {
    GroupDescriptors& descriptors = volume_.descriptors();
    descriptors.Set(group, descriptor::kUsedDirectories, 0);
    if (descriptors.HasFlag(group, descriptor::kInodeBitmapUnused)) {
      return descriptors.SetFlag(group, descriptor::kInodeTableZeroed, false);
    }
    uint64_t done = 0;
    const auto find_next = [&] {
      return FindTableBlocks(volume_.geometry(), usage_.inodes, group, done);
    };
    for (BitRun kept = find_next(); kept.length() > 0; kept = find_next()) {
      ClearTable(volume_, group, {done, kept.from});
      UpdateTable(group, kept);
      done = kept.to;
    }
    EndTable(group, done);
  }

  void UpdateTable(uint32_t group, BitRun blocks) {
    constexpr uint64_t kMost = 1 << 20;
    const ext::Geometry& geometry = volume_.geometry();
    const uint64_t at_once = std::max<uint64_t>(1, kMost / geometry.block_size);
    const uint64_t table = volume_.descriptors().Get(group, descriptor::kInodeTable);
    AlignedBuffer buffer(std::min(at_once, blocks.length()) * geometry.block_size);
    while (blocks.length() > 0) {
      const uint64_t count = std::min(at_once, blocks.length());
      volume_.ReadBlocks(table + blocks.from, count, buffer.data());
      const uint64_t first =
          uint64_t{group} * geometry.inodes_per_group + blocks.from * geometry.InodesPerBlock();
      for (uint64_t i = 0; i < count; ++i) {
        uint8_t* block = buffer.data() + i * geometry.block_size;
        if (UpdateRecords(group, static_cast<uint32_t>(first + i * geometry.InodesPerBlock()),
                          block)) {
          volume_.WriteBlocks(table + blocks.from + i, 1, block);
        }
      }
      blocks.from += count;
    }
  }

  // Behind the last kept inode the table holds nothing, or is marked as never used.
  void EndTable(uint32_t group, uint64_t blocks) {
    const ext::Geometry& geometry = volume_.geometry();
    GroupDescriptors& descriptors = volume_.descriptors();
    if (!descriptors.HasFlags()) {
      return ClearTable(volume_, group, {blocks, geometry.InodeTableBlocks()});
    }
    const uint64_t used = blocks * geometry.InodesPerBlock();
    descriptors.Set(group, descriptor::kUnusedInodes,
                    static_cast<uint32_t>(geometry.inodes_per_group - used));
    descriptors.SetFlag(group, descriptor::kInodeTableZeroed, false);
  }

  // Of one block. Answers whether anything changed.
  bool UpdateRecords(uint32_t group, uint32_t first, uint8_t* block) {
    const ext::Geometry& geometry = volume_.geometry();
    const std::vector<uint8_t> before(block, block + geometry.block_size);
    for (uint32_t i = 0; i < geometry.InodesPerBlock(); ++i) {
      const uint32_t number = first + i;
      uint8_t* record = block + uint64_t{i} * geometry.inode_size;
      if (!usage_.inodes.Test(number)) {
        std::fill_n(record, geometry.inode_size, 0);
        continue;
      }
      if (TypeOf(record) == ext::inode::kDirectory) {
        GroupDescriptors& descriptors = volume_.descriptors();
        descriptors.Set(group, descriptor::kUsedDirectories,
                        descriptors.Get(group, descriptor::kUsedDirectories) + 1);
      }
      if (volume_.IsReserved(number) && number != ext_inodes::kRoot) continue;
      UpdateLinks(usage_, number, record);
      chain_.Update(number, record);
    }
    return !std::ranges::equal(before, std::span(block, geometry.block_size));
  }

  ExtVolume& volume_;
  const ExtUsage& usage_;
  const RenumberInode keep_;
  const OrphanChain chain_;
};

}  // namespace

void KeepOnly(ExtVolume& volume, const Bitmap& kept_files) {
  volume.LoadGroupDescriptors();
  const JournalEnd end = ReplayJournal(volume);
  const ExtUsage usage = AnalyzeVolume(volume, {.kept_files = kept_files});
  CommitReplay(volume, end);
  SelectionFixup(volume, usage).Run();
}

}  // namespace resizer
