/*
 * Finds the blocks that a backup of an ext volume has to read, from the block bitmaps, from a
 * frozen snapshot or from the maps of chosen inodes. All three ways take out structures that hold
 * nothing, but not before the checks that need those bits. FileHasher serves incremental backups:
 * it digests chosen inodes together with their mapping blocks and marks the blocks of files whose
 * digest is the same as before. On the same walk it gathers metadata blocks and the starts of
 * chunks.
 */
#include "fs_processors/ext/backup_blocks.h"

#include <algorithm>

#include "fs_formats/ext/inode_time.h"
#include "fs_processors/errors.h"
#include "fs_processors/ext/block_walk.h"
#include "fs_processors/ext/inode_rules.h"
#include "fs_processors/ext/inode_tables.h"
#include "fs_processors/ext/volume_bitmaps.h"
#include "fs_processors/previous_digests.h"
#include "kernel/rounding.h"

namespace resizer {

namespace descriptor = ext::descriptor;
namespace inode = ext::inode;

namespace {

// Clears the data blocks of one inode and leaves its mapping blocks in the bitmap.
void RemoveDataOf(ExtVolume& volume, uint32_t number, Bitmap& blocks) {
  struct Remover : BlockVisitor {
    explicit Remover(Bitmap& from) : blocks(from), seen(from.count()) {}
    void VisitMapping(uint64_t block, std::span<const uint8_t>) override {
      // A mapping block met twice means a loop or a damaged map, and the throw ends the walk.
      if (!seen.ClaimRange(block, block + 1)) throw InvalidBlockList(Here());
    }
    void VisitData(const ext::Extent& run) override {
      blocks.SetRange(run.physical, run.physical + run.length, false);
    }
    Bitmap& blocks;
    Bitmap seen;
  } remover(blocks);
  const std::vector<uint8_t> record = volume.CopyInode(number);
  BlockWalker(volume).Walk(record.data(), remover);
}

}  // namespace

// Callers check `blocks` first: after this, a clear bit at a structure no longer means damage.
void RemoveEmptyMetadata(ExtVolume& volume, Bitmap& blocks) {
  const ext::Geometry& geometry = volume.geometry();
  const GroupDescriptors& descriptors = volume.descriptors();
  const auto remove = [&](uint64_t first, uint64_t count) {
    blocks.SetRange(first, first + count, false);
  };
  for (uint32_t group = 0; group < geometry.group_count; ++group) {
    const uint64_t table = descriptors.Get(group, descriptor::kInodeTable);
    const uint32_t inodes = CountInodesToRead(volume, group);
    // With 20 inodes to read and 16 to a block, 2 blocks of the table stay and the rest are taken
    // out.
    const uint64_t written = DivideUp(inodes, geometry.InodesPerBlock());
    remove(table + written, geometry.InodeTableBlocks() - written);
    if (descriptors.HasFlag(group, descriptor::kInodeBitmapUnused)) {
      remove(descriptors.Get(group, descriptor::kInodeBitmap), 1);
    }
    if (descriptors.HasFlag(group, descriptor::kBlockBitmapUnused)) {
      remove(descriptors.Get(group, descriptor::kBlockBitmap), 1);
    }
  }
  RemoveDataOf(volume, ext_inodes::kBadBlocks, blocks);
  RemoveDataOf(volume, ext_inodes::kResize, blocks);
}

Bitmap FindUsedBlocks(ExtVolume& volume) {
  Bitmap metadata = CollectMetadata(volume);
  Bitmap used = ReadBlockBitmaps(volume, metadata);
  // What remains are structures that the block bitmaps call free. This has to come before
  // RemoveEmptyMetadata, which clears some of those bits on purpose.
  metadata.Remove(used);
  if (metadata.CountSetBits() != 0) throw CorruptBlockBitmap(Here());
  RemoveEmptyMetadata(volume, used);
  return used;
}

Bitmap FindUsedBlocks(ExtVolume& volume, Fdisk::SnapshotVolume& snapshot) {
  const ext::Geometry& geometry = volume.geometry();
  Fdisk::ExtGroups groups{geometry.block_size,
                          geometry.block_count,
                          geometry.first_data_block,
                          geometry.blocks_per_group,
                          {}};
  for (uint32_t group = 0; group < geometry.group_count; ++group) {
    groups.groups.push_back({volume.descriptors().Get(group, descriptor::kBlockBitmap),
                             volume.descriptors().HasFlag(group, descriptor::kBlockBitmapUnused)});
  }
  Bitmap used(geometry.block_count);
  Common::Error status;
  snapshot.OptimizeExtSnapshot(status, groups, used);
  if (status) throw SnapshotError(Here(), std::move(status));
  // The bitmap was handed out to be filled, so its size is checked before block numbers index it.
  if (used.count() != geometry.block_count) throw SnapshotError(Here());

  // It may have gone on until it was frozen.
  volume.Reload();
  const auto require = [&](uint64_t first, uint64_t count) {
    if (used.CountSetBits(first, first + count) != count) throw CorruptBlockBitmap(Here());
  };
  for (uint32_t group = 0; group < geometry.group_count; ++group) {
    // Fetched after the Reload, since descriptors may have changed until the freeze.
    const GroupDescriptors& descriptors = volume.descriptors();
    // Such a group has no written bitmap that could show its structures as used.
    if (descriptors.HasFlag(group, descriptor::kBlockBitmapUnused)) continue;
    require(geometry.GroupStart(group), geometry.Head(group).BlockCount());
    require(descriptors.Get(group, descriptor::kBlockBitmap), 1);
    require(descriptors.Get(group, descriptor::kInodeBitmap), 1);
    require(descriptors.Get(group, descriptor::kInodeTable), geometry.InodeTableBlocks());
  }
  RemoveEmptyMetadata(volume, used);
  return used;
}

// Starts from the metadata and claims the blocks of the chosen inodes on top, so that a block with
// two owners, or one inside a structure, is refused. Bitmaps and inode tables are cleared at the
// end because they have to take part in that test.
Bitmap FindBlocksOf(ExtVolume& volume, const Bitmap& inodes) {
  struct Collector : BlockVisitor {
    void VisitMapping(uint64_t block, std::span<const uint8_t>) override { Claim(block, 1); }
    void VisitData(const ext::Extent& run) override {
      if (!is_bad) Claim(run.physical, run.length);
    }
    void Claim(uint64_t first, uint64_t count) {
      if (!blocks.ClaimRange(first, first + count)) throw InvalidBlockList(Here());
    }
    Bitmap blocks;
    bool is_bad = false;  // there is nothing to read
  } collector;
  collector.blocks = CollectMetadata(volume);
  BlockWalker walker(volume);
  // Several inodes may name the same attribute block, so these are gathered in a bitmap of their
  // own and claimed once, after the walk.
  Bitmap attributes(collector.blocks.count());
  ForEachInodeIn(volume, inodes, [&](uint32_t number, const uint8_t* record) {
    collector.is_bad = number == ext_inodes::kBadBlocks;
    walker.Walk(record, collector);
    const uint64_t block = volume.GetAttributeBlock(record);
    // The number comes straight from the inode, so it is checked before it is used as an index.
    if (block >= attributes.count()) throw InvalidBlockList(Here());
    if (block != 0) attributes.Set(block);
  });
  Bitmap& blocks = collector.blocks;
  for (const BitRun run : attributes.Runs()) {
    if (!blocks.ClaimRange(run.from, run.to)) throw InvalidBlockList(Here());
  }
  RemoveEmptyMetadata(volume, blocks);

  const ext::Geometry& geometry = volume.geometry();
  for (uint32_t group = 0; group < geometry.group_count; ++group) {
    blocks.Clear(volume.descriptors().Get(group, descriptor::kBlockBitmap));
    blocks.Clear(volume.descriptors().Get(group, descriptor::kInodeBitmap));
    const uint64_t table = volume.descriptors().Get(group, descriptor::kInodeTable);
    blocks.SetRange(table, table + geometry.InodeTableBlocks(), false);
    // Runs count from the start of the table: with the table at 1000, a run from 2 to 4 keeps
    // blocks 1002 and 1003. An empty run ends the loop.
    for (BitRun run = FindTableBlocks(geometry, inodes, group, 0); run.length() > 0;
         run = FindTableBlocks(geometry, inodes, group, run.to)) {
      blocks.SetRange(table + run.from, table + run.to, true);
    }
  }
  return blocks;
}

Bitmap FindFiles(ExtVolume& volume) {
  Bitmap inodes = ReadInodeBitmaps(volume);
  if (volume.superblock().Has(ext::kJournal)) {
    for (const uint32_t deleted : ReadOrphans(volume).deleted) inodes.Clear(deleted);
  }
  return inodes;
}

namespace {

class FileHasher : private BlockVisitor {
 public:
  // Options and hash are kept by reference and have to outlive the object. previous_ is made from
  // hash before Run replaces what that holds.
  FileHasher(ExtVolume& volume, const HashOptions& options, IncrementalHash& hash)
      : volume_(volume), options_(options), hash_(hash), previous_(hash), walker_(volume) {}

