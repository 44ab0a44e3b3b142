// Writes to a partition what is read from another, piece by piece.
//
//   BlockWriter writer(target, source.info().drive, buffer_size);
//   while (...) {
//     writer.WriteSectors(position, count, [=](std::span<uint8_t> buffer) { ... });  // fills it
//   }
//   writer.Finish();
//
// Where both drives take several calls at once, several pieces are read and written side by side.
// Otherwise each drive sees the pieces one by one in their order, and one is read while another is
// written.
//
// Everything is written only after Finish returned; a failure is thrown there at the latest.
#pragma once

#include <functional>
#include <memory>
#include <span>
#include <vector>

#include "fs_processors/fs_processor.h"
#include "kernel/aligned_buffer.h"

namespace resizer {

class StandaloneJobQueue;

class BlockWriter {
 public:
  // How long a piece should be. Where both drives take several calls at once, it stays in a
  // processor's cache on its way; others get fewer calls. Pieces that begin at a multiple of it are
  // the cheapest to write, as systems cache files in such units.
  static uint64_t PieceBytes(const FSProcessor& target, const Fdisk::SimpleDisk* source);

  // Puts a piece into the buffer, which has `buffer_size` bytes and may hold anything. Runs on
  // another thread, maybe beside others: it changes nothing that they use, and whoever hands it
  // over leaves the source alone until Finish. What it refers to outlives the writer.
  using Fill = std::function<void(std::span<uint8_t> buffer)>;

  // When `source`, the drive that the data is read from, is the target's own, each piece is written
  // before its call returns: nothing is read behind a piece that is not yet written.
  BlockWriter(FSProcessor& target, const Fdisk::SimpleDisk* source, size_t buffer_size);
  ~BlockWriter();  // drops what was not begun

  // As the target's operations of these names.
  void WriteBlocks(std::vector<uint64_t> blocks, Fill fill);
  void WriteSectors(uint64_t position, uint64_t count, Fill fill);

  void Finish();

 private:
  class Turns;
  struct Piece;
  class Worker;
  void Submit(std::unique_ptr<Piece> piece);

  FSProcessor& target_;
  const size_t buffer_size_;
  AlignedBuffer buffer_;  // when each piece is written at once
  uint64_t submitted_ = 0;
  std::unique_ptr<Turns> reading_;
  std::unique_ptr<Turns> writing_;
  std::unique_ptr<StandaloneJobQueue> queue_;  // null: writes at once. Ends before the others
};

}  // namespace resizer
