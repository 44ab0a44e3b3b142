/*
 * Checks how an archive spread over several volume files is read, using folders held in memory.
 * The fixture makes four volumes, one of them empty, and opens them with a callback that takes its
 * answers from a list of names. Callback and tests share one list of questions, so a test can see
 * what was asked and must clear the list before it opens the archive with new answers. The tests
 * outside the fixture make their own files in old formats or with damage, then open them and read.
 */
#include "archive_media/multi_file/archive_reader.h"

#include <gtest/gtest.h>

#include "tests/archive_media/multi_file/archives.h"

namespace backupmedia::testing {
namespace {

using fixtures::Access;
using fixtures::MemoryDir;
using fixtures::Operation;

// Answers each question with the next name; cancels when there is none left.
class Owner : public ArchiveCallback {
 public:
  // The list of questions belongs to the fixture and must outlive the archive that owns this
  // callback.
  Owner(std::vector<Request>& questions, std::vector<std::u16string> answers)
      : questions_(questions), answers_(std::move(answers)) {}

  void GetNextVolumeName() override {
    questions_.push_back(request);
    // The current question is already counted: with two answers, the third question makes the size
    // 3 and is cancelled.
    request.cancelled = questions_.size() > answers_.size();
    if (request.cancelled) {
      // The error is cleared, yet AsksOnceForAMissingVolume expects kCanceled, so that code has to
      // come from the reader.
      request.error = {};
    } else {
      request.file_name = answers_[questions_.size() - 1];
    }
  }

 private:
  std::vector<Request>& questions_;
  const std::vector<std::u16string> answers_;
};

// The volumes hold positions 0 to 9, 10 to 19, nothing, and 20 to 29. The empty third one starts
// at 20 like the fourth, so a search by position has to step over it.
class ArchiveReader : public ::testing::Test {
 protected:
  ArchiveReader() {
    VolumeMaker maker(7);
    folder_.Put(u"a.ext", maker.Next("0123456789", false));
    folder_.Put(u"a2.ext", maker.Next("abcdefghij", false));
    folder_.Put(u"a3.ext", maker.Next("", false));
    folder_.Put(u"a4.ext", maker.Next("ABCDEFGHIJ", true));
    table_ = maker.table();
  }

  std::unique_ptr<rio_file> OpenAsking(std::vector<std::u16string> answers) {
    std::unique_ptr<rio_file> archive;
    EXPECT_FALSE(CreateArchiveWriter(folder_, u"a.ext",
                                     std::make_unique<Owner>(questions_, std::move(answers)),
                                     kNoLimit, false, archive));
    return archive;
  }

