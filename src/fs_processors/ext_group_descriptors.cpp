/*
 * Keeps the group descriptors as raw bytes in one array, laid out as on the partition, and reads
 * and changes single fields in place. A new table is all zeros: the caller fills it through In(),
 * then calls Verify(), and only then can the fields be relied on. Access to a group by number goes
 * through At(), which checks the number, and the setters finish by renewing the checksum of the
 * record they changed.
 */
#include "fs_processors/ext_group_descriptors.h"

#include <algorithm>

#include "fs_processors/errors.h"

namespace resizer {

namespace descriptor = ext::descriptor;

// Geometry and identifier are copied, so later changes to the superblock don't reach this table.
// The identifier is kept because it goes into each checksum.
GroupDescriptors::GroupDescriptors(const ext::Superblock& superblock, const ext::Geometry& geometry)
    : geometry_(geometry), has_checksums_(superblock.Has(ext::kDescriptorChecksums)) {
  std::ranges::copy(superblock.Identifier(), identifier_.begin());
  // Enough for 256 TiB in blocks of 1 KiB. A damaged superblock may tell of more groups than that.
  constexpr uint64_t kMostBytes = uint64_t{1} << 31;
  // 256 TiB are 2^38 blocks of 1 KiB; at 8192 blocks a group that makes 2^25 groups, and at 64
  // bytes each 2^31 bytes. The product is made in 64 bits, so the limit sees its true size.
  const uint64_t size = uint64_t{geometry.group_count} * geometry.descriptor_size;
  if (size > kMostBytes) throw NotEnoughMemory(Here());
  bytes_.resize(size);
}

std::span<uint8_t> GroupDescriptors::In(const ext::GroupHead& head) {
  // The first described group must not lie past the end of the table, as subspan doesn't check it.
  const std::span<uint8_t> rest =
      std::span(bytes_).subspan(uint64_t{head.first_described_group} * geometry_.descriptor_size);
  // The last descriptor block is often only partly used. With 40 groups, 32-byte descriptors and
  // 1024-byte blocks, a head that starts at group 32 gets 256 bytes, not 1024.
  return rest.first(
      std::min<uint64_t>(rest.size(), uint64_t{head.descriptor_blocks} * geometry_.block_size));
}

void GroupDescriptors::Verify() const {
  for (uint32_t group = 0; group < geometry_.group_count; ++group) {
    for (const auto& field :
         {descriptor::kBlockBitmap, descriptor::kInodeBitmap, descriptor::kInodeTable}) {
      const uint64_t block = Get(group, field);
      // The first data block itself is refused, too, as the superblock is there.
      if (block <= geometry_.first_data_block || block >= geometry_.block_count) {
        throw CorruptGroupDescriptor(Here());
      }
    }
  }
  // Without checksums there are no flags either, so nothing is left to check.
  if (!has_checksums_) return;
  for (uint32_t group = 0; group < geometry_.group_count; ++group) {
    const std::span<const uint8_t> record = At(group);
    if (descriptor::kChecksum.Get(record.data()) !=
        ext::DescriptorChecksum(identifier_, group, record)) {
      throw CorruptGroupDescriptor(Here());
    }
  }
  // HasFlag is true when either of the two bits is set.
  if (HasFlag(0, descriptor::kInodeBitmapUnused | descriptor::kBlockBitmapUnused)) {
    throw CorruptGroupDescriptor(Here());
  }
}

uint64_t GroupDescriptors::Get(uint32_t group, descriptor::BlockField field) const {
  return field.Get(At(group).data(), IsLarge());
}

uint32_t GroupDescriptors::Get(uint32_t group, descriptor::CountField field) const {
  // Without checksums the bytes of this field count for nothing, and the whole inode table is
  // taken as used.
  if (field == descriptor::kUnusedInodes && !has_checksums_) return 0;
  return static_cast<uint32_t>(field.Get(At(group).data(), IsLarge()));
}

bool GroupDescriptors::HasFlag(uint32_t group, uint16_t flag) const {
  return has_checksums_ && (descriptor::kFlags.Get(At(group).data()) & flag) != 0;
}

void GroupDescriptors::Set(uint32_t group, descriptor::BlockField field, uint64_t block) {
  if (block >= geometry_.block_count) ThrowInternalError(Here(), "Internal error: invalid block");
  field.Set(ForChange(group), block, IsLarge());
  UpdateChecksum(group);
}

void GroupDescriptors::Set(uint32_t group, descriptor::CountField field, uint32_t count) {
  const bool of_blocks = field == descriptor::kFreeBlocks;
  // A count may equal its limit: a group can be entirely free.
  if (count > (of_blocks ? geometry_.blocks_per_group : geometry_.inodes_per_group)) {
    ThrowInternalError(Here(), of_blocks ? "Internal error: invalid block count"
                                         : "Internal error: invalid inodes count");
  }
  if (field == descriptor::kUnusedInodes && !has_checksums_) {
    ThrowInternalError(
        Here(), "Internal error: setting itable_unused doesn't make sense without GDT cksums");
  }
  field.Set(ForChange(group), count, IsLarge());
  UpdateChecksum(group);
}

void GroupDescriptors::SetFlag(uint32_t group, uint16_t flag, bool on) {
  if (!has_checksums_) return;
  uint8_t* record = ForChange(group);
  const uint16_t flags = descriptor::kFlags.Get(record);
  descriptor::kFlags.Set(record, on ? flags | flag : flags & ~flag);
  UpdateChecksum(group);
}

// Goes through SetFlag, so each checksum is renewed, and nothing changes where there are no flags.
void GroupDescriptors::ClearInodeTableZeroed() {
  for (uint32_t group = 0; group < geometry_.group_count; ++group) {
    SetFlag(group, descriptor::kInodeTableZeroed, false);
  }
}

std::span<const uint8_t> GroupDescriptors::At(uint32_t group) const {
  if (group >= geometry_.group_count) throw CorruptGroupDescriptor(Here());
  const uint64_t size = geometry_.descriptor_size;
  // The offset is calculated in 64 bits because size is.
  return std::span(bytes_).subspan(group * size, size);
}

void GroupDescriptors::UpdateChecksum(uint32_t group) {
  if (!has_checksums_) return;
  // The record still holds its old checksum while the new one is calculated. Verify passes the
  // whole record in the same way, so both get the same result.
  descriptor::kChecksum.Set(ForChange(group),
                            ext::DescriptorChecksum(identifier_, group, At(group)));
}

}  // namespace resizer
