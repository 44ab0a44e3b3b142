/*
 * Deciphers and enciphers streams over files in memory and compares the bytes with those of an
 * independent writer or with what was put in. The parameterized tests run once for AES and once
 * for GOST, whose blocks of 16 and 8 bytes decide the offsets. A chained stream begins with one
 * extra block, so the data byte at index i stands at i plus the block size. Writers open a
 * segment, write and close it, in this order. Hooks on the memory disk log reads, make them fail
 * or limit the space.
 */
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <map>
#include <random>

#include "archive_media/archive_requests.h"
#include "encryption/block_access.h"
#include "encryption/decryptor.h"
#include "encryption/encryptor.h"
#include "encryption/segment_requests.h"
#include "tests/encryption/tools.h"
#include "tests/fixtures/memory_file.h"

namespace {

using fixtures::Access;
using fixtures::MemoryFile;
using fixtures::Operation;
using testing::ElementsAre;
using testing::Pair;

// The key comes twice: as the blob that the openers take and as hexadecimal text for the fixture
// program. Both must stay the same key, or the comparisons fail.
struct Engine {
  uint32_t method;
  uint32_t block_size;
  EncryptionKeyBlob key;
  std::string arguments;  // for the independent writer
};

Engine AesOrGost(bool gost) {
  const Bytes key = Counting(32, 0x80);
  const auto scheme = gost ? ProtectionScheme::kGost : ProtectionScheme::kAes;
  return {gost ? 4u : 3u, gost ? 8u : 16u, MakeKeyBlob(scheme, key),
          (gost ? "4 " : "3 ") + ToHex(key)};
}

class EncryptedStream : public testing::TestWithParam<bool> {
 protected:
  std::unique_ptr<ri_file> Decryptor(ri_file& file) {
    std::unique_ptr<ri_file> decryptor;
    EXPECT_EQ(OpenFileDecryptor(&file, engine_.key, decryptor).Code(), 0u);
    return decryptor;
  }
  std::unique_ptr<o_file> Encryptor(o_file& file) {
    std::unique_ptr<o_file> encryptor;
    EXPECT_EQ(OpenFileEncryptor(&file, engine_.key, encryptor).Code(), 0u);
    return encryptor;
  }

