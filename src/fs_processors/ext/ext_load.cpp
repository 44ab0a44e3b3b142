// ExtProcessor: reading the superblock and finding out whether it can be believed.
#include <algorithm>
#include <limits>

#include "fs_processors/errors.h"
#include "fs_processors/ext/ext_kinds.h"
#include "fs_processors/ext/ext_processor.h"
#include "fs_processors/volume_label.h"
#include "kernel/aligned_buffer.h"

namespace resizer {

namespace superblock = ext::superblock;

// The order matters: CheckKind needs the superblock, its answer sets the limits for CheckGeometry,
// and the later steps use the geometry_ that this stores. TakeFigures comes last, so a refused
// superblock does not get its figures into info_.
void ExtProcessor::Load() {
  info_.file_system_sectors = info_.sector_count;
  ReadSuperblock();
  const ExtKind& kind = CheckKind();
  CheckGeometry(kind);
  CheckJournal();
  // Counts the whole blocks that fit: 1001 sectors of 512 bytes hold 125 blocks of 4096.
  // CheckGeometry has made sure that a block is a whole number of sectors.
  if (geometry_.block_count > info_.sector_count / (geometry_.block_size / info_.sector_size)) {
    throw ErrorInSuperblock(Here(), resizer_errors::kInvalidPartitionSize);
  }
  CheckVersion();
  CheckFreeCounts();
  TakeFigures();
}

void ExtProcessor::ReadSuperblock() {
  constexpr uint64_t kEnd = ext::Superblock::kPosition + ext::Superblock::kSize;
  // Rounds up to whole sectors: an end at byte 2048 takes 4 sectors of 512 bytes, or one of 4096.
  const uint64_t count = (kEnd - 1) / info_.sector_size + 1;
  if (count > info_.sector_count) throw InvalidFileSystem(Here());
  AlignedBuffer sectors(count * info_.sector_size);
  ReadSectors(0, count, sectors.data());
  std::copy_n(sectors.data(), boot_block_.size(), boot_block_.begin());
  std::copy_n(sectors.data() + ext::Superblock::kPosition, ext::Superblock::kSize,
              superblock_.bytes.begin());
}

// The partition may be of another ext kind, for which another processor is tried. But when not even
// the last of them knows all features, no other will.
const ExtKind& ExtProcessor::CheckKind() const {
  if (superblock_.Get(superblock::kMagic) != superblock::kMagicValue) {
    throw InvalidFileSystem(Here());
  }
  const ExtKind* kind = FindExtKind(superblock_);
  if (!kind && kind_ == FileSystemKind::kExt4) {
    throw ErrorInSuperblock(Here(), resizer_errors::kUnsupportedFileSystemVersion);
  }
  // FindExtKind gives one answer, so a file system with nothing beyond ext2's features is accepted
  // by the ext2 processor and refused by those for ext3 and ext4.
  if (!kind || kind->kind != kind_) throw InvalidFileSystem(Here());
  return *kind;
}

void ExtProcessor::CheckGeometry(const ExtKind& kind) {
  const std::optional<ext::Geometry> geometry = ext::ReadGeometry(superblock_);
  if (!geometry || geometry->block_size > kind.largest_block_size ||
      geometry->blocks_per_group > kind.largest_group ||
      geometry->inodes_per_group > kind.largest_group ||
      geometry->block_size % info_.sector_size != 0) {
    throw InvalidFileSystem(Here());
  }
  // A group has room for all that it may have to hold, and for some data.
  const uint64_t metadata =
      uint64_t{std::max(geometry->descriptor_blocks, 1u)} + geometry->InodeTableBlocks() + 3;
  // Equality is refused too, because it would leave no block for data. With 1 descriptor block and
  // 512 blocks of inode table the sum is 516, and the group needs at least 517.
  if (metadata >= geometry->GroupSize(0)) throw InvalidFileSystem(Here());
  // Stored after the last test, so geometry_ does not take on refused values.
  geometry_ = *geometry;
}

void ExtProcessor::CheckJournal() const {
  constexpr uint32_t kReservedForJournal = 8;
  if (!superblock_.Has(ext::kJournal)) {
    if (superblock_.Has(ext::kNeedsRecovery)) throw InvalidFileSystem(Here());
    return;
  }
  const uint32_t inode = superblock_.Get(superblock::kJournalInode);
  // Outside its reserved place the journal's inode must be an ordinary one. Numbers begin at 1, so
  // the count itself is still valid, and 0 falls under the reserved ones.
  if (inode != kReservedForJournal &&
      (inode <= geometry_.reserved_inodes || inode > geometry_.InodeCount())) {
    throw InvalidFileSystem(Here());
  }
}

void ExtProcessor::CheckVersion() const {
  // With 1024-byte blocks the boot block fills block 0 and the superblock lies in block 1. Larger
  // blocks hold both in block 0.
  const uint32_t first_data_block = geometry_.block_size == 1024 ? 1 : 0;
  if (geometry_.first_data_block != first_data_block ||
      superblock_.Get(superblock::kLogClusterSize) != superblock_.Get(superblock::kLogBlockSize) ||
      superblock_.Get(superblock::kClustersPerGroup) != geometry_.blocks_per_group ||
      superblock_.Get(superblock::kRevision) > 1 || superblock_.Get(superblock::kCreatorOs) != 0) {
    throw ErrorInSuperblock(Here(), resizer_errors::kUnsupportedFileSystemVersion);
  }
}

void ExtProcessor::CheckFreeCounts() const {
  // Reserved inodes do not count as free. For blocks even equality is refused, since the
  // superblock itself takes up space.
  if (superblock_.Get(superblock::kFreeInodes) >
          geometry_.InodeCount() - geometry_.reserved_inodes ||
      superblock_.Get(superblock::kFreeBlocks) >= geometry_.block_count ||
      superblock_.Get(superblock::kReservedBlocks) >= geometry_.block_count) {
    throw InvalidFileSystem(Here());
  }
}

void ExtProcessor::TakeFigures() {
  // From here on info_.block_size is in sectors, and the product for file_system_sectors below
  // depends on it. That replaces the size of the whole partition that Load put there.
  info_.block_size = geometry_.block_size / info_.sector_size;
  info_.block_count = geometry_.block_count;
  info_.free_blocks = superblock_.Get(superblock::kFreeBlocks);
  info_.file_system_sectors = info_.block_count * info_.block_size;
  info_.label = Utf8ToWideLabel(superblock_.VolumeName());
  std::ranges::copy(superblock_.Identifier(), info_.volume_identifier.begin());

  info_.feature_flags = GetExtFeatureFlags(superblock_);
  info_.record_size = geometry_.inode_size;
  info_.record_count = geometry_.InodeCount();
  info_.free_records = superblock_.Get(superblock::kFreeInodes);
  // The product is made in 64 bits and capped before it is narrowed. 32768 blocks of 4096 bytes
  // with 8192 inodes give 16384.
  info_.bytes_per_inode = static_cast<uint32_t>(std::min<uint64_t>(
      uint64_t{geometry_.blocks_per_group} * geometry_.block_size / geometry_.inodes_per_group,
      std::numeric_limits<uint32_t>::max()));
  // The free blocks are only about right while the file system is in use.
  const uint64_t not_data =
      std::min(info_.free_blocks + geometry_.CountFixedMetadata(), info_.block_count);
  info_.ext.used_data_blocks = info_.block_count - not_data;
}

}  // namespace resizer
