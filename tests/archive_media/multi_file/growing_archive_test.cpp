/*
 * Checks how an archive grows by new volumes, and what a change leaves behind when it is not made
 * final. The tests write through an archive object, flush or destroy it, and compare the files in
 * the memory folder or read the text through a new object. A flush makes written data final;
 * without one, the new volumes vanish with the object, unless a PreserveRequest came first. In
 * that case the volumes stay, and reserved data waits in a side file, a$1.ext, until the next
 * opening for writing turns it into a volume.
 */
#include <gtest/gtest.h>

#include "archive_media/archive_requests.h"
#include "archive_media/multi_file/archive_reader.h"
#include "archive_media/volume_names.h"
#include "kernel/bytes.h"
#include "tests/archive_media/multi_file/archives.h"

namespace backupmedia::testing {
namespace {

using fixtures::Access;
using fixtures::MemoryDir;
using fixtures::Operation;

// The answer to a write into final data, behind a gap, or without room for a volume.
constexpr uint32_t kRefused = file_errors::kNotSupported.code;

// Starts with one finished volume of four bytes. The maker is kept because later volumes must
// continue its numbers and table.
class GrowingArchive : public ::testing::Test {
 protected:
  GrowingArchive() { folder_.Put(u"a.ext", maker_.Next("one.", true)); }

  std::unique_ptr<rio_file> Grow(int64_t limit = kNoLimit, bool reopen = false) {
    Common::Error error;
    auto archive = Open(folder_, u"a.ext", error, limit, reopen);
    EXPECT_TRUE(archive) << std::hex << error.Code();
    return archive;
  }

  static uint32_t Write(rio_file& archive, uint64_t position, std::string_view text) {
    archive.seek_set(position);
    // Starts at a value no test expects, to show that the call sets it even when it fails. A write
    // is all or nothing: the full size, or 0 with an error.
    uint64_t done = 99;
    archive.write(text.data(), text.size(), done);
    const uint32_t code = archive.take_error().Code();
    EXPECT_EQ(done, code ? 0 : text.size());
    return code;
  }

  uint32_t DataOffset(std::u16string_view name) {
    // The header keeps the offset of the data as four bytes at position 28, lowest byte first.
    return LoadLe<uint32_t>(&folder_.Bytes(name)[28]);
  }

