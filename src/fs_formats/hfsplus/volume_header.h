// The volume header: 512 bytes, 1024 bytes behind the volume's start, with a copy 1024 bytes before
// its end.
#pragma once

#include <array>
#include <cstdint>

#include "fs_formats/hfsplus/extents.h"

namespace hfsplus {

// Ids of the volume's own files and of its root. Others begin with kFirstUserId.
inline constexpr uint32_t kRootFolderId = 2;
inline constexpr uint32_t kExtentsFileId = 3;
inline constexpr uint32_t kCatalogFileId = 4;
inline constexpr uint32_t kAllocationFileId = 6;
inline constexpr uint32_t kAttributesFileId = 8;
inline constexpr uint32_t kFirstUserId = 16;

namespace volume_header {
inline constexpr uint64_t kPosition = 1024;  // from the volume's start, and the copy's from its end
inline constexpr size_t kSize = 512;

inline constexpr Field<uint16_t> kSignature{0};
inline constexpr Field<uint16_t> kVersion{2};
inline constexpr Field<uint32_t> kAttributes{4};
inline constexpr Field<uint32_t> kLastMountedVersion{8};  // four letters of who mounted it last
inline constexpr Field<uint32_t> kJournalInfoBlock{12};
inline constexpr Field<uint32_t> kModifyDate{20};
inline constexpr Field<uint32_t> kFileCount{32};
inline constexpr Field<uint32_t> kFolderCount{36};
inline constexpr Field<uint32_t> kBlockSize{40};
inline constexpr Field<uint32_t> kTotalBlocks{44};
inline constexpr Field<uint32_t> kFreeBlocks{48};
inline constexpr Field<uint32_t> kNextAllocation{52};
inline constexpr Field<uint32_t> kNextCatalogId{64};
inline constexpr Field<uint32_t> kWriteCount{68};
inline constexpr size_t kFinderInfo =
    80;  // eight u32; the folders 0, 1 and 5 make a volume bootable

// Forks of the volume's own files.
inline constexpr size_t kAllocationFork = 112;
inline constexpr size_t kExtentsFork = 192;
inline constexpr size_t kCatalogFork = 272;
inline constexpr size_t kAttributesFork = 352;
inline constexpr size_t kStartupFork = 432;

// Attributes.
inline constexpr uint32_t kHardwareLock = 0x80;
inline constexpr uint32_t kUnmounted = 0x100;
inline constexpr uint32_t kInconsistent = 0x800;
inline constexpr uint32_t kIdsReused = 0x1000;
inline constexpr uint32_t kJournaled = 0x2000;
inline constexpr uint32_t kSoftwareLock = 0x8000;
}  // namespace volume_header

using VolumeHeader = std::array<uint8_t, volume_header::kSize>;

// HFSX is HFS+ whose catalog may tell capital from small letters.
bool IsHfsx(const VolumeHeader& header);

// Whether the signature is that of HFS+ or HFSX, and blocks are whole sectors.
bool HasSoundSignature(const VolumeHeader& header, uint32_t sector_size);
// Whether the blocks lie within the volume and the forks within the blocks, too.
bool IsSoundHeader(const VolumeHeader& header, uint32_t sector_size, uint64_t sector_count);

// Has the header's copy lead to the same files of the volume. False when it did so before.
bool TakeForks(VolumeHeader& copy, const VolumeHeader& header);

// What whoever mounts a volume next can rely on, also when a host was killed.
enum class VolumeState {
  kUnmounted,      // all is sound
  kMounted,        // all is sound, once the journal was replayed
  kOldBitmap,      // the trees are sound; the bitmap of used blocks may be behind them
  kTreesInChange,  // the trees may be unsound, so nobody may write before a repair
};
VolumeState GetState(const VolumeHeader& header);
// kMounted leaves a volume with an old bitmap in that state.
void SetState(VolumeHeader& header, VolumeState state);

// Whether somebody has forbidden to write, whatever the state.
bool IsLocked(const VolumeHeader& header);

}  // namespace hfsplus
