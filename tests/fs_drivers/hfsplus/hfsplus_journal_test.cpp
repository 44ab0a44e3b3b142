/*
 * Checks that the HFS+ driver reads through transactions still waiting in the journal, stores them
 * in place with its first change, and logs its own changes in a form that others can replay.
 * JournalWriter puts transactions straight on the disk, and a driver mounted afterwards has to
 * find them. The writer and the drivers share nothing but the disk, so transactions are added
 * before a driver changes the journal. Later tests make single writes or commits of the driver
 * fail and look at the disk after each write.
 */
#include <gtest/gtest.h>

#include <array>

#include "fs_formats/hfsplus/journal.h"
#include "kernel/bytes.h"
#include "tests/fixtures/code_of.h"
#include "tests/fixtures/hfsplus_volume.h"
#include "tests/fixtures/memory_disk.h"

namespace {

using fixtures::CodeOf;
using Bytes = std::vector<uint8_t>;

constexpr uint64_t kSector = 512;
constexpr uint64_t kListSize = 4096;

// Each step mixes the shifted sum with the sum plus the byte, and the result is inverted at the
// end. The bytes 1, 2 give 1, then 0x100 ^ 3 = 0x103, and so 0xfffffefc. A structure that holds
// its own checksum must have that field zero while it is summed.
uint32_t Checksum(std::span<const uint8_t> bytes) {
  uint32_t value = 0;
  for (const uint8_t byte : bytes) value = (value << 8) ^ (value + byte);
  return ~value;
}

// Writes transactions into the empty journal of a volume, as another system would.
class JournalWriter {
 public:
  struct Block {
    Block(uint64_t first, uint32_t count, char value)
        : Block(first, Bytes(count * kSector, static_cast<uint8_t>(value))) {}
    // The content must be a whole number of 512-byte sectors, because Append() copies full sectors
    // out of the buffer.
    Block(uint64_t first, Bytes bytes) : sector(first), content(std::move(bytes)) {}

    // Counted in the sectors of the volume's own disk, which are not always 512 bytes long.
    uint64_t sector;
    Bytes content;
  };

  // Finds the journal by way of the volume header at byte 1024 and the info block it names. start
  // is a byte offset into the journal, a multiple of kSector and below the journal's size.
  // Finish() then stores the same value as the end, which leaves the journal empty.
  JournalWriter(fixtures::RecordingDisk& disk, uint64_t start) : disk_(disk), end_(start) {
    const Bytes header = disk.Read(2, 1);
    const auto info_block = hfsplus::volume_header::kJournalInfoBlock.Get(&header[0]);
    // Allocation blocks are taken to be 4096 bytes, thus 8 sectors of 512.
    const Bytes info = disk.Read(uint64_t{info_block} * 8, 1);
    first_ = hfsplus::journal_info::kOffset.Get(&info[0]) / kSector;
    size_ = hfsplus::journal_info::kJournalSize.Get(&info[0]);
    header_ = disk.Read(first_, 1);
    StoreLe(&header_[8], start);
    Finish();
  }

  // Appends the list, then the contents of all blocks in the same order, and moves the header's
  // end last. With spoil_last the checksum of the last block is off by one bit, so that its
  // contents look as if they had never fully arrived.
  void Add(const std::vector<Block>& blocks, bool spoil_last = false) {
    Bytes list(kListSize);
    // The count includes the first entry, at byte 16, which describes no block. Two blocks are
    // stored as 3, and their entries start at bytes 32 and 48.
    StoreLe(&list[2], static_cast<uint16_t>(blocks.size() + 1));
    StoreLe(&list[12], uint32_t{1});
    Bytes contents;
    for (size_t i = 0; i < blocks.size(); ++i) {
      const Bytes& content = blocks[i].content;
      contents.insert(contents.end(), content.begin(), content.end());
      uint8_t* const entry = &list[16 * (i + 2)];
      StoreLe(entry, blocks[i].sector);
      StoreLe(entry + 8, static_cast<uint32_t>(content.size()));
      StoreLe(entry + 12, Checksum(content) ^ (spoil_last && i + 1 == blocks.size()));
    }
    StoreLe(&list[4], static_cast<uint32_t>(list.size() + contents.size()));
    // Covers the first 32 bytes only, so it comes after the count and the size, while its own
    // field is still zero. The entries of the blocks lie behind it and are not covered.
    StoreLe(&list[8], Checksum(std::span(list).first(32)));
    Append(list);
    Append(contents);
    Finish();
  }