  MemoryDir folder_;
  std::vector<VolumeEntry> table_;
  std::vector<ArchiveCallback::Request> questions_;
};

TEST_F(ArchiveReader, ReadsAnyRange) {
  const std::string all = "0123456789abcdefghijABCDEFGHIJ";
  const auto archive = OpenAsking({});
  EXPECT_EQ(archive->size(), 30u);
  // The ranges start and end on both sides of each border. Start 18 with count 4 gives "ijAB",
  // across the empty volume; starts 30 and 31 give nothing.
  for (size_t start = 0; start <= 31; ++start) {
    for (size_t count = 0; count <= 31; ++count) {
      const std::string expected = start < all.size() ? all.substr(start, count) : "";
      ASSERT_EQ(Read(*archive, start, count), expected) << start << " " << count;
    }
  }
  // Position plus count would wrap round to 4 here; the read must still find nothing, and reading
  // past the end is no error.
  EXPECT_EQ(Read(*archive, ~uint64_t{0}, 5), "");
  EXPECT_FALSE(archive->has_error());
}

TEST_F(ArchiveReader, AsksOnceForAMissingVolume) {
  // A copy, because the file is deleted next and its bytes come back later under another name.
  const Bytes second = folder_.Bytes(u"a2.ext");
  folder_.delete_file(u"a2.ext");

  auto archive = OpenAsking({});
  // The five bytes before the missing volume are still delivered; the error comes with them.
  EXPECT_EQ(Read(*archive, 5, 20), "56789");
  EXPECT_EQ(archive->take_error().Code(), file_errors::kCanceled.code);
  ASSERT_EQ(questions_.size(), 1u);
  EXPECT_EQ(questions_[0].file_name, u"a2.ext");
  EXPECT_EQ(questions_[0].volume_number, 2u);
  // Volume numbers start at 1 and the table at index 0, so volume 2 is entry 1.
  EXPECT_EQ(questions_[0].tag, table_[1].tag);
  EXPECT_EQ(questions_[0].error.Code(), file_errors::kNotFound.code);

  // A wrong file is no answer; the right one may have any name.
  questions_.clear();
  folder_.Put(u"elsewhere\\wrong.ext", folder_.Bytes(u"a4.ext"));
  folder_.Put(u"elsewhere\\right.ext", second);
  archive = OpenAsking({u"elsewhere\\wrong.ext", u"elsewhere\\right.ext"});
  EXPECT_EQ(Read(*archive, 5, 20), "56789abcdefghijABCDE");
  EXPECT_EQ(questions_.size(), 2u);
  // The archive still grows where it was found.
  EXPECT_EQ(Add(*archive, "new"), 0u);
  EXPECT_TRUE(folder_.Files().contains(u"a5.ext"));
}

TEST_F(ArchiveReader, TriesAgainAfterAFailure) {
  const auto archive = OpenAsking({u"", u""});
  int failures = 2;
  folder_.disk().fail = [&](const Access& access) {
    // The counter stands last, so it falls only when a read of ten bytes, the length of this
    // volume's data, has matched. Two failures use up both answers; a third question would be
    // cancelled.
    const bool fails = access.operation == Operation::kRead && access.name == u"a2.ext" &&
                       access.count == 10 && failures-- > 0;
    return fails ? Common::Error(Here(), file_errors::kReadFailed) : Common::Error();
  };
  EXPECT_EQ(Read(*archive, 0, 30), "0123456789abcdefghijABCDEFGHIJ");
  EXPECT_FALSE(archive->has_error());
}

TEST_F(ArchiveReader, ReportsAVolumeThatIsTooShort) {
  Bytes& second = folder_.Bytes(u"a2.ext");
  // This volume has no table behind its data, so the cut leaves "abcdefg": 10 + 7 characters
  // arrive before the error.
  second.resize(second.size() - 3);
  Common::Error error;
  const auto archive = Open(folder_, u"a.ext", error);
  EXPECT_EQ(Read(*archive, 0, 30), "0123456789abcdefg");
  EXPECT_EQ(archive->take_error().Code(), file_errors::kFileCorrupted.code);
}

TEST_F(ArchiveReader, DescribesItsVolumes) {
  const auto archive = OpenAsking({});
  VolumeCountRequest count;
  archive->control(count);
  EXPECT_EQ(count.count, 4u);

  // The request below names no position and gets the volume at the current one, 12.
  archive->seek_set(12);
  VolumeInfoRequest current;
  archive->control(current);
  EXPECT_EQ(current.index, 1u);
  EXPECT_EQ(current.start, 10u);
  EXPECT_EQ(current.length, 10u);
  VolumeInfoRequest by_position;
  // Volumes 2 and 3 both start at 20; the one that holds data is the answer.
  by_position.position = 20;
  archive->control(by_position);
  EXPECT_EQ(by_position.index, 3u);

  PreloadRequest preload;
  // Positions 5 to 14 touch the first two volumes, which are then open as a whole: 0 to 20.
  preload.offset = 5, preload.length = 10;
  archive->control(preload);
  OpenVolumesRequest open;
  archive->control(open);
  EXPECT_EQ(open.start, 0u);
  EXPECT_EQ(open.length, 20u);
  DismountRequest dismount;
  archive->control(dismount);
  archive->control(open);
  // The position is still 12, and the open range now starts with its volume. The next read needs
  // the first volume again.
  EXPECT_EQ(open.start, 10u);
  EXPECT_EQ(Read(*archive, 8, 4), "89ab");

  // The sum is 0x8000000000000009, more than a signed 64-bit number can hold; it must end as an
  // error, not as a negative end.
  preload.offset = 25, preload.length = 0x7ffffffffffffff0;
  archive->control(preload);
  EXPECT_EQ(archive->take_error().Code(), file_errors::kEndOfFile.code);
}

// Writes each value with the lowest byte first, in as many bytes as its type has, so the types in
// a call fix the layout: uint32_t{9} becomes 09 00 00 00.
void AppendLe(Bytes& bytes, auto... values) {
  const auto append = [&bytes](auto value) {
    for (size_t i = 0; i < sizeof(value); ++i) {
      bytes.push_back(static_cast<uint8_t>(uint64_t{value} >> (8 * i)));
    }
  };
  (append(values), ...);
}

// Archives of the older kinds have short headers and a table of sizes alone. In the first kind the
// last volume has the base name.
TEST(OldArchive, IsReadAndGrows) {
  for (const uint32_t magic : {VolumeHeader::kMagicKind1, VolumeHeader::kMagicKind2}) {
    const bool is_first_kind = magic == VolumeHeader::kMagicKind1;
    Bytes first;
    AppendLe(first, magic, uint32_t{9}, uint32_t{1});
    Append(first, Text("old."));
    Bytes second;
    AppendLe(second, magic, uint32_t{9}, uint32_t{2});
    Append(second, Text("er."));
    // The sizes 4 and 3 belong to "old." and "er.".
    AppendLe(second, uint64_t{4}, uint64_t{3}, uint32_t{0x179631b4});
    MemoryDir folder;
    folder.Put(is_first_kind ? u"a1.ext" : u"a.ext", first, 11);
    folder.Put(is_first_kind ? u"a.ext" : u"a2.ext", second, 22);

    const FileMap files = folder.Files();

    Common::Error error;
    auto archive = Open(folder, u"a.ext", error);
    ASSERT_TRUE(archive);
    ArchiveTimeRequest time;
    archive->control(time);
    EXPECT_EQ(time.time, is_first_kind ? 22 : 0);
    // The low half is the 9 from the headers.
    EXPECT_EQ(time.identity, 0x44686eb400000009u);

    for (const bool reopen : {false, true}) {
      archive.reset();
      // The archive is closed first, then the files of the previous round are put back. Without
      // reopening, "new" gets a third file; with it, the text goes into the last volume.
      folder.Restore(files);
      archive = Open(folder, u"a.ext", error, kNoLimit, reopen);
      EXPECT_EQ(ReadAll(*archive), "old.er.");
      EXPECT_EQ(Add(*archive, "new"), 0u);
      archive.reset();
      EXPECT_EQ(Content(folder, u"a.ext"), "old.er.new");
      EXPECT_EQ(folder.Files().size(), reopen ? 2u : 3u);
    }
  }
}

// Headers and tables with one byte changed, or cut short: an error or other data, never a crash or
// a hang.
TEST(DamagedArchive, IsOpenedSafely) {
  VolumeMaker maker(1);
  // Braces evaluate from left to right, so "one." surely becomes volume 1 and "two." volume 2.
  const FileMap files = {{u"a.ext", maker.Next("one.", false)},
                         {u"a2.ext", maker.Next("two.", true)}};
  for (const auto& [name, bytes] : files) {
    for (size_t position = 0; position < bytes.size(); ++position) {
      for (const uint8_t change : {0x01, 0x80, 0xff}) {
        MemoryDir folder;
        folder.Restore(files);
        folder.Bytes(name)[position] ^= change;
        Common::Error error;
        const auto archive = Open(folder, u"a.ext", error);
        // The result does not matter here; the call only has to return.
        if (archive) Read(*archive, 0, 100);
      }
      MemoryDir folder;
      folder.Restore(files);
      folder.Bytes(name).resize(position);
      EXPECT_NE(Content(folder, u"a.ext"), "one.two.");
    }
  }
}

}  // namespace
}  // namespace backupmedia::testing
