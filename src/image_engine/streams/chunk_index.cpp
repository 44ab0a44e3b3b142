#include "image_engine/chunk_index.h"

#include <memory>

#include "fs_processors/errors.h"
#include "image_engine/compressor.h"
#include "kernel/bytes.h"

namespace resizer {

namespace {

constexpr uint16_t kSectorSizeRecord = 2;
constexpr uint16_t kSectorsPerBlockRecord = 3;
constexpr uint16_t kBlocksPerChunkRecord = 4;
constexpr uint16_t kSectorOffsetRecord = 5;

constexpr uint64_t kPositionWidth = 8;
constexpr uint64_t kSizeWidth = 4;
constexpr uint64_t kEntryWidth = kPositionWidth + kSizeWidth;
constexpr uint64_t kDeflateLimit = 1040;  // no compressed byte stands for more

// Values are stored by planes: byte 0 of all of them, then byte 1 of all, and so on. Puts value `i`
// of `count` together.
template <size_t Width>
uint64_t FromPlanes(const uint8_t* planes, size_t count, size_t i) {
  uint64_t value = 0;
  for (size_t byte = 0; byte < Width; ++byte) {
    value |= uint64_t{planes[byte * count + i]} << 8 * byte;
  }
  return value;
}

// An odd number is negative: 0, 1, 2, 3, 4 are 0, -0, 1, -1, 2.
uint64_t DecodeDistance(uint64_t stored) {
  return stored % 2 == 0 ? stored / 2 : uint64_t{0} - stored / 2;
}

}  // namespace

ChunkGeometry ReadChunkGeometry(StoreReader& header) {
  const auto number = [&](uint16_t id) { return header.ReadNumber<uint32_t>(id).value_or(0); };
  return {number(kSectorSizeRecord), number(kSectorsPerBlockRecord), number(kBlocksPerChunkRecord),
          number(kSectorOffsetRecord)};
}

void WriteChunkGeometry(const ChunkGeometry& geometry, StoreWriter& header) {
  header.AddNumber(kSectorSizeRecord, geometry.sector_size());
  header.AddNumber(kSectorsPerBlockRecord, geometry.sectors_per_block());
  header.AddNumber(kBlocksPerChunkRecord, geometry.blocks_per_chunk());
  header.AddNumber(kSectorOffsetRecord, geometry.sector_offset());
}

ChunkIndex ReadChunkIndex(ri_file& stream, ImageRange range) {
  std::vector<uint8_t> bytes = ReadBytes(stream, range);
  const size_t header_size = bytes.empty() ? 0 : bytes[0];
  if (header_size == 0 || 1 + header_size > bytes.size()) throw CorruptImage(Here());
  const std::span<const uint8_t> content = std::span(bytes).subspan(1);
  StoreReader header(content.first(header_size));
  return {std::move(bytes), std::move(header), content.subspan(header_size)};
}

std::vector<ChunkEntry> DecodeChunkTable(std::span<const uint8_t> table, uint64_t count,
                                         uint32_t compression) {
  if (count > table.size() * kDeflateLimit / kEntryWidth) throw CorruptImage(Here());
  const uint64_t size = count * kEntryWidth;
  const auto planes = std::make_unique_for_overwrite<uint8_t[]>(size);
  if (CreateDecompressor(compression)->Process(table, {planes.get(), size}) != size) {
    throw CorruptImage(Here());
  }

  std::vector<ChunkEntry> entries;
  entries.reserve(count);
  const uint8_t* sizes = planes.get() + kPositionWidth * count;
  uint64_t end = 0;  // of the previous chunk: positions count from there
  for (size_t i = 0; i < count; ++i) {
    const uint64_t distance = DecodeDistance(FromPlanes<kPositionWidth>(planes.get(), count, i));
    const auto chunk_size = static_cast<uint32_t>(FromPlanes<kSizeWidth>(sizes, count, i));
    entries.push_back({end + distance, chunk_size});
    end += distance + chunk_size;
  }
  return entries;
}

}  // namespace resizer