  const Engine engine_ = AesOrGost(GetParam());
};

INSTANTIATE_TEST_SUITE_P(Engines, EncryptedStream, testing::Bool(),
                         [](const auto& engine) { return engine.param ? "Gost" : "Aes"; });

// Gives back fewer bytes than asked for when the read stops early, and checks that the position
// moved by just that many. An error stays in the file for the caller to take.
Bytes ReadAt(ri_file& file, uint64_t position, uint64_t count) {
  Bytes bytes(count);
  uint64_t done = 0;
  file.seek_set(position);
  file.read(bytes.data(), count, done);
  EXPECT_EQ(file.seek_cur(0), position + done);
  bytes.resize(done);
  return bytes;
}

TEST_P(EncryptedStream, ReadsWhatAnIndependentWriterMade) {
  const Bytes data = Counting(1000);
  MemoryFile file(RunFixture("stream " + engine_.arguments + " " + ToHex(data)));
  EXPECT_EQ(ReadAt(*Decryptor(file), engine_.block_size, 1000), data);
}

// Segments of random writes, read back in random pieces.
TEST_P(EncryptedStream, GivesBackWhatWasWritten) {
  // A fixed seed draws the same numbers in each run, so a failure can be repeated.
  std::mt19937 random(7);
  const auto below = [&](uint64_t limit) { return random() % limit; };
  for (int round = 0; round < 50; ++round) {
    MemoryFile file;
    const auto encryptor = Encryptor(file);
    std::map<uint64_t, Bytes> segments;  // by position of the data
    // The first segment follows 0 to 39 bytes that are there already, so it often begins inside a
    // block.
    uint64_t position = below(40);
    file.set_size(position);
    if (round % 3 == 0) {
      OutputBufferRequest buffer;
      buffer.size = 32 + below(200);
      encryptor->control(buffer);
    }
    for (int segment = 0; segment < 4; ++segment) {
      OpenSegmentRequest open;
      open.position = position;
      encryptor->control(open);
      ASSERT_FALSE(encryptor->has_error());
      // What was added is the padding up to a block and the chaining block. From 5, AES takes 11
      // and 16 bytes, and the data begins at 32.
      position += open.added;
      EXPECT_EQ(position % engine_.block_size, 0u);

      Bytes& data = segments[position];
      for (uint64_t i = below(12); i > 0; --i) {
        DataClassRequest data_class;
        data_class.data_class = below(3);
        encryptor->control(data_class);
        Bytes piece(below(2) ? below(40) : below(3000));
        for (uint8_t& byte : piece) byte = static_cast<uint8_t>(random());
        uint64_t done = 0;
        encryptor->write(piece.data(), piece.size(), done);
        ASSERT_EQ(done, piece.size());
        data.insert(data.end(), piece.begin(), piece.end());
      }
      CloseSegmentRequest close;
      encryptor->control(close);
      ASSERT_FALSE(encryptor->has_error());
      // Only the last block is filled up, so less than a whole block comes on top. After the close
      // nothing is held back and the file has its full size.
      EXPECT_LT(close.added, engine_.block_size);
      position += data.size() + close.added;
      EXPECT_EQ(file.bytes().size(), position);
    }

    const auto decryptor = Decryptor(file);
    for (int i = 0; i < 300; ++i) {
      const auto& [start, data] = *std::next(segments.begin(), below(segments.size()));
      // An offset at the very end is allowed and leaves a count of 0, as an empty segment does.
      const uint64_t offset = below(data.size() + 1);
      const uint64_t count = below(2) ? below(data.size() - offset + 1)
                                      : std::min<uint64_t>(below(20), data.size() - offset);
      const Bytes expected(data.begin() + offset, data.begin() + offset + count);
      ASSERT_EQ(ReadAt(*decryptor, start + offset, count), expected) << start + offset;
    }
  }
}

// The offsets and sizes of all reads.
std::vector<std::pair<uint64_t, uint64_t>>& LogReads(
    MemoryFile& file, std::vector<std::pair<uint64_t, uint64_t>>& reads) {
  // The hook for failures serves as a log: it notes the read and returns no error, so the read
  // goes ahead. It keeps a reference to the list, which must outlive its use.
  file.disk().fail = [&reads](const Access& access) {
    if (access.operation == Operation::kRead) reads.emplace_back(access.offset, access.count);
    return Common::Error();
  };
  return reads;
}

TEST(FileDecryptor, ReadsNoBlockTwiceAndLargeRangesAtOnce) {
  const Engine aes = AesOrGost(false);
  MemoryFile file(Bytes(4096));
  std::unique_ptr<ri_file> decryptor;
  ASSERT_FALSE(OpenFileDecryptor(&file, aes.key, decryptor));
  std::vector<std::pair<uint64_t, uint64_t>> reads;
  LogReads(file, reads);

  ReadAt(*decryptor, 37, 1);
  ReadAt(*decryptor, 38, 1);
  // Byte 37 lies in the block at 32, which needs the one at 16 for the chain. Byte 38 then comes
  // from the block that is still held, without a read.
  EXPECT_THAT(reads, ElementsAre(Pair(16, 16), Pair(32, 16)));
  reads.clear();
  ReadAt(*decryptor, 48, 100);
  ReadAt(*decryptor, 148, 12);
  // Bytes 48 to 147 continue the chain, so nothing in front is read again. Six whole blocks come
  // at once, then the block at 144 for the last 4 bytes; that one also serves 148 to 159.
  EXPECT_THAT(reads, ElementsAre(Pair(48, 96), Pair(144, 16)));
}

TEST_P(EncryptedStream, DeliversWholeBlocksOfWhatTheArchiveStillHas) {
  const Bytes data = Counting(200);
  Bytes stored = RunFixture("stream " + engine_.arguments + " " + ToHex(data));
  const uint32_t block = engine_.block_size;
  stored.resize(block + 100);  // cut inside a block
  MemoryFile file(stored);
  const auto decryptor = Decryptor(file);
  // Of the 100 bytes of data both block sizes leave 96, which is 6 blocks of 16 or 12 of 8. The
  // partial block is dropped without an error.
  const Bytes expected(data.begin(), data.begin() + 100 / block * block);
  EXPECT_EQ(ReadAt(*decryptor, block, 200), expected);
  EXPECT_FALSE(decryptor->has_error());

  // The position lies inside the chaining block, which holds no data.
  EXPECT_TRUE(ReadAt(*decryptor, block - 1, 20).empty());
  EXPECT_EQ(decryptor->take_error().Code(), file_errors::kNotSupported.code);

  // After a failure, the bytes in front of it are right and reading can go on.
  file.disk().fail = [&](const Access& access) {
    // Reads that begin earlier still succeed, among them the one for the preceding block that the
    // chain needs.
    return access.operation == Operation::kRead && access.offset >= 5 * block
               ? Common::Error(Here(), file_errors::kReadFailed)
               : Common::Error();
  };
  EXPECT_TRUE(ReadAt(*decryptor, 5 * block, 3).empty());
  EXPECT_EQ(decryptor->take_error().Code(), file_errors::kReadFailed.code);
  file.disk().fail = nullptr;
  EXPECT_EQ(ReadAt(*decryptor, 5 * block, 3),
            Bytes(data.begin() + 4 * block, data.begin() + 4 * block + 3));
}

// Answers for an archive of several volumes.
class VolumesFile : public MemoryFile {
 public:
  using MemoryFile::MemoryFile;

