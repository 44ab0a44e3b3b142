/*
 * Carries a file system from one volume to another, which may lie on the same part of the drive.
 * Run first finds a place for all blocks, then copies them through OrderedCopy, where UpdateBlock
 * adapts them on the way, and then completes inode tables, fragmented trees, journal, bitmaps and
 * group heads. Placing fills `used_` and `moves_`, on which the later steps rely. Where the
 * volumes overlap, inodes with new numbers are put into the source's tables beforehand and travel
 * with these; otherwise they are written one by one after the copy.
 */
#include "fs_processors/ext/copy_pass.h"

#include <algorithm>
#include <map>

#include "fs_formats/ext/journal.h"
#include "fs_processors/errors.h"
#include "fs_processors/ext/block_allocator.h"
#include "fs_processors/ext/block_moves.h"
#include "fs_processors/ext/block_walk.h"
#include "fs_processors/ext/content_update.h"
#include "fs_processors/ext/fragmented_trees.h"
#include "fs_processors/ext/inode_numbers.h"
#include "fs_processors/ext/inode_table_index.h"
#include "fs_processors/ext/inode_tables.h"
#include "fs_processors/ext/metadata_places.h"
#include "fs_processors/ext/new_journal.h"
#include "fs_processors/ext/ordered_copy.h"
#include "fs_processors/ext/volume_bitmaps.h"

namespace resizer {

namespace {

// Blocks of files and attributes, as far as the target takes them.
Bitmap FindContents(ExtVolume& source, const ExtUsage& usage, bool keeps_journal) {
  // Metadata is left out because the target gets its own, placed by PlaceMetadata; inode tables
  // are added again in CopyContents.
  Bitmap contents = usage.AllBlocks();
  contents.Remove(CollectMetadata(source));
  struct Remover : BlockVisitor {
    explicit Remover(Bitmap& from) : blocks(from) {}
    void VisitMapping(uint64_t block, std::span<const uint8_t>) override { blocks.Clear(block); }
    void VisitData(const ext::Extent& run) override {
      blocks.SetRange(run.physical, run.physical + run.length, false);
    }
    Bitmap& blocks;
  } remover(contents);
  // ContentUpdate::UpdateInode clears or empties these same inodes. Both lists have to agree, or a
  // record would name blocks that were never copied.
  std::vector<uint32_t> dropped = {ext_inodes::kBadBlocks, ext_inodes::kResize};
  if (!keeps_journal && source.JournalInode() != ext_inodes::kNone) {
    dropped.push_back(source.JournalInode());
  }
  for (const uint32_t inode : dropped) {
    const std::vector<uint8_t> record = source.CopyInode(inode);
    BlockWalker(source).Walk(record.data(), remover);
  }
  return contents;
}

// In blocks; only on a shared drive a block that stays has another number.
int64_t FindShift(const CopyRequest& request) {
  if (!request.overlap) return 0;
  // With the source at sector 4096, the target at 2048 and 8 sectors in a block, the shift is 256:
  // source block 0 is target block 256. It is negative when the target starts behind the source.
  const auto distance = static_cast<int64_t>(request.source.partition().info().start_sector -
                                             request.target.partition().info().start_sector);
  return distance / request.source.BlockSectors();
}

// Serves for one Run: the directory counts in `update_` add up and are not reset.
class CopyPass {
 public:
  // Members are built in the order of their declaration, and `contents_` and `numbers_` are needed
  // early. `update_` holds a reference to `moves_`, which is still empty here and gets its
  // contents in PlaceAll.
  explicit CopyPass(const CopyRequest& request)
      : source_(request.source),
        target_(request.target),
        request_(request),
        shift_(FindShift(request)),
        contents_(FindContents(source_, request.usage, target_.superblock().Has(ext::kJournal))),
        numbers_(request.usage.inodes, target_.geometry().reserved_inodes,
                 target_.geometry().InodeCount()),
        update_(source_, target_, request.usage, moves_, numbers_),
        tables_(source_) {}

