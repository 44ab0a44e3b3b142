// The superblock: what an ext file system is, in 1024 bytes. Copies of it lie at the start of some
// block groups.
#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <span>

#include "fs_formats/fields.h"

namespace ext {

using fs_formats::Field;
using fs_formats::SplitField;

namespace superblock {

inline constexpr uint16_t kMagicValue = 0xef53;

inline constexpr Field<uint32_t> kInodeCount{0};
inline constexpr SplitField<uint32_t, uint32_t> kBlockCount{{4}, {336}};
inline constexpr SplitField<uint32_t, uint32_t> kReservedBlocks{{8}, {340}};
inline constexpr SplitField<uint32_t, uint32_t> kFreeBlocks{{12}, {344}};
inline constexpr Field<uint32_t> kFreeInodes{16};
inline constexpr Field<uint32_t> kFirstDataBlock{20};
inline constexpr Field<uint32_t> kLogBlockSize{24};    // 0: 1024 bytes
inline constexpr Field<uint32_t> kLogClusterSize{28};  // the same
inline constexpr Field<uint32_t> kBlocksPerGroup{32};
inline constexpr Field<uint32_t> kClustersPerGroup{36};
inline constexpr Field<uint32_t> kInodesPerGroup{40};
inline constexpr Field<uint32_t> kMountTime{44};
inline constexpr Field<uint32_t> kWriteTime{48};
inline constexpr Field<uint16_t> kMountCount{52};  // since the last check
inline constexpr Field<uint16_t> kMostMounts{54};
inline constexpr Field<uint16_t> kMagic{56};
inline constexpr Field<uint16_t> kState{58};
inline constexpr Field<uint16_t> kOnError{60};
inline constexpr Field<uint32_t> kCheckTime{64};
inline constexpr Field<uint32_t> kCheckInterval{68};  // seconds
inline constexpr Field<uint32_t> kCreatorOs{72};
inline constexpr Field<uint32_t> kRevision{76};
inline constexpr Field<uint32_t> kFirstInode{84};  // since revision 1
inline constexpr Field<uint16_t> kInodeSize{88};   // since revision 1
inline constexpr Field<uint16_t> kGroupOfThisCopy{90};
inline constexpr Field<uint32_t> kCompatibleFeatures{92};
inline constexpr Field<uint32_t> kIncompatibleFeatures{96};
inline constexpr Field<uint32_t> kReadOnlyFeatures{100};
inline constexpr size_t kIdentifier = 104;  // 16 bytes
inline constexpr size_t kVolumeName = 120;  // 16 bytes, UTF-8
inline constexpr Field<uint16_t> kReservedDescriptorBlocks{206};
inline constexpr Field<uint32_t> kJournalInode{224};
inline constexpr Field<uint32_t> kJournalDevice{228};
inline constexpr Field<uint32_t> kFirstOrphan{232};
inline constexpr size_t kHashSeed = 236;  // 16 bytes
inline constexpr Field<uint8_t> kHashVersion{252};
inline constexpr Field<uint8_t> kJournalBackupType{253};
inline constexpr Field<uint16_t> kDescriptorSize{254};  // with k64Bit
inline constexpr Field<uint32_t> kFirstMetaGroup{260};  // with kMetaGroups
inline constexpr Field<uint32_t> kCreationTime{264};
// With type 1: the journal's block map, then the two halves of its size, the higher one first.
inline constexpr size_t kJournalBackup = 268;
inline constexpr size_t kJournalBackupSize = 68;
inline constexpr Field<uint16_t> kLeastExtraInodeSize{348};
inline constexpr Field<uint16_t> kWantedExtraInodeSize{350};
inline constexpr Field<uint32_t> kFlags{352};
inline constexpr Field<uint64_t> kMountGuardBlock{360};  // with kMountGuard
inline constexpr Field<uint8_t> kLogGroupsPerFlex{372};  // with kFlexibleGroups
// Besides group 0, with kTwoCopies.
inline constexpr Field<uint32_t> kGroupsWithCopy[] = {{588}, {592}};

// Of our own, where no others keep anything.
inline constexpr Field<uint32_t> kMovedFolder{1008};
inline constexpr Field<uint32_t> kMovedFrom{1012};
inline constexpr Field<uint32_t> kMovedTo{1016};

// kState
inline constexpr uint16_t kClean = 1;

// kOnError
inline constexpr uint16_t kContinue = 1;

// kFlags
inline constexpr uint32_t kSignedHash = 1;
inline constexpr uint32_t kUnsignedHash = 2;

}  // namespace superblock

struct Feature {
  Field<uint32_t> word;
  uint32_t bit;
};

inline constexpr Feature kDirectoryPreallocation{superblock::kCompatibleFeatures, 0x1};
inline constexpr Feature kJournal{superblock::kCompatibleFeatures, 0x4};
inline constexpr Feature kExtendedAttributes{superblock::kCompatibleFeatures, 0x8};
inline constexpr Feature kResizeInode{superblock::kCompatibleFeatures, 0x10};
inline constexpr Feature kDirectoryIndex{superblock::kCompatibleFeatures, 0x20};
// Only group 0 and those in kGroupsWithCopy have a copy of the superblock.
inline constexpr Feature kTwoCopies{superblock::kCompatibleFeatures, 0x200};

inline constexpr Feature kFileTypes{superblock::kIncompatibleFeatures, 0x2};
inline constexpr Feature kNeedsRecovery{superblock::kIncompatibleFeatures, 0x4};
inline constexpr Feature kMetaGroups{superblock::kIncompatibleFeatures, 0x10};
inline constexpr Feature kExtents{superblock::kIncompatibleFeatures, 0x40};
inline constexpr Feature k64Bit{superblock::kIncompatibleFeatures, 0x80};
// A block of its own keeps two machines from mounting the file system at once.
inline constexpr Feature kMountGuard{superblock::kIncompatibleFeatures, 0x100};
inline constexpr Feature kFlexibleGroups{superblock::kIncompatibleFeatures, 0x200};
// Checksums of metadata do not start from the file system's identifier.
inline constexpr Feature kChecksumSeed{superblock::kIncompatibleFeatures, 0x2000};

inline constexpr Feature kSparseCopies{superblock::kReadOnlyFeatures, 0x1};
inline constexpr Feature kLargeFiles{superblock::kReadOnlyFeatures, 0x2};
inline constexpr Feature kHugeFiles{superblock::kReadOnlyFeatures, 0x8};
inline constexpr Feature kDescriptorChecksums{superblock::kReadOnlyFeatures, 0x10};
inline constexpr Feature kManySubdirectories{superblock::kReadOnlyFeatures, 0x20};
inline constexpr Feature kExtraInodeSize{superblock::kReadOnlyFeatures, 0x40};

// The last folder that had two names for a moment, and the folders with its old and its new one:
// numbers of inodes. 0: there was none.
struct FolderMove {
  uint32_t folder;
  uint32_t from;
  uint32_t to;
};

struct Superblock {
  static constexpr size_t kSize = 1024;
  static constexpr uint64_t kPosition = 1024;  // byte of the partition

