/*
 * Checks the table that finds known chunks by digest, and the journal file that keeps such chunks
 * from one run to the next. JournalFile lets LocalJournal write the beginning and then appends
 * entries of 32 bytes by hand, so that tests can spoil the end. A journal opened on the same bytes
 * is given a limit, exports its chunks into tables, and is then continued or begun anew by Init(),
 * in that order.
 */
#include "image_engine/previous/local_journal.h"

#include <gtest/gtest.h>

#include "fs_processors/errors.h"
#include "kernel/bytes.h"
#include "tests/fixtures/code_of.h"
#include "tests/fixtures/memory_file.h"

namespace resizer {
namespace {

using fixtures::CodeOf;
using Bytes = std::vector<uint8_t>;

Md5::Digest DigestOf(uint32_t number) {
  Bytes bytes(4);
  StoreLe(bytes.data(), number);
  return Md5().Update(bytes).Finish();
}

TEST(ChunkHashTableTest, FindsEveryChunkAndNoOther) {
  ChunkHashTable table;
  EXPECT_FALSE(table.Lookup(DigestOf(0)));
  for (uint32_t i = 1; i <= 10000; ++i) {
    const KnownChunk chunk{{i, 1}, DigestOf(i)};
    // Both ways of adding answer with the same running number, which starts at 1; 0 is no entry,
    // as GetEntry(0) confirms below.
    EXPECT_EQ(i % 3 == 0 ? table.Append(chunk) : table.FindOrInsert(chunk), i);
    if (i < 20) {
      EXPECT_FALSE(table.Lookup(DigestOf(0)));
    }
  }
  for (uint32_t i = 1; i <= 10000; ++i) {
    const auto found = table.Lookup(DigestOf(i));
    ASSERT_TRUE(found);
    EXPECT_EQ(found->position, i);
  }
  EXPECT_FALSE(table.Lookup(DigestOf(10001)));
  EXPECT_EQ(table.GetEntry(10000).digest, DigestOf(10000));
  EXPECT_EQ(CodeOf([&] { table.GetEntry(0); }), kInternalError);
  EXPECT_EQ(CodeOf([&] { table.GetEntry(10001); }), kInternalError);
}

TEST(ChunkHashTableTest, KeepsTheLastPlace) {
  ChunkHashTable table;
  table.InsertOrUpdate({KnownChunk::kNoPlaceYet, DigestOf(1)});
  // Position 50 replaces the missing place, 40 lies before it and is ignored, and 60 replaces it.
  // The entry keeps number 1 throughout.
  for (const auto& [position, kept] : {std::pair(50, 50), std::pair(40, 50), std::pair(60, 60)}) {
    EXPECT_EQ(table.InsertOrUpdate({{static_cast<uint64_t>(position), 5}, DigestOf(1)}), 1u);
    EXPECT_EQ(table.Lookup(DigestOf(1))->position, static_cast<uint64_t>(kept));
  }
}

constexpr LocalJournal::ImageState kState{77, 5000};
constexpr ChunkTableKey kForm{4096, 64, true};

// A journal file, entry by entry.
struct JournalFile {
  JournalFile() {
    LocalJournal journal(Open());
    journal.Init(kState);
  }

  // Each call opens the same bytes anew, so a test can look at them while a journal is open.
  std::unique_ptr<rio_file> Open() {
    return std::make_unique<fixtures::MemoryFile>(disk, content, u"journal", true, true);
  }
  Bytes& bytes() { return content->bytes; }

  void AddGeneration(uint32_t generation) {
    uint8_t* entry = AddEntry(generation);
    StoreLe(entry + 4, std::get<0>(kForm));
    StoreLe(entry + 8, std::get<1>(kForm));
    entry[12] = std::get<2>(kForm);
  }
  // Position, size and digest fill the entry: 4 + 8 + 4 + 16 = 32 bytes.
  void AddChunk(uint32_t generation, uint64_t position, uint32_t size) {
    uint8_t* entry = AddEntry(generation);
    StoreLe(entry + 4, position);
    StoreLe(entry + 12, size);
    std::ranges::copy(DigestOf(static_cast<uint32_t>(position)), entry + 16);
  }

