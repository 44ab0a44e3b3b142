/*
 * Reads a ReiserFS volume in stages, each of which calls for the one before: the walk of the tree
 * needs the bitmap, and the bitmap needs the journal. Only Load has to be called first, as all of
 * them depend on its layout. Once the journal has been read, ReadBlocks takes each block that has
 * a newer copy from there, so bitmap, nodes and even the superblock are seen as after a replay.
 * The stages keep their results here and put the figures into the partition's info, where later
 * and more exact ones replace those of the superblock.
 */
#include "fs_processors/reiserfs/reiserfs_volume.h"

#include <algorithm>

#include "fs_formats/reiserfs/node.h"
#include "fs_processors/errors.h"
#include "fs_processors/volume_label.h"
#include "kernel/aligned_buffer.h"

namespace resizer {

using reiserfs::BlockUse;

namespace {

constexpr uint64_t kBytesAtOnce = 4 << 20;

// Reads the sectors that hold `size` bytes from `position` on; nothing when it cannot begin there.
std::optional<AlignedBuffer> ReadHead(FSProcessor& partition, uint32_t position, uint32_t size) {
  const PartitionInfo& info = partition.info();
  const uint64_t sector = position / info.sector_size;
  // Rounded up to whole sectors, so size must not be 0: 204 bytes need one sector of 512, 513
  // bytes need two.
  const uint64_t count = (size - 1) / info.sector_size + 1;
  if (position % info.sector_size != 0 || info.sector_count < sector + count) return std::nullopt;
  AlignedBuffer buffer(count * info.sector_size);
  partition.ReadSectors(sector, count, buffer.data());
  return buffer;
}

// The first versions kept their superblock, which had other fields, at another place.
[[noreturn]] void ThrowNotFound(FSProcessor& partition) {
  // A magic of version 3.5 here is reported as an unsupported version, which tells the user more
  // than that there is no file system.
  if (const auto old = ReadHead(partition, reiserfs::kOldSuperblockPosition, 76)) {
    for (const size_t place : {reiserfs::superblock::kMagic, size_t{20}}) {
      const std::string_view magic(reinterpret_cast<const char*>(old->data()) + place, 8);
      if (magic != reiserfs::kMagic35) continue;
      throw ErrorInSuperblock(Here(), resizer_errors::kUnsupportedFileSystemVersion);
    }
  }
  throw InvalidFileSystem(Here());
}

}  // namespace

void ReiserVolume::Load() {
  const std::optional<AlignedBuffer> head =
      ReadHead(partition_, reiserfs::kSuperblockPosition, 204);
  if (!head) ThrowNotFound(partition_);
  switch (reiserfs::DetectVersion(head->data())) {
    case reiserfs::Version::kNone:
      ThrowNotFound(partition_);
    case reiserfs::Version::kUnsupported:
      throw ErrorInSuperblock(Here(), resizer_errors::kUnsupportedFileSystemVersion);
    default:
      break;
  }
  const auto parsed = reiserfs::ParseSuperblock(head->data());
  PartitionInfo& info = partition_.info();
  // A block smaller than a sector fails here too; otherwise the block size in sectors would be 0,
  // and the check below would divide by it.
  if (!parsed || parsed->layout.block_size % info.sector_size != 0) throw InvalidFileSystem(Here());
  const uint32_t block_size = parsed->layout.block_size / info.sector_size;
  // Dividing the sectors, rather than multiplying the blocks, cannot overflow.
  if (parsed->layout.block_count > info.sector_count / block_size) {
    throw ErrorInSuperblock(Here(), resizer_errors::kInvalidPartitionSize);
  }
  superblock_ = *parsed;
  info.block_size = block_size;
  info.block_count = parsed->layout.block_count;
  info.file_system_sectors = info.block_count * block_size;
  info.journal_blocks = parsed->layout.journal_size;
  TakeFigures(head->data());
}

// Works with superblock_, so that must be set before. Identifier and label are emptied first, as
// version 3.5 has neither and old values must not stay.
void ReiserVolume::TakeFigures(const uint8_t* superblock) {
  PartitionInfo& info = partition_.info();
  info.free_blocks = superblock_.free_blocks;
  info.volume_identifier = {};
  info.label.clear();
  if (layout().is_35) return;
  std::copy_n(superblock + reiserfs::superblock::kIdentifier, 16, info.volume_identifier.begin());
  info.label = Utf8ToWideLabel({superblock + reiserfs::superblock::kLabel, 16});
}

void ReiserVolume::ReadJournal() {
  if (has_journal_) return;
  journal_ = ReadReiserJournal(partition_, superblock_);
  // The table must be in place by now, since the newer superblock is read through it. The flag is
  // set last, so after a failure the next call starts again; an empty table could not serve as the
  // flag, as a journal may hold nothing.
  if (journal_.table.entries().contains(layout().SuperblockBlock())) ReadNewerSuperblock();
  has_journal_ = true;
}

void ReiserVolume::ReadNewerSuperblock() {
  AlignedBuffer block(layout().block_size);
  const uint64_t number = layout().SuperblockBlock();
  ReadBlocks(std::span(&number, 1), block.data());
  const auto parsed = reiserfs::ParseSuperblock(block.data());
  // The root and the free blocks may differ, but not the layout: the journal was found and read by
  // the old one.
  const bool fits = parsed && reiserfs::DetectVersion(block.data()) != reiserfs::Version::kNone &&
                    parsed->layout.block_size == layout().block_size &&
                    parsed->layout.block_count == layout().block_count &&
                    parsed->layout.journal_size == layout().journal_size &&
                    parsed->layout.is_35 == layout().is_35;
  if (!fits) throw UnfinishedTransactions(Here());
  superblock_ = *parsed;
  TakeFigures(block.data());
}

void ReiserVolume::ReadBlocks(std::span<const uint64_t> blocks, void* buffer) const {
  const RemapTable::Entries& newer = journal_.table.entries();
  if (newer.empty()) return partition_.ReadBlockList(blocks, buffer);
  std::vector<uint64_t> places(blocks.begin(), blocks.end());
  // The journal's blocks are numbered like all others, so a changed number is enough: if the
  // newest copy of block 9000 lies in block 30, block 30 is read in its place.
  for (uint64_t& place : places) {
    if (const auto copy = newer.find(place); copy != newer.end()) place = copy->second.block;
  }
  partition_.ReadBlockList(places, buffer);
}

void ReiserVolume::ReplayJournal() {
  ReadJournal();
  if (journal_.table.entries().empty()) return;
  const auto disk = MakeReiserReplayDisk(partition_.info(), layout(), journal_);
  if (Common::Error error = disk->CommitReplay()) throw error;
  // From here on ReadBlocks goes to the blocks' own places. When the replay fails, the table stays
  // and reads still find the copies.
  journal_.table.Clear();
}

void ReiserVolume::ReadBitmap() {
  if (used_.count() != 0) return;
  ReadJournal();
  const uint32_t group_size = layout().GroupSize();
  Bitmap used(layout().block_count);
  AlignedBuffer block(layout().block_size);
  for (uint32_t group = 0; group < layout().BitmapBlocks(); ++group) {
    const uint64_t number = layout().BitmapBlock(group);
    ReadBlocks(std::span(&number, 1), block.data());
    const uint64_t first = uint64_t{group} * group_size;
    const uint64_t count = std::min<uint64_t>(group_size, layout().block_count - first);
    std::copy_n(block.data(), (count + 7) / 8, used.bytes() + first / 8);
    // Drops the bits behind the last block, which are set on disk and would count as used. With 3
    // blocks in the last byte the mask is 7.
    if (count % 8 != 0) used.bytes()[(first + count) / 8] &= (1 << count % 8) - 1;
    if (!used.Test(number)) throw CorruptBlockBitmap(Here());
  }
  const uint32_t first_free = layout().FirstFreeArea();
  if (used.CountSetBits(0, first_free) != first_free) throw CorruptBlockBitmap(Here());

  PartitionInfo& info = partition_.info();
  // Counted while the fixed blocks are still in the bitmap. They are taken out next, so that used_
  // and the ranks cover just tree and data; the first group's block of the bitmap goes with the
  // area in front.
  info.free_blocks = info.block_count - used.CountSetBits();
  used.SetRange(0, first_free, false);
  for (uint32_t group = 1; group < layout().BitmapBlocks(); ++group) {
    used.Clear(layout().BitmapBlock(group));
  }
  if (!used.Test(root())) throw CorruptBlockBitmap(Here());
  used_ = std::move(used);
  ranks_.Build(used_);
}

void ReiserVolume::WalkTree() {
  if (nodes_.count() != 0) return;
  ReadBitmap();
  PartitionInfo& info = partition_.info();
  // Set to zero, so that a walk repeated after a failure does not count files twice.
  static_cast<FileCounts&>(info) = {};

  const uint64_t count = used_.CountSetBits();
  // Indexed by rank, which needs a bit for each used block only; nodes is indexed by block number.
  Bitmap reached(count);
  Bitmap nodes(used_.count());
  std::vector<uint64_t> bad;
  reached.Set(RankOf(root()));
  // Level by level, each in the order of its blocks.
  for (std::vector<uint64_t> level = {root()}; !level.empty();) {
    for (const uint64_t block : level) nodes.Set(block);
    VisitNodes(level, reached, bad);
    std::ranges::sort(level);
  }
  // Pointers to unused blocks and second pointers have thrown by now, so equal counts mean that
  // the same blocks are in both.
  if (reached.CountSetBits() != count) throw CorruptBlockBitmap(Here());
  nodes_ = std::move(nodes);
  for (const uint64_t block : bad) used_.Clear(block);
  // Clearing the bad blocks shifts the ranks behind them, so they are built anew. Ranks taken
  // before this are no longer valid.
  ranks_.Build(used_);
  info.bad_blocks = bad.size();
  // Counted from 0, the last used block: with 10 blocks, 2 of them bad, it is number 7. The root
  // is never among the bad ones, so at least one block is left.
  const BitRun last = used_.FindSetRun(ranks_.FindNthSetBit(0, count - bad.size() - 1));
  info.smallest_sector_count = last.to * info.block_size;
}

// Replaces nodes by those that they point to.
void ReiserVolume::VisitNodes(std::vector<uint64_t>& blocks, Bitmap& reached,
                              std::vector<uint64_t>& bad) {
  const uint32_t block_size = layout().block_size;
  const size_t at_once = std::min<size_t>(kBytesAtOnce / block_size, blocks.size());
  AlignedBuffer buffer(at_once * block_size);
  std::vector<uint64_t> next;
  const reiserfs::NodeVisitor visitor{.pointer =
                                          [&](const uint8_t* pointer, BlockUse use) {
                                            const uint32_t block = LoadLe<uint32_t>(pointer);
                                            if (!layout().IsUsable(block))
                                              throw CorruptNode(Here());
                                            if (!used_.Test(block))
                                              throw CorruptBlockBitmap(Here());
                                            const uint32_t rank = RankOf(block);
                                            // A second pointer to a block means a loop or a block
                                            // with two owners. Refusing it also makes sure that
                                            // the walk ends.
                                            if (reached.Test(rank)) throw CorruptNode(Here());
                                            reached.Set(rank);
                                            if (use == BlockUse::kNode) next.push_back(block);
                                            if (use == BlockUse::kBad) bad.push_back(block);
                                          },
                                      .file =
                                          [&](const reiserfs::FileStatus& status) {
                                            partition_.info().CountFile(status.mode, status.size,
                                                                        status.links);
                                          }};
  for (size_t from = 0; from < blocks.size(); from += at_once) {
    const std::span part = std::span(blocks).subspan(from, std::min(at_once, blocks.size() - from));
    ReadBlocks(part, buffer.data());
    for (size_t i = 0; i < part.size(); ++i) {
      if (!reiserfs::VisitNode(buffer.data() + i * block_size, block_size, visitor)) {
        throw CorruptNode(Here());
      }
    }
  }
  // Only now, as the parts read above are views of the old list.
  blocks = std::move(next);
}

}  // namespace resizer