  void Run() {
    // The first try keeps metadata and contents near where they lie. The second packs the
    // contents, which splits fewer extents and so needs less room for trees. A DiskFull that
    // BlockMoves throws is not followed by a second try.
    if (!PlaceAll(&source_, BlockMoves::Order::kAsTheyLie) &&
        !PlaceAll(nullptr, BlockMoves::Order::kPacked)) {
      throw DiskFull(Here());
    }
    // By now all places are known, so a lack of room shows before the replay is committed and
    // before contents are copied.
    if (request_.overlap) CommitReplay(source_, request_.replayed);
    const uint64_t written = target_.partition().written_sectors();
    try {
      if (request_.overlap) PackInodes();
      CopyContents();
    } catch (...) {
      // PackInodes writes through the source, so an unchanged count means that the copy has not
      // touched the target yet and the old file system can still be restored. After that, the
      // packed records stay where they are.
      if (target_.partition().written_sectors() == written) UnpackInodes();
      throw;
    }
    const Bitmap inodes = numbers_.GetUsed();
    // This has to come before CopyMovedInodes, whose records may go to parts of the tables that
    // were not copied and would be cleared again.
    ClearUnusedInodes(inodes);
    if (!request_.overlap) CopyMovedInodes();
    // Inodes must have reached their final places by now, as these still carry the maps of the
    // source.
    RebuildFragmentedTrees(source_, target_, moves_, numbers_, update_.fragmented().inodes, used_);
    FinishJournal();
    FinishSuperblock(inodes);
  }

 private:
  // Finds each block's place in the target. False when extents fall apart into so many that there
  // is no room for them.
  bool PlaceAll(const ExtVolume* model, BlockMoves::Order order) {
    // The bitmap starts with the metadata alone; contents and then a new journal take what is
    // left. A second try thus forgets all that the first one took.
    used_ = PlaceMetadata(target_, model, shift_);
    moves_ = BlockMoves(contents_, shift_, used_, order);
    if (request_.layout.new_journal_blocks > 0) {
      ExtBlockAllocator allocator(used_);
      journal_ = AllocateJournal(target_, allocator, request_.layout.new_journal_blocks,
                                 request_.layout.new_journal_mapping);
    }
    // Which trees outgrow their blocks depends on the moves, so the list of an earlier try no
    // longer holds.
    update_.fragmented() = {};
    const uint64_t more = FindFragmentedTrees(source_, request_.usage, moves_, update_);
    return more <= used_.count() - used_.CountSetBits();
  }

  uint64_t FindPlace(uint64_t block) const {
    const uint64_t index = tables_.Find(block);
    if (index == kNotFound) return moves_.Find(block);
    // A table block goes to where the target keeps the same inode numbers, whatever group that is
    // in. With 16 inodes in a block, the one with index 3 goes to the block of inode 48, counted
    // from 0.
    return target_.InodeBlock(static_cast<uint32_t>(index * target_.geometry().InodesPerBlock()));
  }

  void UpdateBlock(uint64_t block, std::span<uint8_t> contents) {
    const uint64_t index = tables_.Find(block);
    if (index == kNotFound) return update_.UpdateBlock(block, contents);
    const ext::Geometry& geometry = source_.geometry();
    for (uint32_t i = 0; i < geometry.InodesPerBlock(); ++i) {
      const auto number = static_cast<uint32_t>(index * geometry.InodesPerBlock() + i);
      uint8_t* record = &contents[size_t{i} * geometry.inode_size];
      // A packed record lies at its new number but is updated by its old one, which usage and
      // numbering know. The test comes first because the new number may be unused in the source.
      if (const auto packed = packed_.find(number); packed != packed_.end()) {
        update_.UpdateInode(packed->second, record);
      } else if (request_.usage.inodes.Contains(number)) {
        update_.UpdateInode(number, record);
      } else {
        // Records of free inodes may hold remains of deleted files; they reach the target as
        // zeros.
        std::fill_n(record, geometry.inode_size, 0);
      }
    }
  }

  // Where both partitions share their blocks, inodes that get other numbers go to the places of
  // these in the old tables first, and travel with them.
  void PackInodes() {
    numbers_.ForEachMoved([&](uint32_t from, uint32_t to) {
      const std::vector<uint8_t> record = source_.CopyInode(from);
      packed_.emplace(to, from);  // also when only part of it gets written
      // The record itself stays as it was; UpdateBlock adapts it when its table block is copied.
      source_.WriteInode(to, record);
    });
  }

