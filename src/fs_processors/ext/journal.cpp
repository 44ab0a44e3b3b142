/*
 * Replays the journal of a file system that needs recovery, first as a table of remapped blocks
 * and later, if asked, on the disk. ReplayJournal maps the journal's file, checks that it overlaps
 * no metadata, has LogReader turn the log into a RemapTable, gives that to the volume and reloads
 * it. Its JournalEnd is needed again by CommitReplay and MakeReplayDisk, whose disk marks the
 * journal empty and clears the recovery flag. A log that cannot be replayed with certainty ends in
 * UnfinishedTransactions.
 */
#include "fs_processors/ext/journal.h"

#include <algorithm>

#include "fs_formats/ext/journal.h"
#include "fs_processors/errors.h"
#include "fs_processors/ext/block_walk.h"
#include "fs_processors/ext/volume_bitmaps.h"

namespace resizer {

namespace inode = ext::inode;

namespace {

// Reads one log from its start to its end. Copies stay pending in the table until their commit
// block comes, so a transaction that was cut off has no effect. Three counters guide the reading:
// position_ is the place in the journal and wraps, sequence_ is the transaction expected next, and
// seen_ bounds the whole walk.
class LogReader {
 public:
  LogReader(ExtVolume& volume, const ext::ExtentList& file)
      : volume_(volume),
        file_(file),
        block_(volume.block_size()),
        copy_(volume.block_size()),
        journal_blocks_(volume.geometry().block_count) {
    for (const ext::Extent& extent : file.extents()) {
      journal_blocks_.SetRange(extent.physical, extent.physical + extent.length, true);
    }
  }

  JournalEnd Read(RemapTable& table) {
    const uint64_t superblock = Find(0);
    volume_.ReadBlocks(superblock, 1, block_.data());
    const auto found = ext::JournalSuperblock::Read(block_);
    if (!found || found->length > file_.logical_length()) throw UnfinishedTransactions(Here());
    journal_ = *found;
    // A start of 0 means that the log is empty, so nothing is replayed and only the journal's
    // superblock is listed.
    if (journal_.start == 0) return {.log = {superblock}};

    position_ = journal_.start;
    sequence_ = journal_.sequence;
    while (ReadBlock(table)) {
    }
    // What is still pending had no commit block before the log ended.
    table.DropPending();
    log_.push_back(superblock);
    // The next log skips the number of the transaction that was cut off, so its leftover blocks
    // cannot pass as part of the new log. A log that starts at 7 and has 3 commits leaves
    // sequence_ at 10 and answers 11.
    return {superblock, sequence_ + 1, std::move(log_)};
  }

 private:
  uint64_t Find(uint32_t block) const { return *file_.MapBlock(block); }

  // Where the next block of the log lies. A log that has no end is none.
  uint64_t Next() {
    // With a length of 1024 and a first block of 1, the log has room for 1023 blocks; asking for
    // one more means that it goes round in a circle.
    if (++seen_ > journal_.length - journal_.first) throw UnfinishedTransactions(Here());
    const uint64_t block = Find(position_++);
    // Wraps to `first` and not to 0, where the journal's superblock lies.
    if (position_ == journal_.length) position_ = journal_.first;
    return block;
  }

  // False at the end of the log.
  bool ReadBlock(RemapTable& table) {
    log_.push_back(Next());
    volume_.ReadBlocks(log_.back(), 1, block_.data());
    const auto block = ext::JournalBlock::Read(block_, sequence_, journal_);
    if (!block) return false;
    if (!block->HasRightChecksum()) {
      // A wrong checksum can be the torn end of the log or damage in its middle. A commit block
      // further on shows that the log went on, so it is damage.
      if (IsFollowedByCommit()) throw UnfinishedTransactions(Here());
      return false;
    }
    switch (block->type()) {
      case ext::JournalBlockType::kDescriptor:
        ReadCopies(*block, table);
        break;
      case ext::JournalBlockType::kRevoke:
        for (const uint64_t revoked : block->GetRevokedBlocks()) {
          if (revoked < volume_.geometry().block_count) table.Revoke(revoked);
        }
        break;
      case ext::JournalBlockType::kCommit:
        Commit(*block, table);
        break;
    }
    return true;
  }

