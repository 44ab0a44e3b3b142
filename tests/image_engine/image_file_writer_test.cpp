/*
 * Tests the writer that appends to an image stream, the helpers that read from streams and
 * translate their errors, and the limits of a chunk geometry. Appending goes in a fixed order:
 * BeginAppend moves to the end of the stream, OpenSegment allows Write, and CloseSegment adds what
 * the cipher needs. The streams are in memory, and the budget of their disk makes a write fail
 * after that many bytes.
 */
#include "image_engine/image_file_writer.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "encryption/decryptor.h"
#include "file_access/control_requests.h"
#include "fs_processors/errors.h"
#include "image_engine/chunk_geometry.h"
#include "image_engine/image_io.h"
#include "tests/fixtures/code_of.h"
#include "tests/fixtures/memory_file.h"

namespace resizer {
namespace {

using fixtures::CodeOf;
using fixtures::MemoryFile;

using Bytes = std::vector<uint8_t>;

TEST(ImageFileWriterTest, AppendsInTheClear) {
  MemoryFile file(Bytes(5, 1));
  file.rewind();
  ImageFileWriter writer(file);
  writer.BeginAppend(file);
  // Write is refused until a segment is open. The total of 11 below shows that the refused bytes
  // were not counted either.
  EXPECT_EQ(CodeOf([&] { writer.Write(Bytes(3, 2), DataClass::kMetadata); }), kInternalError);
  writer.OpenSegment();
  writer.Write(Bytes(3, 2), DataClass::kMetadata);
  EXPECT_EQ(writer.CloseSegment(), 0u);
  // At 8 bytes, 5 old and 3 new, a multiple of 4 is already reached and nothing is added. The next
  // call adds 8 zeros and the last one none, so the total is 3 + 8, without the old bytes.
  writer.PadToMultiple(4);
  writer.PadToMultiple(16);
  writer.PadToMultiple(16);
  EXPECT_EQ(writer.position(), 16u);
  EXPECT_EQ(writer.GetTotalWritten(), 11u);
  EXPECT_THAT(file.bytes(), testing::ElementsAre(1, 1, 1, 1, 1, 2, 2, 2, 0, 0, 0, 0, 0, 0, 0, 0));

  file.disk().budget = 2;
  EXPECT_EQ(CodeOf([&] { writer.WriteRaw(Bytes(3)); }), resizer_errors::kDiskFull.code);
}

// Others use the stream between two stretches, and one of these fails half-way.
TEST(ImageFileWriterTest, EnciphersEachStretch) {
  const EncryptionKeyBlob key = MakeKeyBlob(ProtectionScheme::kAes, Bytes(16, 7));
  MemoryFile file(Bytes(5, 1));
  ImageFileWriter writer(file);
  writer.SetEncryption(key);
  const Bytes data(100, 9);
  std::vector<uint64_t> starts;
  for (int i = 0; i < 3; ++i) {
    writer.BeginAppend(file);
    writer.OpenSegment();
    const uint64_t start = writer.position();
    // The second stretch runs out of disk after 20 bytes and its segment stays open. The next
    // BeginAppend has to start afresh behind this remainder.
    if (i == 1) {
      file.disk().budget = 20;
      EXPECT_EQ(CodeOf([&] { writer.Write(data, DataClass::kChunks); }),
                resizer_errors::kDiskFull.code);
      file.disk().budget = ~uint64_t{0};
      continue;
    }
    starts.push_back(start);
    writer.Write(data, DataClass::kChunks);
    // 100 bytes are filled up to 112, seven cipher blocks of 16.
    EXPECT_EQ(writer.CloseSegment(), 12u);
    writer.PadToMultiple(64);
    EXPECT_EQ(writer.position(), file.bytes().size());
    file.rewind();
  }

  std::unique_ptr<ri_file> decryptor;
  ASSERT_FALSE(OpenFileDecryptor(&file, key, decryptor));
  for (const uint64_t start : starts) EXPECT_EQ(ReadBytes(*decryptor, {start, 100}), data);
}

TEST(ImageIoTest, TellsWhatAStreamsErrorMeans) {
  const std::tuple<CodedMessage, uint32_t, uint32_t> cases[] = {
      // cause, as a read error, as a write error
      {file_errors::kDiskFull, 0x70015, 0x70015},      {file_errors::kNoMemory, 0x70002, 0x70002},
      {file_errors::kFileCorrupted, 0x70020, 0x70004}, {file_errors::kCanceled, 0x70022, 0x70022},
      {file_errors::kEndOfFile, 0x70003, 0x70004},
  };
  MemoryFile file;
  for (const auto& [cause, read, write] : cases) {
    file.set_error(Common::Error(Here(), cause));
    const Common::Error error = CatchErrors([&] { ThrowIfReadFailed(Here(), file); });
    EXPECT_EQ(error.Code(), read);
    EXPECT_EQ(error.Suberror().Code(), cause.code);
    file.set_error(Common::Error(Here(), cause));
    EXPECT_EQ(CodeOf([&] { ThrowIfWriteFailed(Here(), file); }), write);
    // Throwing takes the error off the stream.
    EXPECT_FALSE(file.has_error());
  }
}

TEST(ImageIoTest, ReadsOnlyInsideTheStream) {
  MemoryFile file(Bytes{1, 2, 3, 4});
  EXPECT_EQ(ReadBytes(file, {1, 3}), (Bytes{2, 3, 4}));
  EXPECT_EQ(ReadBytes(file, {4, 0}), Bytes());
  // An empty range may begin at the end, 4, but not at 5. For {~0, 2} a plain sum of offset and
  // length would wrap to 1 and seem to fit.
  for (const ImageRange range :
       {ImageRange{2, 3}, {5, 0}, {~0ull, 2}, {0, ~0ull}, {1, 1ull << 40}}) {
    EXPECT_EQ(CodeOf([&] { ReadBytes(file, range); }), resizer_errors::kCorruptArchive.code);
  }
}

TEST(ChunkGeometryTest, RefusesWhatNobodyCanHaveWritten) {
  const ChunkGeometry geometry(512, 8, 64, 7);
  EXPECT_EQ(geometry.chunk_bytes(), 256u << 10);
  EXPECT_EQ(geometry.bitmap_bytes(), 8u);
  // A chunk has 8 * 64 = 512 sectors and the offset takes 7 of them, so 505 just fill the first
  // one.
  EXPECT_EQ(geometry.ChunkCount(505), 1u);
  EXPECT_EQ(geometry.ChunkCount(506), 2u);
  // Among them are chunks of 2^32 bytes, as 512 * 2^16 * 2^7, and an offset as long as a whole
  // chunk, 512.
  const std::array<uint32_t, 4> cases[] = {
      {0, 8, 64, 0},         {513, 8, 64, 0},     {256, 8, 64, 0},
      {512, 0, 64, 0},       {512, 8, 0, 0},      {512, 1 << 16, 1 << 7, 0},
      {512, 1u << 31, 2, 0}, {1u << 31, 2, 1, 0}, {512, 8, 64, 512},
  };
  for (const auto& [s, b, k, o] : cases) {
    EXPECT_EQ(CodeOf([&, s = s, b = b, k = k, o = o] { ChunkGeometry(s, b, k, o); }),
              resizer_errors::kCorruptArchive.code)
        << s << ' ' << b << ' ' << k << ' ' << o;
  }
  // 2^54 sectors of 512 bytes would be 2^63 bytes, one more than a signed 64-bit offset can hold.
  for (const uint64_t count : {uint64_t{0}, ~uint64_t{0}, uint64_t{1} << 54}) {
    EXPECT_EQ(CodeOf([&] { geometry.CheckSectorCount(count); }),
              resizer_errors::kCorruptArchive.code);
  }
}

}  // namespace
}  // namespace resizer
