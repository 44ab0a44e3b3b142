/*
 * Walks the inodes of an ext volume to find the blocks and inodes in use, and throws at the first
 * contradiction. Run sets the order: metadata, the choice of inodes, a walk through each inode's
 * blocks, then the checks that need the whole picture. During a walk, VisitMapping and VisitData
 * claim blocks in two bitmaps: usage_.blocks holds metadata, file data and attribute blocks,
 * usage_.references holds mapping blocks and directory contents. The last fields of the class
 * describe the inode being walked, so ReadInode sets them before the walker calls back.
 */
#include "fs_processors/ext/analysis.h"

#include <algorithm>
#include <bit>
#include <optional>

#include "fs_formats/ext/attribute_block.h"
#include "fs_formats/ext/indirect_blocks.h"
#include "fs_processors/errors.h"
#include "fs_processors/ext/block_walk.h"
#include "fs_processors/ext/directory_check.h"
#include "fs_processors/ext/inode_rules.h"
#include "fs_processors/ext/inode_tables.h"
#include "fs_processors/ext/journal.h"
#include "fs_processors/ext/volume_bitmaps.h"

namespace resizer {

namespace inode = ext::inode;

namespace {

class Analysis : private BlockVisitor {
 public:
  // Keeps references to the volume and to the caller's kept_files bitmap, so both have to outlive
  // the object.
  Analysis(ExtVolume& volume, const ExtAnalysisOptions& options)
      : volume_(volume),
        kept_files_(options.kept_files),
        was_checked_(options.was_checked),
        walker_(volume),
        attribute_users_(volume.geometry().block_count),
        deleted_attribute_users_(volume.geometry().block_count) {}

  // Good for one call, as the result is moved out at the end. directories_ is built between
  // FindInodes and ReadInodes because it needs the settled set of inodes, and Finish has to wait
  // until the inodes have been added.
  ExtUsage Run() {
    CheckEmptyJournal(volume_);
    usage_.blocks = CollectMetadata(volume_);
    // Counted before any file claims a block, so that the last step subtracts the metadata alone.
    const uint64_t metadata = usage_.blocks.CountSetBits();
    usage_.references = Bitmap(usage_.blocks.count());
    FindInodes();
    directories_.emplace(volume_, usage_.inodes, usage_.is_partial);
    ReadInodes();
    ForgetDeletedFiles();
    if (!was_checked_) usage_.missing_links = directories_->Finish();
    // A partial run knows the blocks of some files, so the bitmaps on disk would make those of the
    // others look lost.
    if (!usage_.is_partial && !was_checked_) CompareBlockBitmaps();
    CheckAttributeBlocks();
    FindHighestBlock();
    // With 1000 blocks in all, 100 of them metadata and 20 never copied, the figure is 880.
    usage_.figures.used_data_blocks = usage_.AllBlocks().CountSetBits() - metadata - never_copied_;
    return std::move(usage_);
  }

 private:
  // A partial run takes the caller's selection and adds the reserved inodes and the journal's. A
  // full run takes the inode bitmaps and drops deleted orphans, whose numbers stay in orphans_ so
  // that ReadInode still walks them.
  void FindInodes() {
    const uint32_t count = volume_.geometry().InodeCount();
    usage_.is_partial = !KeepsAll(kept_files_);
    if (usage_.is_partial && kept_files_.count() < count) throw CorruptImage(Here());
    if (usage_.is_partial) {
      usage_.inodes = kept_files_;
      usage_.inodes.Shrink(count);
      usage_.inodes.SetRange(0, volume_.geometry().reserved_inodes, true);
      if (volume_.JournalInode() != ext_inodes::kNone) usage_.inodes.Set(volume_.JournalInode());
    } else {
      usage_.inodes = ReadInodeBitmaps(volume_);
      // ext2 has no use for them.
      if (volume_.superblock().Has(ext::kJournal)) orphans_ = ReadOrphans(volume_);
    }
    for (const uint32_t deleted : orphans_.deleted) {
      // An orphan's inode stays allocated until it is cleaned up, so a clear bit contradicts the
      // orphan list.
      if (!usage_.inodes.Test(deleted)) throw CorruptInodeBitmap(Here());
      usage_.inodes.Clear(deleted);
    }
    if (!usage_.inodes.Test(ext_inodes::kRoot)) throw CorruptInodeBitmap(Here());
  }

  void ReadInodes() {
    const auto check = [&](uint32_t number, const uint8_t* record) { ReadInode(number, record); };
    if (usage_.is_partial) {
      ForEachInodeIn(volume_, usage_.inodes, check);
    } else {
      ForEachInode(volume_, check);
    }
  }

