// The memory behind all cached volumes, and which blocks have to leave it first.
//
// Only cached_volume.cpp uses this. The one lock guards the volumes' maps of blocks, the lists and
// the counts; it is never held while a device works. Any thread may make another volume's clean,
// unreferenced blocks leave. All else about a block (its bytes, whether it is dirty) belongs to the
// thread that uses its volume.
#pragma once

#include <cstdint>
#include <list>
#include <memory>
#include <mutex>

#include "fs_drivers/cached_volume.h"

class CachedBlock {
 public:
  CachedBlock(CachedVolume& owner, uint64_t first_sector, uint64_t sector_count, size_t extra_bytes)
      : volume(owner),
        first(first_sector),
        count(sector_count),
        size(sector_count * owner.SectorSize()),
        extra_size(extra_bytes),
        memory(std::make_unique<uint8_t[]>(size + extra_size)) {}

  uint64_t End() const { return first + count; }
  uint64_t Charge() const { return sizeof(*this) + size + extra_size; }

  CachedVolume& volume;
  uint64_t first;  // changes only under the lock
  const uint64_t count;
  const size_t size;
  const size_t extra_size;
  const std::unique_ptr<uint8_t[]> memory;
  uint32_t references = 0;
  bool dirty = false;
  bool is_allocation_map = false;
  uint64_t last_change = 0;                 // see CachedVolume::FlushBlocks
  std::list<CachedBlock*>::iterator place;  // in one of the cache's two lists
};

class FileSystemCache {
 public:
  static constexpr uint64_t kBudget = 4 << 20;

  static FileSystemCache& Shared();

  std::mutex& Lock() { return mutex_; }

  // The lock is held by the caller of these.
  BlockRef Reference(CachedBlock& block);
  BlockRef Insert(std::unique_ptr<CachedBlock> block);
  void Erase(CachedBlock& block);  // an unreferenced one
  // Forgets clean blocks, those unused for longest first, until the budget is kept. Answers false
  // when a dirty block of `volume` came in between; those of other volumes are passed by.
  bool Shrink(const CachedVolume* volume);

  void AddReference(CachedBlock& block);
  void Release(CachedBlock& block) noexcept;

 private:
  std::mutex mutex_;
  std::list<CachedBlock*> used_;
  std::list<CachedBlock*> idle_;  // unreferenced, longest unused first
  uint64_t total_ = 0;
};