  VolumeMaker maker_{1};
  MemoryDir folder_;
};

TEST_F(GrowingArchive, ChangesOnlyWhatIsNotFinal) {
  auto archive = Grow();
  // The archive ends at 4: position 3 is final, and 5 would leave a gap. Writing nothing at 4 is
  // allowed and makes no volume.
  EXPECT_EQ(Write(*archive, 3, "x"), kRefused);
  EXPECT_EQ(Write(*archive, 5, "x"), kRefused);
  EXPECT_EQ(Write(*archive, ~uint64_t{0}, "x"), kRefused);
  EXPECT_EQ(Write(*archive, 4, ""), 0u);
  EXPECT_EQ(folder_.Files().size(), 1u);

  EXPECT_EQ(Write(*archive, 4, "two"), 0u);
  // Replaces "wo" and adds a point, since the volume made by the write before is not final yet.
  EXPECT_EQ(Write(*archive, 5, "WO."), 0u);
  EXPECT_EQ(ReadAll(*archive), "one.tWO.");
  archive->flush();
  const FileMap flushed = folder_.Files();
  EXPECT_EQ(flushed.size(), 2u);
  EXPECT_EQ(Write(*archive, 7, "x"), kRefused);
  // Accepted, but never flushed, so its volume is gone after the reset.
  EXPECT_EQ(Write(*archive, 8, "lost"), 0u);
  archive.reset();
  EXPECT_EQ(folder_.Files(), flushed);
}

TEST_F(GrowingArchive, FillsVolumesUpToTheirLimit) {
  constexpr int64_t kLimit = 1500;
  std::string data;
  for (int i = 0; i < 1000; ++i) data += std::to_string(i);
  auto archive = Grow(kLimit);
  EXPECT_EQ(Add(*archive, data.substr(0, 100)), 0u);
  // The first 100 characters are final in volume 2, so this data starts volume 3 at position 104.
  EXPECT_EQ(Write(*archive, 104, data.substr(100)), 0u);
  // Over the borders of volumes that can still change.
  EXPECT_EQ(Write(*archive, 500, std::string(1500, 'x')), 0u);
  // Archive position 500 is index 496 here, because "one." comes before the data.
  data.replace(496, 1500, 1500, 'x');
  DismountRequest dismount;
  // Unfinished volumes must survive being closed before the flush completes them.
  archive->control(dismount);
  archive->flush();
  EXPECT_FALSE(archive->has_error());
  archive.reset();

  EXPECT_EQ(Content(folder_, u"a.ext"), "one." + data);
  uint64_t position = 4 + 100;
  // Leaves out the last volume, which need not be full.
  for (uint32_t number = 3; number < folder_.Files().size(); ++number) {
    const auto name = ArchiveNameGenerator(u"a.ext").GenerateName(number);
    EXPECT_LE(folder_.Bytes(name).size(), uint64_t{kLimit});
    // Data lies in its file at the same offset within 512 bytes as in the archive: position 104
    // needs a data offset with remainder 104. The next position assumes a volume filled to the
    // limit, so one that ended early would show here in the following round.
    EXPECT_EQ(DataOffset(name) % 512, position % 512) << number;
    position += kLimit - DataOffset(name);
  }

  // A limit without room for any data makes no volumes.
  const FileMap before = folder_.Files();
  archive = Grow(600);
  EXPECT_EQ(Write(*archive, archive->size(), "x"), kRefused);
  EXPECT_EQ(folder_.Files(), before);
}

TEST_F(GrowingArchive, EndsVolumesAtTheAlignment) {
  // The sizes lie below, at and above the border. With 516 bytes before the data and 56 behind it,
  // 3524 would fill 4096 exactly; the file must still be larger, so it takes 8192.
  for (const size_t size : {1, 4096 - 516 - 56, 4096}) {
    auto archive = Grow();
    VolumeAlignmentRequest request;
    request.alignment = 4096;
    archive->control(request);
    EXPECT_EQ(Add(*archive, std::string(size, 'x')), 0u);
    archive.reset();
    const size_t file_size = folder_.Bytes(u"a2.ext").size();
    EXPECT_EQ(file_size % 4096, 0u);
    EXPECT_GT(file_size, 516 + size + 56);
    EXPECT_EQ(Content(folder_, u"a.ext").size(), 4 + size);
    // The next size must start again from the first volume alone.
    folder_.delete_file(u"a2.ext");
  }
}

TEST_F(GrowingArchive, GoesOnInTheLastAppendWhenAsked) {
  // Only volumes 1, 2 and 5 carry a table, so the last append consists of volumes 3 to 5 and
  // starts at position 8.
  folder_.Put(u"a2.ext", maker_.Next("two.", true));
  folder_.Put(u"a3.ext", maker_.Next("three.", false));
  folder_.Put(u"a4.ext", maker_.Next("four.", false));
  folder_.Put(u"a5.ext", maker_.Next("five.", true));
  const FileMap before = folder_.Files();
  auto archive = Grow(kNoLimit, true);
  EXPECT_EQ(Write(*archive, 7, "x"), kRefused);
  // Twelve characters cover "three.", "four." and the first letter of "five.", through three
  // volumes.
  EXPECT_EQ(Write(*archive, 8, "THREE.FOUR.F"), 0u);
  EXPECT_EQ(Add(*archive, "six."), 0u);
  archive.reset();
  EXPECT_EQ(Content(folder_, u"a.ext"), "one.two.THREE.FOUR.Five.six.");
  EXPECT_EQ(folder_.Files().size(), 5u);
  EXPECT_EQ(folder_.Bytes(u"a2.ext"), before.at(u"a2.ext"));

  // An append that fails deletes nothing that was there before.
  archive = Grow(kNoLimit, true);
  // Position 19 is the first letter in the fifth volume. It is changed without a flush.
  EXPECT_EQ(Write(*archive, 19, "y"), 0u);
  archive.reset();
  EXPECT_EQ(folder_.Files().size(), 5u);
}

// Stands for an owner who frees space when asked. It does not cancel, so the write is tried again
// with the larger budget.
class Helper : public ArchiveCallback {
 public:
  explicit Helper(fixtures::DiskState& disk) : disk_(disk) {}
  void GetNextVolumeName() override {
    EXPECT_TRUE(request.writing);
    EXPECT_EQ(request.volume_number, 2u);
    EXPECT_EQ(request.error.Code(), file_errors::kDiskFull.code);
    disk_.budget = 10'000;
  }

