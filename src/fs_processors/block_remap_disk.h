// A partition as if its journal had been replayed: a block with a newer copy in the journal is read
// from there. Nothing is written before CommitReplay.
#pragma once

#include "fs_formats/sector_device.h"
#include "fs_processors/remap_table.h"

namespace resizer {

class BlockRemapDisk : public Fdisk::SimpleDisk {
 public:
  // `disk` outlives this one. The partition starts at its sector `start`; positions stay those of
  // `disk`. `block_size` is in sectors. Blocks in `table` were checked to lie in the partition.
  BlockRemapDisk(Fdisk::SimpleDisk& disk, uint64_t start, uint32_t block_size, RemapTable table);

  // Reads only.
  void Io(Common::Error& status, Fdisk::IoOperation operation, uint64_t position, void* buffer,
          uint64_t count) override;

  // Writes all copies to where they belong; from then on this is the plain disk. After a failure it
  // can be called again, and reads are as before.
  Common::Error CommitReplay();

 protected:
  // Undoes what the journal did to an escaped copy. Here there are none.
  virtual void UnescapeBlock(uint8_t* block);

  // Runs when the copies are written and durable: tells the file system that its journal is empty.
  virtual void FinishReplay() {}

  // Positions are sectors from the partition's start. Both throw ReadError or WriteError.
  void ReadSectors(uint64_t position, uint64_t count, void* buffer);
  void WriteSectors(uint64_t position, uint64_t count, const void* buffer);
  // Makes everything written so far durable.
  void Flush();
  uint32_t block_size() const { return block_size_; }

 private:
  void Read(uint64_t position, uint64_t count, uint8_t* buffer);
  void ReadCopy(const JournalCopy& copy, uint64_t offset, uint64_t count, uint8_t* buffer);
  void WriteCopies();

  Fdisk::SimpleDisk& disk_;
  const uint64_t start_;
  const uint32_t block_size_;
  RemapTable table_;
  bool finished_ = false;
};

}  // namespace resizer
