// An open file of a FAT volume.
#pragma once

#include <memory>

#include "fs_drivers/fat/fat_directory.h"

class FATDriver::FATFile final : public FileSystemDriver::FileObject {
 public:
  FATFile(std::shared_ptr<FATDirectory> directory, uint32_t entry);
  ~FATFile() override;

  uint64_t GetSize() override { return size_; }
  Extent GetExtent(uint64_t offset) override;
  uint64_t Read(void* buffer, uint64_t offset, uint64_t size) override;
  uint64_t Write(const void* buffer, uint64_t offset, uint64_t size) override;
  void SetSize(uint64_t size) override;
  void SetTimes(const FileTimes& times) override;
  void Flush() override;
  void Control(control_request& request) override;

  void EntryMoved(uint32_t entry) { entry_ = entry; }

 private:
  uint32_t ClustersFor(uint64_t size) const;
  uint32_t FirstCluster() { return directory_->entries().GetFirstCluster(entry_); }
  void SetFirstCluster(uint32_t cluster);

  // Moves the cursor to the run that holds a cluster of the file, counted from 0. False when the
  // chain ends before; the cursor then stands on its last run.
  bool Seek(uint32_t index);
  // Takes the next run of the chain, as a part of the present one when it goes on from there.
  bool Advance();
  void Rewind();
  // Makes the chain this long, as far as the volume has room. Answers how long it is at least.
  uint32_t Grow(uint32_t count);
  void CutChain(uint32_t count);  // to this length, or less
  void Store(uint64_t size);      // as the file's own, with a chain of that length
  // Where a byte of the file lies, and how many do from there on before `end`: both in bytes.
  struct Place {
    uint64_t position;
    uint64_t size;
  };
  Place Locate(uint64_t offset, uint64_t end);
  void MakeContiguous(uint64_t size);

  const std::shared_ptr<FATDirectory> directory_;
  FATDriver& driver_;
  uint32_t entry_;
  uint64_t size_;
  bool changed_ = false;  // size or chain, since the last flush
  uint32_t new_end_ = 0;  // the last cluster that the chain got since then

  ClusterRun run_;          // of the chain
  uint32_t run_index_ = 0;  // of its first cluster within the file
  uint64_t undone_ = 0;     // changes of the volume, when the run was found
};