  // As long as the old file system is whole, no inode may be there twice.
  void UnpackInodes() {
    const std::vector<uint8_t> empty(source_.geometry().inode_size);
    (void)CatchErrors([&] {
      // An error here is dropped, so that Run passes on the one that stopped the copy.
      for (const auto& [to, from] : packed_) source_.WriteInode(to, empty);
    });
  }

  void CopyContents() {
    const ext::Geometry& geometry = source_.geometry();
    const uint32_t per_block = geometry.InodesPerBlock();
    OrderedCopy::Plan plan;
    plan.contents = contents_;
    // Tables are added only after this, so those with inodes in use are copied even where they
    // keep their places.
    if (request_.overlap) LeaveOutWhatStays(plan.contents);
    copied_tables_ = Bitmap(uint64_t{target_.geometry().InodeCount()} / per_block);
    // Packed inodes already lie at their new numbers, so the target's numbers count in that case.
    // Otherwise only what keeps its number travels with the tables.
    const Bitmap inodes = request_.overlap ? numbers_.GetUsed() : OwnNumbers();
    for (uint32_t group = 0; group < geometry.group_count; ++group) {
      const uint64_t table = source_.descriptors().Get(group, ext::descriptor::kInodeTable);
      const uint64_t first = uint64_t{group} * geometry.InodeTableBlocks();
      for (uint64_t i = 0; i < geometry.InodeTableBlocks(); ++i) {
        // With 512 table blocks in a group and 16 inodes in each, block 5 of group 2 has index
        // 1029 and holds inodes 16464 to 16480, end excluded. Blocks without an inode in use are
        // not copied; ClearUnusedInodes deals with their places.
        const uint64_t number = (first + i) * per_block;
        if (inodes.CountSetBits(number, number + per_block) == 0) continue;
        plan.contents.Set(table + i);
        copied_tables_.Set(first + i);
      }
    }
    plan.find_place = [this](uint64_t block) { return FindPlace(block); };
    plan.update = [this](uint64_t block, std::span<uint8_t> contents) {
      UpdateBlock(block, contents);
    };
    plan.overlap = request_.overlap;
    plan.shift = shift_;
    // The count must be taken before the plan is moved away.
    StartProgress(plan.contents.CountSetBits());
    OrderedCopy(source_, target_, std::move(plan)).Run();
  }

  // Most of what will be written is known by now. It is never more than the target uses.
  void StartProgress(uint64_t blocks) {
    const uint64_t most = used_.CountSetBits();
    blocks = std::min(blocks + target_.geometry().CountFixedMetadata(), most);
    FSProcessor& partition = target_.partition();
    partition.progress().Start(blocks * target_.BlockSectors(), partition.info().sector_size);
  }

  // Inodes that keep their numbers.
  Bitmap OwnNumbers() const {
    Bitmap inodes = request_.usage.inodes;
    if (inodes.count() > target_.geometry().InodeCount()) {
      // Numbers past the target's last inode do not exist there, so the table blocks that hold
      // nothing else are not copied.
      inodes.Shrink(target_.geometry().InodeCount());
    }
    return inodes;
  }

  // Of blocks that keep their places only those are written that change.
  void LeaveOutWhatStays(Bitmap& contents) const {
    const ExtUsage& usage = request_.usage;
    for (const uint64_t block : contents.Positions()) {
      // A block that moves must be copied in any case; for the others the data is already in
      // place.
      if (moves_.Find(block) != block + shift_) continue;
      // These cases follow those of ContentUpdate::UpdateBlock. One that changes there but not
      // here would leave old numbers in the target.
      const bool is_directory = usage.references.Test(block) && usage.blocks.Test(block);
      const bool changes = is_directory ? update_.ChangesDirectories()
                           : usage.references.Test(block)
                               ? update_.ChangesMaps()
                               : usage.missing_attribute_users.Get(block) != 0;
      if (!changes) contents.Clear(block);
    }
  }

