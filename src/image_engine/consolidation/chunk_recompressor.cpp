/*
 * Unpacks a stored chunk, lets a transformer change it and packs it again. UndedupTransformer
 * resolves references first and then passes the plain data to an inner transformer, if there is
 * one. Begin settles for a partition which of the two take part, and the calls for chunks and
 * header rely on that. TransformIndex does for the header of a chunk index what ChunkRecompressor
 * does for the chunks.
 */
#include "image_engine/consolidation/chunk_recompressor.h"

#include <algorithm>

#include "fs_processors/errors.h"
#include "image_engine/random_access/random_access_header.h"
#include "image_engine/streams/chunk_index.h"
#include "image_engine/streams/packed_chunk.h"

namespace resizer {

bool UndedupTransformer::Begin(uint32_t block_size, bool has_references) {
  resolves_ = has_references;
  // The inner one is told that there are no references, as it sees the data after they are
  // resolved.
  inner_takes_part_ = inner_ && inner_->Begin(block_size, false);
  return resolves_ || inner_takes_part_;
}

bool UndedupTransformer::TransformChunk(std::vector<uint8_t>& data, uint64_t size,
                                        bool is_metadata) {
  if (resolves_) {
    resolver_.Resolve(data, size, false);
    // Cuts off the reference bytes that lay behind the blocks.
    data.resize(size);
  }
  const bool changed = inner_takes_part_ && inner_->TransformChunk(data, size, is_metadata);
  // With references the chunk counts as changed even when the inner transformer did nothing.
  return changed || resolves_;
}

bool UndedupTransformer::TransformHeader(std::vector<uint8_t>& records) {
  if (resolves_) records = StoreReader(records).Without(index_records::kDeduplicated);
  const bool changed = inner_takes_part_ && inner_->TransformHeader(records);
  return changed || resolves_;
}

// Chunks that stay unchanged keep their old compression beside the new ones, so the choice depends
// on whether the stream is stored.
ChunkRecompressor::ChunkRecompressor(const ImageStream& stream, uint32_t compression,
                                     ChunkTransformer& transformer)
    : geometry_(stream.chunk_geometry()),
      reference_bytes_(stream.IsDeduplicated() ? ReferenceBytes(geometry_) : 0),
      transformer_(transformer),
      compressor_(CreateCompressor(
          ChooseCompression(stream.GetCompressionId() == compression::kStored, compression))),
      decompressor_(CreateDecompressor(stream.GetCompressionId())) {}

void ChunkRecompressor::Process(std::vector<uint8_t>& record, bool is_metadata) {
  const size_t prefix = geometry_.bitmap_bytes();
  if (record.size() < prefix) throw CorruptImage(Here());
  // Points into `record` and must not be used after the resize below; by then the data is in
  // data_.
  const std::span<const uint8_t> compressed = std::span(record).subspan(prefix);
  const size_t size = PackedSize(geometry_, record);
  if (size == 0 && compressed.empty()) return;
  data_.resize(size + reference_bytes_);
  const uint64_t filled = decompressor_->Process(compressed, data_);
  if (reference_bytes_ == 0 && filled != size) throw CorruptImage(Here());
  // The buffer is used again for the next chunk, and resize does not clear what an earlier one
  // left there.
  std::ranges::fill(std::span(data_).subspan(filled), uint8_t{0});

  if (!transformer_.TransformChunk(data_, size, is_metadata)) return;
  if (data_.size() > kLargestChunk) {
    ThrowInternalError(Here(), "Internal error: a changed chunk is too large");
  }
  record.resize(prefix + compressor_->MaxOutputSize(data_.size()));
  record.resize(prefix + compressor_->Process(data_, std::span(record).subspan(prefix)));
}

std::vector<uint8_t> TransformIndex(std::vector<uint8_t> index, ChunkTransformer* transformer,
                                    uint32_t block_size, bool has_references) {
  if (!transformer || !transformer->Begin(block_size, has_references)) return index;
  // The first byte tells the length of the header records: if it is 5, they are bytes 1 to 5 and
  // the table starts at 6.
  const auto table = index.begin() + 1 + index[0];
  std::vector<uint8_t> records(index.begin() + 1, table);
  if (!transformer->TransformHeader(records)) return index;
  std::vector<uint8_t> changed = StartChunkIndex(records);
  changed.insert(changed.end(), table, index.end());
  return changed;
}

}  // namespace resizer
