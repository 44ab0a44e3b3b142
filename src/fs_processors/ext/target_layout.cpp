/*
 * Works out the sizes of an ext file system step by step; nothing is read from or written to a
 * volume here. The steps pass their figures on through geometry_, features_ and the needed_
 * counts, so each relies on those run before it. Features settle first, then the block size, then
 * what contents and journal take up. After that a number of blocks and groups is sought that holds
 * it all. Trials overwrite the sizes in geometry_, and the one that succeeds stays there for the
 * superblock, which is filled last and read back as a check.
 */
#include "fs_processors/ext/target_layout.h"

#include <algorithm>
#include <bit>
#include <numeric>
#include <optional>

#include "fs_formats/ext/extent_tree.h"
#include "fs_formats/ext/group_descriptor.h"
#include "fs_formats/ext/indirect_blocks.h"
#include "fs_formats/ext/inode.h"
#include "fs_processors/errors.h"
#include "fs_processors/ext/ext_kinds.h"
#include "kernel/rounding.h"

namespace resizer {

namespace superblock = ext::superblock;

namespace {

constexpr uint32_t kReservedInodes = 10;
constexpr uint32_t kLostAndFound = 11;  // so many inodes a new file system uses
constexpr uint32_t kSmallestJournal = 1024;
constexpr uint32_t kMostInGroup = 65528;
constexpr uint64_t kMostBlocks = 0xfffffffc;

// Holds the parameters by reference and the source's figures by pointer, so it must not outlive
// the call that made it. Run moves the target out and is meant to be called once.
class Layout {
 public:
  Layout(FileSystemKind kind, const ResizeParameters& parameters, uint64_t sectors,
         uint32_t sector_size, const ExtSource* source)
      : kind_(kind),
        parameters_(parameters),
        sectors_(sectors),
        sector_size_(sector_size),
        source_(source ? source->info : nullptr),
        source_kind_(source ? source->kind : FileSystemKind::kNone) {
    // Copied before any step runs: ChooseBlockSize reads the first inode from it, and
    // FillSuperblock replaces only some fields.
    if (source && source->superblock) target_.superblock = *source->superblock;
  }

  ExtTarget Run() {
    if (source_) CheckSource();
    ChooseFeatures();
    ChooseBlockSize();
    CountContents();
    PlanJournal();
    // With blocks of 4096 bytes and sectors of 512, 8 sectors make a block; a rest that fills no
    // block stays unused.
    const uint64_t blocks = std::min(sectors_ / (geometry_.block_size / sector_size_), kMostBlocks);
    // At least one block has to lie behind the first data block, or SetSize would count no groups
    // or wrap in its subtraction.
    if (blocks <= geometry_.first_data_block) throw FormatImpossible(Here());
    const bool fits = parameters_.smallest_size ? FitSmallest(blocks) : Fit(blocks);
    if (!fits) {
      if (source_) throw ResizeImpossible(Here());
      throw FormatImpossible(Here());
    }
    // At the smallest size the journal stays as planned, since growth lives on free blocks.
    if (!parameters_.smallest_size) GrowJournal();
    FillSuperblock();
    return std::move(target_);
  }

 private:
  bool IsJournaled(FileSystemKind kind) const { return kind != FileSystemKind::kExt2; }
  bool SourceHasJournal() const { return source_ && source_->journal_blocks > 0; }

  // An ext2 or ext3 source may become any ext kind, but ext4 can only stay ext4.
  void CheckSource() const {
    const bool is_ext = TraitsOf(source_kind_).family == FileSystemFamily::kExt;
    if (!is_ext || (source_kind_ == FileSystemKind::kExt4 && kind_ != FileSystemKind::kExt4)) {
      throw ResizeImpossible(Here());
    }
  }

