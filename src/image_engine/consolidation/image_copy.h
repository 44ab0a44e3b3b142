// Data on its way from one image to the end of another: where each chunk goes, and how much is
// left.
//
//   copy.moves().Add(position, size);  // for every chunk
//   copy.Begin();
//   copy.WriteChunk(copy.moves().Find(position), record, DataClass::kChunks);
//
// Every failure is thrown; so is a cancel, as Canceled.
#pragma once

#include <cstdint>
#include <vector>

#include "fs_processors/progress.h"
#include "image_engine/consolidation/chunk_moves.h"
#include "image_engine/image_interfaces.h"
#include "image_engine/streams/chunk_index.h"

namespace resizer {

class ImageCopy {
 public:
  // `source` is in the clear. All outlive the copy.
  ImageCopy(ri_file& source, const CloneTarget& target, const WorkControl& control);

  ChunkMoves& moves() { return moves_; }

  // Comes when all chunks were added, and before anything is written.
  void Begin();

  // Throws DiskQuotaOverflow when the new image would become larger than it may with what is left
  // of the chunks.
  void CheckQuota() const { CheckQuota(remaining_); }
  // The same for what was written so far.
  void CheckWritten() const { CheckQuota(0); }

  void WriteChunk(ChunkMove& move, const std::vector<uint8_t>& record, DataClass data_class);
  // For a chunk that the new image has already.
  void Settle(ChunkMove& move, const ChunkEntry& place);

  // Both answer where it lies in the new image; nothing is stored of what is empty.
  ImageRange WriteMetadata(const std::vector<uint8_t>& bytes, DataClass data_class);
  ImageRange CopyRange(ImageRange range, DataClass data_class);

 private:
  // Tells with each report how large the new image is so far.
  class StreamProgress final : public Progress {
   public:
    explicit StreamProgress(const ImageFileWriter& writer) : writer_(writer) {}

   private:
    uint64_t GetStatus() override { return writer_.GetTotalWritten(); }

    const ImageFileWriter& writer_;
  };

  void CheckQuota(uint64_t size) const;

  ri_file& source_;
  const CloneTarget& target_;
  const WorkControl& control_;
  ChunkMoves moves_;
  uint64_t remaining_ = 0;  // bytes of chunks
  uint64_t done_ = 0;
  StreamProgress progress_;
};

}  // namespace resizer