  std::array<uint8_t, kSize> bytes{};

  template <typename T>
  T Get(Field<T> field) const {
    return field.Get(bytes.data());
  }
  template <typename Low, typename High>
  uint64_t Get(SplitField<Low, High> field) const {
    return field.Get(bytes.data(), Has(k64Bit));
  }
  template <typename T>
  void Set(Field<T> field, T value) {
    field.Set(bytes.data(), value);
  }
  template <typename Low, typename High>
  void Set(SplitField<Low, High> field, uint64_t value) {
    field.Set(bytes.data(), value, Has(k64Bit));
  }
  void Set(Feature feature, bool on) {
    const uint32_t word = Get(feature.word);
    Set(feature.word, on ? word | feature.bit : word & ~feature.bit);
  }
  std::span<const uint8_t, 16> Identifier() const {
    return std::span(bytes).subspan<superblock::kIdentifier, 16>();
  }
  std::span<const uint8_t, 16> HashSeed() const {
    return std::span(bytes).subspan<superblock::kHashSeed, 16>();
  }
  std::span<const uint8_t, 16> VolumeName() const {
    return std::span(bytes).subspan<superblock::kVolumeName, 16>();
  }
  std::span<uint8_t, 16> VolumeName() {
    return std::span(bytes).subspan<superblock::kVolumeName, 16>();
  }
  bool IsClean() const { return (Get(superblock::kState) & superblock::kClean) != 0; }
  FolderMove GetLastMove() const {
    return {Get(superblock::kMovedFolder), Get(superblock::kMovedFrom), Get(superblock::kMovedTo)};
  }
  void SetLastMove(const FolderMove& move) {
    Set(superblock::kMovedFolder, move.folder);
    Set(superblock::kMovedFrom, move.from);
    Set(superblock::kMovedTo, move.to);
  }
  bool Has(Feature feature) const { return (Get(feature.word) & feature.bit) != 0; }
};

}  // namespace ext
