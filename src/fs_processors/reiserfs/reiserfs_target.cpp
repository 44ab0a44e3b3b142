// Making a ReiserFS file system: its layout, an empty one, and the copy of another one.
//
// The superblock is written last: before that there is no file system.
#include <algorithm>
#include <bit>
#include <cstring>
#include <ctime>

#include "fs_formats/reiserfs/node.h"
#include "fs_processors/block_writer.h"
#include "fs_processors/errors.h"
#include "fs_processors/reiserfs/reiserfs_placement.h"
#include "fs_processors/reiserfs/reiserfs_processor.h"
#include "fs_processors/volume_label.h"
#include "kernel/random.h"

namespace resizer {

namespace {

constexpr uint64_t kBytesAtOnce = 1 << 20;
// With any other size, even a smaller one, a file system has another magic.
constexpr uint32_t kStandardJournal = 8192;

// Groups of 8: the bitmap has whole bytes.
uint32_t CountBlocks(uint64_t sectors, uint32_t block_size) {
  // The count is capped before the cast so that it keeps its value: 1003 sectors in blocks of 8
  // give 125, and so 120 blocks. Fewer than 8 blocks give 0, which the callers check for.
  return static_cast<uint32_t>(std::min<uint64_t>(sectors / block_size, 0xffffffff)) & ~7u;
}

uint32_t Available(const reiserfs::Layout& layout) {
  return layout.block_count - layout.BitmapBlocks();
}

// Each group after the first begins with its block of the bitmap, so the root cannot lie there.
// With blocks of 512 bytes a group has 4096 blocks, the journal fills the first to its end, and
// the root goes to 4097 instead of 4096.
uint32_t FirstRoot(const reiserfs::Layout& layout) {
  const uint32_t first = layout.FirstFreeArea();
  return first % layout.GroupSize() == 0 ? first + 1 : first;
}

}  // namespace

// The layout has to come first: LayOutCopy may move the start of the partition and sets the free
// blocks, and TakeFiguresOf works with these and with the block count.
void ReiserFSProcessor::CalculateParameters(const ResizeParameters& parameters,
                                            FSProcessor* source) {
  if (source && source->GetKind() != GetKind()) throw ResizeImpossible(Here());
  const auto* from = static_cast<ReiserFSProcessor*>(source);
  const reiserfs::Layout layout = from ? LayOutCopy(*from, parameters) : LayOutNew(parameters);
  volume_.SetLayout(layout);
  info_.block_size = layout.block_size / info_.sector_size;
  info_.block_count = layout.block_count;
  info_.file_system_sectors = info_.block_count * info_.block_size;
  info_.journal_blocks = layout.journal_size;
  if (from) {
    TakeFiguresOf(*from, parameters);
  } else {
    // FirstFreeArea contains the first block of the bitmap, which Available has already taken off.
    // Counted twice, it stands for the root node, the one block that an empty tree needs.
    info_.free_blocks = Available(layout) - layout.FirstFreeArea();
    info_.smallest_sector_count = uint64_t{FirstRoot(layout) + 1} * info_.block_size;
  }
  // After TakeFiguresOf, so that a label asked for replaces the source's.
  if (parameters.set_label && !layout.is_35) info_.label = parameters.label;
}

reiserfs::Layout ReiserFSProcessor::LayOutNew(const ResizeParameters& parameters) const {
  reiserfs::Layout layout;
  const uint32_t usual = parameters.smallest_size ? 512 : 4096;
  const uint64_t wanted = uint64_t{parameters.cluster_size} * info_.sector_size;
  // The wanted size comes in sectors; 0 means the usual one, raised to a sector where that is
  // larger. 3 sectors of 512 bytes are refused, as 1536 is no power of two.
  uint64_t block_size = wanted != 0 ? wanted : std::max(usual, info_.sector_size);
  if (!std::has_single_bit(block_size) || block_size < 512 || block_size > 8192) {
    throw FormatImpossible(Here());
  }
  for (;; block_size /= 2) {  // until the journal has room
    // A wanted size is halved too. 20 MiB have 5120 blocks of 4096 bytes, fewer than the 8211 in
    // front of the tree, but 10240 of 2048 bytes, where 8227 lie in front.
    if (block_size < 512 || block_size < info_.sector_size) throw FormatImpossible(Here());
    layout.block_size = block_size;
    // All in front of the tree lies in the first group.
    layout.journal_size =
        std::min(layout.GroupSize() - layout.SuperblockBlock() - 3, kStandardJournal);
    layout.block_count = CountBlocks(info_.sector_count, block_size / info_.sector_size);
    if (layout.block_count != 0 && Available(layout) > layout.FirstFreeArea()) break;
  }
  if (parameters.smallest_size) {
    // One more block for the root, rounded up to 8. Where the root has to skip a block of the
    // bitmap, the rounding makes room for it: 4096 becomes 4104, with the root in 4097.
    layout.block_count = std::min(layout.block_count, (layout.FirstFreeArea() + 1 + 7) & ~7u);
  }
  return layout;
}

reiserfs::Layout ReiserFSProcessor::LayOutCopy(const ReiserFSProcessor& source,
                                               const ResizeParameters& parameters) {
  const PartitionInfo figures = source.GetInfo();
  reiserfs::Layout layout = source.volume_.layout();
  // This is 0 when a sector is larger than a block; the check below throws before anything is
  // divided by it.
  const uint32_t block_size = layout.block_size / info_.sector_size;
  const bool fits = layout.block_size % info_.sector_size == 0 &&
                    (parameters.cluster_size == 0 || parameters.cluster_size == block_size);
  if (!fits) throw ResizeImpossible(Here());

  uint64_t sectors = info_.sector_count;
  if (Overlaps(source) && !parameters.fixed_layout && info_.start_sector != 0) {
    // Where the blocks of both lie alike, most can stay.
    const uint64_t shift = (figures.start_sector - info_.start_sector) % block_size;
    // The end stays in place. With the source at 63, this partition at 100 and blocks of 8
    // sectors, the difference wraps around but its remainder is still right: the shift is 3, and
    // 103 lies 5 whole blocks behind 63.
    if (shift < sectors) {
      info_.start_sector += shift;
      info_.sector_count = sectors -= shift;
    }
  }
  const uint64_t not_copied = figures.free_blocks + figures.bad_blocks;
  // The layout must still have the source's block count here. This counts all that is in use
  // except the bitmap, whose size changes with the new count; the minimum keeps figures that are
  // too large from wrapping around.
  const uint64_t used = Available(layout) - std::min<uint64_t>(not_copied, Available(layout));
  layout.block_count = CountBlocks(sectors, block_size);
  if (layout.block_count == 0 || Available(layout) < used) throw ResizeImpossible(Here());
  if (parameters.smallest_size) {
    // With blocks of 4096 bytes a group has 32767 others: 40000 used blocks need 2 groups, and
    // 40002 is rounded up to 40008.
    const uint64_t groups = used / (layout.GroupSize() - 1) + 1;  // each has a block of the bitmap
    layout.block_count = std::min<uint64_t>(layout.block_count, (used + groups + 7) & ~7u);
  }
  info_.free_blocks = Available(layout) - used;
  return layout;
}

void ReiserFSProcessor::TakeFiguresOf(const ReiserFSProcessor& source,
                                      const ResizeParameters& parameters) {
  const PartitionInfo& figures = source.info();
  static_cast<FileCounts&>(info_) = figures;
  // As if the used blocks lay without gaps; CopyFrom replaces this with the real end.
  info_.smallest_sector_count = (info_.block_count - info_.free_blocks) * info_.block_size;
  info_.label = figures.label;
  if (!parameters.new_identifier || volume_.layout().is_35) {
    info_.volume_identifier = figures.volume_identifier;
  }
}

void ReiserFSProcessor::StartWriting(uint64_t blocks) {
  counted_sectors_ = blocks * info_.block_size;
  progress_.Start(counted_sectors_, info_.sector_size);
}

// The superblock is filled in early because WriteJournal takes the journal's fields from it,
// random number included. Layout and figures must be there from CalculateParameters.
void ReiserFSProcessor::WriteMetadata() {
  using namespace reiserfs::superblock;
  const reiserfs::Layout& layout = volume_.layout();
  const uint32_t root = FirstRoot(layout);
  StartWriting(info_.block_count - info_.free_blocks);

  const AlignedBuffer boot_area(reiserfs::kSuperblockPosition);
  WriteSectors(0, reiserfs::kSuperblockPosition / info_.sector_size, boot_area.data());
  AlignedBuffer superblock(layout.block_size);
  uint8_t* fields = superblock.data();
  kBlockCount.Set(fields, layout.block_count);
  kFreeBlocks.Set(fields, info_.free_blocks);
  kRoot.Set(fields, root);
  kJournalStart.Set(fields, layout.JournalStart());
  kJournalSize.Set(fields, layout.journal_size);
  GenerateRandom({fields + kJournalMagic.offset, 4}, false);
  kBlockSize.Set(fields, layout.block_size);
  // Used identifiers are kept as pairs, the first of a run and the first free one behind it, so
  // the room must be even: 4096 bytes less a head of 204 hold 973 numbers, which becomes 972. The
  // pair written below is 1 and 3.
  kMostObjectIds.Set(fields, (layout.block_size - layout.HeadSize()) / 4 & ~1u);
  kObjectIds.Set(fields, 2);
  kState.Set(fields, kClean);
  reiserfs::kMagic36.copy(reinterpret_cast<char*>(fields) + kMagic, reiserfs::kMagic36.size());
  kHashFunction.Set(fields, kR5Hash);
  kTreeHeight.Set(fields, 2);
  // The field has 16 bits; 0 leaves it to the reader to work out the number from the block count.
  kBitmapBlocks.Set(fields, layout.BitmapBlocks() > 0xffff ? 0 : layout.BitmapBlocks());
  kVersion.Set(fields, 2);
  std::ranges::copy(info_.volume_identifier, fields + kIdentifier);
  WideToUtf8Label(info_.label, {fields + kLabel, 16});
  StoreLe<uint32_t>(fields + layout.HeadSize(), 1);  // identifiers 1 and 2 are in use
  StoreLe<uint32_t>(fields + layout.HeadSize() + 4, 3);

  Bitmap used(layout.block_count);
  used.Set(root);
  WriteBitmap(used);
  WriteJournal(fields);
  WriteRootNode(root);
  WriteBlock(layout.SuperblockBlock(), superblock);
  FinishCopy();
}

// A leaf with the root directory: what is known of it, and its entries for itself and its parent.
void ReiserFSProcessor::WriteRootNode(uint32_t root) {
  using namespace reiserfs;
  constexpr uint32_t kParent = 1, kDirectory = 2;  // object identifiers
  constexpr uint32_t kStatusSize = 44, kEntriesSize = 48;
  constexpr uint16_t kVisible = 4;
  AlignedBuffer block(volume_.layout().block_size);
  uint8_t* leaf = block.data();
  // Contents are laid down from the end of the block, heads from its front. With 4096 bytes the
  // status begins at 4052 and the entries at 4004; less three heads of 24 bytes, 3932 bytes are
  // free.
  const uint32_t status = block.size() - kStatusSize;
  const uint32_t entries = status - kEntriesSize;
  node::kLevel.Set(leaf, 1);
  node::kItems.Set(leaf, 2);
  node::kFreeSpace.Set(leaf, entries - kNodeHead - 2 * item::kHead);

  // Items have to follow the order of their keys: the status, whose offset stays 0, comes before
  // the entries, whose offset is 1.
  uint8_t* head = leaf + kNodeHead;
  item::kDirectoryId.Set(head, kParent);
  item::kObjectId.Set(head, kDirectory);
  item::kLength.Set(head, kStatusSize);
  item::kLocation.Set(head, status);
  item::kVersion.Set(head, 1);
  const uint32_t now = static_cast<uint32_t>(std::time(nullptr));
  StoreLe<uint16_t>(leaf + status, 0x41ed);  // a directory, rwxr-xr-x
  StoreLe<uint32_t>(leaf + status + 4, 3);   // links
  StoreLe<uint64_t>(leaf + status + 8, kEntriesSize);
  for (const uint32_t time : {24, 28, 32}) StoreLe<uint32_t>(leaf + status + time, now);
  StoreLe<uint32_t>(leaf + status + 36, 1);  // blocks of 512 bytes

  head += item::kHead;
  item::kDirectoryId.Set(head, kParent);
  item::kObjectId.Set(head, kDirectory);
  item::kOldOffset.Set(head, 1);
  item::kOldType.Set(head, item::kOldDirectory);
  item::kEntries.Set(head, 2);
  item::kLength.Set(head, kEntriesSize);
  item::kLocation.Set(head, entries);
  // Two entry heads take 32 bytes, and the names fill the item from its end backwards. The parent
  // of the root gets the key 0, 1, which no item of this tree has.
  const struct {
    uint32_t offset, directory_id, object_id;
    uint16_t name;  // its place in the item; names have room for 8 bytes
    std::string_view text;
  } names[] = {{1, kParent, kDirectory, 40, "."}, {2, 0, kParent, 32, ".."}};
  for (uint8_t* entry = leaf + entries; const auto& each : names) {
    StoreLe(entry, each.offset);
    StoreLe(entry + 4, each.directory_id);
    StoreLe(entry + 8, each.object_id);
    StoreLe(entry + 12, each.name);
    StoreLe(entry + 14, kVisible);
    each.text.copy(reinterpret_cast<char*>(leaf) + entries + each.name, each.text.size());
    entry += 16;
  }
  WriteBlock(root, block);
}

// `used` has the blocks of the tree and of data.
void ReiserFSProcessor::WriteBitmap(const Bitmap& used) {
  const reiserfs::Layout& layout = volume_.layout();
  const uint32_t group_size = layout.GroupSize();
  for (uint32_t group = 0; group < layout.BitmapBlocks(); ++group) {
    const uint64_t first = uint64_t{group} * group_size;
    const uint64_t count = std::min<uint64_t>(group_size, layout.block_count - first);
    AlignedBuffer block(layout.block_size);
    std::copy_n(used.bytes() + first / 8, (count + 7) / 8, block.data());
    SetBitRange(block.data(), 0, group == 0 ? layout.FirstFreeArea() : 1);
    // Blocks that do not exist count as used, so that nothing is put there: of 40008 blocks the
    // second group has 7240, and its bits from 7240 to 32767 are set.
    SetBitRange(block.data(), count, group_size);  // behind the end
    WriteBlock(layout.BitmapBlock(group), block);
  }
}

// An empty one. Transactions of an older file system must not come back.
void ReiserFSProcessor::WriteJournal(const uint8_t* superblock) {
  const reiserfs::Layout& layout = volume_.layout();
  const uint64_t at_once = kBytesAtOnce / layout.block_size;
  const AlignedBuffer zeros(kBytesAtOnce);
  for (uint64_t done = 0; done < layout.journal_size; done += at_once) {
    const uint64_t count = std::min<uint64_t>(at_once, layout.journal_size - done);
    WriteSectors((layout.JournalStart() + done) * info_.block_size, count * info_.block_size,
                 zeros.data());
    UpdateProgress();
  }
  using namespace reiserfs::superblock;
  AlignedBuffer header(layout.block_size);
  // The header has these fields at the same offset as the superblock, and both must agree. The
  // rest of it stays zero.
  std::copy_n(superblock + kJournalFields, kJournalFieldsSize, header.data() + kJournalFields);
  WriteBlock(layout.JournalHeader(), header);
}

// Tree and data go where the placement puts them, while bitmap and journal are made anew for this
// layout. WalkTree has to run first, as MoveBlocks relies on its ranks and on its knowledge of
// nodes.
void ReiserFSProcessor::CopyFrom(FSProcessor& source_processor) {
  ReiserVolume& source = static_cast<ReiserFSProcessor&>(source_processor).volume_;
  const bool in_place = Overlaps(source_processor);
  source.WalkTree();
  // MoveBlocks drops the pointers to bad blocks, which is right on other sectors; in place, the
  // same bad sectors could come to hold data.
  if (in_place && source.partition().info().bad_blocks != 0) throw BadBlocks(Here());
  const reiserfs::Layout& layout = volume_.layout();
  const ReiserPlacement placement(source, volume_, in_place);
  const uint64_t fixed = layout.FirstFreeArea() + layout.BitmapBlocks() - 1;
  // A record may not have told how many blocks are bad, and so stay behind.
  info_.free_blocks = layout.block_count - fixed - placement.count();
  if (in_place) source.ReplayJournal();  // its copies are about to be overwritten

  // Both are read before the move, which in place may overwrite them. ReadBlocks finds the
  // superblock in the journal when the newest one is still there.
  AlignedBuffer boot_area(reiserfs::kSuperblockPosition);
  source.partition().ReadSectors(0, boot_area.size() / info_.sector_size, boot_area.data());
  AlignedBuffer superblock(layout.block_size);
  const uint64_t number = layout.SuperblockBlock();
  source.ReadBlocks(std::span(&number, 1), superblock.data());

  uint64_t copied = 0;
  for (const auto& batch : placement.PlanBatches(1)) copied += batch.to - batch.from;
  StartWriting(fixed + copied);
  MoveBlocks(source, placement);

  Bitmap used(layout.block_count);
  uint64_t end = 0;
  for (size_t i = 0; i < placement.count(); ++i) {
    used.Set(placement.target_block(i));
    end = std::max<uint64_t>(end, placement.target_block(i) + 1);
  }
  // Not before the blocks have moved: in place, these sectors may hold blocks of the source that
  // were still to be read.
  WriteSectors(0, boot_area.size() / info_.sector_size, boot_area.data());
  WriteBitmap(used);
  WriteJournal(superblock.data());

  using namespace reiserfs::superblock;
  uint8_t* fields = superblock.data();
  kBlockCount.Set(fields, layout.block_count);
  kFreeBlocks.Set(fields, info_.free_blocks);
  // Places are looked up by rank: if the root is the third used block of the source, its rank is 2
  // and it now lies in target_block(2).
  kRoot.Set(fields, placement.target_block(source.RankOf(source.root())));
  kBitmapBlocks.Set(fields, layout.BitmapBlocks() > 0xffff ? 0 : layout.BitmapBlocks());
  kState.Set(fields, kClean);  // as its journal is empty
  if (!layout.is_35) {
    std::ranges::copy(info_.volume_identifier, fields + kIdentifier);
    WideToUtf8Label(info_.label, {fields + kLabel, 16});
  }
  WriteBlock(layout.SuperblockBlock(), superblock);
  FinishCopy();
  info_.smallest_sector_count = end * info_.block_size;
}

// For each batch the writer gets the target places and a function that fills its buffer: it reads
// the source blocks and turns the pointers in nodes into target numbers. A batch has at most as
// many blocks as the buffer holds.
void ReiserFSProcessor::MoveBlocks(const ReiserVolume& source, const ReiserPlacement& placement) {
  const uint32_t block_size = volume_.layout().block_size;
  const size_t longest =
      BlockWriter::PieceBytes(*this, source.partition().info().drive) / block_size;
  const reiserfs::NodeVisitor renumber{
      .pointer =
          [&](uint8_t* pointer, reiserfs::BlockUse use) {
            // This has to come first: WalkTree took bad blocks out of the used ones, so the test
            // below would fail for them. A pointer of 0 is a hole.
            if (use == reiserfs::BlockUse::kBad) return StoreLe<uint32_t>(pointer, 0);
            const uint32_t block = LoadLe<uint32_t>(pointer);
            // WalkTree has already checked each pointer, so a wrong one here means that the node
            // no longer reads as it did then.
            if (!source.layout().IsUsable(block) || !source.used().Test(block)) {
              ThrowInternalError(Here(), "Internal error: node became corrupted");
            }
            StoreLe<uint32_t>(pointer, placement.target_block(source.RankOf(block)));
          },
      .file = {}};
  BlockWriter writer(*this, source.partition().info().drive, longest * block_size);
  for (const auto& [from, to] : placement.PlanBatches(longest)) {
    std::vector<uint64_t> places;
    for (size_t i = from; i < to; ++i) places.push_back(placement.target_block(i));
    writer.WriteBlocks(std::move(places), [&, first = from, last = to](std::span<uint8_t> buffer) {
      std::vector<uint64_t> blocks;
      for (size_t i = first; i < last; ++i) blocks.push_back(placement.source_block(i));
      source.ReadBlocks(blocks, buffer.data());
      for (size_t i = first; i < last; ++i) {
        uint8_t* block = &buffer[(i - first) * block_size];
        // Only nodes are changed. Data goes over as it is, since any of its bytes could look like
        // a pointer.
        const bool is_node = source.IsNode(placement.source_block(i));
        if (is_node && !reiserfs::VisitNode(block, block_size, renumber)) {
          ThrowInternalError(Here(), "Internal error: node became corrupted");
        }
      }
    });
  }
  writer.Finish();
}

}  // namespace resizer
