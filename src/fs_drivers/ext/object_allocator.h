// Gives out the blocks and inodes of a volume, and takes them back.
//
// Each group has a bitmap of them. A search begins where the last one ended, so that what is asked
// for together mostly lies together. Bitmaps change in cached blocks, counts in the driver's group
// descriptors: all of it within a change of the volume, and undone with it. Numbers of inodes start
// at 0.
#pragma once

#include <cstdint>
#include <vector>

#include "file_access/object_kind.h"
#include "fs_drivers/cached_volume.h"
#include "fs_formats/bitmap.h"
#include "fs_formats/ext/group_descriptor.h"

namespace extfs {

class ExtfsDriver;

struct ObjectRun {
  uint64_t first = 0;
  uint64_t count = 0;
};

class ExtfsObjectAllocator {
 public:
  ExtfsObjectAllocator(const ExtfsObjectAllocator&) = delete;
  ExtfsObjectAllocator& operator=(const ExtfsObjectAllocator&) = delete;

 protected:
  // Objects from `first` to `end`, as many in each group but the last.
  ExtfsObjectAllocator(ExtfsDriver& driver, uint64_t first, uint64_t end, uint32_t per_group)
      : driver_(driver), first_(first), end_(end), per_group_(per_group), cursor_(first) {}
  ~ExtfsObjectAllocator() = default;

  // The next free objects that have no gap, up to `most`. Throws "disk full", or "file corrupted"
  // when some may be free in groups whose bitmaps are damaged.
  ObjectRun Take(uint64_t most);
  // Throws "file corrupted" for objects that are free already, or whose group's bitmap is damaged.
  void Return(ObjectRun objects);

  uint32_t GroupOf(uint64_t object) const {
    return static_cast<uint32_t>((object - first_) / per_group_);
  }

  // `unused` is the flag of a bitmap that was never written: Initialize() fills it.
  BlockRef LoadGroupBitmap(uint32_t group, ext::descriptor::BlockField place, uint16_t unused);

  // A group's bitmap; none when it cannot be one.
  virtual BlockRef LoadGroupBitmap(uint32_t group) = 0;
  virtual void Initialize(uint32_t group, std::span<uint8_t> bitmap) = 0;
  // What the group never gives out, as runs in its bitmap.
  virtual std::vector<BitRun> GetKept(uint32_t group) const = 0;
  virtual uint32_t GetFreeCount(uint32_t group) const = 0;
  virtual void SetFreeCount(uint32_t group, uint32_t count) = 0;

  ExtfsDriver& driver_;

 private:
  uint64_t GroupStart(uint32_t group) const { return first_ + uint64_t{group} * per_group_; }
  uint64_t GroupSize(uint32_t group) const;
  bool IsBitmap(uint32_t group, std::span<const uint8_t> bytes) const;
  void Change(uint32_t group, uint64_t from, uint64_t to, const BlockRef& bitmap, bool used);

  const uint64_t first_;
  const uint64_t end_;
  const uint32_t per_group_;
  uint64_t cursor_;
};

class ExtfsBlockAllocator final : public ExtfsObjectAllocator {
 public:
  explicit ExtfsBlockAllocator(ExtfsDriver& driver);

  ObjectRun Allocate(uint64_t most);
  void Free(ObjectRun blocks);

 private:
  BlockRef LoadGroupBitmap(uint32_t group) override;
  void Initialize(uint32_t group, std::span<uint8_t> bitmap) override;
  std::vector<BitRun> GetKept(uint32_t group) const override;
  uint32_t GetFreeCount(uint32_t group) const override;
  void SetFreeCount(uint32_t group, uint32_t count) override;
};

class ExtfsInodeAllocator final : public ExtfsObjectAllocator {
 public:
  explicit ExtfsInodeAllocator(ExtfsDriver& driver);

  uint32_t Allocate(object_kind kind);
  void Free(uint32_t index, object_kind kind);

 private:
  void PrepareTable(uint32_t group, uint32_t inode);

  BlockRef LoadGroupBitmap(uint32_t group) override;
  void Initialize(uint32_t group, std::span<uint8_t> bitmap) override;
  std::vector<BitRun> GetKept(uint32_t group) const override;
  uint32_t GetFreeCount(uint32_t group) const override;
  void SetFreeCount(uint32_t group, uint32_t count) override;
};

}  // namespace extfs
