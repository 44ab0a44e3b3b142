// The sectors of a volume as file-system drivers read and write them: metadata in cached blocks,
// file contents straight between the device and the caller's buffer.
//
//   BlockRef block = GetBlock(first_sector, sector_count);
//   PrepareBlockWrite(block);                  // before the first change
//   StoreLe<uint16_t>(&block.bytes()[510], 0xaa55);
//   block.MarkDirty();                         // after the last one
//
// A block is a run of sectors that the driver chooses: a cluster, a tree node. Sector numbers count
// from the start of the volume; buffers need no alignment. Whatever is read sees what was written
// before, through a block or not. Everything here throws Common::Error.
//
// How a volume changes, in transactions with a write order, so that it is sound wherever writing
// stops:
//
//   Change([&] {             // all of it, or nothing when a step throws
//     StoreInode();          // in any order
//     KeepOrder();           // the inode is on the device before the name
//     StoreName();
//   });
//
// - What must be on the device before what: a thing before that which leads to it, and the last way
//   to a thing gone before the thing itself is. A new name comes before the old one goes.
// - Units that are in use are so in the allocation maps on the device at any time; the maps' blocks
//   are marked as such and need no KeepOrder().
// - Sectors that an earlier change gave up (ReleaseSectors) are not written to while anything on
//   the device still leads there.
// - What an undone change had written goes back before anything else is written, the last write
//   first: the device only passes states that it was in before.
// - Blocks are otherwise written in the order of their last changes. Neighbours that were changed
//   one after the other go out in one write, so a structure of several blocks is stored as one.
//
// One volume is used by one thread at a time (a driver's object lock sees to that).
#pragma once

#include <algorithm>
#include <cstdint>
#include <list>
#include <map>
#include <memory>
#include <span>
#include <type_traits>
#include <vector>

#include "fs_drivers/cached_block.h"
#include "fs_drivers/change_log.h"
#include "fs_formats/sector_device.h"
#include "fs_processors/block_remap_disk.h"
#include "kernel/errors/error.h"
#include "kernel/range_set.h"

class CachedVolume {
 public:
  static constexpr uint64_t kBudget = 4 << 20;  // bytes of blocks that nobody refers to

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

  // Any number of sectors, whether blocks hold some of them or not. What goes straight to the
  // device is not undone with a change.
  void ReadSectors(void* buffer, uint64_t first, uint64_t count);
  void WriteSectors(const void* buffer, uint64_t first, uint64_t count);

  // Contents of files, from any byte of the volume on. Likewise; but small pieces, and what begins
  // or ends within a sector, go through the block of their unit. With Fill::kNone, nothing that
  // lies behind `bytes` in their last unit has to stay.
  void ReadBytes(uint64_t position, std::span<uint8_t> bytes) {
    Read(position, bytes, least_direct_);
  }
  void WriteBytes(uint64_t position, std::span<const uint8_t> bytes, Fill behind = Fill::kRead) {
    Write(position, bytes, least_direct_, behind);
  }

  // A transaction, all or nothing: when `steps` throws, every block that it changed holds its
  // former bytes again. Changes nest.
  template <typename Steps>
  auto Change(Steps steps) -> decltype(steps()) {
    BeginChange();
    try {
      if constexpr (std::is_void_v<decltype(steps())>) {
        steps();
        KeepChange();
      } else {
        auto result = steps();
        KeepChange();
        return result;
      }
    } catch (...) {
      UndoChange();
      throw;
    }
  }
  // Moves whenever a change was undone: who keeps anything read from blocks reads it again.
  uint64_t undone() const { return log_.undone(); }

  // What the outermost change has changed so far reaches the device before anything that it changes
  // from here on. A block that would have to be there both before and after another one is written
  // at once, as it is.
  void KeepOrder() { log_.BeginStep(0, sector_count_); }
  // Likewise, but only what it has changed in these sectors: the rest need not come first.
  void KeepOrder(uint64_t first, uint64_t count) { log_.BeginStep(first, first + count); }
  // For blocks that a later change will have to put others before, as a new file's inode waits for
  // the file's contents: then they need not be written in between.
  void LeaveFirstStep() { log_.StepTo(1); }
  // To be called before things move from one block to another: whatever had to be on the device
  // before them in the old block has to be there before the new one, too.
  void KeepOrderOfMoved() { log_.StepTo(LastTurn()); }

  // Writes at once what has changed so far, the present change's steps as they are.
  void StoreSteps() { WriteUpToTurn(~uint64_t{0}); }

  // To be called when nothing leads to these sectors any more.
  void ReleaseSectors(uint64_t first, uint64_t count);
  // Has all earlier changes on the device when one of them gave any of these sectors up. Writing to
  // them does so by itself; who is to lead there without writing first, calls this.
  void WaitForReleased(uint64_t first, uint64_t count);

  // Writes all dirty blocks. Within a change, the volume as it was before the outermost one. Where
  // one fails, nothing is written that has to come after it; all that is not written stays dirty.
  // Also throws what failed when blocks had to be written earlier to make room.
  void FlushCache();

