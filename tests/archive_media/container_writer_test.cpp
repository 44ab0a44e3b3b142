/*
 * Applies the same changes to an archive behind the container writer and to a plain byte vector,
 * then compares the two. The container file lies in a folder in memory. The writer itself shows
 * changes that are not flushed yet, while a new reader on a copy of the file sees the stored bytes
 * alone. A hook and a budget on the memory disk record operations or make them fail, so that a
 * flush can be broken off at chosen places. Further tests check who may have the file open
 * together and what follows the highest sequence number.
 */
#include "archive_media/container/container_writer.h"

#include <gtest/gtest.h>

#include <functional>
#include <random>

#include "archive_media/archive_media.h"
#include "file_access/control_requests.h"
#include "tests/fixtures/container_image.h"
#include "tests/fixtures/memory_dir.h"

namespace backupmedia {
namespace {

using fixtures::Access;
using fixtures::MemoryDir;
using fixtures::Operation;

using Bytes = std::vector<uint8_t>;

constexpr std::u16string_view kName = u"arc.ext";

// Moves the archive's position, so whoever writes afterwards has to seek first. The error is taken
// only when the expectation fails, because gtest evaluates the streamed message in that case
// alone.
Bytes ReadAll(ri_file& archive) {
  Bytes data(archive.size());
  archive.rewind();
  ReadExact(archive, data.data(), data.size());
  EXPECT_FALSE(archive.has_error()) << std::hex << archive.take_error().Code();
  return data;
}

// gtest builds a new fixture for each test: each one starts with an empty archive and, as the seed
// is fixed, with the same random numbers in every run.
class ContainerWriterTest : public testing::Test {
 protected:
  ContainerWriterTest() { folder.Put(kName, fixtures::ContainerImage({}, {}, 3)); }

  // Can return null, since a failed expectation does not end the test. It passes on `exclusive`,
  // so a test that wants readers beside the writer clears that member first.
  std::unique_ptr<rio_file> OpenWriter(std::unique_ptr<ArchiveCallback> callback = nullptr) {
    std::unique_ptr<rio_file> writer;
    EXPECT_EQ(OpenContainerWriter(folder, kName, std::move(callback), exclusive, writer).Code(),
              0u);
    return writer;
  }

  // What a reader finds who opens the file as it is now.
  Bytes Stored() { return Stored(file()); }
  // The copy lies in a folder of its own, where the locks of an open writer do not count and its
  // cache cannot help. A container that cannot be opened throws, which fails the test; an ASSERT
  // is not possible in a function that returns a value.
  static Bytes Stored(Bytes file) {
    MemoryDir copy;
    copy.Put(kName, std::move(file));
    std::unique_ptr<ri_file> reader;
    if (Common::Error error = CreateContainerArchive(copy, kName, nullptr, true, reader)) {
      throw error;
    }
    return ReadAll(*reader);
  }

  Bytes& file() { return folder.Bytes(kName); }