  void ChooseFeatures() {
    const uint32_t defaults = GetDefaultExtFeatures(kind_);
    uint32_t features = defaults;
    if (source_) {
      features = source_->feature_flags & ext_features::kCopied;
      if (source_->ext.has_large_files) features |= ext_features::kLargeFiles;
      // Without a feature of its own it would be taken for the kind before.
      if (kind_ == FileSystemKind::kExt4 && source_kind_ != kind_) {
        features |= defaults & ext_features::kOfExt4;
      }
    }
    // Bits that the mask selects and that differ from the present choice; flipping just these
    // takes them over from the parameters. With features 0110, wanted 0011 and mask 0001,
    // `changed` is 0001 and the result 0111.
    const uint32_t changed = (parameters_.ext_features ^ features) & parameters_.ext_feature_mask &
                             ext_features::kChosen;
    // Files that use them cannot do without.
    if (source_ && (changed & source_->feature_flags & ext_features::kExtents) != 0) {
      throw ResizeImpossible(Here());
    }
    features_ = features ^ changed;
    if (kind_ != FileSystemKind::kExt4 && (features_ & ext_features::kOfExt4) != 0) {
      throw ResizeImpossible(Here());
    }
  }

  void ChooseBlockSize() {
    constexpr uint64_t kSmall = uint64_t{512} << 20;
    const uint64_t wanted = uint64_t{parameters_.cluster_size} * sector_size_;
    uint64_t size = wanted;
    if (source_) {
      size = uint64_t{source_->block_size} * source_->sector_size;
      // The source's block size is kept: a request may repeat it but not change it, and it has to
      // be whole sectors of the target.
      if (size % sector_size_ != 0 || (wanted != 0 && wanted != size)) {
        throw ResizeImpossible(Here());
      }
      geometry_.inode_size = source_->record_size;
    } else {
      if (size == 0) {
        const bool small = parameters_.smallest_size || sectors_ * sector_size_ < kSmall;
        size = small ? 1024 : 4096;
        const uint64_t least = uint64_t{parameters_.smallest_cluster_size} * sector_size_;
        // A wish for larger blocks counts only as a power of two up to 4096: 4 sectors of 512
        // bytes turn 1024 into 2048, while 3 sectors are ignored.
        if (std::has_single_bit(least) && least > size && least <= 4096) size = least;
        size = std::max<uint64_t>(size, sector_size_);
      }
      geometry_.inode_size = kind_ == FileSystemKind::kExt2 ? 128 : 256;
    }
    if (!std::has_single_bit(size) || size < 1024 || size > 8192) throw FormatImpossible(Here());
    geometry_.block_size = static_cast<uint32_t>(size);
    // Inodes must fill a block without a rest, as the table arithmetic works with InodesPerBlock.
    if (geometry_.inode_size < ext::inode::kSmallestSize ||
        geometry_.block_size % geometry_.inode_size != 0) {
      throw ResizeImpossible(Here());
    }
    // The superblock starts at byte 1024, which is block 1 when blocks have 1024 bytes and lies
    // inside block 0 when they are larger.
    geometry_.first_data_block = size == 1024 ? 1 : 0;
    const uint32_t first_inode = target_.superblock.Get(superblock::kFirstInode);
    geometry_.reserved_inodes = first_inode > 0 ? first_inode - 1 : kReservedInodes;
    // One bitmap block has to cover the group: 4096 bytes give 32768 blocks, while 8192 bytes
    // would give 65536, which the cap brings down to 65528.
    geometry_.blocks_per_group = std::min(8 * geometry_.block_size, kMostInGroup);
    geometry_.sparse_copies = (features_ & ext_features::kSparseCopies) != 0;
    geometry_.descriptor_size = (features_ & ext_features::k64Bit) != 0
                                    ? ext::descriptor::kLargeSize
                                    : ext::descriptor::kSmallSize;
    if ((features_ & ext_features::kFlexibleGroups) != 0) geometry_.groups_per_flex = 16;
  }

  void CountContents() {
    needed_blocks_ = 2;  // the root and lost+found
    needed_inodes_ = kLostAndFound;
    if (!source_) return;
    needed_blocks_ = source_->ext.used_data_blocks;
    if (source_->record_count < source_->free_records) throw ResizeImpossible(Here());
    needed_inodes_ =
        std::max<uint64_t>(source_->record_count - source_->free_records, kLostAndFound);
    // The source's count includes its journal, which ext2 does without. The minimum keeps the
    // subtraction from wrapping.
    if (!IsJournaled(kind_)) {
      needed_blocks_ -=
          std::min<uint64_t>(needed_blocks_, source_->ext.journal_blocks_with_indirect);
    }
    if ((features_ & ext_features::kExtents) != 0) {
      // The depth is that of one file holding all the blocks, as deep as a tree could get.
      deepest_tree_ = ext::MeasureExtentTree(needed_blocks_, geometry_.block_size).depth;
    }
  }

