/*
 * Judges a volume header and reads or changes the state it records, all on the raw 512 bytes in
 * memory. IsSoundHeader starts with HasSoundSignature, whose checks make its division meaningful,
 * and then looks at the size of the volume and at each fork. GetState and SetState are a pair:
 * both use two attribute bits together with the mark of who mounted last, so a change to one needs
 * the matching change in the other.
 */
#include "fs_formats/hfsplus/volume_header.h"

#include <algorithm>
#include <bit>
#include <span>

namespace hfsplus {

namespace {

using namespace volume_header;

constexpr uint16_t kHfsPlusSignature = 0x482b;  // "H+"
constexpr uint16_t kHfsxSignature = 0x4858;     // "HX"

// Who mounted the volume last. The second one also says that its trees are sound.
constexpr uint32_t kThisLibrary = 0x564e544c;     // "VNTL"
constexpr uint32_t kThisLibraryNow = 0x564e5457;  // "VNTW"

// The extents file has to do without them: their places would be recorded in the very tree that
// they belong to.
enum class Further { kAllowed, kNone };  // extents beyond the eighth

bool IsSoundFork(const uint8_t* record, uint32_t volume_blocks, Further further) {
  ExtentsDescriptorArray extents;
  if (!extents.AppendGroup(record + fork::kExtents, volume_blocks)) return false;
  const uint32_t total = fork::kTotalBlocks.Get(record);
  if (extents.total() == total) return true;
  // A sum below the total is fine only if all eight places are in use. With 100 blocks in total,
  // eight extents of 80 blocks together may go on elsewhere, but three extents of 80 blocks may
  // not.
  const bool goes_on = extents.extents().size() == ExtentsDescriptorArray::kGroupLength;
  return further == Further::kAllowed && goes_on && total > extents.total() &&
         total <= volume_blocks;
}

// Whether a system starts from it. Such a volume counts as unmounted all the time.
bool IsBootable(const VolumeHeader& header) {
  return std::ranges::any_of(std::initializer_list<size_t>{0, 1, 5}, [&](size_t folder) {
    return LoadBe<uint32_t>(&header[kFinderInfo + 4 * folder]) != 0;
  });
}

}  // namespace

bool IsHfsx(const VolumeHeader& header) { return kSignature.Get(&header[0]) == kHfsxSignature; }

bool HasSoundSignature(const VolumeHeader& header, uint32_t sector_size) {
  const uint16_t signature = kSignature.Get(&header[0]);
  const uint16_t version = kVersion.Get(&header[0]);
  const uint32_t block_size = kBlockSize.Get(&header[0]);
  // A block size of 0 fails here, as it has no bit set. With sectors that are a power of two as
  // well, a block is then a whole number of them.
  return ((signature == kHfsPlusSignature && version == 4) ||
          (signature == kHfsxSignature && version == 5)) &&
         std::has_single_bit(block_size) && block_size >= sector_size;
}

bool IsSoundHeader(const VolumeHeader& header, uint32_t sector_size, uint64_t sector_count) {
  if (!HasSoundSignature(header, sector_size)) return false;
  const uint32_t blocks = kTotalBlocks.Get(&header[0]);
  // In 64 bits, so that the product with the 32-bit number of blocks cannot wrap.
  const uint64_t sectors_per_block = kBlockSize.Get(&header[0]) / sector_size;
  if (blocks == 0 || sectors_per_block * blocks > sector_count) return false;

  for (const size_t place :
       {kAllocationFork, kExtentsFork, kCatalogFork, kAttributesFork, kStartupFork}) {
    const uint8_t* const record = &header[place];
    // The extents of an empty fork are not looked at.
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
  // The five forks of 80 bytes reach from 112 to the header's end, 512. The copy's counts, dates
  // and attributes lie before them and stay as they are.
  const auto forks = std::span(header).subspan(kAllocationFork);
  const auto copied = std::span(copy).subspan(kAllocationFork);
  if (std::ranges::equal(forks, copied)) return false;
  std::ranges::copy(forks, copied.begin());
  return true;
}

VolumeState GetState(const VolumeHeader& header) {
  const uint32_t attributes = kAttributes.Get(&header[0]);
  const uint32_t mounted_by = kLastMountedVersion.Get(&header[0]);
  const bool is_unmounted = (attributes & kUnmounted) != 0;
  // Without the mark of changes it does not matter who mounted last.
  if ((attributes & kInconsistent) == 0) {
    return is_unmounted ? VolumeState::kUnmounted : VolumeState::kMounted;
  }
  // Has to come before the test of kUnmounted, which SetState leaves set on a bootable volume.
  if (mounted_by == kThisLibraryNow) return VolumeState::kOldBitmap;
  // Others call a volume unmounted that they have checked, and leave the mark of its changes.
  const bool is_checked = is_unmounted && mounted_by != kThisLibrary;
  return is_checked ? VolumeState::kUnmounted : VolumeState::kTreesInChange;
}

void SetState(VolumeHeader& header, VolumeState state) {
  uint32_t attributes = kAttributes.Get(&header[0]);
  if (state == VolumeState::kUnmounted) {
    attributes = (attributes | kUnmounted) & ~kInconsistent;
  } else {
    if (!IsBootable(header)) attributes &= ~kUnmounted;
    // Only kUnmounted takes this mark away. Setting kMounted after kTreesInChange therefore reads
    // back as kOldBitmap, so the caller must know that the trees are sound again.
    if (state != VolumeState::kMounted) attributes |= kInconsistent;
  }
  kAttributes.Set(&header[0], attributes);
  const bool is_sound_now = state == VolumeState::kMounted || state == VolumeState::kOldBitmap;
  // For kTreesInChange the other mark goes in, which keeps GetState from taking a bootable volume,
  // still flagged unmounted, for one that was checked.
  kLastMountedVersion.Set(&header[0], is_sound_now ? kThisLibraryNow : kThisLibrary);
}

bool IsLocked(const VolumeHeader& header) {
  return (kAttributes.Get(&header[0]) & (kHardwareLock | kSoftwareLock)) != 0;
}

}  // namespace hfsplus
