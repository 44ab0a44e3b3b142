/*
 * Shares one memory budget among the blocks of all volumes. A block is in the used list while
 * referenced, else in the idle list, whose clean blocks leave once the total exceeds the budget.
 * Splicing keeps each block's `place` valid.
 */
#include "fs_drivers/file_system_cache.h"

#include <utility>

#include "kernel/never_destroyed.h"

FileSystemCache& FileSystemCache::Shared() {
  static NeverDestroyed<FileSystemCache> cache;  // without volumes it holds no memory
  return cache.object;
}

BlockRef FileSystemCache::Reference(CachedBlock& block) {
  if (block.references++ == 0) used_.splice(used_.end(), idle_, block.place);
  return BlockRef(&block);
}

BlockRef FileSystemCache::Insert(std::unique_ptr<CachedBlock> new_block) {
  CachedBlock& block = *new_block;
  block.place = idle_.insert(idle_.end(), &block);
  try {
    block.volume.blocks_.emplace(block.first, std::move(new_block));
  } catch (...) {
    // The list must not keep a pointer to a block that no map owns.
    idle_.pop_back();
    throw;
  }
  total_ += block.Charge();
  return Reference(block);
}

void FileSystemCache::Erase(CachedBlock& block) {
  total_ -= block.Charge();
  idle_.erase(block.place);
  // Destroys the block, so this comes last.
  block.volume.blocks_.erase(block.first);
}

bool FileSystemCache::Shrink(const CachedVolume* volume) {
  for (auto next = idle_.begin(); total_ > kBudget && next != idle_.end();) {
    CachedBlock& block = **next++;
    if (!block.dirty) {
      Erase(block);
    } else if (&block.volume == volume) {
      return false;
    }
  }
  // The total may still exceed the budget, through referenced blocks or other volumes' dirty ones.
  return true;
}

void FileSystemCache::AddReference(CachedBlock& block) {
  std::lock_guard lock(mutex_);
  // Needs an existing reference, as it leaves the lists alone.
  ++block.references;
}

void FileSystemCache::Release(CachedBlock& block) noexcept {
  std::lock_guard lock(mutex_);
  if (--block.references > 0) return;
  idle_.splice(idle_.end(), used_, block.place);
  if (total_ > kBudget && !block.dirty) Erase(block);
}