  // Checks one inode against the bitmap, walks its blocks, then compares the findings with the
  // count and size in the record. The blocks of a directory reach directories_ through VisitData,
  // before AddInode hands over the inode itself.
  void ReadInode(uint32_t number, const uint8_t* record) {
    inode_ = number;
    record_ = record;
    deleted_ = std::ranges::binary_search(orphans_.deleted, number);
    const bool is_linked = inode::kLinkCount.Get(record) != 0 || volume_.IsReserved(number);
    // Links without a bit and a bit without links are both refused. Deleted orphans are exempt,
    // since FindInodes cleared their bits.
    if (is_linked != usage_.inodes.Test(number) && !deleted_) throw CorruptInodeBitmap(Here());
    if (!is_linked && !deleted_) return;

    const bool to_truncate = MayBeToTruncate(number);
    CheckInode(volume_, number, record, deleted_ ? InodeState::kDeleted : InodeState::kUsed,
               to_truncate);
    is_directory_ = TypeOf(record) == inode::kDirectory;
    last_written_ = 0;
    mapping_seen_ = 0;
    const BlockWalker::Totals totals = walker_.Walk(record, *this);
    const bool has_attributes = volume_.GetAttributeBlock(record) != 0;
    // The count in the inode covers data, mapping blocks and the attribute block: 10 data blocks,
    // 1 mapping block and attributes make 12. For the bad blocks inode, the data alone is
    // compared.
    const uint64_t blocks =
        number == ext_inodes::kBadBlocks ? totals.data : totals.blocks() + has_attributes;
    if (blocks != volume_.GetBlockCount(record)) throw InvalidBlockList(Here());
    if (has_attributes) UseAttributeBlock(volume_.GetAttributeBlock(record));
    if (deleted_) return;
    // A file that waits for its truncation may have data behind its end and is listed instead of
    // refused. The same state in any other file fails in HasRightSize.
    if (to_truncate && IsTooShort()) {
      usage_.files_to_truncate.push_back(number);
    } else if (!HasRightSize(totals.data)) {
      throw InvalidFileSize(Here());
    }
    if (!was_checked_) directories_->AddInode(number, record);
    if (IsNeverCopied()) never_copied_ += totals.mapping;
    // Without a written data block, the target sits in the inode's own block map. Longer targets
    // are checked from VisitData.
    if (TypeOf(record) == inode::kSymbolicLink && last_written_ == 0 &&
        !usage_.figures.has_irregular_link) {
      CheckLinkTarget({record + inode::kBlockMap, inode::kBlockMapSize});
    }
    usage_.figures.AddInode(volume_, number, record, totals);
  }

  bool MayBeToTruncate(uint32_t number) const {
    if (!usage_.is_partial) return std::ranges::binary_search(orphans_.to_truncate, number);
    // The chain may lead through inodes that are not there, and to any that is.
    return volume_.superblock().Get(ext::superblock::kFirstOrphan) != 0;
  }

  // Room for descriptors to come lies behind those that are there.
  void CheckResizeBlocks(uint64_t first, uint64_t count) const {
    const ext::Superblock& superblock = volume_.superblock();
    if (inode_ != ext_inodes::kResize || !superblock.Has(ext::kResizeInode)) return;
    const ext::Geometry& geometry = volume_.geometry();
    const uint32_t group = first < geometry.first_data_block ? 0 : geometry.GroupOf(first);
    // A group that starts at block 32768, with a head of 3 blocks and 256 reserved ones, accepts
    // blocks 32771 to 33026.
    const uint64_t start = geometry.GroupStart(group) + geometry.Head(group).BlockCount();
    const uint32_t reserved = superblock.Get(ext::superblock::kReservedDescriptorBlocks);
    if (!geometry.HasSuperblockCopy(group) || first < start || first + count > start + reserved) {
      throw CorruptInode(Here());
    }
  }

  void VisitMapping(uint64_t block, std::span<const uint8_t>) override {
    // The first one maps the others.
    if (mapping_seen_++ > 0) CheckResizeBlocks(block, 1);
    // Both bitmaps are asked, because mapping blocks are recorded in references and not in blocks.
    if (usage_.blocks.Test(block) || usage_.references.Test(block)) {
      throw InvalidBlockList(Here());
    }
    usage_.references.Set(block);
    // On a volume with extents, files that still use indirect blocks get these marked. The bitmap
    // has no size until the first one turns up.
    if (has_extents_ && (inode::kFlags.Get(record_) & inode::kHasExtents) == 0) {
      if (usage_.indirect_blocks.count() == 0) usage_.indirect_blocks.Init(usage_.blocks.count());
      usage_.indirect_blocks.Set(block);
    }
    if (deleted_) Free(block, 1);
  }

