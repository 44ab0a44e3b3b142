/*
 * Turns chunk indexes into entries and back. A table keeps each position as the distance from the
 * end of the chunk before, splits the entries into byte planes and compresses them, so chunks that
 * lie one behind the other cost little. Reading takes two steps: ReadChunkIndex separates header
 * and table, then the caller takes the count and the compression from the header and passes them
 * to a decoding function. Encode does it all at once and adds the records that the decoding side
 * needs.
 */
#include "image_engine/streams/chunk_index.h"

#include <algorithm>
#include <memory>
#include <type_traits>
#include <utility>

#include "fs_processors/errors.h"
#include "image_engine/compressor.h"
#include "image_engine/records/planes.h"

namespace resizer {

namespace {

constexpr uint64_t kPositionWidth = 8;
constexpr uint64_t kSizeWidth = 4;
constexpr uint64_t kDeflateLimit = 1040;  // no compressed byte stands for more

// An odd number is negative: 0, 1, 2, 3, 4 are 0, -0, 1, -1, 2.
uint64_t DecodeDistance(uint64_t stored) {
  // 3 gives 0 - 1, which wraps to the largest number; added to a position it wraps again and takes
  // 1 away.
  return stored % 2 == 0 ? stored / 2 : uint64_t{0} - stored / 2;
}

// From 100 to 130 is 60, from 100 to 90 is 21. Twice the distance has to fit in 64 bits.
uint64_t EncodeDistance(uint64_t from, uint64_t to) {
  return to >= from ? 2 * (to - from) : 2 * (from - to) + 1;
}

template <typename Entry>
std::vector<uint8_t> Encode(StoreWriter header, std::span<const Entry> entries,
                            uint32_t compression) {
  constexpr bool kHasSector = std::is_same_v<Entry, DiskChunkEntry>;
  // 12 bytes for an entry, 20 for one of a disk.
  constexpr size_t kEntryWidth = kPositionWidth + kSizeWidth + (kHasSector ? 8 : 0);
  std::vector<uint8_t> table(entries.size() * kEntryWidth);
  uint8_t* place = table.data();
  // End of the last entry that has a size. Entries at 100 with 50 bytes, one without size, and one
  // at 150 are stored as distances 200, 0 and 0.
  uint64_t end = 0;
  for (const Entry& entry : entries) {
    // One without size stands where the one before it ends.
    StoreLe(place, entry.size == 0 ? uint64_t{0} : EncodeDistance(end, entry.position));
    StoreLe(place + kPositionWidth, entry.size);
    if constexpr (kHasSector) StoreLe(place + kPositionWidth + kSizeWidth, entry.first_sector);
    if (entry.size != 0) end = entry.position + entry.size;
    place += kEntryWidth;
  }

  header.AddNumber(index_records::kEntryCount, uint64_t{entries.size()});
  // Sectors are written with 8 bytes here, and the flag makes DecodeDiskChunkTable choose that
  // width over 4.
  if constexpr (kHasSector) header.AddFlag(index_records::kWideSectors);
  // One flag speaks for chunks and table alike, so `compression` must be kStored exactly when the
  // chunks are.
  if (compression == compression::kStored) header.AddFlag(index_records::kStoredInTheClear);
  std::vector<uint8_t> index = StartChunkIndex(header.Sort());
  // The first bytes of all entries come first, then all second bytes, and so on: bytes that
  // resemble each other become neighbours.
  const std::vector<uint8_t> planes = ToPlanes(table, kEntryWidth);
  const auto compressor = CreateCompressor(compression);
  const size_t start = index.size();
  // Makes room for the worst case, compresses right behind the header, then cuts the index to what
  // was written.
  index.resize(start + compressor->MaxOutputSize(planes.size()));
  index.resize(start + compressor->Process(planes, std::span(index).subspan(start)));
  return index;
}

// SectorWidth: bytes that each entry has for the chunk's first sector.
template <typename Entry, size_t SectorWidth>
std::vector<Entry> Decode(std::span<const uint8_t> table, uint64_t count, uint32_t compression) {
  constexpr uint64_t kEntryWidth = kPositionWidth + kSizeWidth + SectorWidth;
  // A table of 100 bytes can hold at most 100 * 1040 / 12 = 8666 entries without sectors. This
  // comes before any memory is taken for `count`, and it keeps the products below from
  // overflowing.
  if (count > table.size() * kDeflateLimit / kEntryWidth) throw CorruptImage(Here());
  CheckMemory(table.size() + count * (kEntryWidth + sizeof(Entry)));
  const uint64_t size = count * kEntryWidth;
  const auto planes = std::make_unique_for_overwrite<uint8_t[]>(size);
  // The planes start out unset, so a table that yields fewer bytes than the count asks for must
  // not get past here.
  if (CreateDecompressor(compression)->Process(table, {planes.get(), size}) != size) {
    throw CorruptImage(Here());
  }

  std::vector<Entry> entries;
  entries.reserve(count);
  // With 3 entries the positions fill bytes 0 to 23, the sizes start at 24 and the sectors at 36.
  const uint8_t* const sizes = planes.get() + kPositionWidth * count;
  const uint8_t* const sectors = sizes + kSizeWidth * count;
  uint64_t end = 0;  // of the previous chunk: positions count from there
  for (size_t i = 0; i < count; ++i) {
    Entry entry;
    entry.position = end + DecodeDistance(NumberFromPlanes<kPositionWidth>(planes.get(), count, i));
    entry.size = static_cast<uint32_t>(NumberFromPlanes<kSizeWidth>(sizes, count, i));
    if constexpr (SectorWidth != 0) {
      entry.first_sector = NumberFromPlanes<SectorWidth>(sectors, count, i);
    }
    // An entry without size leaves `end` where it was, provided its distance is 0, as Encode
    // writes it.
    end = entry.position + entry.size;
    entries.push_back(entry);
  }
  return entries;
}

}  // namespace

ChunkGeometry ReadChunkGeometry(StoreReader& header) {
  // A record that is missing reads as 0.
  const auto number = [&](uint16_t id) { return header.ReadNumber<uint32_t>(id).value_or(0); };
  return {number(index_records::kSectorSize), number(index_records::kSectorsPerBlock),
          number(index_records::kChunkSize), number(index_records::kSectorOffset)};
}

void WriteChunkGeometry(const ChunkGeometry& geometry, StoreWriter& header) {
  header.AddNumber(index_records::kSectorSize, geometry.sector_size());
  header.AddNumber(index_records::kSectorsPerBlock, geometry.sectors_per_block());
  header.AddNumber(index_records::kChunkSize, geometry.blocks_per_chunk());
  header.AddNumber(index_records::kSectorOffset, geometry.sector_offset());
}

ChunkIndex ReadChunkIndex(ri_file& stream, ImageRange range) {
  const uint64_t image_size = stream.size();
  std::vector<uint8_t> bytes = ReadBytes(stream, range);
  const size_t header_size = bytes.empty() ? 0 : bytes[0];
  // A header of 20 bytes needs an index of at least 21; the table behind it may be empty.
  if (header_size == 0 || 1 + header_size > bytes.size()) throw CorruptImage(Here());
  const std::span<const uint8_t> content = std::span(bytes).subspan(1);
  StoreReader header(content.first(header_size));
  // Moving the vector keeps its memory in place, so the header and the table still point into it.
  // Both are taken from `content`, as `bytes` may be empty by then.
  return {std::move(bytes), std::move(header), content.subspan(header_size), image_size};
}

std::vector<uint8_t> StartChunkIndex(std::span<const uint8_t> records) {
  // The length has to fit in one byte, and ReadChunkIndex refuses a length of 0.
  if (records.empty() || records.size() > 0xff) {
    ThrowInternalError(Here(), "Internal error: the header of a chunk index has a wrong size");
  }
  std::vector<uint8_t> index(1 + records.size());
  index[0] = static_cast<uint8_t>(records.size());
  std::ranges::copy(records, index.begin() + 1);
  return index;
}

std::vector<ChunkEntry> DecodeChunkTable(std::span<const uint8_t> table, uint64_t count,
                                         uint32_t compression) {
  return Decode<ChunkEntry, 0>(table, count, compression);
}

std::vector<DiskChunkEntry> DecodeDiskChunkTable(std::span<const uint8_t> table, uint64_t count,
                                                 uint32_t compression, bool has_wide_sectors) {
  return has_wide_sectors ? Decode<DiskChunkEntry, 8>(table, count, compression)
                          : Decode<DiskChunkEntry, 4>(table, count, compression);
}

// The header must not have the entry count or the flag for clear storage yet: Encode adds them.
std::vector<uint8_t> StoreChunkIndex(StoreWriter header, std::span<const ChunkEntry> entries,
                                     uint32_t compression) {
  return Encode(std::move(header), entries, compression);
}

std::vector<uint8_t> StoreDiskChunkIndex(StoreWriter header,
                                         std::span<const DiskChunkEntry> entries,
                                         uint32_t compression) {
  return Encode(std::move(header), entries, compression);
}

}  // namespace resizer