 private:
  fixtures::DiskState& disk_;
};

TEST_F(GrowingArchive, LetsItsOwnerMakeSpaceForAVolume) {
  // Less than one volume needs, as its data alone starts beyond byte 500.
  folder_.disk().budget = 100;
  std::unique_ptr<rio_file> archive;
  ASSERT_FALSE(CreateArchiveWriter(folder_, u"a.ext", std::make_unique<Helper>(folder_.disk()),
                                   kNoLimit, false, archive));
  EXPECT_EQ(Add(*archive, "two."), 0u);
  archive.reset();
  EXPECT_EQ(Content(folder_, u"a.ext"), "one.two.");
}

// --- Reserved data -------------------------------------------------------------------------------

class KeptChange : public GrowingArchive {
 protected:
  KeptChange() { folder_.Put(u"a2.ext", maker_.Next("two.", true)); }

  static void Reserve(rio_file& archive, std::string_view text, uint32_t alignment = 1) {
    const Bytes data = Text(text);
    ReservedDataRequest request;
    request.data = data;
    request.alignment = alignment;
    archive.control(request);
    EXPECT_FALSE(archive.has_error());
  }

  // Leaves a change behind that was never made final.
  void Interrupt(std::string_view data, std::string_view reserved) {
    const auto archive = Grow();
    PreserveRequest preserve;
    // Has to come before the write and the reserved data; otherwise they would not outlast the
    // archive object, which ends here without a flush.
    archive->control(preserve);
    EXPECT_EQ(Write(*archive, archive->size(), data), 0u);
    Reserve(*archive, reserved);
  }
};

TEST_F(KeptChange, IsTakenUpByTheNextOpening) {
  Interrupt("", "5byte");
  const Bytes side_file = folder_.Bytes(u"a$1.ext");
  // Stops the test before the reader could run past the end.
  ASSERT_EQ(side_file.size(), 81u);
  ByteReader reader(side_file);
  reader.Skip(28);
  // The block starts at 32 with the length of "5byte", then its 5 bytes, then a length of 24 and
  // as many bytes. The closing 37 is the sum of all this: 4 + 5 + 4 + 24.
  EXPECT_EQ(reader.Read<uint32_t>(), 32u);
  EXPECT_EQ(reader.Read<uint32_t>(), 5u);
  reader.Skip(5);
  EXPECT_EQ(reader.Read<uint32_t>(), 24u);
  reader.Skip(24);
  EXPECT_EQ(reader.Read<uint32_t>(), 37u);

  EXPECT_EQ(Content(folder_, u"a.ext"), "one.two.5byte");
  EXPECT_FALSE(folder_.Files().contains(u"a$1.ext"));
  // Also when the last step of writing it was lost, and with volumes that nobody finished.
  Interrupt("more.", "list");
  folder_.move(u"a$1.ext", u"a$2.ext");
  EXPECT_EQ(Content(folder_, u"a.ext"), "one.two.5bytemore.list");
  // Two finished volumes, one for "5byte", one for "more." and one for "list"; no side file is
  // left.
  EXPECT_EQ(folder_.Files().size(), 5u);
}

TEST_F(KeptChange, IsShownByAReaderThatChangesNothing) {
  Interrupt("more.", "list");
  const FileMap files = folder_.Files();
  // Built directly, because Content opens for writing and would take the change up.
  MultiFileArchiveReader reader(LoadArchive(folder_, u"a.ext"),
                                std::unique_ptr<rio_dir>(folder_.open_dir(u".")), nullptr);
  EXPECT_EQ(ReadAll(reader), "one.two.more.list");
  DismountRequest dismount;
  reader.control(dismount);
  EXPECT_EQ(ReadAll(reader), "one.two.more.list");
  EXPECT_EQ(folder_.Files(), files);
}

TEST_F(KeptChange, CountsOnlyWhenItIsSoundAndTheNewest) {
  const FileMap finished = folder_.Files();
  Interrupt("", "list");
  const Bytes side_file = folder_.Bytes(u"a$1.ext");

  // Each byte is changed in turn, and the file is cut at each length from 0 up. A damaged side
  // file must not count, nor make the opening fail.
  for (size_t position = 0; position < side_file.size(); ++position) {
    folder_.Restore(finished);
    folder_.Put(u"a$1.ext", side_file);
    folder_.Bytes(u"a$1.ext")[position] ^= 0x81;
    ASSERT_EQ(Content(folder_, u"a.ext"), "one.two.") << position;
    folder_.Bytes(u"a$1.ext") = Bytes(side_file.begin(), side_file.begin() + position);
    ASSERT_EQ(Content(folder_, u"a.ext"), "one.two.") << position;
  }

  // The file stayed when a later change became final.
  folder_.Restore(finished);
  // The temporary archive is closed at the end of this statement, before the old side file
  // returns. That file was made for two volumes and no longer fits an archive of three.
  EXPECT_EQ(Add(*Grow(), "three."), 0u);
  folder_.Put(u"a$1.ext", side_file);
  EXPECT_EQ(Content(folder_, u"a.ext"), "one.two.three.");
  EXPECT_FALSE(folder_.Files().contains(u"a$1.ext"));

  // Another archive's.
  MemoryDir other;
  other.Put(u"a.ext", VolumeMaker(2).Next("other", true));
  other.Put(u"a$1.ext", side_file);
  EXPECT_EQ(Content(other, u"a.ext"), "other");
  // A side file of a different archive is ignored and stays, while an outdated one of the same
  // archive is deleted.
  EXPECT_EQ(other.Bytes(u"a$1.ext"), side_file);
}

TEST_F(KeptChange, EndsWithAFlush) {
  auto archive = Grow();
  PreserveRequest preserve;
  archive->control(preserve);
  Reserve(*archive, "list");
  // A side file that stays is reported, though the next opening sees that it is out of date.
  folder_.disk().fail = [](const Access& access) {
    return access.operation == Operation::kDelete && access.name == u"a$1.ext"
               ? Common::Error(Here(), file_errors::kAccessDenied)
               : Common::Error();
  };
  // The error concerns the side file alone: "final" is in the archive, as the last check shows.
  EXPECT_EQ(Add(*archive, "final"), file_errors::kAccessDenied.code);
  folder_.disk().fail = nullptr;
  Reserve(*archive, "list");
  EXPECT_TRUE(folder_.Files().contains(u"a$1.ext"));
  EXPECT_EQ(Add(*archive, "."), 0u);
  EXPECT_FALSE(folder_.Files().contains(u"a$1.ext"));
  archive.reset();
  // The reserved "list" is missing, since a flush replaces it instead of adding it.
  EXPECT_EQ(Content(folder_, u"a.ext"), "one.two.final.");
}

TEST_F(KeptChange, StandsAtItsAlignment) {
  {
    const auto archive = Grow();
    PreserveRequest preserve;
    archive->control(preserve);
    Reserve(*archive, "list", 16);
  }
  Common::Error error;
  // The archive ends at 8, so eight zeros bring "list" to 16. ReadAll is used because Content
  // would drop them.
  EXPECT_EQ(ReadAll(*Open(folder_, u"a.ext", error)), "one.two." + std::string(8, '\0') + "list");
}

TEST_F(KeptChange, DeletesOnlyVolumesThatLieWhollyInARange) {
  folder_.Put(u"a3.ext", maker_.Next("three.", true));
  const auto archive = Grow();
  DeleteVolumesRequest range;
  range.start = 2;
  // The end is exclusive: "three." fills 8 to 13, so its volume is not wholly inside and stays.
  // "one." starts before 2 and stays too; "two.", at 4 to 7, goes.
  range.end = 13;
  archive->control(range);
  EXPECT_FALSE(archive->has_error());
  EXPECT_TRUE(folder_.Files().contains(u"a.ext"));
  EXPECT_FALSE(folder_.Files().contains(u"a2.ext"));
  EXPECT_TRUE(folder_.Files().contains(u"a3.ext"));
  EXPECT_EQ(Add(*archive, "four."), 0u);
  // Positions do not move when a volume is deleted; "three." is still at 8.
  EXPECT_EQ(Read(*archive, 8, 20), "three.four.");

  // An empty range holds no volume, which is reported as an error.
  range.start = range.end;
  archive->control(range);
  EXPECT_EQ(archive->take_error().Code(), file_errors::kDeleteFailed.code);
}

}  // namespace
}  // namespace backupmedia::testing