  // Parts of tables into which nothing was copied. Groups without inodes say so and need nothing.
  void ClearUnusedInodes(const Bitmap& inodes) {
    const ext::Geometry& geometry = target_.geometry();
    for (uint32_t group = 0; group < geometry.group_count; ++group) {
      const uint64_t first_inode = uint64_t{group} * geometry.inodes_per_group;
      const bool is_empty =
          inodes.CountSetBits(first_inode, first_inode + geometry.inodes_per_group) == 0;
      // A group is passed over only if its descriptor can say that it is empty; without such flags
      // its table has to be cleared like the others.
      if (is_empty && target_.descriptors().HasFlags()) continue;
      const uint64_t start = uint64_t{group} * geometry.InodeTableBlocks();
      const uint64_t end = start + geometry.InodeTableBlocks();
      for (uint64_t at = start; at < end;) {
        // Clears the gap before each copied run, then goes on behind it. If blocks 4 and 5 of a
        // table of 10 were copied, 0 to 4 and 6 to 10 are cleared.
        const BitRun copied = copied_tables_.FindSetRun(at, end);
        ClearTable(target_, group, {at - start, copied.from - start});
        at = copied.to;
      }
    }
  }

  void CopyMovedInodes() {
    numbers_.ForEachMoved([&](uint32_t from, uint32_t to) {
      std::vector<uint8_t> record = source_.CopyInode(from);
      // The update goes by the old number, while the record is written at the new one.
      update_.UpdateInode(from, record.data());
      target_.WriteInode(to, record);
    });
  }

  void FinishJournal() {
    ext::Superblock& superblock = target_.superblock();
    if (!journal_.blocks.empty()) {
      WriteJournal(target_, journal_);
    } else if (superblock.Has(ext::kJournal)) {
      // The superblock counts inodes from 1, the numbering here from 0.
      superblock.Set(ext::superblock::kJournalInode, numbers_.Find(source_.JournalInode()) + 1);
      // A shared one was emptied before.
      if (request_.replayed.superblock != 0 && !request_.overlap) {
        // The journal was copied with its old entries, which are already part of the copied
        // contents. Its superblock is marked empty in the target, at its new place, so that they
        // are not replayed over these.
        const uint64_t block = moves_.Find(request_.replayed.superblock);
        AlignedBuffer buffer(target_.block_size());
        target_.ReadBlocks(block, 1, buffer.data());
        if (!ext::JournalSuperblock::MarkEmpty(buffer, request_.replayed.next_sequence)) {
          ThrowInternalError(Here(), "Internal error: journal superblock got corrupted");
        }
        target_.WriteBlocks(block, 1, buffer.data());
      }
    } else {
      superblock.Set(ext::superblock::kJournalInode, 0u);
    }
    BackUpJournalInode(target_);
  }

  void FinishSuperblock(const Bitmap& inodes) {
    WriteBitmaps(target_, used_, inodes);
    for (uint32_t group = 0; group < target_.geometry().group_count; ++group) {
      // The counts are complete only when all inodes, moved ones included, have gone through
      // UpdateInode.
      target_.descriptors().Set(group, ext::descriptor::kUsedDirectories,
                                update_.directories()[group]);
    }
    update_.WriteOrphans();
    // The heads go last, so that they take in the counts and the orphan list set just before.
    target_.WriteAllGroupHeads();
  }

  ExtVolume& source_;
  ExtVolume& target_;
  const CopyRequest& request_;
  const int64_t shift_;
  const Bitmap contents_;
  Bitmap used_;  // blocks of the target
  BlockMoves moves_;
  NewJournal journal_;
  const InodeNumbers numbers_;
  ContentUpdate update_;
  const InodeTableIndex tables_;
  std::map<uint32_t, uint32_t> packed_;  // by their new numbers, in the order of the tables
  // One bit for each block of the target's inode tables, counted through all groups;
  // ClearUnusedInodes spares those that are set.
  Bitmap copied_tables_;
};

}  // namespace

void CopyFileSystem(const CopyRequest& request) { CopyPass(request).Run(); }

}  // namespace resizer