  MemoryDir folder;
  bool exclusive = true;
  std::mt19937 random{3};
};

// One random change to `archive` and to `expected`. Sizes stay around `size`.
void Change(rio_file& archive, Bytes& expected, std::mt19937& random, uint64_t size) {
  // May lie up to 1999 bytes behind `size`, so that writes leave gaps and discards run past the
  // end.
  const uint64_t position = random() % (size + 2000);
  const uint64_t length = random() % 3 == 0 ? random() % 60'000 : random() % 700;
  switch (random() % 10) {
    case 0: {
      archive.set_size(position);
      expected.resize(position);
      break;
    }
    // Only whole sectors of 512 bytes become zeros. With position 1000 and length 2000, `from` is
    // 1024 and `to` is 2560; with position 100 and length 300, `from` is 512 and `to` is 0, and
    // nothing changes. Neither goes past the end, as a discard does not alter the size.
    case 1: {
      DiscardRangeRequest request;
      request.offset = position;
      request.length = length;
      archive.control(request);
      const uint64_t from = std::min<uint64_t>((position + 511) / 512 * 512, expected.size());
      const uint64_t to = std::min<uint64_t>((position + length) / 512 * 512, expected.size());
      if (from < to) std::fill(expected.begin() + from, expected.begin() + to, 0);
      break;
    }
    default: {
      // The value is never 0, so written data differs from gaps and from discarded sectors.
      const Bytes data(length, static_cast<uint8_t>(1 + random() % 255));
      archive.seek_set(position);
      WriteExact(archive, data.data(), data.size());
      // An empty write behind the end must not make the archive grow. For the same reason the copy
      // below starts at begin() then: an iterator at `position` could lie outside the vector.
      if (length > 0 && expected.size() < position + length) expected.resize(position + length);
      std::ranges::copy(data, expected.begin() + (length > 0 ? position : 0));
    }
  }
}

// A change that waits in the cache until the flush.
void Overwrite(rio_file& archive, Bytes& expected, uint8_t value) {
  const Bytes data(30'000, value);
  archive.seek_set(1234);
  WriteExact(archive, data.data(), data.size());
  expected.resize(std::max<size_t>(expected.size(), 1234 + data.size()));
  std::ranges::copy(data, expected.begin() + 1234);
}

TEST_F(ContainerWriterTest, HoldsWhatWasWritten) {
  Bytes expected;
  for (int session = 0; session < 6; ++session) {
    // Each session begins with a new writer, which has to find the state that the last one
    // flushed.
    const auto writer = OpenWriter();
    ASSERT_EQ(ReadAll(*writer), expected);
    for (int i = 0; i < 150; ++i) {
      Change(*writer, expected, random, 300'000);
      ASSERT_FALSE(writer->has_error()) << std::hex << writer->take_error().Code();
      ASSERT_TRUE(i % 10 != 0 || ReadAll(*writer) == expected);
      if (i % 25 == 0) writer->flush();
    }
    writer->flush();
    ASSERT_FALSE(writer->has_error()) << std::hex << writer->take_error().Code();
  }
  EXPECT_EQ(Stored(), expected);
  // Freed blocks are used again: data and maps of two states, and what lies between them.
  EXPECT_LT(file().size(), 2'000'000u);
}

// Data larger than the cache, and a tree of maps that is larger than the header block.
TEST_F(ContainerWriterTest, WritesLargeAndScatteredData) {
  const auto writer = OpenWriter();
  Bytes expected(20'000'000);
  // The sector number is mixed in, so neighbouring sectors differ and a misplaced one is noticed:
  // byte 0 gives 0, byte 512 gives 1.
  for (size_t i = 0; i < expected.size(); ++i) expected[i] = static_cast<uint8_t>(i >> 9 ^ i);
  WriteExact(*writer, expected.data(), expected.size());
  writer->flush();
  for (int i = 0; i < 1000; ++i) {
    const uint64_t position = random() % expected.size();
    expected[position] = 0;
    writer->seek_set(position);
    WriteExact(*writer, &expected[position], 1);
  }
  writer->flush();
  EXPECT_EQ(ReadAll(*writer), expected);
  EXPECT_EQ(Stored(), expected);
}

// Whatever reached the disk when the power went, the archive is in its old or its new state. Only
// flushed writes are sure to be there; any one of the others may be, too.
TEST_F(ContainerWriterTest, PowerCutLeavesTheOldOrTheNewState) {
  Bytes expected;
  {
    const auto writer = OpenWriter();
    for (int i = 0; i < 40; ++i) Change(*writer, expected, random, 60'000);
    writer->flush();
  }

  // What is certain to be on the disk: the file as it was at the last flush.
  Bytes flushed = file();
  std::vector<Bytes> possible;  // files after a power cut
  Access last{Operation::kFlush, {}};
  // The disk calls this before it carries out an operation. A write is therefore only remembered,
  // and evaluated at the next access, when its bytes are in the file. Each cut is the flushed file
  // plus that single write, as if the others since the flush had been lost.
  folder.disk().fail = [&](const Access& access) {
    const Bytes& now = file();
    if (last.operation == Operation::kWrite) {
      Bytes cut = flushed;
      cut.resize(std::max<size_t>(cut.size(), last.offset + last.count));
      std::copy_n(now.begin() + last.offset, last.count, cut.begin() + last.offset);
      possible.push_back(std::move(cut));
      // Marks the write as dealt with. This has to come before `flushed` is renewed, or the cut
      // would already contain the other writes.
      last.operation = Operation::kSeek;
    }
    if (access.operation == Operation::kFlush) flushed = now;
    if (access.operation == Operation::kWrite) last = access;
    return Common::Error();
  };

  const auto writer = OpenWriter();
  for (int commit = 0; commit < 8; ++commit) {
    const Bytes previous = expected;
    for (int i = 0; i < 10; ++i) Change(*writer, expected, random, 60'000);
    // Drops the cuts that opening and changing the archive have produced; those collected during
    // the flush are judged.
    possible.clear();
    writer->flush();
    ASSERT_FALSE(writer->has_error());

    int new_states = 0;
    for (Bytes& bytes : possible) {
      const Bytes data = Stored(std::move(bytes));
      ASSERT_TRUE(data == previous || data == expected);
      if (data == expected) ++new_states;
    }
    // Without a cut that shows the new state, the loop above would prove nothing about the moment
    // of the change.
    EXPECT_GT(new_states, 0);
  }
}

// A full disk at every place in turn: the stored state stays, and once there is room the same
// writer stores everything.
TEST_F(ContainerWriterTest, FullDiskLosesNothing) {
  Bytes stored;
  {
    const auto writer = OpenWriter();
    for (int i = 0; i < 20; ++i) Change(*writer, stored, random, 20'000);
    writer->flush();
  }
  const MemoryDir::FileMap before = folder.Files();

  int failures = 0;
  for (uint64_t budget = 0;; budget += 1100) {
    folder.Restore(before);
    Bytes expected = stored;
    const auto writer = OpenWriter();
    Overwrite(*writer, expected, 1);
    // Set after the archive was opened and changed, so that the flush is what runs out of room.
    folder.disk().budget = budget;
    writer->flush();
    folder.disk().budget = ~uint64_t{0};
    if (!writer->has_error()) break;

    ++failures;
    ASSERT_EQ(writer->take_error().Code(), file_errors::kDiskFull.code);
    ASSERT_EQ(ReadAll(*writer), expected);
    writer->flush();
    ASSERT_FALSE(writer->has_error()) << std::hex << writer->take_error().Code();
    ASSERT_EQ(ReadAll(*writer), expected);
  }
  // More than 20 failures mean that a budget of 20 * 1100 = 22,000 was still too small, so the
  // disk was full at many different places of the flush.
  EXPECT_GT(failures, 20);
}

// The same for any operation that fails, with the file looked at before the next try.
TEST_F(ContainerWriterTest, FailedOperationLosesNothing) {
  Bytes stored;
  {
    const auto writer = OpenWriter();
    for (int i = 0; i < 20; ++i) Change(*writer, stored, random, 20'000);
    writer->flush();
  }
  const MemoryDir::FileMap before = folder.Files();

  int failing = 0;
  // Round n lets operation n of the flush fail, counted from 0. The loop ends with the first round
  // in which the flush reports no error, and that round is counted in `failing`, too.
  for (bool failed = true; failed; ++failing) {
    folder.Restore(before);
    Bytes expected = stored;
    const auto writer = OpenWriter();
    Overwrite(*writer, expected, 1);
    int operation = 0;
    folder.disk().fail = [&](const Access&) {
      return operation++ == failing ? Common::Error(Here(), file_errors::kWriteFailed)
                                    : Common::Error();
    };
    writer->flush();
    folder.disk().fail = nullptr;
    failed = writer->has_error();
    writer->take_error();

    const Bytes now = Stored();
    // Both are right: the failure may come before or after the new state has become valid.
    ASSERT_TRUE(now == stored || now == expected) << failing;

    // Another value in the same range, so that data of the failed flush cannot pass for that of
    // the second.
    Overwrite(*writer, expected, 2);
    writer->flush();
    ASSERT_FALSE(writer->has_error()) << std::hex << writer->take_error().Code();
    ASSERT_EQ(Stored(), expected) << failing;
  }
  EXPECT_GE(failing, 6);
}

TEST_F(ContainerWriterTest, ReadersKeepTheirState) {
  exclusive = false;
  Bytes expected;
  const auto writer = OpenWriter();
  for (int i = 0; i < 20; ++i) Change(*writer, expected, random, 30'000);
  writer->flush();

  std::unique_ptr<ri_file> reader;
  // Opened between two flushes, it has to go on showing this state while the writer stores 21
  // newer ones.
  ASSERT_FALSE(CreateContainerArchive(folder, kName, nullptr, exclusive, reader));
  const Bytes old = expected;
  for (int i = 0; i < 100; ++i) {
    Change(*writer, expected, random, 30'000);
    if (i % 5 == 0) writer->flush();
  }
  writer->flush();
  EXPECT_EQ(ReadAll(*reader), old);
  EXPECT_EQ(Stored(), expected);

  std::unique_ptr<rio_file> second;
  EXPECT_EQ(OpenContainerWriter(folder, kName, nullptr, false, second).Code(),
            file_errors::kLockFailed.code);
}

// A writer would give the blocks that an exclusive reader knows to other data.
TEST_F(ContainerWriterTest, ExclusiveReadersAndWritersKeepEachOtherOut) {
  constexpr uint32_t kLocked = file_errors::kLockFailed.code;
  std::unique_ptr<ri_file> readers[2];
  std::unique_ptr<rio_file> writer;
  for (auto& reader : readers) {
    EXPECT_FALSE(CreateContainerArchive(folder, kName, nullptr, true, reader));
  }
  EXPECT_EQ(OpenContainerWriter(folder, kName, nullptr, false, writer).Code(), kLocked);

  for (auto& reader : readers) reader.reset();
  EXPECT_FALSE(OpenContainerWriter(folder, kName, nullptr, false, writer));
  EXPECT_EQ(CreateContainerArchive(folder, kName, nullptr, true, readers[0]).Code(), kLocked);
}

TEST_F(ContainerWriterTest, SequenceNumbersBeginAnew) {
  // The higher number is the last one that fits in 32 bits. Three flushes go beyond it, and after
  // each one a new reader must still pick the newest state; the fill value tells which one it got.
  file() = fixtures::ContainerImage({.sequence = 0xfffffffe}, {.sequence = 0xffffffff}, 3);
  const auto writer = OpenWriter();
  for (uint8_t i = 1; i < 4; ++i) {
    const Bytes data(1000, i);
    writer->rewind();
    WriteExact(*writer, data.data(), data.size());
    writer->flush();
    EXPECT_EQ(Stored(), data);
  }
}

}  // namespace
}  // namespace backupmedia
