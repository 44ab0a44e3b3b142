/*
 * Drives RandomAccessStream over an archive in memory that can be made to fail at a chosen write.
 * Streams are created, imported from a sequential chunk index or reopened, and what they return is
 * compared with plain buffers that take the same writes. The header range of a stream links the
 * steps: with it and the archive's bytes, a new reader finds what was committed. A Mounter holds
 * the block storage, free list and writer that a stream works through, so it has to outlive the
 * stream. Further tests read the stored bytes by hand and feed in headers and trees with changed
 * numbers.
 */
#include "image_engine/random_access/random_access_stream.h"

#include <gtest/gtest.h>
#include <zlib.h>

#include <functional>
#include <random>

#include "archive_media/archive_requests.h"
#include "fs_processors/errors.h"
#include "tests/fixtures/code_of.h"
#include "tests/fixtures/memory_file.h"
#include "tests/fixtures/stored_partition.h"

namespace resizer {
namespace {

using fixtures::CodeOf;
using Bytes = std::vector<uint8_t>;
using Fdisk::IoOperation;

// The 127 numbers take 4 bytes each, 508 in all, and the last 4 bytes hold the block's checksum.
constexpr uint32_t kBlockSize = 512;  // 127 numbers in a block of the tree
constexpr uint32_t kSectorSize = 512;

// An archive in memory: it can be told to preserve and to commit, and takes nothing behind its end.
class Archive : public fixtures::MemoryFile {
 public:
  using MemoryFile::MemoryFile;

  // Writing exactly at the end appends. A position beyond it would leave a gap, which is reported
  // as an error.
  void write(const void* buffer, uint64_t count, uint64_t& done) override {
    if (seek_cur(0) > bytes().size()) set_error(Common::Error(Here(), file_errors::kNotSupported));
    MemoryFile::write(buffer, count, done);
  }
  // Both requests become a flush, so that FailAt can count them along with the writes.
  void control(control_request& request) override {
    if (request.As<CommitRequest>() || request.As<PreserveRequest>()) return flush();
    MemoryFile::control(request);
  }

  // The `count`-th write or commit from now on fails, and so do all behind it. A torn one ends
  // half-way, as on a full disk.
  void FailAt(int count, bool torn) {
    // The lambda has its own copy of count and goes on counting between calls, which is why it is
    // mutable. It also holds this, so the archive must not move while it is set.
    disk().fail = [this, count, torn](const fixtures::Access& access) mutable {
      using fixtures::Operation;
      if (access.operation != Operation::kWrite && access.operation != Operation::kFlush) {
        return Common::Error();
      }
      // With count 1 the very next write fails. Afterwards the number falls to zero and below, so
      // the failure lasts until Repair.
      if (--count > 0) return Common::Error();
      failed = true;
      if (!torn) return Common::Error(Here(), file_errors::kWriteFailed);
      // Set once, at the write that is hit: of 1024 bytes, 512 still go through. No error is
      // returned here, as running out of budget ends the write, and later writes find the budget
      // used up.
      if (count == 0) disk().budget = access.count / 2;
      return Common::Error();
    };
  }
  // Leaves `failed` set, as the caller still has to learn that the failure was reached.
  void Repair() {
    disk().fail = nullptr;
    disk().budget = ~uint64_t{0};
  }

  bool failed = false;
};

// What a mounter holds while it writes partitions.
struct Mounter {
  // Members are built in the order of their declaration. The block size must be set before the
  // free list is built on the storage, hence the comma expression, and sizes must stay declared
  // before writing, which takes its address.
  Mounter(Archive& archive, uint32_t free_start, bool preserve)
      : input(archive),
        blocks(archive),
        free_blocks((blocks.SetBlockSize(kBlockSize), blocks), free_start),
        writer(archive),
        writing{free_blocks, writer, archive, compression::kFast, preserve, &sizes} {}

  RandomAccessStream::Source Source(uint64_t sector_count) { return {input, blocks, sector_count}; }

