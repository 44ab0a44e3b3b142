/*
 * Gives out and takes back blocks and inodes by setting and clearing bits in the bitmaps of
 * groups. Take() and Return() do the common work: they get a bitmap from LoadGroupBitmap(), which
 * checks it or fills it on first use, and alter it with Change(), which brings the group's free
 * count into line. The two allocators supply the descriptor fields, the bits that a group keeps
 * and the first filling. Around that, blocks are compared with the system's own, and inodes get
 * their part of the table prepared and directories counted.
 */
#include "fs_drivers/ext/object_allocator.h"

#include <algorithm>

#include "fs_drivers/ext/ext_driver.h"
#include "fs_drivers/ext/inode.h"
#include "fs_drivers/failure.h"
#include "fs_formats/bitmap.h"

namespace extfs {

namespace descriptor = ext::descriptor;

// --- What blocks and inodes have in common ------------------------------------------------------

uint64_t ExtfsObjectAllocator::GroupSize(uint32_t group) const {
  // The last group may be shorter: with objects from 1 up to 20001 and 8192 in a group, group 2
  // starts at 16385 and has 3616.
  return std::min<uint64_t>(per_group_, end_ - GroupStart(group));
}

BlockRef ExtfsObjectAllocator::LoadGroupBitmap(uint32_t group, descriptor::BlockField place,
                                               uint16_t unused) {
  resizer::GroupDescriptors& descriptors = driver_.descriptors();
  const uint64_t block = descriptors.Get(group, place);
  // A bitmap that was never written isn't read, as anything may be in its block. Initialize()
  // fills all of it.
  const bool is_new = descriptors.HasFlag(group, unused);
  using Fill = CachedVolume::Fill;
  BlockRef bitmap = driver_.GetBlock(block, is_new ? Fill::kNone : Fill::kRead);
  if (!is_new && !IsBitmap(group, bitmap.bytes())) return {};
  bitmap.MarkAsAllocationMap();
  if (!is_new) return bitmap;
  driver_.PrepareBlockWrite(bitmap);
  Initialize(group, bitmap.bytes());
  bitmap.MarkDirty();
  // The flag has to go once the bitmap is filled. If it stayed, the next load would run
  // Initialize() again and forget what Take() has marked since.
  driver_.ChangeDescriptor(group).SetFlag(group, unused, false);
  // Before anything is there that the next one to make this bitmap would not know of.
  driver_.StoreDescriptors();
  driver_.KeepOrder();
  return bitmap;
}

// A damaged descriptor may name any block, and what a file has there would be given out. In a
// bitmap all is in use that the group keeps. Where it keeps nothing, or others have left that out
// behind the last object, as many are free as the descriptor says, unless a host has died before it
// could store both.
bool ExtfsObjectAllocator::IsBitmap(uint32_t group, std::span<const uint8_t> bytes) const {
  const uint64_t size = GroupSize(group);
  const bool is_in_order = driver_.WasLeftInOrder();
  const std::vector<BitRun> kept = GetKept(group);
  // Each kept run must be set as a whole. One behind the last object may also be wholly clear, but
  // only if the volume was not left in order; a run that is partly set fails either way.
  const bool are_in_use = std::ranges::all_of(kept, [&](const BitRun& run) {
    const uint64_t count = CountSetBitsInRange(bytes.data(), run.from, run.to);
    return count == run.length() || (count == 0 && run.from >= size && !is_in_order);
  });
  if (are_in_use && (!kept.empty() || !is_in_order)) return true;
  // The count decides when a kept run is not as expected, or when nothing is kept on a volume left
  // in order. With 8192 objects and 8000 bits set, the descriptor must say 192.
  return size - CountSetBitsInRange(bytes.data(), 0, size) == GetFreeCount(group);
}

// `from` and `to` are bits of this group, `to` not included. The free count is taken from the
// whole bitmap afterwards, not adjusted by the length of the run, so an earlier difference between
// the two does not live on.
void ExtfsObjectAllocator::Change(uint32_t group, uint64_t from, uint64_t to,
                                  const BlockRef& bitmap, bool used) {
  uint8_t* const bits = bitmap.bytes().data();
  driver_.PrepareBlockWrite(bitmap);
  if (used) {
    SetBitRange(bits, from, to);
  } else {
    ClearBitRange(bits, from, to);
  }
  bitmap.MarkDirty();
  const uint64_t size = GroupSize(group);
  SetFreeCount(group, static_cast<uint32_t>(size - CountSetBitsInRange(bits, 0, size)));
}

// A run ends at the border of its group at the latest, so it may be shorter than `most` although
// more is free behind it.
ObjectRun ExtfsObjectAllocator::Take(uint64_t most) {
  bool are_sound = true;
  // The group where the search begins comes once more in the end, for what lies before the cursor.
  for (uint64_t left = uint64_t{GroupOf(end_ - 1)} + 2; left > 0; --left) {
    if (cursor_ >= end_) cursor_ = first_;
    const uint32_t group = GroupOf(cursor_);
    const uint64_t start = GroupStart(group);
    const uint64_t size = GroupSize(group);
    // A full group is passed by without loading its bitmap. The cursor may then stand at `end_`,
    // and the next round takes it back to the first object.
    if (GetFreeCount(group) == 0) {
      cursor_ = start + size;
      continue;
    }
    const BlockRef bitmap = LoadGroupBitmap(group);
    if (!bitmap) {
      // A damaged group does not end the search, as others may still have room. It is remembered,
      // so that a search without result tells of damage and not of a full disk.
      are_sound = false;
      cursor_ = start + size;
      continue;
    }
    const uint8_t* const bits = bitmap.bytes().data();
    const uint64_t from = FindNthClearBit(bits, cursor_ - start, size, 0);
    if (from == kNotFound) {
      cursor_ = start + size;
      continue;
    }
    // `most` is cut to the group's size before it is added, so a huge value cannot overflow. One
    // object is taken even when `most` is 0.
    const uint64_t limit = std::min(size, from + std::min(most, size));
    uint64_t to = from + 1;
    while (to < limit && !TestBit(bits, to)) ++to;
    Change(group, from, to, bitmap, true);
    cursor_ = start + to;
    // Bits become numbers of the volume again: in a group that starts at 16385, bits 10 to 14 give
    // {16395, 4}.
    return {start + from, to - from};
  }
  RequireSound(are_sound, Here());
  Fail(Here(), file_errors::kDiskFull);
}

void ExtfsObjectAllocator::Return(ObjectRun objects) {
  // The count is compared with what is left behind the first object, since adding the two could
  // overflow.
  RequireSound(
      objects.first >= first_ && objects.first < end_ && objects.count <= end_ - objects.first,
      Here());
  while (objects.count > 0) {
    const uint32_t group = GroupOf(objects.first);
    const uint64_t from = objects.first - GroupStart(group);
    // A run may cross groups and is returned in parts. With groups of 8192 from object 1 on,
    // {8190, 10} clears bits 8189 to 8192 of group 0, then bits 0 to 7 of group 1.
    const uint64_t to = std::min(GroupSize(group), from + objects.count);
    const BlockRef bitmap = LoadGroupBitmap(group);
    RequireSound(bitmap && CountSetBitsInRange(bitmap.bytes().data(), from, to) == to - from,
                 Here());
    Change(group, from, to, bitmap, false);
    objects.first += to - from;
    objects.count -= to - from;
  }
}

// --- Blocks -------------------------------------------------------------------------------------

ExtfsBlockAllocator::ExtfsBlockAllocator(ExtfsDriver& driver)
    : ExtfsObjectAllocator(driver, driver.geometry().first_data_block,
                           driver.geometry().block_count, driver.geometry().blocks_per_group) {}

ObjectRun ExtfsBlockAllocator::Allocate(uint64_t most) {
  const ObjectRun blocks = Take(most);
  // A damaged bitmap may show a system block as free. A file that got it would write over the
  // volume's own structures.
  RequireSound(!driver_.system_blocks().Overlap(blocks.first, blocks.count), Here());
  return blocks;
}

void ExtfsBlockAllocator::Free(ObjectRun blocks) {
  RequireSound(!driver_.system_blocks().Overlap(blocks.first, blocks.count), Here());
  Return(blocks);
  // Comes last, when Return() has accepted the whole run.
  driver_.ReleaseBlocks(blocks.first, blocks.count);
}

BlockRef ExtfsBlockAllocator::LoadGroupBitmap(uint32_t group) {
  return ExtfsObjectAllocator::LoadGroupBitmap(group, descriptor::kBlockBitmap,
                                               descriptor::kBlockBitmapUnused);
}

void ExtfsBlockAllocator::Initialize(uint32_t group, std::span<uint8_t> bitmap) {
  // Bits behind a short last group stay set, so that they never look free: of 32768 bits for 1000
  // blocks, those from 1000 on.
  std::ranges::fill(bitmap, 0xff);
  ClearBitRange(bitmap.data(), 0, driver_.geometry().GroupSize(group));
  for (const BitRun& run : GetKept(group)) SetBitRange(bitmap.data(), run.from, run.to);
}

// The blocks that the group itself takes, and other groups in it.
std::vector<BitRun> ExtfsBlockAllocator::GetKept(uint32_t group) const {
  const ext::Geometry& geometry = driver_.geometry();
  const uint64_t size = geometry.GroupSize(group);
  std::vector<BitRun> kept = driver_.system_blocks().In(geometry.GroupStart(group), size);
  // The head of group 0 is among the system blocks too. Such an overlap does no harm: runs are set
  // and tested one by one.
  uint64_t head = geometry.Head(group).BlockCount();
  if (geometry.HasSuperblockCopy(group)) {
    head += driver_.superblock().Get(ext::superblock::kReservedDescriptorBlocks);
  }
  if (head > 0) kept.push_back({0, std::min(head, size)});
  return kept;
}

uint32_t ExtfsBlockAllocator::GetFreeCount(uint32_t group) const {
  return driver_.descriptors().Get(group, descriptor::kFreeBlocks);
}

void ExtfsBlockAllocator::SetFreeCount(uint32_t group, uint32_t count) {
  driver_.ChangeDescriptor(group).Set(group, descriptor::kFreeBlocks, count);
}

// --- Inodes -------------------------------------------------------------------------------------

ExtfsInodeAllocator::ExtfsInodeAllocator(ExtfsDriver& driver)
    : ExtfsObjectAllocator(driver, 0, driver.geometry().InodeCount(),
                           driver.geometry().inodes_per_group) {}

uint32_t ExtfsInodeAllocator::Allocate(object_kind kind) {
  const uint32_t per_group = driver_.geometry().inodes_per_group;
  uint32_t index, group;
  do {  // what lives stays as it is, and from now on its bitmap knows of it
    // Take() has set the bit already, so an inode that turns out to be in use is not offered again
    // in the next round.
    index = static_cast<uint32_t>(Take(1).first);
    group = GroupOf(index);
    // Must come before IsInUse(), which would otherwise judge an inode by whatever lies in the
    // unused end of the table.
    PrepareTable(group, index % per_group);
  } while (ExtfsInode::IsInUse(driver_, index));
  if (kind == object_kind::folder) {
    resizer::GroupDescriptors& descriptors = driver_.ChangeDescriptor(group);
    const uint32_t directories = descriptors.Get(group, descriptor::kUsedDirectories);
    descriptors.Set(group, descriptor::kUsedDirectories, std::min(directories + 1, per_group));
  }
  return index;
}

// The end of a group's table that was never used may hold anything. It becomes shorter, by many
// inodes at once, before one of them is used: whatever the device has behind it is nobody's.
void ExtfsInodeAllocator::PrepareTable(uint32_t group, uint32_t inode) {
  constexpr uint32_t kAtOnce = 64 << 10;  // bytes
  const ext::Geometry& geometry = driver_.geometry();
  const uint32_t per_group = geometry.inodes_per_group;
  // The first inode never used: 192, if 8000 of 8192 are unused. Those below it need no
  // preparation.
  uint32_t next = per_group - driver_.descriptors().Get(group, descriptor::kUnusedInodes);
  if (inode < next) return;
  const uint32_t per_block = geometry.InodesPerBlock();
  // The block at the border also holds inodes from before it, so its rest is cleared one by one
  // and only whole blocks are zeroed.
  for (; next % per_block != 0; ++next) ExtfsInode::Clear(driver_, group * per_group + next);
  const uint32_t first = next / per_block;
  // With 16 inodes in a block of 4096 bytes, `next` 192 and inode 200, blocks 12 to 29 are zeroed,
  // and 8192 - 464 = 7728 inodes stay unused.
  const uint32_t end =
      std::min(std::max(first, inode / per_block + 1) + kAtOnce / geometry.block_size,
               geometry.InodeTableBlocks());
  driver_.ZeroBlocks(driver_.descriptors().Get(group, descriptor::kInodeTable) + first,
                     end - first);
  // The zeros go before the smaller count. The other way round, a host that dies in between could
  // leave old bytes that count as inodes.
  driver_.KeepOrder();
  driver_.ChangeDescriptor(group).Set(group, descriptor::kUnusedInodes,
                                      per_group - end * per_block);
  driver_.StoreDescriptors();
  driver_.KeepOrder();
}

void ExtfsInodeAllocator::Free(uint32_t index, object_kind kind) {
  // Throws for an inode that is free already, before the directories are counted down.
  Return({index, 1});
  if (kind != object_kind::folder) return;
  const uint32_t group = GroupOf(index);
  resizer::GroupDescriptors& descriptors = driver_.ChangeDescriptor(group);
  const uint32_t directories = descriptors.Get(group, descriptor::kUsedDirectories);
  // A count that is 0 already stays so; it would wrap around otherwise.
  if (directories > 0) descriptors.Set(group, descriptor::kUsedDirectories, directories - 1);
}

BlockRef ExtfsInodeAllocator::LoadGroupBitmap(uint32_t group) {
  return ExtfsObjectAllocator::LoadGroupBitmap(group, descriptor::kInodeBitmap,
                                               descriptor::kInodeBitmapUnused);
}

void ExtfsInodeAllocator::Initialize(uint32_t group, std::span<uint8_t> bitmap) {
  const uint32_t per_group = driver_.geometry().inodes_per_group;
  std::ranges::fill(bitmap, 0xff);
  ClearBitRange(bitmap.data(), 0, per_group);
  // With a new bitmap no inode of the group counts as used, so PrepareTable() starts from the
  // beginning of the table.
  driver_.ChangeDescriptor(group).Set(group, descriptor::kUnusedInodes, per_group);
}

// What is behind the last inode.
std::vector<BitRun> ExtfsInodeAllocator::GetKept(uint32_t) const {
  const ext::Geometry& geometry = driver_.geometry();
  // A bitmap fills one block: with 4096 bytes and 8192 inodes in a group, bits 8192 to 32768 are
  // kept. If the inodes take all bits, nothing is.
  const uint64_t end = 8 * uint64_t{geometry.block_size};
  if (geometry.inodes_per_group == end) return {};
  return {{geometry.inodes_per_group, end}};
}

uint32_t ExtfsInodeAllocator::GetFreeCount(uint32_t group) const {
  return driver_.descriptors().Get(group, descriptor::kFreeInodes);
}

void ExtfsInodeAllocator::SetFreeCount(uint32_t group, uint32_t count) {
  driver_.ChangeDescriptor(group).Set(group, descriptor::kFreeInodes, count);
}

}  // namespace extfs
