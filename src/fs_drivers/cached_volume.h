// The sectors of a volume as file-system drivers read and write them: metadata in cached blocks,
// file contents straight between the device and the caller's buffer.
//
//   BlockRef block = GetBlock(first_sector, sector_count);
//   PrepareBlockWrite(block);                  // before the first change
//   WriteLe16(block.bytes().subspan(510), 0xaa55);
//   block.MarkDirty();                         // after the last one
//
// A block is a run of sectors that the driver chooses: a cluster, a tree node. Sector numbers count
// from the start of the volume; buffers need no alignment. Whatever is read sees what was written
// before, through a block or not. Everything here throws Common::Error.
//
// One volume is used by one thread at a time (a driver's object lock sees to that). All volumes
// share one budget of memory, and different volumes may be used at once.
#pragma once

#include <cstdint>
#include <map>
#include <memory>
#include <span>
#include <utility>

#include "fs_formats/sector_device.h"
#include "fs_processors/block_remap_disk.h"
#include "kernel/errors/error.h"

class CachedBlock;
class FileSystemCache;

// Keeps a cached block in memory and gives access to its bytes. Must not outlive its volume.
class BlockRef {
 public:
  BlockRef() = default;
  BlockRef(const BlockRef& other) noexcept;
  BlockRef(BlockRef&& other) noexcept : block_(other.block_) { other.block_ = nullptr; }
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

  // The block's present bytes will be written at the next flush, or earlier once nobody refers to
  // it.
  void MarkDirty() const;

  // The block has a bit for each unit of the volume that is in use. It is written so that whatever
  // the volume refers to is in use on the device at any time, wherever a flush may end.
  void MarkAsAllocationMap(bool is_map = true) const;

 private:
  friend class CachedVolume;
  friend class FileSystemCache;
  explicit BlockRef(CachedBlock* block) : block_(block) {}

  CachedBlock* block_ = nullptr;
};

class CachedVolume {
 public:
  enum class Fill { kRead, kNone };  // kNone: the caller overwrites the whole block

  CachedVolume(const CachedVolume&) = delete;
  CachedVolume& operator=(const CachedVolume&) = delete;

  uint32_t SectorSize() const { return sector_size_; }
  uint64_t SectorCount() const { return sector_count_; }

  // The block that starts at `first`. Blocks never overlap: an unreferenced one in the way is
  // written back and forgotten, a referenced one is an error ("file corrupted").
  BlockRef GetBlock(uint64_t first, uint64_t count, Fill fill = Fill::kRead);

  // To be called before a block's bytes are changed. The first call for a volume commits what
  // Commit() says and finds out whether the device takes writes at all ("read-only" if not).
  void PrepareBlockWrite(const BlockRef& block);

  // Forgets the block that starts at `first`, written or not, unless somebody refers to it.
  void DropBlock(uint64_t first);

  // Moves a block's contents to another place; they are written there.
  void RekeyBlock(const BlockRef& block, uint64_t new_first);

  // Any number of sectors, whether blocks hold some of them or not.
  void ReadSectors(void* buffer, uint64_t first, uint64_t count);
  void WriteSectors(const void* buffer, uint64_t first, uint64_t count);

  // Writes the dirty blocks that start in a range, in the order of their last changes: what a
  // driver changes first is on the device before what leads there, wherever the device dies.
  // Allocation maps are apart, see there. A block stays dirty until it is written. The first
  // failure is thrown after all others were tried.
  void FlushBlocks(uint64_t first, uint64_t count);
  // All dirty blocks. Also throws what failed when blocks had to be written earlier to make room.
  void FlushCache();

  // Makes durable what has reached the device.
  void Sync();

 protected:
  // `device` holds the volume from `first_sector` on and outlives this object.
  CachedVolume(Fdisk::SimpleDisk& device, uint64_t first_sector, uint64_t sector_count,
               uint32_t block_extra_bytes);
  // Dirty blocks are lost: flush before.
  virtual ~CachedVolume();

  // Reads go through `replay` until the volume's first change: Commit() then makes it permanent. So
  // a volume with an unfinished journal reads as it should, and stays untouched if only read.
  void ReadThrough(std::unique_ptr<resizer::BlockRemapDisk> replay);

  // Called before the volume's first change. A driver that refuses every change throws here.
  virtual void Commit();

  // Writes a dirty block to its place. A driver that keeps copies of it writes each.
  virtual void StoreBlock(uint64_t first, std::span<const uint8_t> bytes);

  // Straight to the device, past the blocks; for StoreBlock.
  void WriteDevice(const void* buffer, uint64_t first, uint64_t count);

 private:
  friend class BlockRef;
  friend class FileSystemCache;

  // A part of a run of sectors: within one block, or on the device up to the next block.
  struct Piece {
    BlockRef block;
    std::span<uint8_t> bytes;  // of the block
    uint64_t count = 0;        // sectors
  };

  Piece NextPiece(uint64_t first, uint64_t count);
  CachedBlock* FirstBlockWithin(uint64_t first, uint64_t count) const;
  void MakeRoomFor(uint64_t first, uint64_t count);
  void StayWithinBudget();
  void WriteDirtyBlocks(uint64_t first, uint64_t count, bool referenced_too);
  template <typename Condition, typename Visitor>
  void ForEachDirtyBlock(uint64_t first, uint64_t count, Condition is_wanted, Visitor visit);
  void MarkNewUnits(const BlockRef& map);
  void WriteBack(const BlockRef& block);
  void BeginWriting(uint64_t sector);
  void ReadDevice(void* buffer, uint64_t first, uint64_t count);
  void RequireInside(uint64_t first, uint64_t count) const;

  Fdisk::SimpleDisk& device_;
  std::unique_ptr<resizer::BlockRemapDisk> replay_;
  const uint64_t device_start_;
  const uint64_t sector_count_;
  const uint32_t sector_size_;
  const uint32_t block_extra_bytes_;
  bool written_ = false;            // the device has taken a write
  uint64_t changes_ = 0;            // of blocks, as each was marked dirty
  Common::Error write_back_error_;  // of a block that had to make room

  FileSystemCache& cache_;
  std::map<uint64_t, std::unique_ptr<CachedBlock>> blocks_;  // by first sector; the cache's lock
};
