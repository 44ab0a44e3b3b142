// The descriptors of all block groups, in memory.
#pragma once

#include <array>
#include <cstdint>
#include <span>
#include <vector>

#include "fs_formats/ext/geometry.h"
#include "fs_formats/ext/group_descriptor.h"

namespace resizer {

// Checksums, where the file system has them, are right after every change. Without them no group
// has a flag or unused inodes. Asking for a group that does not exist is CorruptGroupDescriptor;
// setting a value that cannot be true, an internal error.
class GroupDescriptors {
 public:
  GroupDescriptors() = default;
  // Zeros, to be filled through In(). NotEnoughMemory when there are absurdly many.
  GroupDescriptors(const ext::Superblock& superblock, const ext::Geometry& geometry);

  // Those that a group with this head stores, as they lie on the partition.
  std::span<uint8_t> In(const ext::GroupHead& head);

  // CorruptGroupDescriptor when a group has its bitmaps or inodes outside the file system, when a
  // checksum is wrong, or a bitmap of the first group, which always holds files, is marked as
  // unused.
  void Verify() const;

  uint64_t Get(uint32_t group, ext::descriptor::BlockField field) const;
  uint32_t Get(uint32_t group, ext::descriptor::CountField field) const;
  bool HasFlag(uint32_t group, uint16_t flag) const;

  void Set(uint32_t group, ext::descriptor::BlockField field, uint64_t block);
  void Set(uint32_t group, ext::descriptor::CountField field, uint32_t count);
  // Does nothing where no group has flags.
  void SetFlag(uint32_t group, uint16_t flag, bool on);
  bool HasFlags() const { return has_checksums_; }

  // From here on the unused ends of the inode tables may hold anything.
  void ClearInodeTableZeroed();

 private:
  bool IsLarge() const { return geometry_.descriptor_size >= ext::descriptor::kLargeSize; }
  std::span<const uint8_t> At(uint32_t group) const;
  uint8_t* ForChange(uint32_t group) { return const_cast<uint8_t*>(At(group).data()); }
  void UpdateChecksum(uint32_t group);

  ext::Geometry geometry_;
  std::array<uint8_t, 16> identifier_{};
  bool has_checksums_ = false;
  std::vector<uint8_t> bytes_;
};

}  // namespace resizer
