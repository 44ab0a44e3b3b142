// The change journal's records, read from bytes as a volume answers them.
#include "file_access/usn_journal.h"

#include <gtest/gtest.h>

#include <cstring>
#include <deque>

#include "file_access/windows/winnt_dir.h"
#include "kernel/bytes.h"
#include "platform/last_error.h"

namespace {

using Bytes = std::vector<uint8_t>;

// Returns 0 when the steps throw nothing, so a test that expects an error code also fails when no
// error comes. Exceptions of other types pass through.
template <typename Steps>
uint32_t CodeOf(Steps steps) {
  try {
    steps();
  } catch (const Common::Error& error) {
    return error.Code();
  }
  return 0;
}

Bytes Numbers(std::initializer_list<int64_t> numbers) {
  Bytes bytes(8 * numbers.size());
  size_t at = 0;
  for (int64_t number : numbers) StoreLe(&bytes[at], number), at += 8;
  return bytes;
}

// A record of version 2, padded to 8 bytes.
Bytes Record(uint64_t file, int64_t usn, std::string_view name) {
  // Rounds up to the next multiple of 8: the name "a" needs 62 bytes, and (62 + 7) / 8 * 8 gives
  // 64.
  Bytes bytes((60 + 2 * name.size() + 7) / 8 * 8);
  StoreLe(&bytes[0], static_cast<uint32_t>(bytes.size()));
  StoreLe(&bytes[4], uint16_t{2});
  StoreLe(&bytes[8], file);
  // The parent follows from the file number, so a test can expect 1005 for file 5.
  StoreLe(&bytes[16], file + 1000);
  StoreLe(&bytes[24], usn);
  StoreLe(&bytes[40], uint32_t{0x100});
  StoreLe(&bytes[56], static_cast<uint16_t>(2 * name.size()));
  StoreLe(&bytes[58], uint16_t{60});
  // Sets just the low byte of each UTF-16 unit; the high byte is still zero from construction, so
  // names must be ASCII.
  for (size_t i = 0; i < name.size(); ++i) bytes[60 + 2 * i] = static_cast<uint8_t>(name[i]);
  return bytes;
}

// The position to go on from stands before the records, as the reader's next request must start
// there.
Bytes Batch(int64_t next, std::initializer_list<Bytes> records) {
  Bytes batch = Numbers({next});
  for (const Bytes& record : records) batch.insert(batch.end(), record.begin(), record.end());
  return batch;
}

// Answers requests in turn and remembers them; without an answer left, it fails.
class Volume {
 public:
  std::deque<Bytes> answers;
  std::vector<Bytes> requests;

