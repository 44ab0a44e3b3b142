// What an image may store about the chunks of a partition, apart from them: their digests and which
// blocks they have. Both tell of the stored chunks alone, in their order.
#pragma once

#include <algorithm>
#include <cstdint>
#include <optional>
#include <vector>

#include "encryption/md5.h"
#include "file_access/streams.h"
#include "fs_formats/bitmap.h"
#include "image_engine/chunk_geometry.h"
#include "image_engine/image_list.h"

namespace resizer {

// The digests of each chunk's bitmap and its present blocks, before compression. None when the
// image does not have one for each stored chunk.
std::vector<Md5::Digest> ReadChunkDigests(ri_file& image, const PartitionItem& partition,
                                          uint64_t stored_chunks);

// Which blocks the stored chunks have.
class PresentBlocks {
 public:
  // `compression` is that of the chunks.
  PresentBlocks(ri_file& image, const PartitionItem& partition, const ChunkGeometry& geometry,
                uint32_t compression, uint64_t stored_chunks);

  // False when the image says it in the chunks alone; then every block counts as present.
  bool known() const { return bits_.has_value(); }

  // Calls `visit(first_block, count)` for each run of present blocks of the n-th stored chunk.
  template <typename Visit>
  void ForEachRun(uint64_t n, Visit visit) const {
    if (!bits_) return visit(uint64_t{0}, blocks_per_chunk_);
    const uint64_t begin = n * blocks_per_chunk_;
    const uint64_t end = std::min(begin + blocks_per_chunk_, bits_->count());
    for (const BitRun run : bits_->Runs(begin, end)) visit(run.from - begin, run.length());
  }

  // The same as the chunk itself has it.
  std::vector<uint8_t> GetBitmap(uint64_t n) const;

 private:
  const uint64_t blocks_per_chunk_;
  std::optional<Bitmap> bits_;  // of all stored chunks, one behind the other
};

}  // namespace resizer
