/*
 * Runs a disk redirector over an in-memory disk and side file and compares what it returns with a
 * plain array of expected bytes. The fixture keeps the side file's content and the write budget
 * outside the redirector, so a test can destroy one, look at the bytes it left and open the next
 * on them. The table in the side file is decoded here a second time, apart from the redirector's
 * own code. The tests cover random work with a disk that runs full, the exact size of a commit,
 * and damaged side files.
 */
#include "mount/redirecting_disk.h"

#include <gtest/gtest.h>

#include <random>

#include "kernel/bytes.h"
#include "tests/fixtures/memory_file.h"
#include "tests/fixtures/recording_disk.h"

namespace {

using Fdisk::IoOperation;
using Kernel::Zar::Mount::MakeSimpleDiskRedirector;
using Kernel::Zar::Mount::SimpleDiskRedirector;

constexpr uint64_t kSectors = 64;
constexpr uint64_t kSectorSize = 512;
constexpr uint64_t kUnlimited = ~uint64_t{0};

// A disk full of ones, and a side file that outlives the redirector.
struct Fixture {
  // Shared with the memory file that Open makes. Tests lower its budget to make writes to the side
  // file fail.
  std::shared_ptr<fixtures::DiskState> state = std::make_shared<fixtures::DiskState>();
  std::shared_ptr<fixtures::MemoryContent> side = std::make_shared<fixtures::MemoryContent>();

  // The disk is new and full of ones at each call. What an earlier redirector took in can
  // therefore come back only from the side file.
  std::unique_ptr<SimpleDiskRedirector> Open() {
    auto disk = std::make_unique<fixtures::RecordingDisk>(kSectors);
    disk->Write(0, std::vector<uint8_t>(kSectors * kSectorSize, 1));
    return MakeSimpleDiskRedirector(
        std::move(disk), std::make_unique<fixtures::MemoryFile>(state, side, u"side", true, false));
  }

