#include "fs_formats/reiserfs/superblock.h"

#include <algorithm>
#include <bit>

namespace reiserfs {

Version DetectVersion(const uint8_t* block) {
  const std::string_view magic(reinterpret_cast<const char*>(block) + superblock::kMagic, 9);
  const uint16_t version = superblock::kVersion.Get(block);
  if (magic.starts_with(kMagic35)) return version == 0 ? Version::k35 : Version::kNone;
  if (magic == kMagicOfOddJournal) return Version::kUnsupported;
  if (magic != kMagic36) return Version::kNone;
  return version == 0 || version == 2 ? Version::k36 : Version::kUnsupported;
}

std::optional<Superblock> ParseSuperblock(const uint8_t* block) {
  using namespace superblock;
  Superblock result;
  Layout& layout = result.layout;
  layout.block_size = kBlockSize.Get(block);
  layout.block_count = kBlockCount.Get(block);
  layout.journal_size = kJournalSize.Get(block);
  layout.is_35 = DetectVersion(block) == Version::k35;
  result.root = kRoot.Get(block);
  result.free_blocks = kFreeBlocks.Get(block);
  result.longest_transaction = kLongestTransaction.Get(block);
  if (result.longest_transaction == 0) result.longest_transaction = 1024;

  const bool block_size_is_known = std::has_single_bit(layout.block_size) &&
                                   layout.block_size >= 512 && layout.block_size <= 8192;
  if (!block_size_is_known || kJournalStart.Get(block) != layout.JournalStart()) return {};
  if (layout.block_count <= layout.JournalStart() ||
      layout.journal_size >= layout.block_count - layout.JournalStart()) {
    return {};
  }
  const uint32_t most_ids = kMostObjectIds.Get(block);
  const uint32_t bitmap_blocks = layout.BitmapBlocks();
  const uint32_t recorded = kBitmapBlocks.Get(block);
  const bool sound = most_ids <= (layout.block_size - layout.HeadSize()) / 4 &&
                     kObjectIds.Get(block) <= most_ids &&
                     (recorded == bitmap_blocks || (recorded == 0 && bitmap_blocks > 0xffff)) &&
                     layout.FirstFreeArea() <= layout.GroupSize() && layout.IsUsable(result.root) &&
                     result.free_blocks < layout.block_count - bitmap_blocks;
  if (!sound) return {};
  return result;
}

}  // namespace reiserfs