  void PlanJournal() {
    // An ext4 source without a journal stays without one, whereas ext2 and ext3 sources get a new
    // one if the target is journaled.
    const bool keeps_none = source_ && source_kind_ == FileSystemKind::kExt4;
    if (IsJournaled(kind_) && !SourceHasJournal() && !keeps_none) SetJournal(kSmallestJournal);
  }

  uint32_t CountMapping(uint32_t blocks) const {
    return static_cast<uint32_t>(CountMappingBlocks(blocks, geometry_.block_size,
                                                    (features_ & ext_features::kExtents) != 0));
  }

  // Takes the former journal out of needed_blocks_ before adding the new one, so it can be called
  // again with another size. At the first call both former figures are 0.
  void SetJournal(uint32_t blocks) {
    needed_blocks_ -= target_.new_journal_blocks + target_.new_journal_mapping;
    target_.new_journal_blocks = blocks;
    target_.new_journal_mapping = CountMapping(blocks);
    needed_blocks_ += target_.new_journal_blocks + target_.new_journal_mapping;
  }

  // A larger journal is faster. It may take what is free.
  void GrowJournal() {
    // Tries 4096 and then 2048 blocks, with 8192 before them from 262144 blocks on; if none fits,
    // the planned journal stays. The geometry is settled by now, so needed_blocks_ rises by just
    // what free_blocks loses.
    if (target_.new_journal_blocks == 0 || geometry_.block_count < 32768) return;
    const uint32_t now = target_.new_journal_blocks + target_.new_journal_mapping;
    for (uint32_t size = geometry_.block_count < 262144 ? 4096 : 8192; size > kSmallestJournal;
         size /= 2) {
      const uint64_t more = uint64_t{size} + CountMapping(size) - now;
      if (more > target_.free_blocks) continue;
      SetJournal(size);
      target_.free_blocks -= more;
      return;
    }
  }

  // A group's inodes fill whole blocks and whole bytes of its bitmap.
  uint32_t TableUnit() const { return 8 / std::gcd(8u, geometry_.InodesPerBlock()); }
  // A group's inodes must fit one bitmap block, too. With blocks of 8192 bytes and inodes of 256,
  // 32 to a block, 65528 / 32 gives a table of 2047 blocks.
  uint64_t LargestTable() const {
    const uint64_t most =
        std::min(8 * geometry_.block_size, kMostInGroup) / geometry_.InodesPerBlock();
    return most / TableUnit() * TableUnit();
  }
  // Table blocks per group so that the groups together hold needed_inodes_. 11 inodes at 4 to a
  // block need 3 blocks; in a single group, the unit of 2 makes that 4.
  uint64_t SmallestTable(uint64_t groups) const {
    const uint64_t blocks = DivideUp(needed_inodes_, geometry_.InodesPerBlock());
    return DivideUp(DivideUp(blocks, groups), TableUnit()) * TableUnit();
  }
  // The block size drops out: 32768 blocks of 4096 bytes at 8192 bytes per inode want 16384
  // inodes, which at 256 bytes each fill 32768 * 256 / 8192 = 1024 blocks. The lower bound keeps
  // the divisor above 0 and, for a new file system, the wish at one inode per block at most.
  uint64_t WantedTable(uint64_t group_blocks) const {
    uint64_t bytes_per_inode = parameters_.bytes_per_inode;
    if (bytes_per_inode == 0) bytes_per_inode = source_ ? source_->bytes_per_inode : 8192;
    bytes_per_inode = std::max<uint64_t>(bytes_per_inode, source_ ? 1 : geometry_.block_size);
    return group_blocks * geometry_.inode_size / bytes_per_inode / TableUnit() * TableUnit();
  }

  // `table` counts blocks per group. The last group may be short: 20000 blocks, with first data
  // block 1 and 8192 to a group, make 3 groups.
  void SetSize(uint64_t blocks, uint64_t table) {
    geometry_.block_count = blocks;
    geometry_.group_count = static_cast<uint32_t>(
        DivideUp(blocks - geometry_.first_data_block, geometry_.blocks_per_group));
    geometry_.inodes_per_group = static_cast<uint32_t>(table * geometry_.InodesPerBlock());
    geometry_.descriptor_blocks =
        static_cast<uint32_t>(DivideUp(geometry_.group_count, geometry_.DescriptorsPerBlock()));
  }