  // Makes durable what has reached the device.
  void Sync();

 protected:
  // `device` holds the volume from `first_sector` on and outlives this object.
  CachedVolume(Fdisk::SimpleDisk& device, uint64_t first_sector, uint64_t sector_count,
               uint32_t block_extra_bytes);
  // Dirty blocks are lost: flush before.
  virtual ~CachedVolume();

  // What the volume's files consist of: units of `sectors` each, a power of two. The first of them
  // starts at `first`, or any later one does.
  void SetUnits(uint64_t sectors, uint64_t first = 0) {
    unit_sectors_ = sectors;
    unit_start_ = first % sectors;
    least_direct_ = std::min<uint64_t>(sectors * sector_size_, 4096);
  }

  // Reads go through `replay` until the volume's first change: Commit() then makes it permanent. So
  // a volume with an unfinished journal reads as it should, and stays untouched if only read.
  void ReadThrough(std::unique_ptr<resizer::BlockRemapDisk> replay);

  // Called before the volume's first change. A driver that refuses every change throws here.
  virtual void Commit();

  // For a driver that keeps structures of its own between changes. All three are called for nested
  // changes, too.
  //
  // Before a change begins: what this does belongs to the change around it, if there is one.
  virtual void PrepareChange() {}
  // Behind a change's last step, as a part of it.
  virtual void CompleteChange() {}
  // Once for each PrepareChange() that succeeded. When the change was not kept, blocks hold what
  // they held before it.
  virtual void AfterChange([[maybe_unused]] bool kept) noexcept {}

  // The next change counts as the first one again.
  void ExpectFirstChange() { written_ = false; }

  // Writes dirty blocks, one or several that follow each other, to their place. A driver that keeps
  // copies of some sectors writes each.
  virtual void StoreBlocks(uint64_t first, std::span<const uint8_t> bytes);

  // Straight to the device, past the blocks; for StoreBlocks.
  void WriteDevice(const void* buffer, uint64_t first, uint64_t count);

 private:
  friend class BlockRef;

  // A part of a run of bytes: within one block, or whole sectors on the device.
  struct Piece {
    BlockRef block;
    std::span<uint8_t> bytes;  // of the block
    uint64_t size = 0;
  };
  // What is to be written of a block.
  struct Image {
    BlockRef block;
    std::span<const uint8_t> bytes;
    uint64_t turn;
    uint64_t last_change;
    ChangeLog::Before* before;  // that the bytes come from, if any
  };

  // What is shorter than `least_direct` goes through blocks.
  void Read(uint64_t position, std::span<uint8_t> bytes, uint64_t least_direct);
  void Write(uint64_t position, std::span<const uint8_t> bytes, uint64_t least_direct, Fill behind);
  Piece NextPiece(uint64_t position, uint64_t size, uint64_t least_direct, Fill behind);
  uint64_t UnitAt(uint64_t sector) const;  // where it starts
  CachedBlock* FirstBlockWithin(uint64_t first, uint64_t count) const;
  void MakeRoomFor(uint64_t first, uint64_t count);
  void StayWithinBudget();
  bool ForgetIdleBlocks();
  void Erase(CachedBlock& block);
  void Release(CachedBlock& block) noexcept;

  void BeginChange();
  void KeepChange();
  void UndoChange() noexcept;
  void RestoreDevice();
  uint64_t LastTurn() const;
  void WriteDirtyBlocks();
  void WriteUpToTurn(uint64_t turn);
  void MarkNewUnits();
  void StoreMap(const BlockRef& map);
  void WriteInOrder(std::vector<Image> images);
  void Write(std::span<const Image> neighbours);
  void NoteWrite(std::span<const Image> neighbours);

  void BeginWriting(uint64_t sector);
  void ReadDevice(void* buffer, uint64_t first, uint64_t count);
  void RequireInside(uint64_t first, uint64_t count) const;

  Fdisk::SimpleDisk& device_;
  std::unique_ptr<resizer::BlockRemapDisk> replay_;
  const uint64_t device_start_;
  const uint64_t sector_count_;
  const uint32_t sector_size_;
  const uint32_t block_extra_bytes_;
  uint64_t unit_sectors_ = 1;
  uint64_t unit_start_ = 0;
  uint64_t least_direct_ = 0;
  bool written_ = false;            // the device has taken a write
  uint64_t time_ = 0;               // of the last change of a block
  Common::Error write_back_error_;  // of a block that had to make room

  std::map<uint64_t, std::unique_ptr<CachedBlock>> blocks_;  // by first sector
  std::list<CachedBlock*> used_;
  std::list<CachedBlock*> idle_;  // nobody refers to them; longest unused first
  uint64_t memory_ = 0;           // of all blocks
  RangeSet released_;             // sectors that were given up since the last flush
  RangeSet releasing_;            // likewise, by the present change
  ChangeLog log_;
};
