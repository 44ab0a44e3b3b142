/*
 * Builds small stored partitions in memory, reads them through a sector stream and compares the
 * result with contents computed alongside. A partition first collects records, each a bitmap and
 * packed blocks, then appends them and an index to a file. It parses that index back from the
 * file, so every stream here rests on the real index reader as well. The random tests use a fixed
 * seed, so a failing round can be repeated. Refused operations, failing disk reads, deduplicated
 * data and damaged images are covered too.
 */
#include "image_engine/streams/sequential_image_stream.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <random>

#include "archive_media/archive_requests.h"
#include "fs_processors/errors.h"
#include "tests/fixtures/memory_file.h"
#include "tests/fixtures/stored_partition.h"

namespace resizer {
namespace {

using fixtures::Compress;
using Bytes = std::vector<uint8_t>;
using Fdisk::IoOperation;
using testing::ElementsAre;
using testing::Pair;

// An archive that is told which ranges will be read.
class Archive : public fixtures::MemoryFile {
 public:
  // Notes preload requests instead of passing them on, in order of arrival; other requests keep
  // the behaviour of the base class.
  void control(control_request& request) override {
    auto* preload = request.As<PreloadRequest>();
    if (!preload) return MemoryFile::control(request);
    preloaded.emplace_back(preload->offset, preload->length);
  }

  std::vector<std::pair<int64_t, int64_t>> preloaded;
};

// A stored partition: its records one behind the other, then its index. Members may be changed
// before Write.
struct StoredPartition {
  uint32_t sector_size = 512;
  uint32_t sectors_per_block = 1;
  uint32_t blocks_per_chunk = 1;
  uint32_t sector_offset = 0;
  // AddChunk already compresses with this, so it has to be set before the first chunk is added,
  // not just before Write.
  uint32_t compression = compression::kFast;
  bool deduplicated = false;
  std::vector<Bytes> records;  // empty: not stored

  // `present` tells of each block whether `packed` holds it.
  void AddChunk(const std::vector<bool>& present, const Bytes& packed) {
    // One bit for each block, rounded up to whole bytes: 11 blocks take 2 bytes. The lowest bit
    // comes first, so block 10 is bit 2 of byte 1.
    Bytes record((present.size() + 7) / 8);
    for (size_t i = 0; i < present.size(); ++i) record[i / 8] |= present[i] << i % 8;
    // Without packed blocks the record is the bitmap alone. That differs from an empty record,
    // which means that the chunk is not stored at all.
    if (!packed.empty()) {
      const Bytes data = Compress(compression, packed);
      record.insert(record.end(), data.begin(), data.end());
    }
    records.push_back(record);
  }