  ri_file& input;
  BlockStorage blocks;
  FreeBlockList free_blocks;
  ImageFileWriter writer;
  RandomAccessStream::DataSizes sizes;
  RandomAccessStream::Writing writing;
};

// Four slots for a chunk: a tree of three levels, where sequential chunks lie across leaves.
constexpr uint64_t kSectors = 2 * 4100;

// The places that hold data and are written, as one buffer.
constexpr uint64_t kWindow = 40;
// In ascending order, which FindSector relies on. The grid begins one sector early, so sectors 443
// and 444 are chunk 222 with slots 888 to 891. A leaf ends behind slot 888, so the window at 440
// has a chunk that lies across two leaves. Some 4100 chunks need about 16,400 slots, more than the
// 127 * 127 = 16,129 of two levels.
constexpr uint64_t kWindows[] = {0, 440, 4100, kSectors - kWindow};
constexpr size_t kWindowBytes = kWindow * kSectorSize;

// What somebody reads who opens the archive now.
Bytes ReadWindows(const Bytes& archive, ImageRange header) {
  // Works on a copy of the bytes with storage of its own, so nothing that a writer still keeps in
  // memory can hide a missing write.
  Archive file(archive);
  BlockStorage blocks(static_cast<ri_file&>(file));
  blocks.SetBlockSize(kBlockSize);
  ChunkIndex index = ReadChunkIndex(file, header);
  const auto stream = RandomAccessStream::Open({file, blocks, kSectors}, index.header);
  Bytes data(std::size(kWindows) * kWindowBytes);
  uint8_t* target = data.data();
  for (const uint64_t first : kWindows) {
    Common::Error status;
    stream->Io(status, IoOperation::kRead, first, target, kWindow);
    if (status) throw status;
    target += kWindowBytes;
  }
  return data;
}

// Takes the last window that begins at or before the sector, which must lie inside a window.
// Sector 445 is the sixth of window 1, so its place is (40 + 5) * 512 = 23,040.
uint8_t* FindSector(Bytes& windows, uint64_t sector) {
  size_t window = std::size(kWindows) - 1;
  while (kWindows[window] > sector) --window;
  return &windows[window * kWindowBytes + (sector - kWindows[window]) * kSectorSize];
}

// A backup of the partition in chunks of two sectors. The grid of chunks begins a sector before it.
struct SequentialImage {
  SequentialImage() {
    Bytes sectors(kSectors * kSectorSize);
    for (const uint64_t first : kWindows) {
      for (uint64_t sector = first; sector < first + kWindow; ++sector) {
        // Sectors 17 and 18 form a chunk, and both are skipped: 17 / 2 % 4 is 0, and 18 is
        // divisible by 3. In the chunk of sectors 1 and 2 only the first one is missing.
        if (sector / 2 % 4 == 0 || sector % 3 == 0) continue;  // absent chunks and blocks
        // Between 1 and 251, so a sector with data is never all zeros and cannot pass for an
        // absent one.
        const Bytes data(kSectorSize, static_cast<uint8_t>(1 + sector % 251));
        std::ranges::copy(data, &sectors[sector * kSectorSize]);
        std::ranges::copy(data, FindSector(content, sector));
      }
    }
    Archive file;
    ImageFileWriter writer(file);
    index = fixtures::StorePartition(writer, ChunkGeometry(kSectorSize, 1, 2, 1),
                                     compression::kFast, sectors);
    archive = file.bytes();
  }

  Bytes content = Bytes(std::size(kWindows) * kWindowBytes);  // of the windows
  Bytes archive;
  ImageRange index;
};

// Built once and shared by the tests, which work on copies of its archive.
const SequentialImage& Original() {
  static const SequentialImage image;
  return image;
}

// Partitions are written at random in three points in time, one behind the other, while the
// archive fails at some write. What failed is tried again after a repair.
class Endurance {
 public:
  Endurance(int fail_at, bool torn, bool preserve) : preserve_(preserve) {
    archive_.FailAt(fail_at, torn);
  }

  // Tells whether the chosen write was reached at all. The test raises fail_at until a whole run
  // gets by without it.
  bool Run() {
    for (int i = 0; i < 3 && !testing::Test::HasFailure(); ++i) RunPointInTime();
    return archive_.failed;
  }

 private:
  struct PointInTime {
    ImageRange header;
    Bytes content;
  };

