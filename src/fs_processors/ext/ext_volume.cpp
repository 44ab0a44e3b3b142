#include "fs_processors/ext/ext_volume.h"

#include <algorithm>

#include "fs_formats/ext/journal.h"
#include "fs_processors/block_runs.h"
#include "fs_processors/errors.h"

namespace resizer {

namespace superblock = ext::superblock;
namespace inode = ext::inode;

void ExtVolume::Create(const ext::Superblock& superblock, const ext::Geometry& geometry) {
  superblock_ = superblock;
  geometry_ = geometry;
  descriptors_ = GroupDescriptors(superblock, geometry);
  replay_.Clear();
  inodes_block_ = 0;
}

uint32_t ExtVolume::JournalInode() const {
  return superblock_.Has(ext::kJournal) ? superblock_.Get(superblock::kJournalInode) - 1
                                        : ext_inodes::kNone;
}

void ExtVolume::ReadFromPartition(uint64_t first, uint64_t count, void* buffer) {
  partition_.ReadSectors(first * BlockSectors(), count * BlockSectors(), buffer);
}

void ExtVolume::ReadBlocks(uint64_t first, uint64_t count, void* buffer) {
  if (count > geometry_.block_count || first > geometry_.block_count - count) {
    throw InvalidBlockList(Here());
  }
  uint8_t* next = static_cast<uint8_t*>(buffer);
  const RemapTable::Entries& copies = replay_.entries();
  auto copy = copies.empty() ? copies.end() : copies.lower_bound(first);
  for (const uint64_t end = first + count; first < end;) {
    if (copy != copies.end() && copy->first == first) {
      ReadFromPartition(copy->second.block, 1, next);
      if (copy->second.escaped) ext::UnescapeJournalBlock(next);
      ++first;
      next += geometry_.block_size;
      ++copy;
      continue;
    }
    const uint64_t stop = copy == copies.end() ? end : std::min(end, copy->first);
    ReadFromPartition(first, stop - first, next);
    next += (stop - first) * geometry_.block_size;
    first = stop;
  }
}

void ExtVolume::ReadBlockList(std::span<const uint64_t> blocks, void* buffer) {
  ForEachRun(blocks, [&](uint64_t first, uint64_t length, size_t index) {
    ReadBlocks(first, length, static_cast<uint8_t*>(buffer) + index * geometry_.block_size);
  });
}

void ExtVolume::WriteBlocks(uint64_t first, uint64_t count, const void* buffer) {
  if (count > geometry_.block_count || first > geometry_.block_count - count) {
    ThrowInternalError(Here(), "Internal error: invalid block");
  }
  partition_.WriteSectors(first * BlockSectors(), count * BlockSectors(), buffer);
  inodes_block_ = 0;
}

void ExtVolume::LoadGroupDescriptors() {
  // Only the last group can be too short for what it begins with.
  const uint32_t last = geometry_.group_count - 1;
  if (geometry_.Head(last).BlockCount() > geometry_.GroupSize(last)) {
    throw CorruptGroupDescriptor(Here());
  }
  descriptors_ = GroupDescriptors(superblock_, geometry_);
  AlignedBuffer buffer(uint64_t{std::max(geometry_.descriptor_blocks, 1u)} * geometry_.block_size);
  for (uint32_t group = 0; group < geometry_.group_count;) {
    const ext::GroupHead head = geometry_.Head(group);
    ReadBlocks(geometry_.GroupStart(group) + (head.has_superblock ? 1 : 0), head.descriptor_blocks,
               buffer.data());
    const std::span<uint8_t> described = descriptors_.In(head);
    std::copy_n(buffer.data(), described.size(), described.begin());
    group += head.descriptor_blocks * geometry_.DescriptorsPerBlock();
  }
  if (!only_read_) descriptors_.Verify();
  inodes_block_ = 0;
}

uint64_t ExtVolume::InodeBlock(uint32_t inode) const {
  const uint32_t group = inode / geometry_.inodes_per_group;
  return descriptors_.Get(group, ext::descriptor::kInodeTable) +
         inode % geometry_.inodes_per_group / geometry_.InodesPerBlock();
}

std::span<const uint8_t> ExtVolume::ReadInode(uint32_t inode) {
  const uint64_t block = InodeBlock(inode);
  if (block != inodes_block_) {
    if (inodes_.size() != geometry_.block_size) inodes_ = AlignedBuffer(geometry_.block_size);
    inodes_block_ = 0;
    ReadBlocks(block, 1, inodes_.data());
    inodes_block_ = block;
  }
  const size_t offset = size_t{inode % geometry_.InodesPerBlock()} * geometry_.inode_size;
  return std::span<const uint8_t>(inodes_).subspan(offset, geometry_.inode_size);
}

std::vector<uint8_t> ExtVolume::CopyInode(uint32_t inode) {
  const std::span<const uint8_t> record = ReadInode(inode);
  return {record.begin(), record.end()};
}

void ExtVolume::WriteInode(uint32_t inode, std::span<const uint8_t> record) {
  const uint8_t* found = ReadInode(inode).data();
  std::ranges::copy(record, inodes_.data() + (found - inodes_.data()));
  const uint64_t block = inodes_block_;
  WriteBlocks(block, 1, inodes_.data());
  inodes_block_ = block;
}

void ExtVolume::WriteGroupHead(uint32_t group) {
  const ext::GroupHead head = geometry_.Head(group);
  if (head.BlockCount() == 0) return;
  // The boot block comes first of all, in the first group or in front of it.
  const uint64_t start = group == 0 ? 0 : geometry_.GroupStart(group);
  const uint64_t end = geometry_.GroupStart(group) + head.BlockCount();
  AlignedBuffer buffer((end - start) * geometry_.block_size);
  if (head.has_superblock) {
    uint8_t* copy = buffer.data();
    if (group == 0) copy = std::ranges::copy(boot_block_, copy).out;
    std::ranges::copy(superblock_.bytes, copy);
    superblock::kGroupOfThisCopy.Set(copy, static_cast<uint16_t>(group));
  }
  const uint64_t descriptors = uint64_t{head.descriptor_blocks} * geometry_.block_size;
  std::ranges::copy(descriptors_.In(head), buffer.data() + buffer.size() - descriptors);
  WriteBlocks(start, end - start, buffer.data());
}

void ExtVolume::WriteAllGroupHeads() {
  for (uint32_t group = 0; group < geometry_.group_count; ++group) WriteGroupHead(group);
}

uint64_t ExtVolume::GetAttributeBlock(const uint8_t* record) const {
  return inode::kAttributeBlock.Get(record, superblock_.Has(ext::k64Bit));
}

void ExtVolume::SetAttributeBlock(uint8_t* record, uint64_t block) const {
  inode::kAttributeBlock.Set(record, block, superblock_.Has(ext::k64Bit));
}

uint64_t ExtVolume::GetBlockCount(const uint8_t* record) const {
  const uint32_t per_block = geometry_.block_size / 512;
  const bool in_blocks = (inode::kFlags.Get(record) & inode::kHugeFile) != 0;
  const uint64_t stored = inode::kBlockCount.Get(record);
  const bool huge_files = superblock_.Has(ext::kHugeFiles);
  if ((!huge_files && (in_blocks || inode::kBlockCount.high.Get(record) != 0)) ||
      (!in_blocks && stored % per_block != 0)) {
    throw CorruptInode(Here());
  }
  const uint64_t blocks = in_blocks ? stored : stored / per_block;
  if (blocks >= geometry_.block_count) throw CorruptInode(Here());
  return blocks;
}

void ExtVolume::SetBlockCount(uint8_t* record, uint64_t blocks) const {
  const bool in_blocks = (inode::kFlags.Get(record) & inode::kHugeFile) != 0;
  inode::kBlockCount.Set(record, in_blocks ? blocks : blocks * (geometry_.block_size / 512),
                         superblock_.Has(ext::kHugeFiles));
}

// Nothing changes when it is that of another file system.
void ExtVolume::TakeSuperblock(uint64_t block) {
  AlignedBuffer buffer(geometry_.block_size);
  ReadBlocks(block, 1, buffer.data());
  ext::Superblock now;
  std::copy_n(buffer.data() + ext::Superblock::kPosition % geometry_.block_size,
              ext::Superblock::kSize, now.bytes.begin());

  // Whatever a mounted file system may change of itself.
  const auto fixed_features = [](const ext::Superblock& each) {
    return std::array{each.Get(superblock::kCompatibleFeatures),
                      each.Get(superblock::kIncompatibleFeatures) | ext::kNeedsRecovery.bit,
                      each.Get(superblock::kReadOnlyFeatures) | ext::kLargeFiles.bit};
  };
  if (now.Get(superblock::kMagic) != superblock::kMagicValue ||
      fixed_features(now) != fixed_features(superblock_) || ext::ReadGeometry(now) != geometry_ ||
      now.Get(superblock::kRevision) != superblock_.Get(superblock::kRevision) ||
      now.Get(superblock::kJournalInode) != superblock_.Get(superblock::kJournalInode) ||
      now.Get(superblock::kJournalDevice) != 0 ||
      now.Get(superblock::kReservedDescriptorBlocks) !=
          superblock_.Get(superblock::kReservedDescriptorBlocks)) {
    throw UnfinishedTransactions(Here());
  }
  superblock_ = now;
}

void ExtVolume::Reload() {
  TakeSuperblock(ext::Superblock::kPosition / geometry_.block_size);
  if (superblock_.Has(ext::kNeedsRecovery)) throw UnfinishedTransactions(Here());
  LoadGroupDescriptors();
}

void ExtVolume::ReloadAfterReplay() {
  const uint64_t block = ext::Superblock::kPosition / geometry_.block_size;
  if (replay_.entries().contains(block)) {
    TakeSuperblock(block);
    // The copy that was logged may be older than the journal's first use.
    superblock::kIncompatibleFeatures.Set(
        superblock_.bytes.data(),
        superblock_.Get(superblock::kIncompatibleFeatures) | ext::kNeedsRecovery.bit);
  }
  LoadGroupDescriptors();
}

}  // namespace resizer