  const std::shared_ptr<fixtures::DiskState> disk = std::make_shared<fixtures::DiskState>();
  const std::shared_ptr<fixtures::MemoryContent> content =
      std::make_shared<fixtures::MemoryContent>();

 private:
  uint8_t* AddEntry(uint32_t generation) {
    bytes().resize(bytes().size() + 32);
    // Points into the vector, so it holds only until the next entry is added.
    uint8_t* entry = &bytes().back() - 31;
    StoreLe(entry, generation);
    return entry;
  }
};

TEST(LocalJournalTest, GoesOnBehindItsLastGoodEntry) {
  // In turn: nothing, a torn entry, a chunk ending at 1001 and so past the limit of 1000, one
  // whose end overflows, and generations that do not follow 1. The good chunk at 990 ends exactly
  // at the limit.
  const std::function<void(JournalFile&)> tails[] = {
      [](JournalFile&) {},
      [](JournalFile& file) { file.bytes().resize(file.bytes().size() + 20, 1); },
      [](JournalFile& file) { file.AddChunk(1, 990, 11); },
      [](JournalFile& file) { file.AddChunk(1, ~uint64_t{0}, 2); },
      [](JournalFile& file) { file.AddGeneration(3); },
      [](JournalFile& file) { file.AddGeneration(0); },
  };
  for (const auto& add_tail : tails) {
    JournalFile file;
    file.AddGeneration(1);
    file.AddChunk(1, 100, 10);
    file.AddChunk(1, 990, 10);
    const Bytes good = file.bytes();
    add_tail(file);
    // A good entry behind a bad one must not be found, since reading stops at the first bad one.
    if (file.bytes().size() > good.size()) file.AddChunk(1, 200, 10);

    LocalJournal journal(file.Open());
    EXPECT_EQ(journal.GetEndPosition(kState.archive), kState.end);
    EXPECT_FALSE(journal.GetEndPosition(78));
    journal.SetLimit(1000);
    ChunkHashTables tables;
    journal.ExportChunks(tables);
    ASSERT_TRUE(tables.contains(kForm));
    EXPECT_EQ(tables[kForm].Lookup(DigestOf(100))->position, 100u);
    EXPECT_EQ(tables[kForm].Lookup(DigestOf(990))->size, 10u);
    EXPECT_FALSE(tables[kForm].Lookup(DigestOf(200)));

    // Chunks can be exported once, and the same image with another end is refused. With the right
    // state, Init() cuts off the bad tail and keeps the good entries.
    EXPECT_EQ(CodeOf([&] { journal.ExportChunks(tables); }), kInternalError);
    EXPECT_EQ(CodeOf([&] { journal.Init({77, 6000}); }), kInternalError);
    journal.Init(kState);
    EXPECT_EQ(file.bytes(), good);
  }
}

TEST(LocalJournalTest, BeginsAnewForAnotherImage) {
  JournalFile file;
  file.AddGeneration(1);
  LocalJournal journal(file.Open());
  ChunkHashTables tables;
  journal.ExportChunks(tables);  // without a limit nothing of it counts
  EXPECT_TRUE(tables.empty());

  // Ten bytes are too few for the 32 that Init() writes, and after that failure the journal must
  // not claim to know image 78.
  file.disk->budget = 10;
  EXPECT_EQ(CodeOf([&] { journal.Init({78, 0}); }), resizer_errors::kDiskFull.code);
  EXPECT_FALSE(journal.GetEndPosition(78));
  file.disk->budget = 100;
  journal.Init({78, 0});
  EXPECT_EQ(file.bytes().size(), 32u);
  EXPECT_EQ(LocalJournal(file.Open()).GetEndPosition(78), 0u);
}

}  // namespace
}  // namespace resizer
