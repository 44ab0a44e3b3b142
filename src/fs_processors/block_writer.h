// Writes to a partition in the background while its caller reads on.
//
//   BlockWriter writer(target, source.info().drive, buffer_size);
//   while (...) {
//     std::span<uint8_t> buffer = writer.NextBuffer();
//     ...                                  // fill it
//     writer.WriteBlocks(std::move(blocks));
//   }
//   writer.Finish();
//
// Everything is written only after Finish returned; a failed write is thrown there at the latest.
#pragma once

#include <memory>
#include <span>
#include <vector>

#include "fs_processors/fs_processor.h"
#include "fs_processors/job_queue.h"
#include "kernel/aligned_buffer.h"

namespace resizer {

class BlockWriter {
 public:
  // When `source`, the drive that the data is read from, is the target's own, each write is done
  // before its call returns: reads and writes would only get into each other's way. `buffer_size`
  // is that of each buffer.
  BlockWriter(FSProcessor& target, const Fdisk::SimpleDisk* source, size_t buffer_size);

  // A buffer that is free to be filled, until it is handed over by one of the writes below.
  std::span<uint8_t> NextBuffer();

  // As the target's operations of these names.
  void WriteBlocks(std::vector<uint64_t> blocks);
  void WriteSectors(uint64_t position, uint64_t count);

  void Finish();

 private:
  struct Write;
  class Worker;
  void Submit(Write write);

  FSProcessor& target_;
  std::vector<AlignedBuffer> buffers_;
  size_t current_ = 0;
  std::unique_ptr<StandaloneJobQueue> queue_;  // null: writes at once. Ends before the buffers
};

}  // namespace resizer
