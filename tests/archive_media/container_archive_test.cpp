#include <gtest/gtest.h>

#include <functional>
#include <utility>

#include "archive_media/archive_media.h"
#include "archive_media/archive_requests.h"
#include "tests/fixtures/container_image.h"
#include "tests/fixtures/memory_dir.h"

namespace {

using fixtures::Access;
using fixtures::ContainerHeaderFields;
using fixtures::ContainerImage;
using fixtures::kContainerBlock;
using fixtures::MemoryDir;
using fixtures::Operation;

using Bytes = std::vector<uint8_t>;

// Six logical blocks, the last one half full: 0 and 1 in blocks 7 and 8, 2 nowhere, 3 and 4 in 3
// and 4, 5 in 5.
const ContainerHeaderFields kHeader{
    .sequence = 8, .logical_size = 5 * 512 + 256, .blocks = {{0, 7, 2}, {3, 3, 3}}};

Bytes ExpectedData() {
  Bytes data;
  for (uint32_t block : {7, 8, 0, 3, 4, 5}) {
    for (uint32_t i = 0; i < kContainerBlock; ++i) {
      data.push_back(static_cast<uint8_t>(block == 0 ? 0 : block + i));
    }
  }
  data.resize(kHeader.logical_size);
  return data;
}

Bytes ReadAll(ri_file& archive) {
  Bytes data(archive.size() + 100);
  uint64_t done = 0;
  archive.rewind();
  archive.read(data.data(), data.size(), done);
  data.resize(done);
  return data;
}

// Answers every question as the test tells it.
class Owner : public ArchiveCallback {
 public:
  explicit Owner(std::function<void(Request&)> answer) : answer_(std::move(answer)) {}
  void GetNextVolumeName() override { answer_(request); }

 private:
  const std::function<void(Request&)> answer_;
};

class ContainerArchive : public testing::Test {
 protected:
  ContainerArchive() { folder.Put(u"b\\arc.ext", ContainerImage({}, kHeader, 9)); }

  std::unique_ptr<ri_file> Open(std::function<void(ArchiveCallback::Request&)> answer = {}) {
    std::unique_ptr<Owner> owner;
    if (answer) owner = std::make_unique<Owner>(std::move(answer));
    std::unique_ptr<ri_file> archive;
    error = CreateContainerArchive(folder, u"b\\arc.ext", std::move(owner), exclusive, archive);
    return archive;
  }

  Bytes& file() { return folder.Bytes(u"b\\arc.ext"); }