  // Appends to whatever the file holds, so it can be called again for another copy further back.
  // The result is parsed from the bytes just written, not taken from the members.
  ChunkIndex Write(fixtures::MemoryFile& file) const {
    Bytes& image = file.bytes();
    const size_t count = records.size();
    const uint64_t start = image.size();
    // The table of 12-byte entries is laid out by byte position: first byte 0 of every entry, then
    // byte 1, and so on. With 3 records, byte 8 of entry 1 lands at 8 * 3 + 1 = 25.
    Bytes planes(12 * count);
    for (size_t i = 0; i < count; ++i) {
      uint8_t entry[12] = {};
      // The first entry alone carries a position, as twice the start: 7 is written as 14. The rest
      // hold zero there, and their sizes are enough to find them because the records lie back to
      // back.
      StoreLe<uint64_t>(entry, i == 0 ? 2 * start : 0);
      StoreLe(entry + 8, static_cast<uint32_t>(records[i].size()));
      for (size_t byte = 0; byte < 12; ++byte) planes[byte * count + i] = entry[byte];
      image.insert(image.end(), records[i].begin(), records[i].end());
    }

    StoreWriter writer;
    writer.AddNumber(2, sector_size);
    writer.AddNumber(3, sectors_per_block);
    writer.AddNumber(4, blocks_per_chunk);
    writer.AddNumber(5, sector_offset);
    writer.AddNumber(6, uint64_t{count});
    if (compression == compression::kStored) writer.AddFlag(99);
    if (deduplicated) writer.AddFlag(212);
    const Bytes header = writer.Sort();
    const Bytes table = Compress(compression, planes);
    // Taken before the index is appended, while the size of the image is still the place where the
    // index begins. The 1 is the byte that holds the header's length, so the header has to stay
    // below 256 bytes.
    const ImageRange range{image.size(), 1 + header.size() + table.size()};
    image.push_back(static_cast<uint8_t>(header.size()));
    image.insert(image.end(), header.begin(), header.end());
    image.insert(image.end(), table.begin(), table.end());
    return ReadChunkIndex(file, range);
  }
};

Common::Error Read(SequentialImageStream& stream, uint64_t position, uint64_t count,
                   Bytes& buffer) {
  // The filler makes sectors that the stream leaves untouched show up: a block that is not stored
  // must be written as zeros, not skipped.
  buffer.assign(count * stream.GetSectorSize(), 0xee);
  Common::Error status;
  stream.Io(status, IoOperation::kRead, position, buffer.data(), count);
  return status;
}

// The caller keeps offset + size within the data; nothing is checked here.
Bytes Slice(const Bytes& data, size_t offset, size_t size) {
  return {data.begin() + offset, data.begin() + offset + size};
}

// Compares random reads with a grid built in step with the records, over random geometries, then
// checks the raw records as well.
TEST(SequentialImageStream, ReadsWhatWasStored) {
  std::mt19937 random(1);
  for (int round = 0; round < 20; ++round) {
    SCOPED_TRACE(round);
    StoredPartition partition;
    partition.sector_size = 512u << random() % 2;
    partition.sectors_per_block = 1 + random() % 3;
    partition.blocks_per_chunk = 1 + random() % 150;
    // Less than one chunk, so sector 0 of the stream lies somewhere within the first chunk.
    partition.sector_offset = random() % (partition.sectors_per_block * partition.blocks_per_chunk);
    partition.compression = random() % 3 == 0 ? compression::kStored : compression::kFast;

    // The whole grid of chunks as it must read; what lies behind the last stored chunk is zero.
    const size_t block_size = partition.sector_size * partition.sectors_per_block;
    Bytes grid;
    for (int chunk = 0; chunk < 5; ++chunk) {
      std::vector<bool> present(partition.blocks_per_chunk);
      Bytes packed;
      // From 0 for no blocks, through about one and two thirds, to 3 for all of them, so wholly
      // empty and wholly full chunks both come up.
      const uint32_t density = random() % 4;
      for (size_t block = 0; block < present.size(); ++block) {
        present[block] = random() % 3 < density && chunk < 4;
        Bytes data(block_size);
        if (present[block]) {
          for (size_t i = 0; i < data.size(); i += 16) data[i] = static_cast<uint8_t>(random());
          packed.insert(packed.end(), data.begin(), data.end());
        }
        grid.insert(grid.end(), data.begin(), data.end());
      }
      // The fifth chunk is in the grid as zeros but gets no record, so the stream is longer than
      // what is stored.
      if (chunk == 4) break;
      partition.AddChunk(present, packed);
      // A chunk without blocks has two forms, a bitmap of zeros or no record at all. Both must
      // read as zeros, so each is used about half the time.
      if (packed.empty() && random() % 2) partition.records.back().clear();
    }

    Archive archive;
    // Bytes in front of the records, so that positions counted from the start of the partition
    // instead of the file would be noticed.
    archive.bytes().resize(1 + random() % 1000);
    const Bytes sectors(grid.begin() + partition.sector_offset * partition.sector_size, grid.end());
    const size_t count = sectors.size() / partition.sector_size;
    SequentialImageStream stream(archive, partition.Write(archive), count, nullptr);
    EXPECT_EQ(SectorCount(stream), count);
    for (int i = 0; i < 30; ++i) {
      const size_t first = random() % count;
      // May be 0, and may reach exactly to the last sector.
      const size_t length = random() % (count - first + 1);
      Bytes read;
      ASSERT_FALSE(Read(stream, first, length, read));
      ASSERT_EQ(read, Slice(sectors, first * partition.sector_size, read.size()));
    }

    for (uint64_t chunk = 0; chunk < stream.GetChunkCount(); ++chunk) {
      const uint32_t size = stream.GetChunkStoredSize(chunk);
      // A chunk that is not stored has size 0 but still reads as a bitmap of zeros, so the buffer
      // needs room for at least the bitmap.
      Bytes record(std::max(size, stream.chunk_geometry().bitmap_bytes()));
      ASSERT_EQ(stream.ReadStoredChunk(chunk, record), record.size());
      ASSERT_EQ(record, size != 0 ? partition.records[chunk] : Bytes(record.size()));
    }
  }
}

// Three chunks of one sector; the second is not stored.
struct SmallPartition : StoredPartition {
  // With the default geometry a chunk is one sector: sector 0 is filled with 1, sector 1 reads as
  // zeros and sector 2 is filled with 3.
  SmallPartition() {
    AddChunk({true}, Bytes(512, 1));
    records.emplace_back();
    AddChunk({true}, Bytes(512, 3));
  }
};

TEST(SequentialImageStream, RefusesWhatItCannotDo) {
  struct Case {
    IoOperation operation;
    uint64_t position;
    uint64_t count;
    const char16_t* text;  // null: succeeds
  };
  Archive archive;
  SequentialImageStream stream(archive, SmallPartition().Write(archive), 3, nullptr);
  const auto* write = u"Internal error: attempt to write to SequentialImageStream";
  const auto* start = u"Internal error: start sector is outside input stream";
  const auto* end = u"Internal error: end sector is outside input stream";
  for (const Case& c : {
           // A read of nothing succeeds at any position. Position 1 with a count of 2^64 - 1 would
           // wrap to an end of 0, so it shows that the end is not checked by a plain sum. The
           // stream has 3 sectors, so position 3 is already outside.
           Case{IoOperation::kRead, 2, 1, nullptr},
           Case{IoOperation::kRead, ~uint64_t{0}, 0, nullptr},
           Case{IoOperation::kRead, 3, 1, start},
           Case{IoOperation::kRead, 2, 2, end},
           Case{IoOperation::kRead, 1, ~uint64_t{0}, end},
           Case{IoOperation::kWrite, 0, 1, write},
           Case{IoOperation::kCommit, 0, 0, write},
       }) {
    Bytes buffer(512);
    Common::Error status;
    stream.Io(status, c.operation, c.position, buffer.data(), c.count);
    EXPECT_EQ(status.Code(), c.text ? kInternalError : 0);
    EXPECT_EQ(status.Describe(), c.text ? c.text : u"") << c.position;
  }
}

TEST(SequentialImageStream, DecodesAgainAfterAFailure) {
  Archive archive;
  SequentialImageStream stream(archive, SmallPartition().Write(archive), 3, nullptr);
  Bytes read;
  // Brings chunk 0 into memory, which the reads below depend on once the disk fails.
  ASSERT_FALSE(Read(stream, 0, 1, read));

  archive.disk().fail = [](const fixtures::Access& access) {
    return access.operation == fixtures::Operation::kRead
               ? Common::Error(Here(), file_errors::kReadFailed)
               : Common::Error();
  };
  EXPECT_FALSE(Read(stream, 0, 2, read));  // in memory already, and nowhere
  // Chunk 2 has to come from the disk. The stream reports its own error and keeps that of the file
  // as the cause.
  const Common::Error error = Read(stream, 2, 1, read);
  EXPECT_EQ(error.Code(), resizer_errors::kReadFailed.code);
  EXPECT_EQ(error.Suberror().Code(), file_errors::kReadFailed.code);

  archive.disk().fail = nullptr;
  // Sector 2 must not be served from the failed attempt, and sector 0 must still be right after
  // other chunks were tried and read.
  for (uint8_t sector : {2, 0}) {
    ASSERT_FALSE(Read(stream, sector, 1, read));
    EXPECT_EQ(read, Bytes(512, sector + 1));
  }
}

TEST(SequentialImageStream, PreloadsMergedRanges) {
  Archive archive;
  StoredPartition partition;
  // The contents are never decoded, so zeros will do. From position 7 the records cover 7 to 107
  // and 107 to 157; the empty one between them must not split the range, which leaves a single
  // request of 150 bytes.
  for (size_t size : {100, 0, 50}) partition.records.emplace_back(size);
  archive.bytes().resize(7);
  SequentialImageStream(archive, partition.Write(archive), 3, nullptr).Preload();
  EXPECT_THAT(archive.preloaded, ElementsAre(Pair(7, 150)));

  fixtures::MemoryFile other;  // does not know the request
  SequentialImageStream(other, partition.Write(other), 3, nullptr).Preload();
  EXPECT_FALSE(other.has_error());
}

TEST(SequentialImageStream, DeduplicatedDataNeedsAResolver) {
  // Gets the unpacked data with one spare byte behind it and changes it in place. Overwriting
  // everything with 9 proves that the read returns the data after this step, since the sector was
  // stored as 1.
  struct Resolver : DeduplicationResolver {
    void Resolve(std::span<uint8_t> data, uint64_t size, bool) override {
      EXPECT_EQ(data.size(), size + 1);
      EXPECT_EQ(data[0], 1);
      std::ranges::fill(data, uint8_t{9});
    }
  } resolver;
  SmallPartition partition;
  partition.deduplicated = true;
  Archive archive;
  Bytes read;
  SequentialImageStream without(archive, partition.Write(archive), 3, nullptr);
  // Building the stream without a resolver works; the refusal comes with the first read of stored
  // data.
  EXPECT_EQ(Read(without, 0, 1, read).Code(), resizer_errors::kDeduplicatedArchive.code);
  SequentialImageStream with(archive, partition.Write(archive), 3, &resolver);
  EXPECT_EQ(with.GetDeduplicationResolver(), &resolver);
  EXPECT_FALSE(Read(with, 0, 1, read));
  EXPECT_EQ(read, Bytes(512, 9));
}

// Flips bytes everywhere, and makes the checksums right again so that what they guard is believed.
TEST(SequentialImageStream, HostileImagesEndInAnError) {
  std::mt19937 random(1);
  for (uint32_t compression : {compression::kStored, compression::kFast}) {
    StoredPartition partition;
    partition.blocks_per_chunk = 11;
    partition.compression = compression;
    for (int i = 0; i < 3; ++i) partition.AddChunk(std::vector<bool>(11, true), Bytes(11 * 512, 7));
    fixtures::MemoryFile sound;
    partition.Write(sound);
    const size_t record_size = partition.records[0].size();
    // The file was empty and the three records are equally long, so the index follows directly
    // after them.
    const size_t index = 3 * record_size;
    const size_t table = index + 1 + sound.bytes()[index];

    int failures = 0;
    constexpr int kRounds = 4000;
    for (int round = 0; round < kRounds; ++round) {
      Bytes image = sound.bytes();
      // Odd rounds damage the index alone, even rounds any part of the image.
      const size_t changed_from = round % 2 == 0 ? 0 : index;
      for (int i = 0; i < 1 + round % 3; ++i) {
        image[changed_from + random() % (image.size() - changed_from)] ^= 1 << random() % 8;
      }
      if (compression == compression::kStored) {
        // The last four bytes of a range are the checksum of all that precedes them in it.
        const auto seal = [&](size_t start, size_t end) {
          StoreLe(&image[end - 4], Adler32Large({&image[start], end - 4 - start}));
        };
        // Skips the 2 bytes of bitmap for 11 blocks, which the checksum does not cover. Sealing
        // comes after the flips, and before the cut below would shift these offsets.
        for (int i = 0; i < 3; ++i) seal(i * record_size + 2, (i + 1) * record_size);
        seal(table, image.size());
      }
      // Cuts bytes off the front, so the index stays whole at the end while the positions in it no
      // longer fit the file.
      if (round % 10 == 0) image.erase(image.begin(), image.begin() + random() % index);

      const uint64_t size = image.size();
      const uint64_t index_size = sound.bytes().size() - index;
      Archive file;
      file.bytes() = std::move(image);
      // Parsing is inside too, as a damaged index may already be refused there. Read returns its
      // error instead of throwing, hence the rethrow.
      const Common::Error error = CatchErrors([&] {
        SequentialImageStream stream(file, ReadChunkIndex(file, {size - index_size, index_size}),
                                     33, nullptr);
        stream.Preload();
        Bytes read;
        if (Common::Error status = Read(stream, 0, 33, read)) throw status;
        for (uint64_t chunk = 0; chunk < stream.GetChunkCount(); ++chunk) {
          Bytes record(
              std::max(stream.GetChunkStoredSize(chunk), stream.chunk_geometry().bitmap_bytes()));
          stream.ReadStoredChunk(chunk, record);
        }
      });
      failures += static_cast<bool>(error);
    }
    // Not every round has to fail: a flip may just change block contents, or a second flip may
    // undo the first. Over 1000 failures of 4000 show that the damage is noticed.
    EXPECT_GT(failures, kRounds / 4);
  }
}

}  // namespace
}  // namespace resizer
