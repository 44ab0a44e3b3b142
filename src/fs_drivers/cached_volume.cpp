#include "fs_drivers/cached_volume.h"

#include <algorithm>
#include <cstring>
#include <functional>
#include <mutex>
#include <vector>

#include "fs_drivers/failure.h"
#include "fs_drivers/file_system_cache.h"

BlockRef::BlockRef(const BlockRef& other) noexcept : block_(other.block_) {
  if (block_) FileSystemCache::Shared().AddReference(*block_);
}

BlockRef::~BlockRef() {
  if (block_) FileSystemCache::Shared().Release(*block_);
}

std::span<uint8_t> BlockRef::bytes() const { return {block_->memory.get(), block_->size}; }

std::span<uint8_t> BlockRef::extra() const {
  return {block_->memory.get() + block_->size, block_->extra_size};
}

uint64_t BlockRef::first_sector() const { return block_->first; }

void BlockRef::MarkDirty() const {
  block_->dirty = true;
  block_->last_change = ++block_->volume.changes_;
}

void BlockRef::MarkAsAllocationMap(bool is_map) const { block_->is_allocation_map = is_map; }

CachedVolume::CachedVolume(Fdisk::SimpleDisk& device, uint64_t first_sector, uint64_t sector_count,
                           uint32_t block_extra_bytes)
    : device_(device),
      device_start_(first_sector),
      sector_count_(sector_count),
      sector_size_(device.GetSectorSize()),
      block_extra_bytes_(block_extra_bytes),
      cache_(FileSystemCache::Shared()) {}

CachedVolume::~CachedVolume() {
  std::lock_guard lock(cache_.Lock());
  while (!blocks_.empty()) cache_.Erase(*blocks_.begin()->second);
}

BlockRef CachedVolume::GetBlock(uint64_t first, uint64_t count, Fill fill) {
  {
    std::lock_guard lock(cache_.Lock());
    const auto found = blocks_.find(first);
    if (found != blocks_.end() && found->second->count >= count) {
      return cache_.Reference(*found->second);
    }
  }
  RequireInside(first, count);
  MakeRoomFor(first, count);
  auto block = std::make_unique<CachedBlock>(*this, first, count, block_extra_bytes_);
  if (fill == Fill::kRead) ReadDevice(block->memory.get(), first, count);

  std::unique_lock lock(cache_.Lock());
  BlockRef result = cache_.Insert(std::move(block));
  lock.unlock();
  StayWithinBudget();
  return result;
}

void CachedVolume::PrepareBlockWrite(const BlockRef& block) { BeginWriting(block.first_sector()); }

void CachedVolume::DropBlock(uint64_t first) {
  std::lock_guard lock(cache_.Lock());
  const auto found = blocks_.find(first);
  if (found != blocks_.end() && found->second->references == 0) cache_.Erase(*found->second);
}

void CachedVolume::RekeyBlock(const BlockRef& ref, uint64_t new_first) {
  CachedBlock& block = *ref.block_;
  if (new_first != block.first) {
    RequireInside(new_first, block.count);
    MakeRoomFor(new_first, block.count);
    std::lock_guard lock(cache_.Lock());
    auto node = blocks_.extract(block.first);
    node.key() = block.first = new_first;
    blocks_.insert(std::move(node));
  }
  ref.MarkDirty();
}

void CachedVolume::ReadSectors(void* buffer, uint64_t first, uint64_t count) {
  if (count > 0) RequireInside(first, count);
  for (auto* to = static_cast<uint8_t*>(buffer); count > 0;) {
    const Piece piece = NextPiece(first, count);
    if (piece.block) {
      std::memcpy(to, piece.bytes.data(), piece.bytes.size());
    } else {
      ReadDevice(to, first, piece.count);
    }
    to += piece.count * sector_size_;
    first += piece.count;
    count -= piece.count;
  }
}