  void control(control_request& request) override {
    if (has_error()) return;
    if (auto* volumes = request.As<OpenVolumesRequest>()) {
      std::tie(volumes->start, volumes->length) = open_volumes;
    } else if (auto* preload = request.As<PreloadRequest>()) {
      preloaded = {preload->offset, preload->length};
    } else {
      MemoryFile::control(request);
    }
  }

  std::pair<uint64_t, uint64_t> open_volumes;
  std::pair<int64_t, int64_t> preloaded;
};

TEST(FileDecryptor, TellsWhatTheOpenVolumesCanDecipher) {
  VolumesFile file(Bytes(1000));
  std::unique_ptr<ri_file> decryptor;
  ASSERT_FALSE(OpenFileDecryptor(&file, AesOrGost(false).key, decryptor));

  // The volume of 200 bytes from 100 ends at 300 and holds the whole blocks from 112 to 287. The
  // block at 112 needs the one at 96, which begins in the volume in front, so 96 to 127 form the
  // first range. From 128 to 287 the volume is enough by itself. The block at 288 runs on into the
  // next volume.
  const struct {
    std::pair<uint64_t, uint64_t> volumes;
    uint64_t position;
    std::pair<uint64_t, uint64_t> expected;
  } cases[] = {
      {{100, 20}, 100, {100, 20}},    // not one whole block of data
      {{100, 200}, 110, {96, 32}},    // the blocks that need the volume in front
      {{100, 200}, 128, {128, 160}},  // those that need no other
      {{100, 200}, 290, {288, 32}},   // those that need the next
  };
  for (const auto& [volumes, position, expected] : cases) {
    file.open_volumes = volumes;
    decryptor->seek_set(position);
    OpenVolumesRequest request;
    decryptor->control(request);
    EXPECT_EQ(std::pair(request.start, request.length), expected) << position;
  }

  // Bytes 40 to 49 touch the blocks at 32 and 48, and the chain needs the one at 16, so 48 bytes
  // from 16 are wanted. Bytes 5 to 14 lie in the first block, which has none in front.
  for (const auto& [offset, expected] :
       {std::pair(40, std::pair<int64_t, int64_t>(16, 48)), {5, {0, 16}}}) {
    PreloadRequest request;
    request.offset = offset;
    request.length = 10;
    decryptor->control(request);
    EXPECT_EQ(file.preloaded, expected);
  }

  AvailableSizeRequest available;
  decryptor->control(available);
  // 1000 bytes hold 62 whole blocks of 16; the last 8 bytes do not count.
  EXPECT_EQ(available.size, 992u);
  EXPECT_FALSE(decryptor->has_error());
}

// Wherever the open volumes begin, a read that begins in front of them gives the same bytes, and
// goes back to the volume in front only once.
TEST_P(EncryptedStream, ChangesVolumesOnceForARead) {
  const uint64_t block = engine_.block_size;
  const Bytes data = Counting(304);
  VolumesFile file(RunFixture("stream " + engine_.arguments + " " + ToHex(data)));
  std::vector<std::pair<uint64_t, uint64_t>> reads;
  LogReads(file, reads);
  // The start moves through every offset of four blocks and the position in steps of three, so
  // both fall at changing places within a block.
  for (uint64_t start = 0; start < 4 * block; ++start) {
    for (uint64_t position = block; position < 7 * block; position += 3) {
      for (const uint64_t count : {uint64_t{1}, block + 3, 5 * block, uint64_t{300}}) {
        const auto decryptor = Decryptor(file);
        file.open_volumes = {start, file.bytes().size() - start};
        decryptor->seek_set(position);
        OpenVolumesRequest request;
        decryptor->control(request);
        reads.clear();
        const auto from = data.begin() + (position - block);
        ASSERT_EQ(ReadAt(*decryptor, position, count),
                  Bytes(from, from + std::min<uint64_t>(count, data.end() - from)))
            << start << ", " << position << ", " << count;

        int changes = 0;
        bool open = true;  // whether the volume that holds the last read was open
        for (const auto& [offset, size] : reads) {
          // From the second block on, a single read must not cross the place where the open
          // volumes begin.
          EXPECT_TRUE(start < block || offset >= start || offset + size <= start);
          if ((offset >= start) != open) ++changes;
          open = offset >= start;
        }
        // The count starts from the open volume. One change allows the step to the volume in front
        // but no way back, so what the open volume holds has to be read before that step. A start
        // inside the first block allows one more change.
        EXPECT_LE(changes, start < block ? 2 : 1);
      }
    }
  }
}

class FileEncryptorTest : public testing::Test {
 protected:
  // Two tests call this again in each round to get a new encryptor; file_ is not replaced and
  // keeps its bytes.
  void SetUp() override {
    ASSERT_FALSE(OpenFileEncryptor(&file_, AesOrGost(false).key, encryptor_));
  }