  // What a group has room for besides its head, bitmaps and at least one more block.
  uint64_t RoomForTable(uint32_t group) const {
    const uint64_t others = geometry_.Head(group).BlockCount() + uint64_t{3};
    // Yields 0 instead of wrapping when the group is too short even for these.
    return std::max(geometry_.GroupSize(group), others) - others;
  }
  // The first group has the longest head, and the last one may be short.
  uint64_t RoomForTable() const {
    return std::min(RoomForTable(0), RoomForTable(geometry_.group_count - 1));
  }

  // All that the layout has to hold. Groups part what was in one piece: where files have extents,
  // these fall apart there, and each piece more may cost a block on every level of a file's tree.
  uint64_t CountUsed() const {
    return geometry_.CountFixedMetadata() + needed_blocks_ +
           uint64_t{geometry_.group_count - 1} * deepest_tree_;
  }

  // Prefers to use all blocks. If that fails, as when the last group is too short for its table,
  // it tries whole groups alone, from the largest number down, and leaves the rest unused. Only
  // then may the tables shrink, again with all blocks.
  bool Fit(uint64_t blocks) {
    SetSize(blocks, 0);
    if (FitTables(blocks, false)) return true;
    for (uint32_t groups = geometry_.group_count - 1; groups > 0; --groups) {  // whole ones
      if (FitTables(geometry_.GroupStart(groups), false)) return true;
    }
    return FitTables(blocks, true);
  }

  // `may_shrink`: inode tables smaller than wanted are better than nothing.
  bool FitTables(uint64_t blocks, bool may_shrink) {
    SetSize(blocks, 0);
    const uint32_t groups = geometry_.group_count;
    const uint64_t least = SmallestTable(groups);
    // Taken with tables of 0 blocks, so that their size can be weighed against what remains.
    const uint64_t used = CountUsed();
    if (least > LargestTable() || used + least * groups > blocks) return false;
    uint64_t most = std::min((blocks - used) / groups, LargestTable());
    if (may_shrink) most = std::min(most, RoomForTable());
    most = most / TableUnit() * TableUnit();
    // std::clamp below needs its bounds in order.
    if (least > most) return false;
    const uint64_t wanted = WantedTable(std::min<uint64_t>(geometry_.blocks_per_group, blocks));
    SetSize(blocks, std::clamp(wanted, least, most));
    // Enough space in total is not enough: the table must also fit into the first and the last
    // group.
    if (geometry_.InodeTableBlocks() > RoomForTable()) return false;
    target_.free_blocks = blocks - CountUsed();
    return true;
  }

  // Adds one group at a time until the contents fit. Tables and fixed metadata depend on the
  // number of groups, so they are worked out anew each time. A table too large for a group is a
  // reason to go on, since more groups share the inodes.
  bool FitSmallest(uint64_t most) {
    for (uint64_t groups = 1;; ++groups) {
      const uint64_t start = geometry_.first_data_block + (groups - 1) * geometry_.blocks_per_group;
      if (start >= most) return false;
      const uint64_t end = std::min(start + geometry_.blocks_per_group, most);
      const uint64_t table = SmallestTable(groups);
      if (table > LargestTable()) continue;
      SetSize(end, table);
      // The last group needs its head, table, two bitmaps and one more block, even if the contents
      // would end before it.
      const uint64_t own = geometry_.Head(geometry_.group_count - 1).BlockCount() + table + 3;
      const uint64_t blocks = std::max(CountUsed(), start + own);
      if (blocks > end) continue;
      // `blocks` lies behind `start` and not behind `end`, so the number of groups stays the same.
      SetSize(blocks, table);
      if (table > RoomForTable()) continue;
      target_.free_blocks = blocks - CountUsed();
      return true;
    }
  }

