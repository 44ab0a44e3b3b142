/*
 * Checks how chunk tables and the blocks around them are read. The decoders get tables directly,
 * while MakeIndex builds a whole block in memory and lets ReadChunkIndex take it apart, so that
 * the loaders for disks, partitions and extra files can make maps of it. Beside the sound tables
 * stand ones with wrong counts, sizes and ranges, which have to end in a certain error code.
 */
#include "image_engine/streams/chunk_index.h"

#include <gtest/gtest.h>

#include "image_engine/compressor.h"
#include "image_engine/records/tagged_store.h"
#include "image_engine/streams/chunk_maps.h"
#include "kernel/errors/error.h"
#include "platform/memory.h"
#include "tests/fixtures/code_of.h"
#include "tests/fixtures/hex.h"
#include "tests/fixtures/memory_file.h"
#include "tests/fixtures/stored_partition.h"

namespace resizer {
namespace {

using fixtures::CodeOf;
using fixtures::Compress;
using fixtures::FromHex;
using Bytes = std::vector<uint8_t>;

constexpr uint32_t kCorrupt = resizer_errors::kCorruptArchive.code;

// Six chunks: distances 0x1000 / 2, 0, -0, -1, 0, 5 and sizes 0x10, 0x2345, 1, 0, 2, 3.
const Bytes kPlanes = FromHex(
    "00 00 01 03 00 0a  10 00 00 00 00 00  00 00 00 00 00 00  00 00 00 00 00 00 "
    "00 00 00 00 00 00  00 00 00 00 00 00  00 00 00 00 00 00  00 00 00 00 00 00 "
    "10 45 01 00 02 03  00 23 00 00 00 00  00 00 00 00 00 00  00 00 00 00 00 00");

// Byte k of all six entries lies in plane k, low bytes first: eight planes for the distance, four
// for the size. The lowest bit of a distance is its sign, so 3 is -1 and 0x0a is 5. The last chunk
// is at 0x2b55 + 2 + 5 = 0x2b5c.
TEST(ChunkIndex, PositionsCountFromThePreviousEnd) {
  for (uint32_t compression : {compression::kStored, compression::kFast}) {
    const auto entries = DecodeChunkTable(Compress(compression, kPlanes), 6, compression);
    const ChunkEntry expected[] = {{0x800, 0x10}, {0x810, 0x2345}, {0x2b55, 1},
                                   {0x2b55, 0},   {0x2b55, 2},     {0x2b5c, 3}};
    ASSERT_EQ(entries.size(), std::size(expected));
    for (size_t i = 0; i < entries.size(); ++i) {
      EXPECT_EQ(entries[i].position, expected[i].position) << i;
      EXPECT_EQ(entries[i].size, expected[i].size) << i;
    }
  }
}

TEST(ChunkIndex, TableMustHoldTheCountedEntries) {
  const Bytes table = Compress(compression::kFast, kPlanes);
  // The table unpacks to 72 bytes, 12 for each of six entries. The large counts are for arithmetic
  // that is too narrow: 2^32 becomes 0 when cut to 32 bits, and the last count times 12 wraps to
  // 80 in 64 bits.
  for (uint64_t count :
       {uint64_t{0}, uint64_t{5}, uint64_t{7}, uint64_t{1} << 32, ~uint64_t{0} / 12 + 7}) {
    EXPECT_EQ(CodeOf([&] { DecodeChunkTable(table, count, compression::kFast); }), kCorrupt)
        << count;
  }
  EXPECT_EQ(CodeOf([&] { DecodeChunkTable({}, 0, compression::kFast); }), kCorrupt);
}

// A small table that is no table: to find that out, it would have to be unpacked.
TEST(ChunkIndex, TableMustFitIntoTheMachine) {
  const uint64_t count =
      platform::GlobalMemoryStatusEx().total_page_file / (12 + sizeof(ChunkEntry)) + 1;
  // Deflate can shrink data about a thousandfold, so the length of the table alone does not
  // disprove the count.
  const Bytes table(count * 12 / 1000);
  EXPECT_EQ(CodeOf([&] { DecodeChunkTable(table, count, compression::kFast); }),
            resizer_errors::kNoMemory.code);
}

using Header = std::initializer_list<std::pair<uint16_t, uint64_t>>;

// An image with nothing but this index.
ChunkIndex MakeIndex(Header records, const Bytes& planes,
                     uint32_t compression = compression::kStored) {
  StoreWriter header;
  for (const auto& [id, value] : records) header.AddNumberForced(id, value);
  // Tells the loaders that the planes are not packed.
  if (compression == compression::kStored) header.AddFlag(99);
  Bytes bytes = header.Sort();
  // The header's length has one byte, so the records must stay below 256 bytes.
  bytes.insert(bytes.begin(), static_cast<uint8_t>(bytes.size()));
  const Bytes table = Compress(compression, planes);
  bytes.insert(bytes.end(), table.begin(), table.end());
  fixtures::MemoryFile file(bytes);
  return ReadChunkIndex(file, {0, bytes.size()});
}

ChunkIndex MakeIndex(Header records, const char* planes) {
  return MakeIndex(records, FromHex(planes));
}

TEST(ChunkMap, DisksTellTheFirstSectorOfEachChunk) {
  const char kNarrow[] = "00 00 00 00 00 00 00 00  05 00 00 00  07 01 00 00";
  ChunkIndex narrow = MakeIndex({{2, 512}, {4, 8}, {6, 1}}, kNarrow);
  const DiskChunkMap map = LoadDiskChunkMap(narrow);
  EXPECT_EQ(map.chunk_bytes(), 516 * 8u);
  ASSERT_EQ(map.chunks.size(), 1u);
  EXPECT_EQ(map.chunks[0].size, 5u);
  EXPECT_EQ(map.chunks[0].first_sector, 0x107u);

  // Two entries of 24 bytes, with eight planes for the sector instead of four. Its lowest bytes
  // are 07 06 and its fifth plane is 00 01, so the second entry gets 2^32 + 6.
  const Bytes wide = FromHex(
      "00 00 00 00 00 00 00 00 00 00 00 00 00 00 00 00  05 05 00 00 00 00 00 00 "
      "07 06 00 00 00 00 00 00 00 01 00 00 00 00 00 00");
  const auto entries =
      DecodeDiskChunkTable(Compress(compression::kStored, wide), 2, compression::kStored, true);
  EXPECT_EQ(entries[1].position, 5u);
  EXPECT_EQ(entries[1].first_sector, 0x100000006u);

  // The last case, 516 * 2^30 bytes, is a multiple of 2^32 and would come out as 0 in 32 bits.
  for (const auto& [sector_size, sectors] :
       {std::pair(0, 8), std::pair(600, 8), std::pair(512, 0), std::pair(512, 1 << 30)}) {
    ChunkIndex index = MakeIndex({{2, sector_size}, {4, sectors}, {6, 1}}, kNarrow);
    EXPECT_EQ(CodeOf([&] { LoadDiskChunkMap(index); }), kCorrupt) << sector_size;
  }
}

// Without a limit, a small index could claim any amount of memory.
TEST(ChunkMap, PartitionsMayHaveSomeSpareEntries) {
  // A chunk has 2 * 4 sectors and the grid begins 3 sectors in front of the partition, so 3 + 6
  // sectors touch two chunks. The file system's 5 sectors end with the first one, which is why a
  // single entry is enough.
  const auto load = [](uint64_t entries) {
    ChunkIndex index =
        MakeIndex({{2, 512}, {3, 2}, {4, 4}, {5, 3}, {6, entries}}, Bytes(12 * entries));
    PartitionInfo info;
    info.file_system_sectors = 5;
    info.sector_count = 6;  // two chunks
    return LoadSequentialChunkMap(index, info).chunks.size();
  };
  EXPECT_EQ(load(1), 1u);
  EXPECT_EQ(load(2 + 1024), 2u + 1024);
  EXPECT_EQ(CodeOf([&] { load(2 + 1025); }), kCorrupt);
}

TEST(ChunkMap, ExtraFilesTellTheSizeOfAChunk) {
  const char kTable[] = "04 00 00 00 00 00 00 00  05 00 00 00";
  ChunkIndex index = MakeIndex({{4, 1000}, {6, 1}}, kTable);
  const ExtraFileChunkMap map = LoadExtraFileChunkMap(index);
  EXPECT_EQ(map.chunk_size, 1000u);
  EXPECT_EQ(map.chunks.at(0).position, 2u);
  ChunkIndex of_nothing = MakeIndex({{6, 1}}, kTable);
  EXPECT_EQ(CodeOf([&] { LoadExtraFileChunkMap(of_nothing); }), kCorrupt);
  // The sector size means nothing for a file. Such a record is taken for a newer format, not for
  // damage.
  ChunkIndex of_a_partition = MakeIndex({{2, 512}, {4, 1000}, {6, 1}}, kTable);
  EXPECT_EQ(CodeOf([&] { LoadExtraFileChunkMap(of_a_partition); }),
            resizer_errors::kNewerArchive.code);
}

// The same for those that have no empty entries.
TEST(ChunkMap, DisksAndFilesHaveNoMoreChunksThanTheImageHasBytes) {
  constexpr uint64_t kCount = 5000;
  ChunkIndex disk =
      MakeIndex({{2, 512}, {4, 8}, {6, kCount}}, Bytes(16 * kCount), compression::kFast);
  // The zeros must pack into fewer than 5000 bytes, or the refusal would not show the limit.
  ASSERT_LT(disk.image_size, kCount);
  EXPECT_EQ(CodeOf([&] { LoadDiskChunkMap(disk); }), kCorrupt);
  ChunkIndex file = MakeIndex({{4, 1000}, {6, kCount}}, Bytes(12 * kCount), compression::kFast);
  EXPECT_EQ(CodeOf([&] { LoadExtraFileChunkMap(file); }), kCorrupt);
}

TEST(ChunkIndex, BlockHasAHeaderAndATable) {
  fixtures::MemoryFile file(FromHex("ff 05 06 00 02 34 12 77 78 00 05"));
  ChunkIndex index = ReadChunkIndex(file, {1, 8});
  EXPECT_EQ(index.header.ReadNumber<uint32_t>(6), 0x1234u);
  EXPECT_EQ(Bytes(index.table.begin(), index.table.end()), FromHex("77 78"));

  EXPECT_TRUE(ReadChunkIndex(file, {1, 6}).table.empty());
  // In turn: no room for the length, a header cut by one byte, a header of length 0, a length with
  // nothing behind it, an end behind the file, and an offset whose sum with the size wraps to 1.
  for (ImageRange range : {ImageRange{1, 0}, {1, 5}, {9, 2}, {10, 1}, {1, 20}, {~0ull, 2}}) {
    EXPECT_EQ(CodeOf([&] { ReadChunkIndex(file, range); }), kCorrupt) << range.offset;
  }
}

}  // namespace
}  // namespace resizer
