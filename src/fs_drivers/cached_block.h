// A run of a volume's sectors in memory; see cached_volume.h.
#pragma once

#include <cstdint>
#include <list>
#include <memory>
#include <span>
#include <utility>
#include <vector>

class CachedBlock;
class CachedVolume;

// Keeps a cached block in memory and gives access to its bytes. Must not outlive its volume.
class BlockRef {
 public:
  BlockRef() = default;
  explicit BlockRef(CachedBlock& block) noexcept;
  BlockRef(const BlockRef& other) noexcept;
  BlockRef(BlockRef&& other) noexcept : block_(std::exchange(other.block_, nullptr)) {}
  BlockRef& operator=(BlockRef other) noexcept {
    std::swap(block_, other.block_);
    return *this;
  }
  ~BlockRef();

  explicit operator bool() const { return block_ != nullptr; }

  // Of the whole block; at least as long as was asked for.
  std::span<uint8_t> bytes() const;
  // Bytes that the driver keeps with the block, as many as it asked for at construction. They are
  // zero whenever the block has come anew from the device, and never reach it.
  std::span<uint8_t> extra() const;
  uint64_t first_sector() const;

  // The block's present bytes will be written at the next flush, or earlier to make room.
  void MarkDirty() const;

  // The block has a bit for each unit of the volume that is in use. It is written so that whatever
  // the volume refers to is in use on the device at any time, wherever a flush may end.
  void MarkAsAllocationMap(bool is_map = true) const;

  // For the volume alone.
  CachedBlock& operator*() const { return *block_; }
  CachedBlock* operator->() const { return block_; }

 private:
  CachedBlock* block_ = nullptr;
};

class CachedBlock {
 public:
  CachedBlock(CachedVolume& owner, uint64_t first_sector, uint64_t sector_count,
              uint32_t sector_size, size_t extra_bytes)
      : volume(owner),
        first(first_sector),
        count(sector_count),
        size(sector_count * sector_size),
        extra_size(extra_bytes),
        memory(std::make_unique<uint8_t[]>(size + extra_size)) {}

  uint64_t End() const { return first + count; }
  uint64_t Charge() const { return sizeof(*this) + size + extra_size; }

  CachedVolume& volume;
  const uint64_t first;
  const uint64_t count;
  const size_t size;
  const size_t extra_size;
  const std::unique_ptr<uint8_t[]> memory;
  std::list<CachedBlock*>::iterator place;  // in one of the volume's two lists
  uint32_t references = 0;

  bool is_allocation_map = false;
  bool units_marked = false;        // all that the map has in use is so on the device
  std::vector<uint8_t> was_in_use;  // by the map at any time since it was last stored as it is
  bool dirty = false;
  uint64_t last_change = 0;  // each is later than all before, on the whole volume
  // A dirty block is written after those of earlier turns. It may get a later one, unless
  // others wait for it.
  uint64_t turn = 0;
  bool awaited = false;
};