  // Whether the rest of the journal has the end of this transaction or of the next one. Otherwise
  // the log ends here.
  bool IsFollowedByCommit() {
    while (seen_ < journal_.length - journal_.first) {
      // Next() moves the position for good and uses up the log, which is possible because both
      // answers end the reading: true with an exception, false as the end of the log.
      volume_.ReadBlocks(Next(), 1, copy_.data());
      for (const uint32_t sequence : {sequence_, sequence_ + 1}) {
        const auto block = ext::JournalBlock::Read(copy_, sequence, journal_);
        if (block && block->type() == ext::JournalBlockType::kCommit && block->HasRightChecksum()) {
          return true;
        }
      }
    }
    return false;
  }

  void ReadCopies(const ext::JournalBlock& descriptor, RemapTable& table) {
    // The commit checksum covers the descriptor and then its copies in the order of the log, so it
    // has to be extended in just this order.
    if (journal_.has_commit_checksums) checksum_ = ext::AddToCommitChecksum(checksum_, block_);
    for (const ext::JournalTag& tag : descriptor.GetTags()) {
      // A copy for the journal itself would destroy others.
      if (tag.block >= volume_.geometry().block_count || journal_blocks_.Test(tag.block)) {
        damaged_ = true;
      }
      // The copies follow in the order of the tags. Even a damaged tag has to use up its block, or
      // each later tag would get the wrong copy.
      const uint64_t copy = Next();
      if (journal_.has_commit_checksums || journal_.checksum_version != 0) {
        volume_.ReadBlocks(copy, 1, copy_.data());
        damaged_ |= !ext::HasRightChecksum(journal_, sequence_, tag, copy_);
        if (journal_.has_commit_checksums) checksum_ = ext::AddToCommitChecksum(checksum_, copy_);
      }
      // Damaged copies are added as well, since Commit drops or rejects their transaction as a
      // whole.
      table.Add(tag.block, {copy, tag.escaped});
    }
  }

  void Commit(const ext::JournalBlock& block, RemapTable& table) {
    // Only the last transaction can have been torn.
    if (torn_) throw UnfinishedTransactions(Here());
    bool supported = true;
    const std::optional<uint32_t> expected = block.GetCommitChecksum(supported);
    if (!supported) throw UnfinishedTransactions(Here());
    // damaged_ needs no reset for the next transaction: once it is set, this one counts as torn,
    // and a further commit block throws above.
    torn_ = damaged_ || (expected && *expected != checksum_);
    // With asynchronous commits the commit block can reach the disk before the blocks it covers,
    // so a mismatch may only mean that the system stopped. Without them it is damage.
    if (torn_ && !journal_.asynchronous_commits) throw UnfinishedTransactions(Here());
    if (torn_) {
      table.DropPending();
    } else {
      table.MergePending();
    }
    checksum_ = ~0u;
    ++sequence_;
  }

  ExtVolume& volume_;
  const ext::ExtentList& file_;
  AlignedBuffer block_;
  AlignedBuffer copy_;
  Bitmap journal_blocks_;
  ext::JournalSuperblock journal_;
  std::vector<uint64_t> log_;
  uint32_t position_ = 0;
  uint32_t seen_ = 0;  // blocks of the log
  uint32_t sequence_ = 0;
  uint32_t checksum_ = ~0u;
  // Of the transaction being read. It is an error only once its commit block comes: before, the
  // system may just have stopped.
  bool damaged_ = false;
  bool torn_ = false;
};

// Shows the partition with the replayed blocks in place. Its sectors count from the start of the
// partition, and block_size() counts sectors: with 8 to a block, block 100 starts at sector 800.
class ReplayDisk : public BlockRemapDisk {
 public:
  ReplayDisk(ExtVolume& volume, const JournalEnd& end)
      : BlockRemapDisk(*volume.partition().info().drive, volume.partition().info().start_sector,
                       volume.BlockSectors(), volume.TakeReplay()),
        end_(end) {}

 private:
  void UnescapeBlock(uint8_t* block) override { ext::UnescapeJournalBlock(block); }

  void FinishReplay() override {
    if (end_.superblock != 0) {
      AlignedBuffer block(uint64_t{block_size()} * GetSectorSize());
      ReadSectors(end_.superblock * block_size(), block_size(), block.data());
      if (!ext::JournalSuperblock::MarkEmpty(block, end_.next_sequence)) {
        ThrowInternalError(Here(), "Internal error: journal superblock got corrupted");
      }
      WriteSectors(end_.superblock * block_size(), block_size(), block.data());
      // The empty journal has to be on the disk before the recovery flag goes. In the other order,
      // a stop in between would leave a log with transactions that no mount replays.
      Flush();
    }
    constexpr uint64_t kEnd = ext::Superblock::kPosition + ext::Superblock::kSize;
    // Whole sectors are read and written back, so that the bytes around the superblock survive. It
    // ends at byte 2048, which takes 4 sectors of 512 bytes or 1 of 4096.
    const uint64_t sectors = (kEnd - 1) / GetSectorSize() + 1;
    AlignedBuffer head(sectors * GetSectorSize());
    ReadSectors(0, sectors, head.data());
    uint8_t* superblock = head.data() + ext::Superblock::kPosition;
    if (ext::superblock::kMagic.Get(superblock) != ext::superblock::kMagicValue) {
      ThrowInternalError(Here(), "Internal error: superblock got corrupted");
    }
    const auto& features = ext::superblock::kIncompatibleFeatures;
    features.Set(superblock, features.Get(superblock) & ~ext::kNeedsRecovery.bit);
    WriteSectors(0, sectors, head.data());
  }