  // The new digests go into hash_ after the last comparison, since previous_ was made from it.
  // CollectJournal follows the inodes because it looks up the metadata blocks that they added.
  MetadataBitmaps Run() {
    const ext::Geometry& geometry = volume_.geometry();
    structures_ = CollectMetadata(volume_);
    if (TracksChunks()) found_.chunk_starts = structures_;
    found_.metadata = Bitmap(geometry.block_count);
    CollectHeads();
    unchanged_ = Bitmap(geometry.block_count);
    hashed_ = Bitmap(geometry.InodeCount());
    mapping_ = Bitmap(geometry.block_count);
    ForEachInodeIn(volume_, *options_.inodes,
                   [&](uint32_t number, const uint8_t* record) { Hash(number, record); });
    CollectJournal();
    hash_.digests = std::move(digests_);
    hash_.previous_hashed = std::move(hashed_);
    hash_.unchanged_blocks = std::move(unchanged_);
    return std::move(found_);
  }

 private:
  bool TracksChunks() const { return options_.chunk_size >= 2; }

  // The first superblock, and the first copy of each descriptor.
  void CollectHeads() {
    const ext::Geometry& geometry = volume_.geometry();
    found_.metadata.Set(geometry.first_data_block);
    for (uint32_t group = 0; group < geometry.group_count;) {
      const ext::GroupHead head = geometry.Head(group);
      const uint64_t first = geometry.GroupStart(group) + (head.has_superblock ? 1 : 0);
      found_.metadata.SetRange(first, first + head.descriptor_blocks, true);
      // Skips the groups whose descriptors were just found: 1 block of 128 descriptors leads from
      // group 0 to group 128. If group 0 holds them all, one pass is enough. It relies on a
      // descriptor block in each group where it stops.
      group += head.descriptor_blocks * geometry.DescriptorsPerBlock();
    }
  }