  void FillSuperblock() {
    ext::Superblock& to = target_.superblock;
    // Comes first, since the tests for k64Bit and kFlexibleGroups below read what it sets.
    SetExtFeatures(features_, to);
    // These fields may have come with the source's superblock and tell of its state, which the
    // target does not share.
    to.Set(ext::kNeedsRecovery, false);
    to.Set(ext::kMountGuard, false);
    to.Set(superblock::kMountGuardBlock, uint64_t{0});
    to.Set(superblock::kReservedDescriptorBlocks, uint16_t{0});
    to.Set(superblock::kFirstOrphan, 0u);
    to.Set(superblock::kMountCount, uint16_t{0});
    to.Set(ext::kJournal, IsJournaled(kind_) && (SourceHasJournal() || target_.new_journal_blocks));
    to.Set(superblock::kInodeCount, geometry_.InodeCount());
    to.Set(superblock::kBlockCount, geometry_.block_count);
    to.Set(superblock::kFirstDataBlock, geometry_.first_data_block);
    // Stored as the power of two by which 1024 is multiplied: 4096 ends in 12 zero bits, which
    // gives 2.
    const uint32_t log_size = std::countr_zero(geometry_.block_size) - 10;
    to.Set(superblock::kLogBlockSize, log_size);
    to.Set(superblock::kLogClusterSize, log_size);
    to.Set(superblock::kBlocksPerGroup, geometry_.blocks_per_group);
    to.Set(superblock::kClustersPerGroup, geometry_.blocks_per_group);
    to.Set(superblock::kInodesPerGroup, geometry_.inodes_per_group);
    to.Set(superblock::kMagic, superblock::kMagicValue);
    to.Set(superblock::kState, superblock::kClean);
    to.Set(superblock::kRevision, 1u);
    to.Set(superblock::kFirstInode, geometry_.reserved_inodes + 1);
    to.Set(superblock::kInodeSize, static_cast<uint16_t>(geometry_.inode_size));
    if (to.Has(ext::k64Bit)) {
      to.Set(superblock::kDescriptorSize, static_cast<uint16_t>(geometry_.descriptor_size));
    }
    if (to.Has(ext::kFlexibleGroups)) {
      to.Set(superblock::kLogGroupsPerFlex,
             static_cast<uint8_t>(std::countr_zero(geometry_.groups_per_flex)));
    }
    if (source_) {
      // As large a part as it was.
      const auto reserved =
          static_cast<uint64_t>(static_cast<long double>(to.Get(superblock::kReservedBlocks)) *
                                geometry_.block_count / source_->block_count);
      // 5000 reserved of 100000 blocks become 2500 of 50000, unless fewer are free.
      to.Set(superblock::kReservedBlocks, std::min(reserved, target_.free_blocks));
    }
    target_.free_inodes = static_cast<uint32_t>(geometry_.InodeCount() - needed_inodes_);
    target_.geometry = geometry_;
    // Whoever reads the superblock must arrive at the very geometry used here, so a size set
    // wrongly above shows before the target is handed out.
    if (ext::ReadGeometry(to) != geometry_) {
      ThrowInternalError(Here(), "Internal error: ext2fs parameters are incorrectly calculated");
    }
  }

  const FileSystemKind kind_;
  const ResizeParameters& parameters_;
  const uint64_t sectors_;
  const uint32_t sector_size_;
  const PartitionInfo* const source_;
  const FileSystemKind source_kind_;

  uint32_t features_ = 0;
  // Contents and the blocks that map them, a new journal included, but not the fixed metadata,
  // which CountUsed adds.
  uint64_t needed_blocks_ = 0;
  uint64_t needed_inodes_ = 0;
  uint32_t deepest_tree_ = 0;  // that a file of the source can have
  ext::Geometry geometry_;
  ExtTarget target_{};
};

}  // namespace

ExtTarget LayOutTarget(FileSystemKind kind, const ResizeParameters& parameters, uint64_t sectors,
                       uint32_t sector_size, const ExtSource* source) {
  return Layout(kind, parameters, sectors, sector_size, source).Run();
}

// Where CountIndirectBlocks has no answer, the result is 0.
uint64_t CountMappingBlocks(uint64_t blocks, uint32_t block_size, bool has_extents) {
  return has_extents ? ext::MeasureExtentTree(blocks, block_size).blocks
                     : ext::CountIndirectBlocks(blocks, block_size).value_or(0);
}

// Each set contains the one before: 0x56 has all bits of 0x46, and 0x15056 all of 0x56. Kinds
// other than ext2 and ext3 get the last.
uint32_t GetDefaultExtFeatures(FileSystemKind kind) {
  switch (kind) {
    case FileSystemKind::kExt2:
      return 0x46;
    case FileSystemKind::kExt3:
      return 0x56;
    default:
      return 0x15056;
  }
}

}  // namespace resizer
