// ExtProcessor: the group descriptors, and the superblock's copies.
#include <algorithm>

#include "fs_processors/errors.h"
#include "fs_processors/ext/ext_processor.h"
#include "kernel/aligned_buffer.h"

namespace resizer {

void ExtProcessor::FixupInPlace(const ResizeParameters&) {
  Load();
  LoadGroupDescriptors();
  // A backup leaves out what no inode uses yet.
  descriptors_.ClearInodeTableZeroed();

  // Room for the largest head, the superblock's block and the descriptors, so that one buffer
  // serves for each group.
  const uint32_t most_blocks = std::max(geometry_.descriptor_blocks, 1u) + 1;
  AlignedBuffer buffer(uint64_t{most_blocks} * geometry_.block_size);
  for (uint32_t group = 0; group < geometry_.group_count; ++group) WriteGroupHead(group, buffer);
}

// first and count are in blocks. info_.block_size is in sectors, unlike geometry_.block_size in
// bytes: with 4096-byte blocks on 512-byte sectors, block 10 begins at sector 80.
void ExtProcessor::ReadBlocks(uint64_t first, uint64_t count, void* buffer) {
  ReadSectors(first * info_.block_size, count * info_.block_size, buffer);
}

void ExtProcessor::LoadGroupDescriptors() {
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
    // Goes on to the first group that this head does not describe: one block of 128 descriptors in
    // group 0 leads to group 128.
    group += head.descriptor_blocks * geometry_.DescriptorsPerBlock();
  }
  descriptors_.Verify();
}

void ExtProcessor::WriteGroupHead(uint32_t group, std::span<uint8_t> buffer) {
  const ext::GroupHead head = geometry_.Head(group);
  if (head.BlockCount() == 0) return;
  // The buffer still holds the head of the group before, and what the copies below do not fill has
  // to be zero on the drive.
  std::ranges::fill(buffer, 0);
  uint8_t* next = buffer.data();
  if (head.has_superblock) {
    uint8_t* copy = next;
    // Where the group begins at block 0, the boot block comes first and the superblock right
    // behind it. next still counts from the start of the buffer.
    if (geometry_.GroupStart(group) == 0) copy = std::ranges::copy(boot_block_, copy).out;
    std::ranges::copy(superblock_.bytes, copy);
    // Changes the copy in the buffer, not superblock_.
    ext::superblock::kGroupOfThisCopy.Set(copy, static_cast<uint16_t>(group));
    next += geometry_.block_size;
  }
  std::ranges::copy(descriptors_.In(head), next);
  WriteSectors(geometry_.GroupStart(group) * info_.block_size,
               uint64_t{head.BlockCount()} * info_.block_size, buffer.data());
}

}  // namespace resizer