  void RunPointInTime() {
    // Each point in time has a new mounter, and free_start_ hands the free blocks of the one
    // before on to it.
    Mounter mounter(archive_, free_start_, preserve_);
    std::unique_ptr<RandomAccessStream> stream;
    // Opening reports errors by throwing, while Retry expects them to be returned.
    Retry([&] { return CatchErrors([&] { stream = Open(mounter); }); });
    // A failed assertion inside Retry leaves only Retry itself, so the stream may still be missing
    // here.
    if (!stream) return;
    // From here on Retry can check the newest point too. Its first state is the one that it was
    // opened with.
    newest_ = stream->header_range();
    committed_ = content_;

    for (int i = 0; i < 30; ++i) {
      const uint64_t count = 1 + random_() % 9;
      // The range stays inside one window, because content_ has no place for the sectors between
      // them.
      const uint64_t sector = kWindows[random_() % 4] + random_() % (kWindow - count);
      const auto io = [&](IoOperation operation, uint8_t* buffer) {
        Retry([&] {
          Common::Error status;
          stream->Io(status, operation, sector, buffer, count);
          return status;
        });
      };
      uint8_t* const place = FindSector(content_, sector);
      const size_t size = count * kSectorSize;
      switch (random_() % 4) {
        case 0: {
          Bytes read(size);
          io(IoOperation::kRead, read.data());
          ASSERT_EQ(read, Bytes(place, place + size));
          break;
        }
        case 1:
          io(IoOperation::kCommit, nullptr);
          // Taken over only after the commit went through. While it is being tried, Retry accepts
          // the state before it as well as the one after.
          committed_ = content_;
          break;
        default: {
          Bytes data(size, static_cast<uint8_t>(random_()));
          // Half of the writes repeat a single byte and compress well, the others are random and
          // hardly do.
          if (random_() % 2 == 0) {
            for (uint8_t& byte : data) byte = static_cast<uint8_t>(random_());
          }
          io(IoOperation::kWrite, data.data());
          // Follows the write, so that a check during its repair still sees the model without it.
          std::ranges::copy(data, place);
        }
      }
    }
    Retry([&] {
      Common::Error status;
      stream->Io(status, IoOperation::kCommit, 0, nullptr, 0);
      return status;
    });
    free_start_ = mounter.free_blocks.start();
    // The range and content of a finished point are kept, and all later points must leave them
    // readable.
    earlier_.push_back({newest_, content_});
    // Cleared, so that a failure while the next stream is opened does not check a point that is
    // not there yet.
    newest_ = {};
    CheckEarlier();
  }

  // The first point is made from the sequential backup, and each later one goes on from the point
  // before it.
  std::unique_ptr<RandomAccessStream> Open(Mounter& mounter) {
    ChunkIndex index =
        ReadChunkIndex(archive_, earlier_.empty() ? Original().index : earlier_.back().header);
    const auto source = mounter.Source(kSectors);
    return earlier_.empty() ? RandomAccessStream::Import(source, index, mounter.writing)
                            : RandomAccessStream::Reopen(source, index.header, mounter.writing);
  }

  // An error is accepted only if the archive was made to fail. After the repair the earlier points
  // must be intact, and the same action must succeed at the second try.
  void Retry(const std::function<Common::Error()>& action) {
    const Common::Error error = action();
    if (!error) return;
    ASSERT_TRUE(archive_.failed) << std::hex << error.Code();
    archive_.Repair();
    CheckEarlier();
    // Asked of the newest point only when preserving. Without it, the state between two commits is
    // not checked.
    if (preserve_ && newest_.length != 0) {
      // The state of the last commit, or the one that was being committed.
      const Bytes read = ReadWindows(archive_.bytes(), newest_);
      ASSERT_TRUE(read == committed_ || read == content_);
    }
    ASSERT_FALSE(action());
  }

  void CheckEarlier() {
    const Bytes& original = Original().archive;
    // The backup that everything started from must still be the beginning of the archive, byte for
    // byte.
    ASSERT_TRUE(std::equal(original.begin(), original.end(), archive_.bytes().begin()));
    for (const PointInTime& point : earlier_) {
      ASSERT_TRUE(ReadWindows(archive_.bytes(), point.header) == point.content);
    }
  }