  // Changes a field of the header, or of the last transaction's list.
  template <typename T>
  void SetHeader(size_t offset, T value) {
    // The header gets a valid checksum again, so a refusal comes from the field itself. The
    // changed value also stays in header_ and returns with every later store until it is set back.
    StoreLe(&header_[offset], value);
    StoreHeader();
  }
  template <typename T>
  void SetList(uint64_t list, size_t offset, T value) {
    // list is the byte offset of the list within the journal. Only its first sector is loaded, so
    // offset must lie below 512.
    Bytes sector = disk_.Read(first_ + list / kSector, 1);
    StoreLe(&sector[offset], value);
    StoreLe(&sector[8], uint32_t{0});
    StoreLe(&sector[8], Checksum(std::span(sector).first(32)));
    disk_.Write(first_ + list / kSector, sector);
  }

  // first() is a sector number but size() is in bytes, so callers divide the latter by kSector
  // before they compare the two.
  uint64_t first() const { return first_; }
  uint64_t size() const { return size_; }
  bool IsEmpty() const {
    // Read from the disk and not from header_, since a driver moves start and end without the
    // writer knowing.
    const Bytes header = disk_.Read(first_, 1);
    return LoadLe<uint64_t>(&header[8]) == LoadLe<uint64_t>(&header[16]);
  }

 private:
  void Append(const Bytes& bytes) {
    for (size_t i = 0; i < bytes.size(); i += kSector) {
      disk_.Write(first_ + end_ / kSector, {&bytes[i], &bytes[i] + kSector});
      end_ += kSector;
      // The ring goes on behind the header, whose size is at byte 40. Testing for equality is
      // enough because end_ advances by one sector at a time, and so the end is never stored as
      // size_ itself.
      if (end_ == size_) end_ = LoadLe<uint32_t>(&header_[40]);
    }
  }
  void Finish() {
    StoreLe(&header_[16], end_);
    StoreHeader();
  }
  void StoreHeader() {
    StoreLe(&header_[36], uint32_t{0});
    // The sum ends before byte 44, so the transaction number stored there can change without
    // affecting it.
    StoreLe(&header_[36], Checksum(std::span(header_).first(44)));
    disk_.Write(first_, header_);
  }

  fixtures::RecordingDisk& disk_;
  uint64_t first_ = 0;  // sector
  uint64_t size_ = 0;
  uint64_t end_;
  // The writer's own copy of the header. It is not read again, so storing it after a driver has
  // used the journal would bring back the old start and end.
  Bytes header_;
};

// A file of 24 sectors, which the journals change.
class HfsPlusJournal : public testing::Test {
 protected:
  // The driver is gone when this returns, so each test mounts the volume anew. home is where the
  // first extent starts, and the tests count on all 24 sectors following it.
  void SetUp() override {
    const auto driver = volume.Mount();
    const auto file = driver->GetDirectoryObject(0)->CreateFile(u"file");
    const std::string text(24 * kSector, 'a');
    file->Write(text.data(), 0, text.size());
    home = file->GetExtent(0).first;
  }

  // One letter for each sector.
  static std::string Letters(hfsplus::HFSPlusDriver& driver) {
    const auto file = driver.GetDirectoryObject(0)->OpenFileByName(u"file");
    std::string text(file->GetSize(), 0), letters;
    file->Read(text.data(), 0, text.size());
    // Takes the first byte of each sector, so a change further inside a sector does not show.
    for (size_t i = 0; i < text.size(); i += kSector) letters += text[i];
    return letters;
  }