  // What a mounter sees: the disk with the side file's table laid over it.
  std::vector<uint8_t> LaidOver() const {
    // The side file ends in 16 bytes: the table's size, then a zero. The table lies right before
    // them in entries of 24 bytes: place on the disk, length, place in the side file, all in
    // bytes. With one sector stored the file has 552 bytes, so the size is read at 536 and the
    // table starts at 552 - 16 - 24 = 512. The file must have been committed, since at least those
    // 16 bytes are read.
    std::vector<uint8_t> bytes(kSectors * kSectorSize, 1);
    const std::vector<uint8_t>& file = side->bytes;
    const auto table_size = LoadLe<uint64_t>(&file[file.size() - 16]);
    EXPECT_EQ(LoadLe<uint64_t>(&file[file.size() - 8]), 0u);
    for (uint64_t i = file.size() - 16 - table_size; i < file.size() - 16; i += 24) {
      std::memcpy(&bytes[LoadLe<uint64_t>(&file[i])], &file[LoadLe<uint64_t>(&file[i + 16])],
                  LoadLe<uint64_t>(&file[i + 8]));
    }
    return bytes;
  }
};

// The buffer's size sets the sector count, so it has to be a multiple of 512.
Common::Error Io(SimpleDiskRedirector& disk, IoOperation operation, uint64_t position,
                 std::vector<uint8_t>& bytes) {
  Common::Error status;
  disk.Io(status, operation, position, bytes.data(), bytes.size() / kSectorSize);
  return status;
}

Common::Error Commit(SimpleDiskRedirector& disk) {
  std::vector<uint8_t> nothing;
  return Io(disk, IoOperation::kCommit, 0, nothing);
}

// `expected` is the model: it changes only when a write reports success. A write that fails for
// lack of room must leave the old bytes readable.
TEST(RedirectingDisk, ReadsLikeTheDiskThatWasWritten) {
  Fixture fixture;
  std::vector<uint8_t> expected(kSectors * kSectorSize, 1);
  std::mt19937 random(1);
  auto disk = fixture.Open();
  for (int step = 0; step < 5000; ++step) {
    const uint64_t position = random() % kSectors;
    // From no sector up to all that remain behind the position: at position 60 that is 0 to 4
    // sectors.
    std::vector<uint8_t> bytes(random() % (kSectors - position + 1) * kSectorSize);
    const bool disk_full = random() % 8 == 0;
    // About one step in eight gets a budget between nothing and the size of its data, so a write
    // can run out of room in the middle.
    fixture.state->budget = disk_full ? random() % (bytes.size() + 1) : kUnlimited;
    switch (random() % 8) {
      case 0:
        // The result is ignored because the budget may be too small for the table. The steps that
        // follow show whether a failed commit did harm.
        Commit(*disk);
        break;
      case 1:
        // The destructor has no way to report an error, and LaidOver needs a complete table, so
        // this commit gets all the room it wants.
        fixture.state->budget = kUnlimited;
        disk.reset();  // commits
        ASSERT_EQ(fixture.LaidOver(), expected);
        disk = fixture.Open();
        break;
      case 2:
      case 3:
      case 4: {
        for (uint8_t& byte : bytes) byte = static_cast<uint8_t>(random());
        if (!Io(*disk, IoOperation::kWrite, position, bytes)) {
          std::copy(bytes.begin(), bytes.end(), expected.begin() + position * kSectorSize);
        }
        break;
      }
      default:
        // Reads have to succeed even in steps with a tiny budget.
        ASSERT_FALSE(Io(*disk, IoOperation::kRead, position, bytes));
        ASSERT_TRUE(
            std::equal(bytes.begin(), bytes.end(), expected.begin() + position * kSectorSize));
    }
  }
}

TEST(RedirectingDisk, WritesOneTableAndReportsWhenItCannot) {
  Fixture fixture;
  auto disk = fixture.Open();
  EXPECT_FALSE(Commit(*disk));
  EXPECT_FALSE(Commit(*disk));
  // Without data a commit leaves just the 16 closing bytes, all zero. The second commit must not
  // append another set.
  EXPECT_EQ(fixture.side->bytes, std::vector<uint8_t>(16));

  std::vector<uint8_t> sector(kSectorSize, 7);
  EXPECT_FALSE(Io(*disk, IoOperation::kWrite, 3, sector));
  // One entry and the closing bytes take 24 + 16 = 40 bytes, so any room from 0 to 39 has to fail,
  // and the sector has to survive all those attempts.
  for (uint64_t room = 0; room < 40; ++room) {
    fixture.state->budget = room;
    EXPECT_EQ(Commit(*disk).Code(), 0x40003u) << room;
  }
  fixture.state->budget = 40;
  EXPECT_FALSE(Commit(*disk));
  // 512 bytes of data and 40 of table: neither the first empty commits nor the failed ones have
  // left anything in between.
  EXPECT_EQ(fixture.side->bytes.size(), kSectorSize + 40);
  EXPECT_EQ(fixture.LaidOver()[3 * kSectorSize], 7);
}

TEST(RedirectingDisk, NeverWritesToAFileThatIsNoSideFile) {
  Fixture fixture;
  auto disk = fixture.Open();
  std::vector<uint8_t> sector(kSectorSize, 7);
  // Sectors 5 and 9 are no neighbours, so the table needs an entry for each.
  for (uint64_t position : {5, 9}) Io(*disk, IoOperation::kWrite, position, sector);
  disk.reset();
  const std::vector<uint8_t> good = fixture.side->bytes;

  std::vector<uint8_t> half_a_sector = good;
  // An entry's length starts at its byte 8, so this is the second byte of the length. 512 is
  // 0x200, and halving that byte from 2 to 1 makes it 256, which is no whole sector.
  half_a_sector[good.size() - 16 - 24 + 9] /= 2;  // the length of the last entry
  fixture.side->bytes = half_a_sector;
  EXPECT_TRUE(Io(*fixture.Open(), IoOperation::kRead, 0, sector));

  std::mt19937 random(2);
  for (int i = 0; i < 3000; ++i) {
    std::vector<uint8_t> bad = good;
    // Even rounds cut the file short by at least one byte and leave at least one; odd rounds keep
    // its length.
    if (i % 2 == 0) bad.resize(1 + random() % (good.size() - 1));
    // Flips one bit among the last 64 bytes, which in the uncut file are exactly two entries and
    // the closing bytes (48 + 16). The minimum keeps the index inside files that were cut shorter.
    bad[bad.size() - 1 - random() % std::min<size_t>(bad.size(), 64)] ^= 1 << random() % 8;
    fixture.side->bytes = bad;
    disk = fixture.Open();
    std::vector<uint8_t> bytes(kSectors * kSectorSize);
    const bool refused = static_cast<bool>(Io(*disk, IoOperation::kRead, 0, bytes));
    // Some damage still gives a valid table, so refusal itself is not demanded. Reading and
    // committing must agree about it, though.
    EXPECT_EQ(refused, static_cast<bool>(Commit(*disk)));
    disk.reset();
    // Compared after the redirector is gone, because its end commits too. The file has to stay as
    // it was whether it was refused or not.
    EXPECT_EQ(fixture.side->bytes, bad);
  }
}

}  // namespace