  const bool preserve_;
  Archive archive_{Original().archive};
  std::mt19937 random_{1};
  uint32_t free_start_ = kNoBlock;
  std::vector<PointInTime> earlier_;
  ImageRange newest_;
  Bytes content_ = Original().content;
  Bytes committed_;
};

// The parameter says whether the mounter preserves what was committed.
class RandomAccessEnduranceTest : public testing::TestWithParam<bool> {};

TEST_P(RandomAccessEnduranceTest, LosesNothingWhereverAWriteFails) {
  int fail_at = 1;
  // Even numbers tear the write, odd ones refuse it. The random numbers have a fixed seed, so each
  // round repeats the same operations and fails one write or commit later. The limit of 100 shows
  // that the loop did not end early.
  while (Endurance(fail_at, fail_at % 2 == 0, GetParam()).Run()) {
    ASSERT_FALSE(HasFailure()) << "write " << fail_at;
    ++fail_at;
  }
  EXPECT_FALSE(HasFailure());
  EXPECT_GT(fail_at, 100);
}

INSTANTIATE_TEST_SUITE_P(Preserving, RandomAccessEnduranceTest, testing::Bool());

// --- What the bytes say --------------------------------------------------------------------------

uint32_t NumberAt(const Bytes& bytes, size_t place) { return LoadLe<uint32_t>(&bytes.at(place)); }

// The format, read by hand.
TEST(RandomAccessFormatTest, StoresChunksInBlocks) {
  // The 700 bytes end inside block 1, so the stream must begin at the next whole block, 2, which
  // is byte 1024.
  Archive archive(Bytes(700, 1));
  Mounter mounter(archive, kNoBlock, true);
  const auto stream = RandomAccessStream::Create(
      mounter.Source(1000), ChunkGeometry(kSectorSize, 2, 3, 0), mounter.writing);
  Common::Error status;
  Bytes sector(kSectorSize, 7);
  // Chunks have 2 * 3 = 6 sectors, so sector 15 is in chunk 2 at place 3: the second sector of the
  // chunk's block 1.
  stream->Io(status, IoOperation::kWrite, 6 * 2 + 3, sector.data(), 1);
  ASSERT_FALSE(status);
  stream->Io(status, IoOperation::kCommit, 0, nullptr, 0);
  ASSERT_FALSE(status);
  EXPECT_EQ(mounter.sizes.point_in_time, 1024u);
  EXPECT_EQ(mounter.sizes.growth, 1024u);

  const Bytes& bytes = archive.bytes();
  EXPECT_EQ(bytes.size() % kBlockSize, 0u);
  ChunkIndex index = ReadChunkIndex(archive, stream->header_range());
  StoreReader& header = index.header;
  // The first three are the geometry given above. 1000 sectors in chunks of 6 make 167, rounded
  // up, and each chunk has 7 slots.
  const std::pair<uint16_t, uint32_t> expected[] = {{2, 512}, {3, 2},   {4, 3},   {6, 167},
                                                    {20, 7},  {140, 1}, {156, 2}, {210, 3}};
  for (const auto& [id, value] : expected) {
    EXPECT_EQ(header.ReadNumber<uint32_t>(id), value) << id;
  }
  EXPECT_TRUE(header.ReadFlag(155));
  // Has to follow the reads above, because it checks that the header holds nothing besides them.
  header.CheckAllRead();

  // 167 x 7 slots: the root points at leaves with 127 each. Both roots say the same.
  const Bytes root(bytes.begin() + 2 * 512, bytes.begin() + 3 * 512);
  EXPECT_EQ(root, Bytes(bytes.begin() + 3 * 512, bytes.begin() + 4 * 512));
  EXPECT_EQ(NumberAt(root, 508), adler32(1, root.data(), 508));
  // Chunk 2 has slots 14 to 20, all in the first leaf. The second leaf was never needed, and its
  // entry has the same number as the unused slot checked below.
  EXPECT_EQ(NumberAt(root, 4), 0x7fffffffu);
  const size_t leaf = size_t{NumberAt(root, 0)} * 512;
  const uint32_t block = NumberAt(bytes, leaf + 2 * 7 * 4);
  EXPECT_EQ(NumberAt(bytes, leaf + (2 * 7 + 1) * 4), 0x7fffffffu);

  const size_t chunk = size_t{block} * 512;
  // A stored chunk begins with the count of unused bytes at its end. A byte with one bit per block
  // follows, here just block 1, and then the compressed blocks that are present.
  const uint32_t spare = NumberAt(bytes, chunk);
  EXPECT_EQ(bytes[chunk + 4], 0b010);
  Bytes data(1024);
  uLongf size = data.size();
  ASSERT_EQ(uncompress(data.data(), &size, &bytes[chunk + 5], 512 - 5 - spare), Z_OK);
  EXPECT_EQ(size, 1024u);
  EXPECT_EQ(Bytes(data.begin() + 512, data.end()), sector);

  // The stored size includes the byte of bits, but neither the 4 bytes of the count nor the unused
  // end.
  Bytes stored(stream->GetChunkStoredSize(2));
  EXPECT_EQ(stored.size(), 512 - 4 - spare);
  EXPECT_EQ(stream->GetChunkPosition(2), chunk);
  EXPECT_EQ(stream->ReadStoredChunk(2, stored), stored.size());
  EXPECT_EQ(stored, Bytes(&bytes[chunk + 4], &bytes[chunk + 512 - spare]));
  EXPECT_EQ(stream->GetChunkStoredSize(0), 0u);
  // An absent chunk has size 0, yet reading it gives one byte without any bit set, which says that
  // no block is present.
  EXPECT_EQ(stream->ReadStoredChunk(0, stored), 1u);
  EXPECT_EQ(stored[0], 0);
}

// --- Hostile images ------------------------------------------------------------------------------

TEST(RandomAccessHeaderTest, RefusesWhatNobodyWrote) {
  const std::pair<uint16_t, uint32_t> sound[] = {{2, 512}, {3, 2},   {4, 3},   {6, 167},
                                                 {20, 7},  {140, 1}, {156, 2}, {210, 3}};
  // Builds a header with one number replaced and returns the error code, or 0 if it is accepted.
  // Number 0 matches nothing and leaves the header sound. Numbers above 210 are added to the sound
  // ones.
  const auto code = [&](uint16_t changed, uint32_t value) {
    StoreWriter writer;
    for (const auto& [id, sound_value] : sound) {
      writer.AddNumber(id, id == changed ? value : sound_value);
    }
    if (changed > 210) writer.AddNumber(changed, value);
    const Bytes store = writer.Sort();
    return CodeOf([&] {
      StoreReader reader(store);
      ReadRandomAccessHeader(reader, kBlockSize, compression::kZlib);
    });
  };
  // Shows that the unchanged header is accepted, so the errors below come from the changed number
  // alone.
  EXPECT_EQ(code(0, 0), 0u);
  const std::pair<uint16_t, uint32_t> damaged[] = {
      {2, 0}, {2, 1024}, {3, 0}, {4, 0}, {6, 0}, {20, 3}, {20, 1u << 31}, {140, 0}, {140, 2}};
  for (const auto& [id, value] : damaged) {
    EXPECT_EQ(code(id, value), resizer_errors::kCorruptArchive.code) << id << " " << value;
  }
  // An unknown number is taken as a sign of a newer format and not of damage.
  EXPECT_EQ(code(211, 1), resizer_errors::kNewerArchive.code);
}

TEST(RandomAccessStreamTest, RefusesTablesThatDoNotFit) {
  Archive archive(Original().archive);
  Mounter mounter(archive, kNoBlock, false);
  ChunkIndex index = ReadChunkIndex(archive, Original().index);
  // The sequential index was made for twice as many sectors as the source has, and is refused.
  EXPECT_EQ(CodeOf([&] {
              RandomAccessStream::Import(mounter.Source(kSectors / 2), index, mounter.writing);
            }),
            resizer_errors::kCorruptArchive.code);

  // One for a smaller partition: the end would read as zeros.
  const auto stream = RandomAccessStream::Create(
      mounter.Source(kSectors / 2), ChunkGeometry(kSectorSize, 1, 2, 0), mounter.writing);
  ChunkIndex smaller = ReadChunkIndex(archive, stream->header_range());
  EXPECT_EQ(CodeOf([&] { RandomAccessStream::Open(mounter.Source(kSectors), smaller.header); }),
            resizer_errors::kCorruptArchive.code);
}

// As others may make them, and as a partition has it of which less turned out to be in use.
TEST(RandomAccessStreamTest, TakesATableForMoreSectors) {
  // 8200 sectors in the table against 7200 in use. The second write, to sector 7199, goes through
  // the stream that was reopened with the smaller size.
  constexpr uint64_t kFewer = kSectors - 1000;
  Archive archive;
  Mounter mounter(archive, kNoBlock, false);
  auto stream = RandomAccessStream::Create(mounter.Source(kSectors),
                                           ChunkGeometry(kSectorSize, 1, 2, 0), mounter.writing);
  Common::Error status;
  for (const uint64_t sector : {uint64_t{5}, kFewer - 1}) {
    Bytes data(kSectorSize, static_cast<uint8_t>(sector));
    stream->Io(status, IoOperation::kWrite, sector, data.data(), 1);
    ASSERT_FALSE(status);
    stream->Io(status, IoOperation::kCommit, 0, nullptr, 0);
    ASSERT_FALSE(status);
    ChunkIndex index = ReadChunkIndex(archive, stream->header_range());
    stream = RandomAccessStream::Reopen(mounter.Source(kFewer), index.header, mounter.writing);
  }
  for (const uint64_t sector : {uint64_t{5}, kFewer - 1}) {
    Bytes read(kSectorSize);
    stream->Io(status, IoOperation::kRead, sector, read.data(), 1);
    ASSERT_FALSE(status);
    EXPECT_EQ(read, Bytes(kSectorSize, static_cast<uint8_t>(sector)));
  }
  EXPECT_EQ(CodeOf([&] { stream->CheckLayout(); }), 0u);
}

// The tree has places behind the last chunk's slots, which are no whole number of chunks.
TEST(RandomAccessStreamTest, HasASoundLayoutWhateverTheSize) {
  // Two levels have 127 * 127 = 16,129 slots, enough for 4032 chunks with 4 each and one slot
  // over. Chunk 4033 needs a third level, and the loop runs from 40 chunks below that border to 39
  // above.
  constexpr uint64_t kTreeChunks = 127 * 127 / 4;
  for (uint64_t chunks = kTreeChunks - 40; chunks < kTreeChunks + 40; ++chunks) {
    Archive archive;
    Mounter mounter(archive, kNoBlock, false);
    const auto stream = RandomAccessStream::Create(
        mounter.Source(2 * chunks), ChunkGeometry(kSectorSize, 1, 2, 0), mounter.writing);
    EXPECT_EQ(CodeOf([&] { stream->CheckLayout(); }), 0u) << chunks;
  }
}

// The tree keeps 512 of its blocks in memory. Here each write changes another one, twice.
TEST(RandomAccessStreamTest, LosesNothingBeyondItsCache) {
  // A leaf has room for 127 / 4 chunks of two sectors, less than 64 sectors. Write i begins at
  // slot 128 * i, so each of the 700 writes falls into another leaf, more than are kept in memory.
  constexpr uint64_t kStep = 64;  // a block of the tree tells of fewer sectors
  constexpr uint64_t kCount = 700;
  for (const bool preserve : {false, true}) {
    SCOPED_TRACE(preserve);
    Archive archive;
    Mounter mounter(archive, kNoBlock, preserve);
    const auto source = mounter.Source(kStep * kCount);
    const auto stream =
        RandomAccessStream::Create(source, ChunkGeometry(kSectorSize, 1, 2, 0), mounter.writing);
    const auto data = [](uint64_t i, int round) {
      return Bytes(kSectorSize, static_cast<uint8_t>(1 + (i + round) % 251));
    };
    Common::Error status;
    // The second round comes back to leaves that had to make room in the first, and changes the
    // chunk again by its other sector.
    for (const int round : {0, 1}) {
      for (uint64_t i = 0; i < kCount; ++i) {
        // The temporary buffer lives until the end of the whole statement, and so until Io has
        // returned.
        stream->Io(status, IoOperation::kWrite, i * kStep + round, data(i, round).data(), 1);
        ASSERT_FALSE(status);
      }
    }
    stream->Io(status, IoOperation::kCommit, 0, nullptr, 0);
    ASSERT_FALSE(status);

    ChunkIndex index = ReadChunkIndex(archive, stream->header_range());
    const auto again = RandomAccessStream::Open(source, index.header);
    // The writing stream may still answer from memory, the second one has to find everything in
    // the archive.
    for (RandomAccessStream* each : {stream.get(), again.get()}) {
      EXPECT_EQ(CodeOf([&] { each->CheckLayout(); }), 0u);
      for (uint64_t i = 0; i < kCount; ++i) {
        Bytes read(2 * kSectorSize);
        each->Io(status, IoOperation::kRead, i * kStep, read.data(), 2);
        ASSERT_FALSE(status);
        Bytes expected = data(i, 0);
        std::ranges::copy(data(i, 1), std::back_inserter(expected));
        ASSERT_EQ(read, expected) << i;
      }
    }
  }
}

// Any number in any block of the tree may be anything, with a checksum that holds. Reading and
// writing the partition then ends, with an error or without.
TEST(RandomAccessStreamTest, EndsWithDamagedTrees) {
  Archive archive(Original().archive);
  ImageRange header;
  uint32_t free_start;
  {
    Mounter mounter(archive, kNoBlock, true);
    ChunkIndex index = ReadChunkIndex(archive, Original().index);
    const auto stream =
        RandomAccessStream::Import(mounter.Source(kSectors), index, mounter.writing);
    header = stream->header_range();
    Common::Error status;
    Bytes data(60 * kSectorSize, 3);
    // The last write replaces chunks that were committed before. This leaves free blocks, so the
    // damage can also be tried with a free list in use, as asserted below.
    for (const uint64_t sector : {0, 4000, 0}) {
      stream->Io(status, IoOperation::kWrite, sector, data.data(), 60);
      stream->Io(status, IoOperation::kCommit, 0, nullptr, 0);
      ASSERT_FALSE(status);
    }
    free_start = mounter.free_blocks.start();
    ASSERT_NE(free_start, kNoBlock);
  }

  std::vector<size_t> trees;
  const Bytes& sound = archive.bytes();
  // Finds the blocks to damage by their checksum: the last number must fit the 508 bytes before
  // it.
  for (size_t place = 0; place + kBlockSize <= sound.size(); place += kBlockSize) {
    if (NumberAt(sound, place + 508) == adler32(1, &sound[place], 508)) trees.push_back(place);
  }
  std::mt19937 random(1);
  int failed = 0;
  for (int i = 0; i < 150; ++i) {
    Archive damaged(sound);
    Bytes& bytes = damaged.bytes();
    const size_t block_count = bytes.size() / kBlockSize;
    for (int change = 0; change < 20; ++change) {
      const size_t place = trees[random() % trees.size()];
      // Numbers around the one for unused slots, any block of the archive, and a block that itself
      // has a checksum, so that a tree can lead back into itself.
      const uint64_t values[] = {0,
                                 0x7ffffffe,
                                 0x7fffffff,
                                 0xffffffff,
                                 0xfffffffe,
                                 0x7ffffffd,
                                 random() % block_count,
                                 trees[random() % trees.size()] / kBlockSize};
      const auto value = static_cast<uint32_t>(values[random() % std::size(values)]);
      // Picks one of the 127 numbers and leaves the checksum's place alone. The checksum is then
      // computed anew, or the block would be refused before its numbers are looked at.
      StoreLe(&bytes[place + random() % 127 * 4], value);
      StoreLe<uint32_t>(&bytes[place + 508], adler32(1, &bytes[place], 508));
    }
    failed += 0 != CodeOf([&] {
                Mounter mounter(damaged, free_start, i % 2 == 0);
                ChunkIndex index = ReadChunkIndex(damaged, header);
                const auto source = mounter.Source(kSectors);
                const auto stream =
                    i % 3 == 0 ? RandomAccessStream::Resume(source, index.header, mounter.writing)
                               : RandomAccessStream::Reopen(source, index.header, mounter.writing);
                Common::Error status;
                Bytes data(100 * kSectorSize);
                // Covers 100 of every 400 sectors. The status is looked at after the last call, so
                // the loop goes on behind an error.
                for (uint64_t sector = 0; sector + 100 <= kSectors; sector += 400) {
                  stream->Io(status, IoOperation::kRead, sector, data.data(), 100);
                  stream->Io(status, IoOperation::kWrite, sector + 1, data.data(), 99);
                }
                stream->Io(status, IoOperation::kCommit, 0, nullptr, 0);
                if (status) throw status;
              });
    // However the tree is damaged, the archive may grow by less than the whole partition, 8200 *
    // 512 bytes.
    ASSERT_LT(bytes.size(), sound.size() + kSectors * kSectorSize);
  }
  // At least one damaged tree must have been noticed, or the changes would not have reached
  // anything that is read.
  EXPECT_GT(failed, 0);
}

}  // namespace
}  // namespace resizer
