// The ReiserFS file system on a partition, read through its journal.
#pragma once

#include "fs_processors/reiserfs/reiserfs_journal.h"

namespace resizer {

class ReiserVolume {
 public:
  explicit ReiserVolume(FSProcessor& partition) : partition_(partition) {}

  // Reads the superblock, and takes the partition's figures from it.
  void Load();
  // Reads the journal, which may hold a newer superblock, and the bitmap. Once is enough.
  void ReadBitmap();
  // Follows the whole tree and checks that exactly the used blocks belong to it; counts files. Bad
  // blocks do not count as used from then on. Once is enough.
  void WalkTree();

  void ReadJournal();
  void ReadBlocks(std::span<const uint64_t> blocks, void* buffer) const;
  // Writes what the journal holds to its places.
  void ReplayJournal();

  FSProcessor& partition() const { return partition_; }
  const reiserfs::Layout& layout() const { return superblock_.layout; }
  uint32_t root() const { return superblock_.root; }
  const ReiserJournal& journal() const { return journal_; }

  // Blocks of the tree and of data. Each has a rank, the number of those before it.
  const Bitmap& used() const { return used_; }
  uint32_t RankOf(uint64_t block) const {
    return static_cast<uint32_t>(ranks_.CountSetBits(0, block));
  }
  bool IsNode(uint64_t block) const { return nodes_.Test(block); }  // since WalkTree

  // Without a partition to read: what a record tells.
  void SetLayout(const reiserfs::Layout& layout) { superblock_.layout = layout; }

 private:
  void TakeFigures(const uint8_t* superblock);
  void ReadNewerSuperblock();
  void VisitNodes(std::vector<uint64_t>& blocks, Bitmap& reached, std::vector<uint64_t>& bad);

  FSProcessor& partition_;
  reiserfs::Superblock superblock_;
  ReiserJournal journal_;
  bool has_journal_ = false;
  Bitmap used_;
  IndexedBitmap ranks_;
  Bitmap nodes_;  // empty before WalkTree
};

}  // namespace resizer