  // Bad blocks may lie where a copy of the superblock does, or the room for descriptors to come. No
  // file uses any: these inodes come before them.
  void MarkNeverCopied(uint64_t first, uint64_t end) {
    // Blocks that were set before are left out, or Run would subtract them twice: a run of 4 with
    // 1 block already set adds 3.
    never_copied_ += end - first - usage_.blocks.CountSetBits(first, end);
    usage_.blocks.SetRange(first, end, true);
  }

  bool IsNeverCopied() const {
    return inode_ == ext_inodes::kBadBlocks || inode_ == ext_inodes::kResize;
  }

  // Claims a run for the current inode. The order matters: the inodes that are never copied leave
  // before ClaimRange, as they may overlap metadata, and deleted files leave before their contents
  // would be read.
  void VisitData(const ext::Extent& run) override {
    CheckResizeBlocks(run.physical, run.length);
    const uint64_t end = run.physical + run.length;
    if (usage_.references.CountSetBits(run.physical, end) != 0) throw InvalidBlockList(Here());
    if (IsNeverCopied()) return MarkNeverCopied(run.physical, end);
    if (!usage_.blocks.ClaimRange(run.physical, end)) throw InvalidBlockList(Here());
    // Preallocated blocks are claimed but hold no data, so they may lie behind the end of a file.
    if (!run.unwritten) last_written_ = run.end();
    if (deleted_) return Free(run.physical, run.length);
    if (is_directory_) {
      usage_.references.SetRange(run.physical, end, true);
      if (!was_checked_) ReadDirectory(run);
    } else if (run.logical == 0 && !usage_.figures.has_irregular_link &&
               TypeOf(record_) == inode::kSymbolicLink) {
      CheckLongLink(run.physical);
    }
  }

  void ReadDirectory(const ext::Extent& run) {
    constexpr uint64_t kMost = 256 << 10;
    const uint64_t size = volume_.block_size();
    // At most 256 KiB a read, but no less than one block: with blocks of 4096 bytes, a run of 150
    // is read as 64, 64 and 22.
    const uint64_t at_once = std::min<uint64_t>(run.length, std::max<uint64_t>(1, kMost / size));
    if (buffer_.size() < at_once * size) buffer_ = AlignedBuffer(at_once * size);
    for (uint64_t done = 0; done < run.length;) {
      const uint64_t count = std::min(at_once, run.length - done);
      volume_.ReadBlocks(run.physical + done, count, buffer_.data());
      for (uint64_t i = 0; i < count; ++i) {
        directories_->AddBlock(inode_, record_, run.logical + done + i,
                               std::span<const uint8_t>(buffer_).subspan(i * size, size));
      }
      done += count;
    }
  }

  void CheckLongLink(uint64_t block) {
    if (buffer_.size() < volume_.block_size()) buffer_ = AlignedBuffer(volume_.block_size());
    volume_.ReadBlocks(block, 1, buffer_.data());
    CheckLinkTarget(std::span<const uint8_t>(buffer_).first(volume_.block_size()));
  }

  void CheckLinkTarget(std::span<const uint8_t> target) {
    const auto end = std::ranges::find(target, 0);
    const uint64_t size = inode::kFileSize.Get(record_, false);
    // The first zero byte has to sit exactly at the recorded size: at index 5 for a size of 5. An
    // irregular link is noted, not refused, and after the first one the callers skip this check.
    if (size == 0 || static_cast<uint64_t>(end - target.begin()) != size || end == target.end()) {
      usage_.figures.has_irregular_link = true;
    }
  }

  // It shares its blocks with nobody, but for its extended attributes.
  void Free(uint64_t first, uint64_t count) { freed_.push_back({first, first + count}); }

  void UseAttributeBlock(uint64_t block) {
    // Inodes may share an attribute block, so the first user claims it and later ones are just
    // counted, for CheckAttributeBlocks to compare.
    if (attribute_users_.Get(block) == 0) {
      if (usage_.references.Test(block) || !usage_.blocks.ClaimRange(block, block + 1)) {
        throw InvalidBlockList(Here());
      }
    }
    attribute_users_.Add(block, 1);
    if (deleted_) deleted_attribute_users_.Add(block, 1);
  }

  // A file with blocks behind its end.
  bool IsTooShort() const {
    // With blocks of 4096 bytes and last_written_ at 4, a size below 12288 is too short.
    return TypeOf(record_) == inode::kRegularFile && !volume_.IsReserved(inode_) &&
           last_written_ > 0 &&
           inode::kFileSize.Get(record_) < (last_written_ - 1) * volume_.block_size();
  }