void CachedVolume::WriteSectors(const void* buffer, uint64_t first, uint64_t count) {
  if (count == 0) return;
  RequireInside(first, count);
  BeginWriting(first);
  for (auto* from = static_cast<const uint8_t*>(buffer); count > 0;) {
    const Piece piece = NextPiece(first, count);
    if (piece.block) {
      std::memcpy(piece.bytes.data(), from, piece.bytes.size());
      piece.block.MarkDirty();
    } else {
      WriteDevice(from, first, piece.count);
    }
    from += piece.count * sector_size_;
    first += piece.count;
    count -= piece.count;
  }
}

CachedVolume::Piece CachedVolume::NextPiece(uint64_t first, uint64_t count) {
  std::lock_guard lock(cache_.Lock());
  CachedBlock* block = FirstBlockWithin(first, count);
  if (!block) return {{}, {}, count};
  if (block->first > first) return {{}, {}, block->first - first};

  const uint64_t length = std::min(block->End() - first, count);
  BlockRef ref = cache_.Reference(*block);
  const auto bytes =
      ref.bytes().subspan((first - block->first) * sector_size_, length * sector_size_);
  return {std::move(ref), bytes, length};
}

void CachedVolume::FlushBlocks(uint64_t first, uint64_t count) {
  WriteDirtyBlocks(first, count, /*referenced_too=*/true);
}

void CachedVolume::FlushCache() {
  const Common::Error earlier = std::exchange(write_back_error_, {});
  FlushBlocks(0, sector_count_);
  if (earlier) throw earlier;
}

void CachedVolume::Sync() {
  Common::Error status;
  device_.Io(status, Fdisk::IoOperation::kCommit, 0, nullptr, 0);
  if (status) Fail(Here(), file_errors::kWriteFailed, std::move(status));
}

void CachedVolume::WriteDirtyBlocks(uint64_t first, uint64_t count, bool referenced_too) {
  Attempts attempts;
  const auto write = [&](bool maps) {
    ForEachDirtyBlock(
        first, count,
        [&](const CachedBlock& block) {
          return block.is_allocation_map == maps && (referenced_too || block.references == 0);
        },
        [&](const BlockRef& block) { attempts.Try([&] { WriteBack(block); }); });
  };
  // Units are in use before anything refers to them, and until nothing does.
  ForEachDirtyBlock(
      0, sector_count_, [](const CachedBlock& block) { return block.is_allocation_map; },
      [&](const BlockRef& map) { attempts.Try([&] { MarkNewUnits(map); }); });
  write(/*maps=*/false);
  write(/*maps=*/true);
  attempts.ThrowFailure();
}

// Visits the dirty blocks that start in a range and for which `is_wanted` holds, in the order of
// their last changes.
template <typename Condition, typename Visitor>
void CachedVolume::ForEachDirtyBlock(uint64_t first, uint64_t count, Condition is_wanted,
                                     Visitor visit) {
  const uint64_t end = count > ~first ? ~uint64_t{0} : first + count;
  std::vector<BlockRef> dirty;
  {
    std::lock_guard lock(cache_.Lock());
    dirty.reserve(blocks_.size());  // a reference that finds no room would wait for the lock
    for (auto i = blocks_.lower_bound(first); i != blocks_.end() && i->first < end; ++i) {
      if (i->second->dirty && is_wanted(*i->second)) dirty.push_back(cache_.Reference(*i->second));
    }
  }
  std::ranges::sort(dirty, {}, [](const BlockRef& block) { return block.block_->last_change; });
  for (const BlockRef& block : dirty) visit(block);
}

void CachedVolume::MarkNewUnits(const BlockRef& map) {
  const std::span<const uint8_t> present = map.bytes();
  std::vector<uint8_t> stored(present.size());
  ReadDevice(stored.data(), map.first_sector(), map.block_->count);
  std::vector<uint8_t> both(present.size());
  std::ranges::transform(stored, present, both.begin(), std::bit_or());
  if (std::ranges::equal(both, present)) {  // nothing became free
    WriteBack(map);
  } else if (both != stored) {
    StoreBlock(map.first_sector(), both);
  }
}