  MemoryDir folder;
  bool exclusive = true;
  Common::Error error;
};

TEST_F(ContainerArchive, ReadsPiecesHolesAndTheEnd) {
  const auto archive = Open();
  ASSERT_TRUE(archive);
  const Bytes expected = ExpectedData();
  EXPECT_EQ(archive->size(), expected.size());
  EXPECT_EQ(ReadAll(*archive), expected);

  Bytes part(700);
  uint64_t done = 0;
  archive->seek_end(-1900);
  archive->read(part.data(), part.size(), done);
  EXPECT_EQ(part, Bytes(expected.end() - 1900, expected.end() - 1200));

  archive->seek_end(0);
  archive->read(part.data(), part.size(), done);
  EXPECT_EQ(done, 0u);
  archive->seek_set(0);
  archive->seek_cur(-5);
  archive->read(part.data(), part.size(), done);
  EXPECT_EQ(done, 0u);
  EXPECT_FALSE(archive->has_error());
}

TEST_F(ContainerArchive, AnswersItsRequests) {
  const auto archive = Open();
  AllocatedRangesRequest ranges;
  ranges.offset = 100;
  ranges.length = ~uint64_t{0};
  archive->control(ranges);
  ASSERT_EQ(ranges.ranges.size(), 2u);
  EXPECT_EQ(ranges.ranges[0].offset, 100u);
  EXPECT_EQ(ranges.ranges[0].length, 924u);
  EXPECT_EQ(ranges.ranges[1].offset, 1536u);
  EXPECT_EQ(ranges.ranges[1].length, 2 * 512u + 256);

  MarkCommittedSizeRequest mark;
  CommittedSizeRequest committed;
  archive->control(mark);
  archive->control(committed);
  EXPECT_EQ(committed.size, kHeader.logical_size);

  DismountRequest unknown;
  archive->control(unknown);
  EXPECT_EQ(archive->take_error().Code(), file_errors::kNotSupported.code);
}

TEST_F(ContainerArchive, TakesTheNewestValidHeader) {
  const auto sized = [](uint32_t sequence, uint64_t size) {
    return ContainerHeaderFields{.sequence = sequence, .logical_size = size};
  };
  ContainerHeaderFields broken = sized(9, 3);
  broken.region_size = 155;  // three of them pass the block's end
  struct Case {
    ContainerHeaderFields first, second;
    uint64_t size;  // of the header that counts; 0 when none does
  };
  for (const Case& c : {
           Case{sized(7, 1), sized(8, 2), 2},
           Case{sized(8, 1), sized(7, 2), 1},
           Case{sized(8, 1), sized(8, 2), 1},
           Case{sized(8, 1), broken, 1},
           Case{broken, sized(8, 2), 2},
           Case{broken, broken, 0},
           Case{sized(0, 1), broken, 0},
           Case{sized(8, uint64_t{1} << 63), broken, 0},
       }) {
    file() = ContainerImage(c.first, c.second, 3);
    const auto archive = Open();
    EXPECT_EQ(archive ? archive->size() : 0, c.size);
    EXPECT_EQ(error.Code(), c.size == 0 ? file_errors::kFileCorrupted.code : 0);
  }
}

TEST_F(ContainerArchive, RefusesOtherFiles) {
  for (const uint32_t data_offset : {256, 768, 131072}) {
    std::ranges::copy(fixtures::ContainerVolumeBlock(data_offset), file().begin());
    EXPECT_FALSE(Open());
    EXPECT_EQ(error.Code(), file_errors::kFileCorrupted.code);
  }
  std::unique_ptr<ri_file> archive;
  EXPECT_EQ(CreateContainerArchive(folder, u"", nullptr, true, archive).Code(),
            file_errors::kInvalidUsage.code);
  EXPECT_EQ(CreateContainerArchive(folder, u"missing", nullptr, true, archive).Code(),
            file_errors::kNotFound.code);
}

TEST_F(ContainerArchive, OwnerDecidesAfterAFailure) {
  int failures = 0;
  folder.disk().fail = [&](const Access& access) {
    const bool at_block_3 = access.operation == Operation::kRead && access.offset == 3 * 512;
    const bool fails = at_block_3 && failures > 0 && failures-- > 0;
    return fails ? Common::Error(Here(), file_errors::kReadFailed) : Common::Error();
  };

  int questions = 0;
  const auto retrying = Open([&](ArchiveCallback::Request& request) {
    ++questions;
    EXPECT_FALSE(request.writing);
    EXPECT_EQ(request.reason, ArchiveCallback::Reason::kFileNeeded);
    EXPECT_EQ(request.error.Code(), file_errors::kReadFailed.code);
    EXPECT_EQ(request.archive_id, 9u);
    EXPECT_EQ(request.tag, 0x01020304u);
  });
  failures = 2;
  EXPECT_EQ(ReadAll(*retrying), ExpectedData());
  EXPECT_EQ(questions, 2);

  const auto cancelling = Open([](ArchiveCallback::Request& request) {
    request.error = {};
    request.cancelled = true;
  });
  failures = 1;
  // What came before the failure counts.
  EXPECT_EQ(ReadAll(*cancelling).size(), 1536u);
  EXPECT_EQ(cancelling->take_error().Code(), file_errors::kCanceled.code);
  EXPECT_EQ(ReadAll(*cancelling), ExpectedData());

  const auto alone = Open();
  failures = 1;
  ReadAll(*alone);
  EXPECT_EQ(alone->take_error().Code(), file_errors::kReadFailed.code);
}

// The maps in memory fit only the file that they came from.
TEST_F(ContainerArchive, FileThatWasReplacedIsNotRead) {
  ContainerHeaderFields reset = kHeader;
  reset.reset_count = 1;
  Bytes other_archive = ContainerImage({}, kHeader, 9);
  std::ranges::copy(fixtures::ContainerVolumeBlock(1024), other_archive.begin());

  for (const Bytes& replacement : {ContainerImage({}, reset, 9), other_archive}) {
    file() = ContainerImage({}, kHeader, 9);
    const auto archive = Open();
    folder.disk().fail = [](const Access& access) {
      return access.operation == Operation::kRead ? Common::Error(Here(), file_errors::kReadFailed)
                                                  : Common::Error();
    };
    ReadAll(*archive);
    EXPECT_EQ(archive->take_error().Code(), file_errors::kReadFailed.code);
    folder.disk().fail = nullptr;
    file() = replacement;
    for (int attempt = 0; attempt < 2; ++attempt) {
      EXPECT_TRUE(ReadAll(*archive).empty());
      EXPECT_EQ(archive->take_error().Code(), file_errors::kLockFailed.code);
    }
  }
}

}  // namespace
