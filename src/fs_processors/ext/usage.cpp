/*
 * Gathers an inode's share of the volume's figures: journal and bad blocks by inode number, flags
 * for large sizes, and counts of files, from which reserved files and the journal are left out.
 */
#include "fs_processors/ext/usage.h"

#include "fs_processors/ext/inode_rules.h"

namespace resizer {

namespace inode = ext::inode;

void ExtUsage::Figures::AddInode(const ExtVolume& volume, uint32_t number, const uint8_t* record,
                                 const BlockWalker::Totals& blocks) {
  const bool is_journal = number == volume.JournalInode();
  if (number == ext_inodes::kBadBlocks) {
    bad_blocks = blocks.data;
  } else if (is_journal) {
    journal_blocks = blocks.data;
    journal_blocks_with_indirect = blocks.blocks();
  }
  constexpr uint64_t kHuge = uint64_t{1} << 32;  // sectors
  // With blocks of 4096 bytes, 8 sectors each, the limit is 536870912 blocks, those that map
  // others included.
  if (blocks.blocks() >= kHuge / (volume.block_size() / 512)) has_huge_files = true;

  const uint64_t size = inode::kFileSize.Get(record);
  const bool is_file = TypeOf(record) == inode::kRegularFile;
  if (is_file && size >= uint64_t{1} << 31) has_large_files = true;
  if (is_file && (volume.IsReserved(number) || is_journal)) return;
  CountFile(TypeOf(record), size, inode::kLinkCount.Get(record));
}

}  // namespace resizer