void CachedVolume::WriteBack(const BlockRef& block) {
  StoreBlock(block.first_sector(), block.bytes());
  block.block_->dirty = false;
}

void CachedVolume::StayWithinBudget() {
  {
    std::lock_guard lock(cache_.Lock());
    // After a failure the dirty blocks stay until somebody flushes and hears of it.
    if (cache_.Shrink(write_back_error_ ? nullptr : this)) return;
  }
  try {
    WriteDirtyBlocks(0, sector_count_, /*referenced_too=*/false);
  } catch (const Common::Error& error) {
    write_back_error_ = error;
  }
  std::lock_guard lock(cache_.Lock());
  cache_.Shrink(nullptr);
}

void CachedVolume::MakeRoomFor(uint64_t first, uint64_t count) {
  for (;;) {
    BlockRef dirty;
    {
      std::lock_guard lock(cache_.Lock());
      CachedBlock* block = FirstBlockWithin(first, count);
      if (!block) return;
      if (block->references > 0) Fail(Here(), file_errors::kFileCorrupted);
      if (!block->dirty) {
        cache_.Erase(*block);
        continue;
      }
      dirty = cache_.Reference(*block);
    }
    WriteBack(dirty);
  }
}

CachedBlock* CachedVolume::FirstBlockWithin(uint64_t first, uint64_t count) const {
  const auto after = blocks_.upper_bound(first);
  if (after != blocks_.begin()) {
    CachedBlock& before = *std::prev(after)->second;
    if (before.End() > first) return &before;
  }
  return after != blocks_.end() && after->first < first + count ? after->second.get() : nullptr;
}

void CachedVolume::RequireInside(uint64_t first, uint64_t count) const {
  if (count == 0 || count > sector_count_ || first > sector_count_ - count) {
    Fail(Here(), file_errors::kFileCorrupted);
  }
}

void CachedVolume::ReadThrough(std::unique_ptr<resizer::BlockRemapDisk> replay) {
  replay_ = std::move(replay);
}

void CachedVolume::Commit() {
  if (!replay_) return;
  if (Common::Error status = replay_->CommitReplay()) {
    Fail(Here(), file_errors::kWriteFailed, std::move(status));
  }
  replay_ = nullptr;
}

// The test writes a sector back as it is on the device: the block may already hold what is to
// become of it.
void CachedVolume::BeginWriting(uint64_t sector) {
  if (written_) return;
  Commit();
  std::vector<uint8_t> present(sector_size_);
  ReadDevice(present.data(), sector, 1);
  Common::Error status;
  device_.Io(status, Fdisk::IoOperation::kWrite, device_start_ + sector, present.data(), 1);
  if (status) Fail(Here(), file_errors::kReadOnly, std::move(status));
  written_ = true;
}

void CachedVolume::StoreBlock(uint64_t first, std::span<const uint8_t> bytes) {
  WriteDevice(bytes.data(), first, bytes.size() / sector_size_);
}

void CachedVolume::ReadDevice(void* buffer, uint64_t first, uint64_t count) {
  Fdisk::SimpleDisk& device = replay_ ? *replay_ : device_;
  Common::Error status;
  device.Io(status, Fdisk::IoOperation::kRead, device_start_ + first, buffer, count);
  if (status) Fail(Here(), file_errors::kReadFailed, std::move(status));
}

void CachedVolume::WriteDevice(const void* buffer, uint64_t first, uint64_t count) {
  RequireInside(first, count);
  Common::Error status;
  device_.Io(status, Fdisk::IoOperation::kWrite, device_start_ + first, const_cast<void*>(buffer),
             count);
  if (status) Fail(Here(), file_errors::kWriteFailed, std::move(status));
}