  // The returned function holds a pointer to this object, so the Volume must outlive every use of
  // it.
  platform::VolumeControl control() {
    return [this](uint32_t, std::span<const uint8_t> input, std::span<uint8_t> output,
                  uint32_t& size) {
      requests.emplace_back(input.begin(), input.end());
      if (answers.empty()) {
        platform::SetLastError(platform::ERROR_INVALID_FUNCTION);
        return false;
      }
      // A copy, since pop_front destroys the element that a reference would point to.
      const Bytes answer = answers.front();
      answers.pop_front();
      size = static_cast<uint32_t>(std::min(answer.size(), output.size()));
      // An empty answer may have a null data(), which memcpy must not get even for zero bytes.
      if (size) std::memcpy(output.data(), answer.data(), size);
      return true;
    };
  }
};

// Journal 77 holds 100 to 500, of which what lies before 200 is no longer valid.
const Bytes kJournal = Numbers({77, 100, 500, 200, 1 << 30, 1 << 20, 1 << 10});

TEST(UsnJournal, GivesRecordsInOrderAndNewOnesLater) {
  Volume volume;
  volume.answers = {kJournal, Batch(350, {Record(5, 200, "a"), Record(6, 300, "longer name")}),
                    Batch(350, {}), Batch(500, {Record(7, 350, "")}), Batch(500, {})};
  const UsnJournal journal(volume.control());
  EXPECT_EQ(journal.data().id, 77u);
  // Starting at 0 means from the oldest valid record: the first read request below carries 200.
  UsnJournalReader reader = journal.CreateReader(0);
  const auto first = reader.next();
  ASSERT_TRUE(first);
  EXPECT_EQ(first->file, 5u);
  EXPECT_EQ(first->parent, 1005u);
  EXPECT_EQ(first->reason, 0x100u);
  EXPECT_EQ(reader.next()->name, u"longer name");
  // An empty batch that stays at 350 is a pause and not the end, so the next call asks the volume
  // again.
  EXPECT_FALSE(reader.next());
  EXPECT_EQ(reader.next()->usn, 350);
  EXPECT_FALSE(reader.next());
  // One query for the journal and four reads; the second record came out of the batch already
  // fetched.
  ASSERT_EQ(volume.requests.size(), 5u);
  EXPECT_EQ(LoadLe<int64_t>(&volume.requests[1][0]), 200);
  EXPECT_EQ(LoadLe<uint64_t>(&volume.requests[1][32]), 77u);
  EXPECT_EQ(LoadLe<int64_t>(&volume.requests[4][0]), 500);
  EXPECT_EQ(CodeOf([&] { reader.next(); }), file_errors::kNotSupported.code);
}

TEST(UsnJournal, TellsThatRecordsAreLost) {
  Volume volume;
  volume.answers = {kJournal, Batch(600, {Record(5, 250, "a")}), Batch(700, {})};
  const UsnJournal journal(volume.control());
  EXPECT_EQ(CodeOf([&] { journal.CreateReader(199); }), file_errors::kJournalDataMissing.code);
  // Position 201 is still valid, but the first record there is at 250. The gap is reported once,
  // then the record itself is given.
  UsnJournalReader reader = journal.CreateReader(201);
  EXPECT_EQ(CodeOf([&] { reader.next(); }), file_errors::kJournalEntryNotFound.code);
  EXPECT_EQ(reader.next()->usn, 250);  // what is there can still be had
  // This batch is empty yet moves on from 600 to 700, so it counts as a loss and not as a pause.
  EXPECT_EQ(CodeOf([&] { reader.next(); }), file_errors::kJournalEntryNotFound.code);
}

TEST(UsnJournal, RefusesDamagedRecords) {
  const Bytes sound = Record(5, 200, "name");
  std::vector<Bytes> answers = {{}, Bytes(7), Batch(300, {Bytes(3)})};
  // The sound record has 72 bytes. Its length becomes 0, which would not advance, 59, which is
  // less than the header, or 73, which is past the end. A name of 14 bytes would end at 74, and
  // one that starts at 72 lies outside.
  for (const auto& [offset, value] : {std::pair{0, 0}, {0, 59}, {0, 73}, {56, 14}, {58, 72}}) {
    Bytes damaged = sound;
    StoreLe(&damaged[offset], static_cast<uint16_t>(value));
    answers.push_back(Batch(300, {damaged}));
  }
  for (const Bytes& answer : answers) {
    Volume volume;
    // The answer is queued twice because the reader and the lookup each take one from the same
    // volume.
    volume.answers = {kJournal, answer, answer};
    const UsnJournal journal(volume.control());
    UsnJournalReader reader = journal.CreateReader(0);
    EXPECT_EQ(CodeOf([&] { reader.next(); }), file_errors::kFileCorrupted.code);
    const FileRecordInfoReader files(volume.control());
    EXPECT_EQ(CodeOf([&] { files.Lookup(5); }), file_errors::kFileCorrupted.code);
  }
  Volume volume;
  // The journal's seven numbers take 56 bytes, so this answer is one byte short.
  volume.answers = {Bytes(55)};
  EXPECT_EQ(CodeOf([&] { UsnJournal journal(volume.control()); }),
            file_errors::kFileCorrupted.code);
}

TEST(FileRecordInfoReader, FindsTheFileOfANumber) {
  Volume volume;
  volume.answers = {Batch(0, {Record(5, 0, "five")}), Batch(0, {Record(6, 0, "six")}),
                    Batch(0, {})};
  const FileRecordInfoReader files(volume.control());
  const FileRecordInfoReader::Info info = files.Lookup(5);
  EXPECT_EQ(info.name, u"five");
  EXPECT_EQ(info.parent, 1005u);
  // The volume answers with file 6 here, and a record of another number must not pass for file 5.
  // The call after it gets no record at all.
  EXPECT_EQ(CodeOf([&] { files.Lookup(5); }), file_errors::kJournalEntryNotFound.code);
  EXPECT_EQ(CodeOf([&] { files.Lookup(5); }), file_errors::kJournalEntryNotFound.code);
}

TEST(UsnJournal, FoldersHereHaveNone) {
  winnt_dir folder(u"C:\\");
  ChangeJournalRequest journal;
  folder.control(journal);
  EXPECT_EQ(folder.take_error().Code(), file_errors::kNotSupported.code);
  EXPECT_FALSE(journal.journal);
  // A folder that does not exist is reported as such, before the question whether it supports the
  // request.
  winnt_dir missing(u"C:\\missing\\");
  FileRecordRequest files;
  missing.control(files);
  EXPECT_EQ(missing.take_error().Code(), file_errors::kNotFound.code);
}

}  // namespace
