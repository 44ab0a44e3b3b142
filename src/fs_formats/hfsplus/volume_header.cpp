#include "fs_formats/hfsplus/volume_header.h"

#include <algorithm>
#include <bit>
#include <span>

namespace hfsplus {

namespace {

using namespace volume_header;

constexpr uint16_t kHfsPlusSignature = 0x482b;  // "H+"
constexpr uint16_t kHfsxSignature = 0x4858;     // "HX"

enum class Further { kAllowed, kNone };  // extents beyond the eighth

bool IsSoundFork(const uint8_t* record, uint32_t volume_blocks, Further further) {
  ExtentsDescriptorArray extents;
  if (!extents.AppendGroup(record + fork::kExtents, volume_blocks)) return false;
  const uint32_t total = fork::kTotalBlocks.Get(record);
  if (extents.total() == total) return true;
  const bool goes_on = extents.extents().size() == ExtentsDescriptorArray::kGroupLength;
  return further == Further::kAllowed && goes_on && total > extents.total() &&
         total <= volume_blocks;
}

}  // namespace

bool IsHfsx(const VolumeHeader& header) { return kSignature.Get(&header[0]) == kHfsxSignature; }

bool HasSoundSignature(const VolumeHeader& header, uint32_t sector_size) {
  const uint16_t signature = kSignature.Get(&header[0]);
  const uint16_t version = kVersion.Get(&header[0]);
  const uint32_t block_size = kBlockSize.Get(&header[0]);
  return ((signature == kHfsPlusSignature && version == 4) ||
          (signature == kHfsxSignature && version == 5)) &&
         std::has_single_bit(block_size) && block_size >= sector_size;
}

bool IsSoundHeader(const VolumeHeader& header, uint32_t sector_size, uint64_t sector_count) {
  if (!HasSoundSignature(header, sector_size)) return false;
  const uint32_t blocks = kTotalBlocks.Get(&header[0]);
  const uint64_t sectors_per_block = kBlockSize.Get(&header[0]) / sector_size;
  if (blocks == 0 || sectors_per_block * blocks > sector_count) return false;

  for (const size_t place :
       {kAllocationFork, kExtentsFork, kCatalogFork, kAttributesFork, kStartupFork}) {
    const uint8_t* const record = &header[place];
    if (fork::kLogicalSize.Get(record) == 0) {
      const bool may_be_empty = place == kAttributesFork || place == kStartupFork;
      if (!may_be_empty) return false;
    } else if (!IsSoundFork(record, blocks,
                            place == kExtentsFork ? Further::kNone : Further::kAllowed)) {
      return false;
    }
  }
  return true;
}

bool TakeForks(VolumeHeader& copy, const VolumeHeader& header) {
  const auto forks = std::span(header).subspan(kAllocationFork);
  const auto copied = std::span(copy).subspan(kAllocationFork);
  if (std::ranges::equal(forks, copied)) return false;
  std::ranges::copy(forks, copied.begin());
  return true;
}

void MarkLeftInChange(VolumeHeader& header, uint32_t left_by) {
  kAttributes.Set(&header[0], kAttributes.Get(&header[0]) | kInconsistent);
  kLastMountedVersion.Set(&header[0], left_by);
}

bool HasOldBitmap(const VolumeHeader& header) {
  return (kAttributes.Get(&header[0]) & kInconsistent) != 0 &&
         kLastMountedVersion.Get(&header[0]) == kThisLibraryNow;
}

// Others call a volume unmounted that they have checked, and leave the mark of its changes. This
// library does not say so of one that a system starts from, while it changes it.
bool ForbidsWriting(const VolumeHeader& header) {
  const uint32_t attributes = kAttributes.Get(&header[0]);
  if ((attributes & (kHardwareLock | kSoftwareLock)) != 0) return true;
  const bool is_checked =
      (attributes & kUnmounted) != 0 && kLastMountedVersion.Get(&header[0]) != kThisLibrary;
  return (attributes & kInconsistent) != 0 && !is_checked && !HasOldBitmap(header);
}

}  // namespace hfsplus