  // What a replay reads, and the copies that stand for blocks found so far.
  void CollectJournal() {
    for (const uint64_t block : options_.journal_blocks) found_.metadata.Set(block);
    for (const auto& [home, copy] : volume_.replay().entries()) {
      // The newer contents of such a block lie in the journal, so the copy is needed along with
      // its home.
      if (found_.metadata.Test(home)) found_.metadata.Set(copy.block);
    }
  }

  // Feeds md5_ with the inode and then with its mapping blocks as the walk meets them. The walk
  // also runs for inodes that get no digest, because it fills the bitmaps of metadata and chunk
  // starts.
  void Hash(uint32_t number, const uint8_t* record) {
    const uint16_t type = TypeOf(record);
    is_journal_ = number == volume_.JournalInode();
    is_metadata_ = type == inode::kDirectory || type == inode::kSymbolicLink;
    runs_.clear();
    md5_ = {};
    found_.metadata.Set(volume_.InodeBlock(number));
    if (number == ext_inodes::kBadBlocks) return;

    // Reading a file can change its access time, so that is zeroed in a copy. Otherwise a file
    // that was merely read would count as changed.
    std::vector<uint8_t> copy(record, record + volume_.geometry().inode_size);
    ext::kAccessed.seconds.Set(copy.data(), 0);
    // An inode of 128 bytes ends before this field.
    if (copy.size() >= ext::kAccessed.extra.offset + 4u) {
      ext::kAccessed.extra.Set(copy.data(), 0);
    }
    md5_.Update(copy);
    const BlockWalker::Totals totals = walker_.Walk(record, *this);
    if (totals.blocks() == 0 || volume_.IsReserved(number) || is_journal_ ||
        std::ranges::binary_search(options_.without_digest, number) || IsPartlyInJournal()) {
      return;
    }
    const Md5::Digest digest = md5_.Finish();
    // Digests are stored without inode numbers, in the order of the walk, and hashed_ tells which
    // inodes have one. The two have to be updated together.
    digests_.insert(digests_.end(), digest.begin(), digest.end());
    hashed_.Set(number);
    // A new or changed file has its digest stored for the next comparison, but none of its blocks
    // is marked as unchanged.
    if (!previous_.Has(number, digest)) return;
    for (const BitRun& run : runs_) unchanged_.SetRange(run.from, run.to, true);
  }