  bool HasRightSize(uint64_t data_blocks) const {
    const uint64_t size = inode::kFileSize.Get(record_);
    const uint64_t block_size = volume_.block_size();
    if (is_directory_) {  // without holes
      // Blocks at 0, 1 and 3 are three data blocks but leave last_written_ at 4, which gives the
      // hole away.
      return size / block_size == data_blocks && last_written_ == data_blocks;
    }
    if (TypeOf(record_) != inode::kRegularFile || volume_.IsReserved(inode_)) return true;
    const bool has_extents = (inode::kFlags.Get(record_) & inode::kHasExtents) != 0;
    if (size > ext::LargestFile(volume_.block_size(), has_extents)) return false;
    return !IsTooShort();
  }

  // Runs after the last inode, so that a block shared by a deleted and a living file is found
  // while both claims stand. Attribute blocks are not in freed_, since living files may use them
  // too.
  void ForgetDeletedFiles() {
    if (orphans_.deleted.empty()) return;
    used_with_deleted_ = usage_.blocks;  // as the block bitmaps still have it
    for (const BitRun& run : freed_) {
      // The mapping blocks of deleted files were in references alone, so the copy lacks them until
      // now.
      used_with_deleted_.SetRange(run.from, run.to, true);
      usage_.blocks.SetRange(run.from, run.to, false);
      usage_.references.SetRange(run.from, run.to, false);
    }
  }

  void CheckAttributeBlocks() {
    const Bitmap& named = attribute_users_.not_zero();
    usage_.missing_attribute_users = SparseCounter(named.count());
    AlignedBuffer buffer(volume_.block_size());
    for (const uint64_t block : named.Positions()) {
      volume_.ReadBlocks(block, 1, buffer.data());
      if (!ext::attribute_block::IsValid(buffer) ||
          !ext::attribute_block::HasSoundEntries(buffer)) {
        throw CorruptAttributeList(Here());
      }
      // A count of 5 with 3 users found leaves 2 missing, which a partial run accepts and a full
      // one refuses. Deleted users are added to the missing ones, as they go away too.
      const int64_t missing = int64_t{ext::attribute_block::kReferenceCount.Get(buffer.data())} -
                              attribute_users_.Get(block);
      if (missing < 0 || (missing > 0 && !usage_.is_partial)) throw InconsistentLinkCount(Here());
      const int64_t deleted = deleted_attribute_users_.Get(block);
      usage_.missing_attribute_users.Add(block, missing + deleted);
      if (deleted == attribute_users_.Get(block)) usage_.blocks.Clear(block);
    }
  }

  void CompareBlockBitmaps() {
    Bitmap lost = ReadBlockBitmaps(volume_, CollectMetadata(volume_));
    Bitmap found = orphans_.deleted.empty() ? usage_.blocks : used_with_deleted_;
    found.Add(usage_.references);
    Bitmap missing = found;
    // A block in use that the bitmap calls free is an error. One that is marked there without an
    // owner merely sets a flag.
    missing.Remove(lost);
    if (missing.CountSetBits() != 0) throw CorruptBlockBitmap(Here());
    lost.Remove(found);
    usage_.figures.has_lost_blocks = lost.CountSetBits() != 0;
  }

  void FindHighestBlock() {
    const auto last = [](const Bitmap& bits) {
      for (uint64_t byte = bits.byte_count(); byte > 0; --byte) {
        // The result is one past the highest block: byte 2 with the value 5 gives 16 + 3 = 19, for
        // block 18.
        if (bits.bytes()[byte - 1] != 0)
          return (byte - 1) * 8 + std::bit_width(bits.bytes()[byte - 1]);
      }
      return uint64_t{0};
    };
    usage_.figures.highest_block = std::max(last(usage_.blocks), last(usage_.references));
  }

  ExtVolume& volume_;
  const Bitmap& kept_files_;
  const bool was_checked_;
  // Initialized through volume_, which therefore has to be declared before it.
  const bool has_extents_ = volume_.superblock().Has(ext::kExtents);
  BlockWalker walker_;
  ExtUsage usage_;
  Orphans orphans_;
  std::optional<DirectoryCheck> directories_;

  SparseCounter attribute_users_;
  SparseCounter deleted_attribute_users_;
  std::vector<BitRun> freed_;
  Bitmap used_with_deleted_;
  uint64_t never_copied_ = 0;  // blocks that belong to this layout, though an inode has them
  AlignedBuffer buffer_;

  // The inode being looked at.
  uint32_t inode_ = 0;
  const uint8_t* record_ = nullptr;
  bool deleted_ = false;
  bool is_directory_ = false;
  uint32_t mapping_seen_ = 0;
  uint64_t last_written_ = 0;  // one past the last logical block with data
};

}  // namespace

ExtUsage AnalyzeVolume(ExtVolume& volume, const ExtAnalysisOptions& options) {
  return Analysis(volume, options).Run();
}

}  // namespace resizer