  // 20 MiB are 40960 sectors. Tests that start near the ring's end also rely on a journal of 8
  // MiB.
  fixtures::HfsPlusVolume volume{20 << 20, "--journal"};
  uint64_t home = 0;
};

TEST_F(HfsPlusJournal, NewestCopiesAreSeenAndStoredWithTheFirstChange) {
  // Near its end, so that the second transaction goes on at the start.
  JournalWriter journal(volume.disk(), (8 << 20) - 2 * kListSize);
  // The list and the first eight sectors fill the last 8192 bytes, and the ninth sector wraps
  // round to the start of the ring.
  journal.Add({{home, 8, 'b'}, {home + 16, 1, 'b'}});
  // The later copy wins where both transactions hold a sector, here home + 4 to home + 7. A home
  // of all ones marks a block to be skipped, so the x must appear nowhere.
  journal.Add({{home + 4, 8, 'c'}, {~uint64_t{0}, 3, 'x'}});
  const std::string expected = "bbbbccccccccaaaabaaaaaaa";
  volume.disk().ForgetWrites();
  EXPECT_EQ(Letters(*volume.Mount()), expected);
  // Mounting and reading must leave the disk as it is. Only a change may store the pending copies.
  EXPECT_TRUE(volume.disk().writes().empty());
  EXPECT_FALSE(journal.IsEmpty());

  {
    auto driver = volume.Mount();
    const auto root = driver->GetDirectoryObject(0);
    const auto file = root->OpenFileByName(u"file");
    file->Write("d", 0, 1);
    EXPECT_TRUE(journal.IsEmpty());
    EXPECT_EQ(Letters(*driver), "d" + expected.substr(1));
  }
  volume.Check();
  EXPECT_EQ(Letters(*volume.Mount()), "d" + expected.substr(1));
}

TEST(HfsPlusJournalOfAnotherDisk, CountsInItsSectors) {
  constexpr uint64_t kLarge = 4096, kRatio = kLarge / kSector;
  fixtures::HfsPlusVolume volume(20 << 20, "--journal --sector 4096");
  fixtures::RecordingDisk& disk = volume.disk();
  std::string text(3 * kLarge, 'a');
  uint64_t home = 0;
  {
    const auto driver = volume.Mount();
    const auto file = driver->GetDirectoryObject(0)->CreateFile(u"file");
    file->Write(text.data(), 0, text.size());
    // GetExtent() counts in sectors of 512 bytes, but the journal of this disk in sectors of 4096,
    // hence the division.
    home = file->GetExtent(0).first / kRatio;
  }
  // The list is the last in the ring, and what it tells of lies at the start.
  JournalWriter journal(disk, (8 << 20) - kListSize);
  journal.Add({{home + 1, Bytes(kLarge, 'b')}});
  auto driver = volume.Mount();
  const auto root = driver->GetDirectoryObject(0);
  root->OpenFileByName(u"file")->Read(text.data(), 0, text.size());
  // The last third is compared with the first, which the same comparison requires to be all a.
  EXPECT_TRUE(text == std::string(kLarge, 'a') + std::string(kLarge, 'b') + text.substr(0, kLarge));

  // What this driver puts into it, others write to where it belongs.
  root->CreateFile(u"new");
  // The end has to be read before Flush(), which moves it past the new transaction. Until then it
  // tells where the next list will go.
  uint64_t place = journal.first() + LoadLe<uint64_t>(&disk.Read(journal.first(), 1)[16]) / kSector;
  driver->Flush();
  const Bytes list = disk.Read(place, kListSize / kSector);
  place += kListSize / kSector;
  const auto count = LoadLe<uint16_t>(&list[2]);
  EXPECT_GT(count, 1);
  for (size_t i = 1; i < count; ++i) {
    const uint8_t* const entry = &list[16 * (i + 1)];
    const uint64_t sectors = LoadLe<uint32_t>(entry + 8) / kSector;
    // Homes are in large sectors and are multiplied by 8 for this disk's Read(). After the flush,
    // the home and the copy in the ring must agree.
    EXPECT_EQ(disk.Read(LoadLe<uint64_t>(entry) * kRatio, sectors), disk.Read(place, sectors));
    place += sectors;
  }
  driver = nullptr;
  volume.Check();
}

// What another file puts into blocks that the journal still speaks of is newer than the journal.
TEST_F(HfsPlusJournal, NewFilesAreNotOverwrittenByIt) {
  JournalWriter journal(volume.disk(), kSector);
  journal.Add({{home + 24, 40, 'b'}});  // free blocks behind the file
  {
    auto driver = volume.Mount();
    const auto file = driver->GetDirectoryObject(0)->CreateFile(u"new");
    const std::string text(64 * kSector, 'n');
    file->Write(text.data(), 0, text.size());
  }
  auto driver = volume.Mount();
  std::string text(64 * kSector, 0);
  driver->GetDirectoryObject(0)->OpenFileByName(u"new")->Read(text.data(), 0, text.size());
  EXPECT_EQ(text, std::string(64 * kSector, 'n'));
}

TEST_F(HfsPlusJournal, TransactionsThatWereNotFinishedDoNotCount) {
  JournalWriter journal(volume.disk(), kSector);
  journal.Add({{home, 1, 'b'}});
  journal.Add({{home + 1, 1, 'c'}, {home + 2, 1, 'c'}}, /*spoil_last=*/true);
  journal.Add({{home + 3, 1, 'd'}});
  // The spoiled block discards its whole transaction, so the sound c at home + 1 is missing too.
  // The d is also ignored, although its own transaction is whole, because nothing counts after a
  // broken one.
  EXPECT_EQ(Letters(*volume.Mount()), "b" + std::string(23, 'a'));
}

// The header of a journal may be older than its last transactions.
TEST_F(HfsPlusJournal, TransactionsGoOnAsLongAsTheirNumbersDo) {
  JournalWriter journal(volume.disk(), kSector);
  constexpr uint64_t kLength = kListSize + kSector;
  // A number may repeat or grow by one. From 7 the driver follows 8, 8 and 9, but 11 leaves a gap,
  // so the f at home + 4 is not taken.
  for (const auto& [i, number] : {std::pair(0, 7u), {1, 8u}, {2, 8u}, {3, 9u}, {4, 11u}}) {
    journal.Add({{home + i, 1, static_cast<char>('b' + i)}});
    journal.SetList(kSector + i * kLength, 28, number);
  }
  // Comes after the loop because each Add() moves the end. The header now ends after the first
  // transaction, at 512 + 4608 = 5120, and the driver has to find the other ones itself.
  journal.SetHeader(16, kSector + kLength);
  const std::string expected = "bcde" + std::string(20, 'a');
  EXPECT_EQ(Letters(*volume.Mount()), expected);
  volume.Mount()->GetDirectoryObject(0)->CreateFile(u"new");
  EXPECT_TRUE(journal.IsEmpty());
  // The number continues from the last transaction found, 9, and not from the one where the header
  // ended.
  EXPECT_EQ(LoadLe<uint32_t>(&volume.disk().Read(journal.first(), 1)[44]), 10);
  EXPECT_EQ(Letters(*volume.Mount()), expected);
}

TEST_F(HfsPlusJournal, DamageIsRefused) {
  JournalWriter journal(volume.disk(), kSector);
  journal.Add({{home, 1, 'b'}});
  const Bytes good_header = volume.disk().Read(journal.first(), 1);
  const Bytes good_list = volume.disk().Read(journal.first() + 1, 1);
  // Mounts the damaged volume and then puts both sectors back, so each case starts from a good
  // disk. The writer's header_ is not restored here, which is why the loops over header fields
  // reset it themselves.
  const auto code = [&] {
    const uint32_t result = CodeOf([&] { volume.Mount(); });
    volume.disk().Write(journal.first(), good_header);
    volume.disk().Write(journal.first() + 1, good_list);
    return result;
  };
  ASSERT_EQ(code(), 0);
  constexpr uint32_t kDamaged = file_errors::kFileCorrupted.code;

  const std::pair<size_t, uint64_t> header_fields[] = {
      {0, 0x4c4e4a78}, {4, 0x78563412}, {32, 2000},     {32, 2 << 20}, {40, 0},
      {40, 3},         {40, 1024},      {40, 1u << 31}, {24, 4096}};
  for (const auto& [offset, value] : header_fields) {
    journal.SetHeader(offset, static_cast<uint32_t>(value));
    EXPECT_EQ(code(), kDamaged) << "header " << offset;
    journal.SetHeader(offset, LoadLe<uint32_t>(&good_header[offset]));
  }
  // In turn: inside the header, not on a sector boundary, only 512 bytes after the start and so
  // too short for a list, and just past the ring.
  for (const uint64_t end : {uint64_t{0}, uint64_t{513}, uint64_t{1024}, journal.size()}) {
    journal.SetHeader(16, end);
    EXPECT_EQ(code(), kDamaged) << "end " << end;
    journal.SetHeader(16, LoadLe<uint64_t>(&good_header[16]));
  }
  // Entry n ends at byte 16 * (n + 1), so a list of 4096 bytes has room for a count up to 255.
  // Zero leaves out even the first entry.
  for (const uint16_t count : {0, 256, 65535}) {
    journal.SetList(kSector, 2, count);
    EXPECT_EQ(code(), kDamaged) << count << " blocks";
  }
  // Empty, not whole sectors, more than the transaction holds, and so large that adding 4096
  // overflows 32 bits.
  for (const uint32_t size : {0u, 100u, 1024u, 0xfffffe00u}) {
    journal.SetList(kSector, 40, size);
    EXPECT_EQ(code(), kDamaged) << "block of " << size;
  }
  // Homes outside the volume and within the journal.
  for (const uint64_t sector : {uint64_t{40960}, ~uint64_t{1}, journal.first()}) {
    journal.SetList(kSector, 32, sector);
    EXPECT_EQ(code(), kDamaged) << "home " << sector;
  }
  journal.SetList(kSector, 4, 100u);
  EXPECT_EQ(code(), kDamaged) << "bytes used";
}

// What another system would have logged to turn one state of a volume into another.
std::vector<JournalWriter::Block> Changes(const JournalWriter& journal, const Bytes& before,
                                          const Bytes& after) {
  std::vector<JournalWriter::Block> blocks;
  for (size_t i = 0; i < before.size(); i += kSector) {
    const std::span sector = std::span(after).subspan(i, kSector);
    // A single unsigned comparison covers both bounds, as sectors before the journal wrap to huge
    // values. The journal is left out because a home within it is refused.
    const bool is_journal = i / kSector - journal.first() < journal.size() / kSector;
    if (is_journal || std::ranges::equal(std::span(before).subspan(i, kSector), sector)) continue;
    // Neighbouring sectors join one block. Changed sectors 5, 6 and 9 become a block of 1024 bytes
    // at 5 and one of 512 at 9.
    if (blocks.empty() || blocks.back().sector * kSector + blocks.back().content.size() != i) {
      blocks.emplace_back(i / kSector, Bytes());
    }
    blocks.back().content.insert(blocks.back().content.end(), sector.begin(), sector.end());
  }
  return blocks;
}

// A device that fails one write, or dies with it, while the journal is replayed for a change.
TEST_F(HfsPlusJournal, AFailedReplayLosesNothing) {
  fixtures::RecordingDisk& disk = volume.disk();
  const auto state = [&] { return disk.Read(0, Fdisk::SectorCount(disk)); };
  const std::map<std::u16string, std::string> contents = {{u"file", std::string(24 * kSector, 'a')},
                                                          {u"first", std::string(9000, 'f')},
                                                          {u"second", std::string(5000, 's')}};
  const auto create = [&](std::u16string_view name) {
    const std::string& text = contents.at(std::u16string(name));
    volume.Mount()->GetDirectoryObject(0)->CreateFile(name)->Write(text.data(), 0, text.size());
  };
  const Bytes oldest = state();
  create(u"first");
  const Bytes older = state();
  create(u"second");
  const Bytes newest = state();
  // Back to the oldest state, so that both files exist only in the two transactions added next.
  disk.Write(0, oldest);
  JournalWriter journal(disk, kSector);
  journal.Add(Changes(journal, oldest, older));
  journal.Add(Changes(journal, older, newest));
  const Bytes pending = state();

  const auto change = [&] { volume.Mount()->GetDirectoryObject(0)->CreateFile(u"new"); };
  disk.ForgetWrites();
  change();
  // An undisturbed run gives the number of writes, and thus every position at which one can fail.
  const uint64_t writes = disk.writes().size();
  for (const bool dies : {false, true}) {
    for (uint64_t failing = 0; failing < writes; ++failing) {
      SCOPED_TRACE(std::to_string(failing) + (dies ? " and all later writes" : ""));
      disk.Write(0, pending);
      dies ? disk.FailForGood(Fdisk::IoOperation::kWrite, failing)
           : disk.Fail(Fdisk::IoOperation::kWrite, failing);
      // Whether this attempt succeeds does not matter. The next one, on the healed disk, has to,
      // and the files must be whole.
      CodeOf(change);
      disk.Heal();

      EXPECT_EQ(CodeOf(change), 0);
      auto driver = volume.Mount();
      for (const auto& [name, text] : contents) {
        // One byte more than expected, so that a file that has grown is noticed.
        std::string read(text.size() + 1, 0);
        const auto file = driver->GetDirectoryObject(0)->OpenFileByName(name);
        read.resize(file->Read(read.data(), 0, read.size()));
        EXPECT_TRUE(read == text);
      }
      if (dies) continue;
      // An independent reader must find the same files. Squeezing repeated letters leaves one each
      // for file, first and second, in the order of the two patterns.
      EXPECT_TRUE(volume.image().Run(
          "rm -rf out && tsk_recover -a -f hfs $img out >log && cat out/f* out/s* | tr -s afs"));
      EXPECT_EQ(volume.image().output(), "afs");
    }
  }
}

// More than the ring holds at once, one after the other.
TEST_F(HfsPlusJournal, TakesChangesOfThisDriverAgainAndAgain) {
  fixtures::RecordingDisk& disk = volume.disk();
  const auto name = [](int i) { return std::u16string(100, static_cast<char16_t>(u'0' + i)); };
  for (int round = 0; round < 3; ++round) {
    auto driver = volume.Mount();
    const auto root = driver->GetDirectoryObject(0);
    for (int i = 0; i < 130; ++i) {
      CodeOf([&] { root->CreateFile(name(i)); });
      // The last flush gets as far as the journal, or not.
      if (i == 129) disk.FailForGood(Fdisk::IoOperation::kWrite, round);
      CodeOf([&] { driver->Flush(); });
      if (i < 129) CodeOf([&] { root->DeleteFile(name(i)); });
    }
    // Released before Heal(), so that nothing it still writes can make up for the failed flush.
    driver = nullptr;
    disk.Heal();
    driver = volume.Mount();
    EXPECT_EQ(CodeOf([&] { driver->GetDirectoryObject(0)->CreateFile(u"later"); }), 0);
    EXPECT_EQ(Letters(*driver), std::string(24, 'a'));
    driver = nullptr;
    volume.Check();
  }
}

// Others replay what follows the last transaction, though it may not be whole.
TEST_F(HfsPlusJournal, NothingFollowsATransactionThatIsNotDone) {
  const JournalWriter journal(volume.disk(), kSector);
  const uint64_t sectors = volume.disk().LastSector() + 1;
  fixtures::MemoryDisk disk(volume.disk().Read(0, sectors));
  const auto field = [&](uint64_t offset) {
    return LoadLe<uint64_t>(&disk.bytes()[journal.first() * kSector + offset]);
  };
  const auto ring = [&] { return disk.bytes().subspan((journal.first() + 1) * kSector, 65536); };
  for (size_t failing = 0; failing < 40; ++failing) {
    disk.GoTo(0);
    disk.Fail(Fdisk::IoOperation::kWrite, failing);
    // The driver ends inside this call, so the number of writes taken below includes any it makes
    // at its end. The inner calls let the next file be tried after a failure.
    CodeOf([&] {
      const auto driver =
          std::make_shared<hfsplus::HFSPlusDriver>(DriverVolume{disk, 0, sectors, {}, {}});
      for (const auto* name : {u"1", u"2", u"3"}) {
        CodeOf([&] { driver->GetDirectoryObject(0)->CreateFile(name); });
        CodeOf([&] { driver->Flush(); });
      }
    });
    const size_t writes = disk.writes();
    for (size_t write = 0; write < writes; ++write) {
      disk.GoTo(write);
      // A copy is needed, since GoTo() changes the bytes that the span refers to.
      const Bytes before(ring().begin(), ring().end());
      const bool is_empty = field(8) == field(16);
      disk.GoTo(write + 1);
      // The ring may change only while the header calls it empty. Otherwise a half-written list
      // could stand behind a transaction that others still replay.
      EXPECT_TRUE(is_empty || std::ranges::equal(ring(), before))
          << "write " << write << " after a failure of " << failing;
    }
  }
}

// Others also replay what lies behind the last transaction, as soon as its list is sound.
TEST_F(HfsPlusJournal, AListComesAfterItsBlocks) {
  // So near the ring's end that the list and a few blocks fit.
  const JournalWriter journal(volume.disk(), (8 << 20) - kListSize - 2 * kSector);
  const uint64_t sectors = volume.disk().LastSector() + 1;
  fixtures::MemoryDisk disk(volume.disk().Read(0, sectors));
  const auto header = [&] { return &disk.bytes()[journal.first() * kSector]; };
  const auto read = [&](uint64_t position, uint64_t size) {
    Bytes bytes;
    for (; bytes.size() < size; position += kSector) {
      // The position just past the end becomes 512, right behind a header of one sector.
      if (position >= journal.size()) position -= journal.size() - kSector;
      const auto sector = disk.bytes().subspan(journal.first() * kSector + position, kSector);
      bytes.insert(bytes.end(), sector.begin(), sector.end());
    }
    return bytes;
  };
  // True if the header's end is followed by a list that others would accept but whose blocks have
  // not all arrived.
  const auto misleads = [&] {
    const uint64_t end = LoadLe<uint64_t>(header() + 16);
    Bytes list = read(end, kListSize);
    const auto checksum = LoadLe<uint32_t>(&list[8]);
    StoreLe(&list[8], uint32_t{0});
    const uint32_t last = LoadLe<uint32_t>(header() + 44), number = LoadLe<uint32_t>(&list[28]);
    // Unsigned, so with a last number of 7 only 7 and 8 pass, while 6 gives 4294967295.
    if (checksum != Checksum(std::span(list).first(32)) || number - last > 1) return false;
    uint64_t place = end + kListSize;
    for (size_t i = 1; i < LoadLe<uint16_t>(&list[2]); ++i) {
      const uint8_t* const entry = &list[16 * (i + 1)];
      const auto size = LoadLe<uint32_t>(entry + 8);
      if (Checksum(read(place, size)) != LoadLe<uint32_t>(entry + 12)) return true;
      place += size;
    }
    return false;
  };
  for (const auto operation : {Fdisk::IoOperation::kWrite, Fdisk::IoOperation::kCommit}) {
    for (size_t failing = 0; failing < 20; ++failing) {
      disk.GoTo(0);
      disk.Fail(operation, failing);
      CodeOf([&] {
        const auto driver =
            std::make_shared<hfsplus::HFSPlusDriver>(DriverVolume{disk, 0, sectors, {}, {}});
        for (const auto* name : {u"1", u"2"}) {
          CodeOf([&] { driver->GetDirectoryObject(0)->CreateFile(name); });
          CodeOf([&] { driver->Flush(); });
        }
      });
      const size_t writes = disk.writes();
      // Includes the states before the first write and after the last one.
      for (size_t cut = 0; cut <= writes; ++cut) {
        disk.GoTo(cut);
        EXPECT_FALSE(misleads()) << "after " << cut << " writes and a failure of " << failing
                                 << (operation == Fdisk::IoOperation::kWrite ? "" : " (commit)");
      }
    }
  }
}

// Or others would take what an earlier round left behind the last transaction for newer.
TEST_F(HfsPlusJournal, TransactionsAreNumbered) {
  fixtures::RecordingDisk& disk = volume.disk();
  JournalWriter journal(disk, kSector);
  // Two below the overflow. The next number is all ones, and after it comes 1, so zero is left
  // out.
  journal.SetHeader(44, ~uint32_t{0} - 1);
  auto driver = volume.Mount();
  for (const uint32_t number : {~uint32_t{0}, 1u, 2u}) {
    const Bytes header = disk.Read(journal.first(), 1);
    driver->GetDirectoryObject(0)->CreateFile(std::u16string(1, static_cast<char16_t>(number)));
    driver->Flush();
    const uint64_t list = journal.first() + LoadLe<uint64_t>(&header[16]) / kSector;
    EXPECT_EQ(LoadLe<uint32_t>(&disk.Read(list, 1)[28]), number);
    EXPECT_EQ(LoadLe<uint32_t>(&disk.Read(journal.first(), 1)[44]), number);
  }
}

TEST_F(HfsPlusJournal, ChangesThatItCannotTakeMayBreakOff) {
  fixtures::RecordingDisk& disk = volume.disk();
  const auto change = [&] {
    auto driver = volume.Mount();
    // 9 MiB do not fit into a ring of 8 MiB. Written from 10 MiB on, they end at 19 MiB, still
    // within the volume.
    const Bytes bytes(9 << 20);
    // Somewhere among the free blocks.
    driver->metadata().Change([&] { driver->metadata().blocks().Write(10 << 20, bytes); });
    driver->Flush();
  };
  const auto can_write = [&] {
    return CodeOf([&] { volume.Mount()->GetDirectoryObject(0)->CreateFile(u"new"); }) == 0;
  };
  change();
  EXPECT_TRUE(can_write());
  // The device dies in the middle of the large change. That may leave it half done, but the volume
  // must stay sound and writable.
  disk.FailForGood(Fdisk::IoOperation::kWrite, 100);
  CodeOf(change);
  disk.Heal();
  EXPECT_TRUE(can_write());
  volume.Check();
}

TEST_F(HfsPlusJournal, ANewOneIsInitialisedWithTheFirstChange) {
  const uint64_t info_sector =
      8 * hfsplus::volume_header::kJournalInfoBlock.Get(&volume.disk().Read(2, 1)[0]);
  Bytes info = volume.disk().Read(info_sector, 1);
  // 5 is 4 + 1. The 4 marks a journal yet to be initialised, and the first change must clear it
  // and leave the 1.
  hfsplus::journal_info::kFlags.Set(&info[0], 5);
  volume.disk().Write(info_sector, info);
  const uint64_t journal = hfsplus::journal_info::kOffset.Get(&info[0]) / kSector;
  // With its header zeroed, the journal offers the driver nothing to read, yet mounting has to
  // work.
  volume.disk().Write(journal, Bytes(kSector));
  volume.disk().ForgetWrites();

  EXPECT_EQ(Letters(*volume.Mount()), std::string(24, 'a'));
  EXPECT_TRUE(volume.disk().writes().empty());
  volume.Mount()->GetDirectoryObject(0)->CreateFile(u"new");
  info = volume.disk().Read(info_sector, 1);
  EXPECT_EQ(hfsplus::journal_info::kFlags.Get(&info[0]), 1);
  EXPECT_EQ(LoadLe<uint32_t>(&volume.disk().Read(journal, 1)[0]), 0x4a4e4c78);
  EXPECT_EQ(Letters(*volume.Mount()), std::string(24, 'a'));
}

}  // namespace