  // A backup stores such a block as it still is. A later one must not take it from there.
  bool IsPartlyInJournal() const {
    const RemapTable::Entries& newer = volume_.replay().entries();
    return std::ranges::any_of(runs_, [&](const BitRun& run) {
      // For a run from 100 to 110, a newer block 105 counts and a newer block 110 does not.
      const auto next = newer.lower_bound(run.from);
      return next != newer.end() && next->first < run.to;
    });
  }

  void VisitMapping(uint64_t block, std::span<const uint8_t> contents) override {
    // One bitmap serves all files, so a mapping block that two of them share is refused as well.
    if (!mapping_.ClaimRange(block, block + 1)) throw InvalidBlockList(Here());
    md5_.Update(contents);
    if (is_journal_ || is_metadata_) found_.metadata.Set(block);
    Add({block, block + 1});
    if (TracksChunks()) found_.chunk_starts.Set(block);
  }

  void VisitData(const ext::Extent& run) override {
    const BitRun blocks = {run.physical, run.physical + run.length};
    // Nothing was written there, so the run starts no chunk and is not added to runs_. The digest
    // still covers it through the map.
    if (run.unwritten) return;
    if (is_metadata_) found_.metadata.SetRange(blocks.from, blocks.to, true);
    Add(blocks);
    if (!TracksChunks()) return;
    found_.chunk_starts.Set(run.physical);
    const uint64_t size = options_.chunk_size;
    // Chunks are aligned to positions in the file, not on the volume: with chunks of 16 blocks, a
    // run of 30 at logical block 10 and physical block 500 has starts at 500, 506 and 522.
    for (uint64_t at = RoundUp(run.logical, size); at < run.end(); at += size) {
      found_.chunk_starts.Set(run.physical + (at - run.logical));
    }
  }

  void Add(BitRun run) {
    if (structures_.FindSetRun(run.from, run.to).length() > 0) throw InvalidBlockList(Here());
    // The runs of a sound file do not overlap, so there cannot be more of them than blocks. This
    // keeps a damaged map from growing runs_ without limit.
    if (runs_.size() >= volume_.geometry().block_count) throw InvalidBlockList(Here());
    runs_.push_back(run);
  }

  ExtVolume& volume_;
  const HashOptions& options_;
  IncrementalHash& hash_;
  const PreviousDigests previous_;
  BlockWalker walker_;
  // The file system's own blocks, which Add lets no file claim.
  Bitmap structures_;
  MetadataBitmaps found_;

  std::vector<uint8_t> digests_;
  Bitmap hashed_;
  Bitmap unchanged_;
  Bitmap mapping_;  // seen so far, so that no damaged map goes on for ever

  // The file being looked at.
  bool is_journal_ = false;
  bool is_metadata_ = false;
  std::vector<BitRun> runs_;
  Md5 md5_;
};

}  // namespace

MetadataBitmaps HashFiles(ExtVolume& volume, const HashOptions& options, IncrementalHash& hash) {
  return FileHasher(volume, options, hash).Run();
}

}  // namespace resizer
