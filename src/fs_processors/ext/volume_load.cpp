// ExtVolume: reading the superblock and finding out whether it can be believed.
#include <algorithm>

#include "fs_processors/errors.h"
#include "fs_processors/ext/ext_volume.h"

namespace resizer {

namespace superblock = ext::superblock;

namespace {

// Never returns, so callers can go on using a pointer or value that the failed branch would have
// left empty.
[[noreturn]] void ThrowUnsupported(ErrorSiteId site) {
  throw ErrorInSuperblock(site, resizer_errors::kUnsupportedFileSystemVersion);
}

// The partition may be of another ext kind, for which another processor is tried.
const ExtKind& CheckKind(const ext::Superblock& found, FileSystemKind wanted) {
  const ExtKind* kind = FindExtKind(found);
  // No known kind fits at all, which counts as an unsupported version. A known kind other than the
  // wanted one is InvalidFileSystem instead.
  if (!kind) ThrowUnsupported(Here());
  if (kind->kind != wanted) throw InvalidFileSystem(Here());
  return *kind;
}

// Returns figures that the later checks can calculate with. ReadGeometry gives nothing when it
// can't make sense of the superblock, so each test looks at that before it reads a figure.
ext::Geometry CheckGeometry(const ext::Superblock& superblock, const ExtKind& kind,
                            uint32_t sector_size) {
  const std::optional<ext::Geometry> geometry = ext::ReadGeometry(superblock);
  // Comes before the other limits, so that blocks too large for this kind are reported as
  // unsupported and not as damage.
  if (geometry && geometry->block_size > kind.largest_block_size) ThrowUnsupported(Here());
  // Blocks must be whole sectors: 1024-byte blocks on 4096-byte sectors are refused here, and
  // CheckSuperblock can then divide by the sectors of a block.
  if (!geometry || geometry->blocks_per_group > kind.largest_group ||
      geometry->inodes_per_group > kind.largest_group || geometry->block_size % sector_size != 0) {
    throw InvalidFileSystem(Here());
  }
  // A group has room for all that it may have to hold, and for some data.
  const uint64_t metadata =
      uint64_t{std::max(geometry->descriptor_blocks, 1u)} + geometry->InodeTableBlocks() + 3;
  // With 1 descriptor block and 512 blocks of inode table the sum is 516, so the first group needs
  // at least 517 blocks. The sum is made in 64 bits so that large figures can't wrap around.
  if (metadata >= geometry->GroupSize(0)) throw InvalidFileSystem(Here());
  return *geometry;
}

void CheckJournal(const ext::Superblock& superblock, const ext::Geometry& geometry) {
  if (!superblock.Has(ext::kJournal)) {
    // Recovery means replaying a journal, so the flag contradicts a file system without one.
    if (superblock.Has(ext::kNeedsRecovery)) throw InvalidFileSystem(Here());
    return;
  }
  const uint32_t inode = superblock.Get(superblock::kJournalInode);
  // Inode 0 with a device set means that the journal lies on another device. Inode 0 without a
  // device is no such case and fails the range test below.
  const bool is_elsewhere = inode == 0 && superblock.Get(superblock::kJournalDevice) != 0;
  if (is_elsewhere) ThrowUnsupported(Here());
  // The constant counts from 0 and inode numbers from 1, hence the 1 added. Any other journal
  // inode must be an ordinary one that exists.
  if (inode != ext_inodes::kJournal + 1 &&
      (inode <= geometry.reserved_inodes || inode > geometry.InodeCount())) {
    throw InvalidFileSystem(Here());
  }
}

void CheckVersion(const ext::Superblock& superblock, const ext::Geometry& geometry) {
  if (superblock.Get(superblock::kRevision) > 1 || superblock.Get(superblock::kCreatorOs) != 0) {
    ThrowUnsupported(Here());
  }
  // The superblock lies 1024 bytes into the partition. That is block 1 when blocks have 1024
  // bytes, and within block 0 when they are larger.
  const uint32_t first_data_block = geometry.block_size == 1024 ? 1 : 0;
  if (geometry.first_data_block != first_data_block ||
      superblock.Get(superblock::kLogClusterSize) != superblock.Get(superblock::kLogBlockSize) ||
      superblock.Get(superblock::kClustersPerGroup) != geometry.blocks_per_group) {
    throw ErrorInSuperblock(Here(), resizer_errors::kInvalidFormat);
  }
}

}  // namespace

// The superblock must be read before its kind can be found. A failed check throws with superblock_
// already replaced but geometry_ as it was.
void ExtVolume::Load(FileSystemKind wanted, uint64_t partition_sectors) {
  only_read_ = false;
  ReadSuperblock(partition_sectors);
  CheckSuperblock(CheckKind(superblock_, wanted), partition_sectors);
}

// Takes whichever kind can be read instead of a wanted one, and sets only_read_ so that the volume
// remembers this.
void ExtVolume::LoadForReading(uint64_t partition_sectors) {
  only_read_ = true;
  ReadSuperblock(partition_sectors);
  const ExtKind* kind = FindReadableExtKind(superblock_);
  if (!kind) throw InvalidFileSystem(Here());
  CheckSuperblock(*kind, partition_sectors);
}

// CheckGeometry goes first because the other checks calculate with its result.
void ExtVolume::CheckSuperblock(const ExtKind& kind, uint64_t partition_sectors) {
  const uint32_t sector_size = partition_.info().sector_size;
  const ext::Geometry geometry = CheckGeometry(superblock_, kind, sector_size);
  CheckJournal(superblock_, geometry);
  // Whole blocks that fit: with 4096-byte blocks on 512-byte sectors, 8007 sectors hold 1000
  // blocks. Dividing the partition instead of multiplying the block count avoids overflow.
  if (geometry.block_count > partition_sectors / (geometry.block_size / sector_size)) {
    throw ErrorInSuperblock(Here(), resizer_errors::kInvalidPartitionSize);
  }
  CheckVersion(superblock_, geometry);
  // What is free, the groups tell: the superblock's sums are wrong after many a crash.
  if (superblock_.Get(superblock::kReservedBlocks) >= geometry.block_count) {
    throw InvalidFileSystem(Here());
  }
  // Set last, so that geometry_ never holds figures that failed a check.
  geometry_ = geometry;
}

void ExtVolume::ReadSuperblock(uint64_t partition_sectors) {
  // What an earlier load left behind doesn't apply to the superblock that is about to be read.
  replay_.Clear();
  inodes_block_ = 0;
  constexpr uint64_t kEnd = ext::Superblock::kPosition + ext::Superblock::kSize;
  // Rounded up to whole sectors: the superblock ends at byte 2048, which takes 4 sectors of 512
  // bytes or 1 of 4096.
  const uint64_t count = (kEnd - 1) / partition_.info().sector_size + 1;
  if (count > partition_sectors) throw InvalidFileSystem(Here());
  AlignedBuffer sectors(count * partition_.info().sector_size);
  partition_.ReadSectors(0, count, sectors.data());
  std::copy_n(sectors.data(), boot_block_.size(), boot_block_.begin());
  std::copy_n(sectors.data() + ext::Superblock::kPosition, ext::Superblock::kSize,
              superblock_.bytes.begin());
  if (superblock_.Get(superblock::kMagic) != superblock::kMagicValue) {
    throw InvalidFileSystem(Here());
  }
}

}  // namespace resizer
