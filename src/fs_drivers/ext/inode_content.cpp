// What an inode says of its content: size, blocks, the target of a link.
#include <algorithm>

#include "fs_drivers/ext/ext_driver.h"
#include "fs_drivers/ext/inode.h"
#include "fs_drivers/failure.h"
#include "fs_formats/ext/attribute_block.h"
#include "fs_formats/ext/extent_tree.h"
#include "kernel/bytes.h"
#include "kernel/rounding.h"

namespace extfs {

namespace inode = ext::inode;

// Only the size of a regular file is read as a large one, which is why SetSize() keeps directories
// below 4 GiB.
uint64_t ExtfsInode::GetSize() const {
  return inode::kFileSize.Get(record_.data(), GetType() == inode::kRegularFile);
}

// A regular file of 2^31 bytes or more needs a feature of the volume, which is enabled on the way.
// A directory takes whole blocks, a link at most one block, and other kinds have no size to set,
// not even 0.
void ExtfsInode::SetSize(uint64_t size) {
  const uint16_t type = GetType();
  if (type == inode::kRegularFile) {
    constexpr uint64_t kLarge = uint64_t{1} << 31;
    RequireSound(size < kLarge || driver_.EnableFeature(ext::kLargeFiles), Here());
  } else {
    const uint64_t block_size = driver_.block_size();
    RequireSound((type == inode::kDirectory && size % block_size == 0 && size >> 32 == 0) ||
                     (type == inode::kSymbolicLink && size <= block_size),
                 Here());
  }
  inode::kFileSize.Set(ForChange().data(), size, type == inode::kRegularFile);
}

uint64_t ExtfsInode::SizeInBlocks(uint64_t bytes) const {
  return DivideUp(bytes, driver_.block_size());
}

// Growing allocates nothing: what is not mapped reads as zeros. When a file is cut to 5000 bytes
// with blocks of 4096, bytes 5000 to 8191 are zeroed, and blocks are freed from number 2 on. The
// same size changes nothing, not even the times.
void ExtfsInode::Resize(uint64_t size) {
  const uint64_t old_size = GetSize();
  if (size == old_size) return;
  const bool grows = size > old_size;
  if (grows) {
    // Asked before anything is changed.
    if (SizeInBlocks(size) > location().GetMaxBlocks()) Fail(Here(), file_errors::kSeekFailed);
    ClearBehindEnd(size);
  } else {
    // So that nothing of it comes back when the file grows again, whoever lets it.
    ZeroWithin(size, SizeInBlocks(size) * driver_.block_size());
  }
  if (!grows) location().FreeFrom(SizeInBlocks(size));
  SetSize(size);
  Touch({ext::kModified, ext::kAccessed});
}

// Blocks may be mapped behind the end already, with old bytes in them. Growing from 5000 to 20000
// with blocks of 4096 zeroes the rest of block 1, then blocks 2 to 4 as a whole. Holes, and blocks
// without data, are passed over.
void ExtfsInode::ClearBehindEnd(uint64_t end) {
  const uint64_t block_size = driver_.block_size();
  const uint64_t size = GetSize();
  if (end <= size) return;
  const uint64_t next = SizeInBlocks(size);
  ZeroWithin(size, std::min(end, next * block_size));
  for (uint64_t logical = next; logical < SizeInBlocks(end);) {
    const BlockRun run = MapBlock(logical);
    const uint64_t count = std::min(run.count, SizeInBlocks(end) - logical);
    if (run.HasData()) driver_.ZeroBlocks(run.physical, count);
    logical += count;
  }
  // The zeros have to come before the larger size, which would otherwise show the old bytes.
  driver_.KeepOrder();
}

// Both places lie in one block.
void ExtfsInode::ZeroWithin(uint64_t from, uint64_t to) {
  // Also met when a size ends with a block. Without this, a file of the greatest size would ask
  // for a block beyond the map, and fail.
  if (from >= to) return;
  const uint64_t block_size = driver_.block_size();
  const BlockRun run = MapBlock(from / block_size);
  if (!run.HasData()) return;
  const BlockRef block = driver_.GetBlock(run.physical);
  driver_.PrepareBlockWrite(block);
  std::ranges::fill(block.bytes().subspan(from % block_size, to - from), 0);
  block.MarkDirty();
}

// It is stored in units of 512 bytes, or of blocks when that number would be too large.
uint64_t ExtfsInode::GetBlockCount() const {
  // With blocks of 4096 bytes a block is 8 units, so a stored 24 means 3 blocks and 25 is damage.
  // With the huge flag the number is taken as blocks, and the flag is damage where the volume
  // lacks the feature.
  const bool has_huge_files = driver_.superblock().Has(ext::kHugeFiles);
  const bool is_huge = (Get(inode::kFlags) & inode::kHugeFile) != 0;
  RequireSound(has_huge_files || !is_huge, Here());
  uint64_t count = inode::kBlockCount.Get(record_.data(), has_huge_files);
  if (!is_huge) {
    const uint32_t units = driver_.block_size() / 512;
    RequireSound(count % units == 0, Here());
    count /= units;
  }
  RequireSound(count < driver_.geometry().block_count, Here());
  return count;
}

void ExtfsInode::ChangeBlockCount(int64_t difference) {
  // Where a device died, the map may have had more blocks than the inode tells.
  const uint64_t present = GetBlockCount();
  // Stops at 0: taking 5 from 3 would otherwise wrap to a huge number.
  const uint64_t count =
      difference < 0 ? present - std::min<uint64_t>(present, -difference) : present + difference;
  RequireSound(count < driver_.geometry().block_count, Here());
  uint64_t stored = count * (driver_.block_size() / 512);
  // With blocks of 4096 bytes, 2^29 blocks are 2^32 units and need the high bits, thus the
  // feature. From 2^45 blocks on, 2^48 units are too many even for these, and the number of blocks
  // is stored with the flag. A file that shrinks below that loses the flag again.
  const bool needs_high = stored >> 32 != 0;
  if (needs_high && !driver_.EnableFeature(ext::kHugeFiles)) {
    Fail(Here(), file_errors::kNotSupported);
  }
  const bool is_huge = stored >> 48 != 0;
  if (is_huge) stored = count;
  const uint32_t flags = Get(inode::kFlags);
  Set(inode::kFlags, is_huge ? flags | inode::kHugeFile : flags & ~inode::kHugeFile);
  // Whether the feature is there is asked anew, since it may have been enabled just above.
  inode::kBlockCount.Set(ForChange().data(), stored, driver_.superblock().Has(ext::kHugeFiles));
}

uint64_t ExtfsInode::GetAttributeBlock() const {
  return inode::kAttributeBlock.Get(record_.data(), driver_.superblock().Has(ext::k64Bit));
}

// A record of 256 bytes with an extra size of 32 has its area from byte 160 to the end. An extra
// size that leads out of the record counts as 0.
std::span<const uint8_t> ExtfsInode::GetExtraArea() const {
  if (record_.size() <= inode::kSmallestSize) return {};
  const size_t start = inode::kSmallestSize + Get(inode::kExtraSize);
  return std::span(record_).subspan(start <= record_.size() ? start : inode::kSmallestSize);
}

bool ExtfsInode::HasBlockMap() const {
  switch (GetType()) {
    case inode::kRegularFile:
    case inode::kDirectory:
      return true;
    case inode::kSymbolicLink:
      // A short link lies in the inode and takes no block, but its attributes may take one, which
      // is counted too. Only a block beyond that one holds a target.
      return GetBlockCount() > (GetAttributeBlock() != 0 ? 1 : 0);
    default:
      return false;
  }
}

// What a processor knows of the block map is of no use once a change was undone.
InodeLocationProcessor& ExtfsInode::location() {
  // The processor may be replaced by any call, so nobody should keep the reference across changes.
  if (!location_ || undone_ != driver_.undone()) location_ = MakeLocationProcessor(*this);
  undone_ = driver_.undone();
  return *location_;
}

// The whole run is checked, not just its first block, so callers may use all of it. A hole has no
// blocks to check.
BlockRun ExtfsInode::MapBlock(uint64_t logical) {
  if (logical >= location().GetMaxBlocks()) Fail(Here(), file_errors::kSeekFailed);
  const BlockRun run = location().MapBlock(logical);
  RequireSound(run.physical == BlockRun::kHole || driver_.AreFileBlocks(run.physical, run.count),
               Here());
  return run;
}

// Looks only at the root in the record and reads no block of the map. In the older form the first
// number that is not 0 counts, even if it leads to a block of numbers.
uint64_t ExtfsInode::GetFirstBlock() const {
  if (!HasBlockMap()) return 0;
  const std::span map = record().subspan(inode::kBlockMap, inode::kBlockMapSize);
  if ((Get(inode::kFlags) & inode::kHasExtents) != 0) {
    const auto root = ext::ExtentNode::Read(map);
    if (!root || root->count() == 0) return 0;
    return root->depth() > 0 ? root->GetChild(0).block : root->GetExtent(0).physical;
  }
  for (size_t at = 0; at < map.size(); at += 4) {
    if (const auto block = LoadLe<uint32_t>(&map[at]); block != 0) return block;
  }
  return 0;
}

void ExtfsInode::FreeContent() {
  if (HasBlockMap()) {
    location().FreeFrom(0);
    SetSize(0);
  }
  FreeAttributeBlock();
}

// Inodes with the same attributes may share it.
void ExtfsInode::FreeAttributeBlock() {
  namespace attributes = ext::attribute_block;
  // The block is checked before anything changes, and the inode lets go of it before it is freed
  // or loses a user. Each inode that shares it has it in its own block count, so that count drops
  // in both cases.
  const uint64_t number = GetAttributeBlock();
  if (number == 0) return;
  const BlockRef block = driver_.GetFileBlock(number);
  RequireSound(attributes::IsValid(block.bytes()), Here());
  ChangeBlockCount(-1);
  inode::kAttributeBlock.Set(ForChange().data(), 0, driver_.superblock().Has(ext::k64Bit));
  const uint32_t users = attributes::kReferenceCount.Get(block.bytes().data());
  if (users > 1) {
    driver_.PrepareBlockWrite(block);
    attributes::kReferenceCount.Set(block.bytes().data(), users - 1);
    block.MarkDirty();
  } else {
    driver_.block_allocator().Free({number, 1});
  }
}

// --- Symbolic links -----------------------------------------------------------------------------

std::string ExtfsInode::GetLinkTarget() {
  if (GetType() != inode::kSymbolicLink) return {};
  const uint64_t size = GetSize();
  // A size that fills all the bytes is accepted, but the last one is cut off: of the 60 bytes of
  // the block map at most 59 are text. The text also ends at the first zero.
  const auto text = [&](std::span<const uint8_t> bytes) {
    // The last byte there is stays a zero.
    RequireSound(size > 0 && size <= bytes.size(), Here());
    const std::string target(reinterpret_cast<const char*>(bytes.data()),
                             std::min<uint64_t>(size, bytes.size() - 1));
    return target.substr(0, target.find('\0'));
  };
  if (!HasBlockMap())
    return text(std::span(record_).subspan(inode::kBlockMap, inode::kBlockMapSize));
  const BlockRun run = MapBlock(0);
  RequireSound(run.HasData(), Here());
  return text(driver_.GetBlock(run.physical).bytes());
}

// A short target lies in place of the block map.
void ExtfsInode::SetLinkTarget(const std::string& target) {
  RequireSound(GetType() == inode::kSymbolicLink && !target.empty(), Here());
  // One byte of the block must remain for the closing zero, so blocks of 4096 bytes hold 4095 at
  // most.
  if (target.size() >= driver_.block_size()) Fail(Here(), file_errors::kCreateFailed);
  const bool is_short = target.size() < inode::kBlockMapSize;
  // Old blocks are freed while the flags still tell how to read the map. Only then does the form
  // change, and the processor made for the old one is dropped. Zeros are an empty map in the form
  // without extents.
  if (HasBlockMap()) location().FreeFrom(0);
  Set(inode::kFlags, Get(inode::kFlags) & ~inode::kHasExtents);
  location_ = nullptr;
  std::ranges::fill(ChangeBlockMap(), 0);
  if (is_short) {
    std::ranges::copy(target, ChangeBlockMap().begin());
  } else {
    // The text is in the block before the map leads to it.
    const uint64_t block = driver_.block_allocator().Allocate(1).first;
    std::ranges::copy(target, driver_.MakeBlock(block).bytes().begin());
    location().MapWritten(0, block, 1, target.size());
  }
  SetSize(target.size());
  Touch({ext::kModified, ext::kAccessed});
}

}  // namespace extfs