  uint64_t Write(uint64_t count) {
    const Bytes data(count);
    uint64_t done = 0;
    encryptor_->write(data.data(), count, done);
    return done;
  }
  uint64_t Open(uint64_t position) {
    OpenSegmentRequest request;
    request.position = position;
    encryptor_->control(request);
    return request.added;
  }
  uint64_t Close() {
    CloseSegmentRequest request;
    encryptor_->control(request);
    return request.added;
  }

  MemoryFile file_;
  std::unique_ptr<o_file> encryptor_;
};

TEST_F(FileEncryptorTest, PadsSegmentsToBlocks) {
  constexpr uint32_t kInvalidUsage = file_errors::kInvalidUsage.code;
  Write(1);
  EXPECT_EQ(encryptor_->take_error().Code(), kInvalidUsage);

  file_.set_size(100);
  // 12 bytes pad 100 to 112 and the chaining block takes 16. The file grows by the padding only,
  // as the chaining block is still held back.
  EXPECT_EQ(Open(100), 28u);
  EXPECT_EQ(file_.bytes().size(), 112u);
  EXPECT_EQ(Write(1000), 1000u);
  // The chaining block and the data make 1016 bytes, of which 24 wait.
  EXPECT_EQ(file_.bytes().size(), 112u + 992u);  // the rest waits
  EXPECT_EQ(Open(128 + 1000), 0u);               // the same segment goes on
  encryptor_->flush();
  EXPECT_EQ(encryptor_->take_error().Code(), kInvalidUsage);
  EXPECT_EQ(Close(), 8u);
  EXPECT_EQ(file_.bytes().size(), 112u + 16u + 1008u);
  encryptor_->flush();
  EXPECT_FALSE(encryptor_->has_error());
  Write(1);
  EXPECT_EQ(encryptor_->take_error().Code(), kInvalidUsage);
}

TEST_F(FileEncryptorTest, ReportsAFullDiskWhereverItHappens) {
  // In all 5949 bytes are needed: 13 to pad from 3 to 16, 16 for the chaining block, and 5917 of
  // data filled up to 5920. The error is taken only at the end, so the later calls must not hide
  // the first failure.
  for (uint64_t budget = 0; budget < 6000; budget += 37) {
    SetUp();
    file_.set_size(3);
    file_.disk().budget = budget;
    Open(3);
    Write(17);
    Write(2000);
    Write(3000);
    Write(900);
    Close();
    EXPECT_EQ(encryptor_->take_error().Code(),
              budget < 13 + 16 + 5920 ? file_errors::kDiskFull.code : 0u)
        << budget;
  }
}

// What would follow could not be deciphered: the stream lacks a part, and the chain has gone on.
TEST_F(FileEncryptorTest, WritesNothingMoreIntoASegmentThatLostData) {
  for (const uint64_t count : {20, 100, 40'000}) {
    SetUp();
    Open(0);
    file_.disk().budget = 0;
    Write(count);
    EXPECT_EQ(encryptor_->take_error().Code(), file_errors::kDiskFull.code);
    // There is space again, yet the segment takes no more data until Open starts a new one with a
    // chaining block of its own.
    file_.disk().budget = ~uint64_t{0};
    EXPECT_EQ(Write(100), 0u);
    EXPECT_EQ(encryptor_->take_error().Code(), file_errors::kInvalidUsage.code);
    EXPECT_EQ(Open(0), 16u);
    EXPECT_EQ(Write(100), 100u);
    EXPECT_FALSE(encryptor_->has_error());
  }
}

// A stream that wants to know the class of its data hears of it before the blocks that hold it.
TEST_F(FileEncryptorTest, KeepsDataClassesInStepWithTheData) {
  class ClassFile : public MemoryFile {
   public:
    void control(control_request& request) override {
      if (auto* data_class = request.As<DataClassRequest>()) {
        classes.emplace_back(bytes().size(), data_class->data_class);
      } else {
        MemoryFile::control(request);
      }
    }
    std::vector<std::pair<uint64_t, uint32_t>> classes;
  } file;
  ASSERT_FALSE(OpenFileEncryptor(&file, AesOrGost(false).key, encryptor_));
  const auto set_class = [&](uint32_t value) {
    DataClassRequest request;
    request.data_class = value;
    encryptor_->control(request);
  };
  Open(0);
  Write(42);  // the chaining block and 42 bytes: ends inside the fourth block
  set_class(7);
  Write(100);
  set_class(2);
  Write(50);
  Close();
  EXPECT_THAT(file.classes, ElementsAre(Pair(32, 7), Pair(160, 2)));
}

TEST_P(EncryptedStream, RewritesBlocksInPlace) {
  const Bytes data = Counting(3 * 64);
  const std::string blocks = "blocks " + engine_.arguments + " 64 128 " + ToHex(data);
  MemoryFile file(Bytes(128 + 3 * 64 + 30));
  std::unique_ptr<BlockAccessWrapper> wrapper;
  ASSERT_FALSE(OpenBlockAccessWrapper(&file, engine_.key, wrapper));

  uint64_t done = 0;
  const auto write = [&](uint64_t position, uint64_t count) {
    wrapper->seek_set(position);
    wrapper->write(data.data() + (position - 128), count, done);
    return wrapper->take_error().Code();
  };
  constexpr uint32_t kUnsupported = file_errors::kNotSupported.code;
  const Bytes before = file.bytes();
  EXPECT_EQ(write(128, 64), kUnsupported);  // no block size yet
  // 68 is a multiple of neither 16 nor 8, so both engines refuse it.
  EXPECT_EQ(SetBlockAccessBlockSize(wrapper.get(), 68).Code(), kUnsupported);
  EXPECT_EQ(SetBlockAccessBlockSize(wrapper.get(), 0).Code(), kUnsupported);
  EXPECT_EQ(SetBlockAccessBlockSize(wrapper.get(), 64).Code(), 0u);
  EXPECT_EQ(write(128, 60), kUnsupported);
  EXPECT_EQ(write(130, 64), kUnsupported);
  EXPECT_EQ(file.bytes(), before);

  // The first block is written last, and the result is still that of the fixture: a block does not
  // depend on when the others are written.
  EXPECT_EQ(write(192, 128), 0u);
  EXPECT_EQ(write(128, 64), 0u);
  const Bytes expected = RunFixture(blocks);
  EXPECT_EQ(Bytes(file.bytes().begin() + 128, file.bytes().begin() + 128 + 192), expected);
  EXPECT_EQ(ReadAt(*wrapper, 192, 64), Bytes(data.begin() + 64, data.begin() + 128));
  // The file ends inside a fourth block.
  EXPECT_EQ(ReadAt(*wrapper, 128, 256), data);

  // There is space for one block of 64 but not for two. The first goes out whole, the position
  // stands behind it, and the short count alone tells of the rest.
  file.disk().budget = 100;
  wrapper->seek_set(128);
  wrapper->write(data.data(), 192, done);
  EXPECT_EQ(done, 64u);
  EXPECT_EQ(wrapper->seek_cur(0), 192u);
  EXPECT_FALSE(wrapper->has_error());
}

TEST(Wrappers, FollowTheKeysScheme) {
  MemoryFile file;
  std::unique_ptr<ri_file> decryptor;
  const EncryptionKeyBlob aes = AesOrGost(false).key;
  EXPECT_EQ(OpenFileDecryptor(nullptr, aes, decryptor).Code(), file_errors::kOpenFailed.code);
  EXPECT_EQ(OpenFileDecryptor(&file, {1, 2, 3}, decryptor).Code(),
            file_errors::kFileCorrupted.code);
  EXPECT_FALSE(OpenFileDecryptor(&file, {0, 'a'}, decryptor));  // checked, but in the clear
  // Success without a wrapper means that the file can be read as it is.
  EXPECT_FALSE(decryptor);
  EXPECT_EQ(SetBlockAccessBlockSize(nullptr, 64).Code(), file_errors::kOpenFailed.code);

  // A stream that has failed makes a failed wrapper.
  file.set_error(Common::Error(Here(), file_errors::kReadFailed));
  EXPECT_FALSE(OpenFileDecryptor(&file, aes, decryptor));
  EXPECT_EQ(decryptor->take_error().Code(), file_errors::kReadFailed.code);
}

}  // namespace
