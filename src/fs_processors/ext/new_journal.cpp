#include "fs_processors/ext/new_journal.h"

#include <algorithm>

#include "fs_formats/ext/extent_tree.h"
#include "fs_formats/ext/indirect_blocks.h"
#include "fs_formats/ext/journal.h"
#include "fs_processors/errors.h"
#include "fs_processors/ext/new_inode.h"

namespace resizer {

namespace inode = ext::inode;

namespace {

std::vector<ext::Extent> MakeExtents(std::span<const uint64_t> blocks) {
  std::vector<ext::Extent> extents;
  for (uint64_t logical = 0; const uint64_t block : blocks) {
    if (!extents.empty() && extents.back().physical + extents.back().length == block &&
        extents.back().length < ext::ExtentNode::kLongestExtent) {
      ++extents.back().length;
    } else {
      extents.push_back({logical, block, 1, false});
    }
    ++logical;
  }
  return extents;
}

void WriteZeros(ExtVolume& volume, std::span<const uint64_t> blocks) {
  constexpr uint64_t kMost = 1 << 20;
  const uint64_t at_once = std::max<uint64_t>(1, kMost / volume.block_size());
  const AlignedBuffer zeros(at_once * volume.block_size());
  while (!blocks.empty()) {
    const size_t count = std::min<size_t>(blocks.size(), at_once);
    volume.partition().WriteBlockList(blocks.first(count), zeros.data());
    blocks = blocks.subspan(count);
  }
}

}  // namespace

NewJournal AllocateJournal(const ExtVolume& volume, ExtBlockAllocator& allocator, uint32_t blocks,
                           uint32_t most_mapping) {
  NewJournal journal;
  journal.blocks = allocator.Take(blocks);
  // Neighbours need fewer nodes than were planned.
  const uint64_t mapping =
      volume.superblock().Has(ext::kExtents)
          ? ext::MeasureExtentTree(MakeExtents(journal.blocks).size(), volume.block_size()).blocks
          : most_mapping;
  if (mapping > most_mapping) {
    ThrowInternalError(Here(), "Internal error: journal size was incorrectly calculated");
  }
  journal.mapping = allocator.Take(mapping);
  return journal;
}

void WriteJournal(ExtVolume& volume, const NewJournal& journal) {
  const uint32_t block_size = volume.block_size();
  const uint64_t size = uint64_t{journal.blocks.size()} * block_size;
  std::vector<uint8_t> record = MakeInode(volume, inode::kRegularFile | 0600, 1, size);

  const std::span map(&record[inode::kBlockMap], inode::kBlockMapSize);
  AlignedBuffer block(block_size);
  const auto write = [&](uint64_t to, std::span<const uint8_t> contents) {
    std::ranges::copy(contents, block.data());
    volume.WriteBlocks(to, 1, block.data());
  };
  bool built = false;
  if (volume.superblock().Has(ext::kExtents)) {
    inode::kFlags.Set(record.data(), inode::kHasExtents);
    built =
        ext::BuildExtentTree(MakeExtents(journal.blocks), journal.mapping, block_size, map, write);
  } else {
    built = ext::BuildIndirectBlocks(journal.blocks, journal.mapping, block_size, map, write);
  }
  if (!built) ThrowInternalError(Here(), "Internal error: journal size was incorrectly calculated");
  volume.SetBlockCount(record.data(), journal.blocks.size() + journal.mapping.size());

  WriteZeros(volume, std::span(journal.blocks).subspan(1));
  ext::JournalSuperblock::Format(block, static_cast<uint32_t>(journal.blocks.size()),
                                 volume.superblock().Identifier());
  volume.WriteBlocks(journal.blocks.front(), 1, block.data());

  volume.superblock().Set(ext::superblock::kJournalInode, ext_inodes::kJournal + 1);
  volume.WriteInode(ext_inodes::kJournal, record);
}

void BackUpJournalInode(ExtVolume& volume) {
  uint8_t* backup = &volume.superblock().bytes[ext::superblock::kJournalBackup];
  std::fill_n(backup, ext::superblock::kJournalBackupSize, 0);
  const uint32_t number = volume.JournalInode();
  volume.superblock().Set(ext::superblock::kJournalBackupType,
                          uint8_t{number != ext_inodes::kNone});
  if (number == ext_inodes::kNone) return;
  const uint8_t* record = volume.ReadInode(number).data();
  std::copy_n(record + inode::kBlockMap, inode::kBlockMapSize, backup);
  StoreLe(backup + inode::kBlockMapSize, inode::kFileSize.high.Get(record));
  StoreLe(backup + inode::kBlockMapSize + 4, inode::kFileSize.low.Get(record));
}

}  // namespace resizer