  const JournalEnd end_;
};

// Nothing else of the file system may lie where its journal does.
void CheckPlace(const ExtVolume& volume, const ext::ExtentList& journal) {
  Bitmap metadata;
  try {
    metadata = CollectMetadata(volume);
  } catch (const CorruptGroupDescriptor&) {
    if (volume.IsOnlyRead()) return;  // nobody can tell
    throw;
  }
  for (const ext::Extent& extent : journal.extents()) {
    if (metadata.FindSetRun(extent.physical, extent.physical + extent.length).length() > 0) {
      throw InvalidBlockList(Here());
    }
  }
}

}  // namespace

ext::ExtentList MapJournal(ExtVolume& volume) {
  const uint32_t number = volume.JournalInode();
  if (number >= volume.geometry().InodeCount()) {
    ThrowInternalError(Here(), "Internal error: invalid journal inode");
  }
  const std::vector<uint8_t> record = volume.CopyInode(number);
  const uint64_t size = inode::kFileSize.Get(record.data());
  if ((inode::kMode.Get(record.data()) & inode::kTypeMask) != inode::kRegularFile ||
      inode::kLinkCount.Get(record.data()) == 0 || size == 0 || size % volume.block_size() != 0) {
    throw CorruptInode(Here());
  }
  ext::ExtentList file = MapInodeBlocks(volume, record.data());
  // Equal lengths mean that the file has no holes, which lets LogReader and CheckEmptyJournal use
  // the result of MapBlock without a test. More blocks than the size needs are accepted, fewer are
  // not.
  if (file.logical_length() != file.mapped_blocks() ||
      file.mapped_blocks() < size / volume.block_size()) {
    throw CorruptInode(Here());
  }
  return file;
}

JournalEnd ReplayJournal(ExtVolume& volume) {
  if (!volume.superblock().Has(ext::kNeedsRecovery)) return {};
  const ext::ExtentList file = MapJournal(volume);
  CheckPlace(volume, file);
  RemapTable table;
  const JournalEnd end = LogReader(volume, file).Read(table);
  volume.SetReplay(std::move(table));
  // Comes after SetReplay, because the log may hold newer versions of what the volume has already
  // loaded.
  volume.ReloadAfterReplay();
  return end;
}

void CheckEmptyJournal(ExtVolume& volume) {
  if (volume.JournalInode() == ext_inodes::kNone || volume.superblock().Has(ext::kNeedsRecovery)) {
    return;
  }
  // Without the recovery flag nothing will replay the log, so it has to be empty: a start other
  // than 0 is an error.
  const ext::ExtentList file = MapJournal(volume);
  AlignedBuffer block(volume.block_size());
  volume.ReadBlocks(*file.MapBlock(0), 1, block.data());
  const auto journal = ext::JournalSuperblock::Read(block);
  if (!journal || journal->start != 0 || journal->length > file.logical_length()) {
    throw UnfinishedTransactions(Here());
  }
}

void CommitReplay(ExtVolume& volume, const JournalEnd& end) {
  if (!volume.superblock().Has(ext::kNeedsRecovery)) return;
  // The result needs no test for null, as MakeReplayDisk asks for the same flag that was checked
  // above.
  const Common::Error status = MakeReplayDisk(volume, end)->CommitReplay();
  if (status) throw status;
  // FinishReplay changes the flag on the disk, this line the loaded superblock. It stays set after
  // a failure; once cleared, a second call returns at once.
  volume.superblock().Set(ext::kNeedsRecovery, false);
}

std::unique_ptr<BlockRemapDisk> MakeReplayDisk(ExtVolume& volume, const JournalEnd& end) {
  if (!volume.superblock().Has(ext::kNeedsRecovery)) return nullptr;
  return std::make_unique<ReplayDisk>(volume, end);
}

}  // namespace resizer
