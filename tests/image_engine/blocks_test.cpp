/*
 * Tests numbered blocks in a file, the list of free ones among them, and the slot tree that is
 * built on both. All of it runs on files in memory, whose disk can be made to run full or fail on
 * demand. What one object wrote is mostly checked through a second one opened on the same file, so
 * that nothing held in memory can hide a missing write.
 */
#include <gtest/gtest.h>

#include <numeric>

#include "fs_processors/errors.h"
#include "image_engine/blocks/free_block_list.h"
#include "image_engine/blocks/slot_tree.h"
#include "tests/fixtures/code_of.h"
#include "tests/fixtures/memory_file.h"

namespace resizer {
namespace {

using fixtures::CodeOf;
using fixtures::MemoryFile;

using Bytes = std::vector<uint8_t>;

TEST(BlockStorageTest, FindsBlocksByNumber) {
  MemoryFile file(Bytes(1500, 1));
  BlockStorage storage(file);
  EXPECT_EQ(CodeOf([&] { storage.SetBlockSize(600); }), resizer_errors::kCorruptArchive.code);
  storage.SetBlockSize(512);
  // 1500 bytes are 2.9 blocks and count as three. The last cannot be read in full, and an append
  // still takes number 3 at byte 1536 rather than the rest of block 2.
  EXPECT_EQ(storage.GetBlockCount(), 3u);
  Bytes block(512);
  EXPECT_EQ(CodeOf([&] { storage.ReadBlock(2, block); }), resizer_errors::kReadFailed.code);
  EXPECT_EQ(storage.AppendBlock(), 3u);
  EXPECT_EQ(file.bytes().size(), 4 * 512u);

  // A write that ends inside a block leaves no gap, which archives would refuse.
  file.disk().budget = 100;
  EXPECT_EQ(CodeOf([&] { storage.AppendBlock(); }), resizer_errors::kDiskFull.code);
  file.disk().budget = ~uint64_t{0};
  // The failed append left a part of block 4. Asking for the next number fills that block up, so
  // the file ends at 2560 bytes and 5 comes next.
  EXPECT_EQ(storage.NextBlock(), 5u);
  EXPECT_EQ(file.bytes().size(), 5 * 512u);

  // The cast chooses the constructor for files that are only read, so writes are refused.
  BlockStorage reader(static_cast<ri_file&>(file));
  reader.SetBlockSize(512);
  reader.ReadBlock(0, block);
  EXPECT_EQ(block, Bytes(512, 1));
  EXPECT_FALSE(reader.writable());
  EXPECT_EQ(CodeOf([&] { reader.WriteBlock(0, block); }), resizer_errors::kWriteFailed.code);
}

TEST(BlockStorageTest, EnciphersBlocks) {
  MemoryFile file;
  BlockStorage storage(file);
  storage.SetKey(MakeKeyBlob(ProtectionScheme::kAes, Bytes(16, 1)));
  storage.SetBlockSize(512);
  const Bytes data(512, 5);
  storage.WriteBlock(storage.AppendBlock(), data);
  EXPECT_NE(file.bytes(), data);

  BlockStorage reader(static_cast<ri_file&>(file));
  reader.SetBlockSize(512);
  Bytes read(512);
  reader.SetKey(MakeKeyBlob(ProtectionScheme::kAes, Bytes(16, 2)));
  // A wrong key raises no error here: the block just reads as other bytes.
  reader.ReadBlock(0, read);
  EXPECT_NE(read, data);
  reader.SetKey(MakeKeyBlob(ProtectionScheme::kAes, Bytes(16, 1)));
  reader.ReadBlock(0, read);
  EXPECT_EQ(read, data);
}

class LargeFile : public MemoryFile {
 public:
  // Pretends to a size that no test could hold in memory. Number 0x7ffffffe would be next, and it
  // is no longer given out.
  uint64_t seek_end(int64_t) override { return uint64_t{0x7ffffffe} * 512; }
};

TEST(BlockStorageTest, RunsOutOfNumbers) {
  LargeFile file;
  BlockStorage storage(file);
  storage.SetBlockSize(512);
  EXPECT_EQ(CodeOf([&] { storage.NextBlock(); }), resizer_errors::kDiskFull.code);
}

// Pages of 4096 bytes list 1022 blocks.
TEST(FreeBlockListTest, KeepsBlocksInPages) {
  MemoryFile file(Bytes(3000 * 4096));
  BlockStorage storage(file);
  storage.SetBlockSize(4096);
  FreeBlockList list(storage, kNoBlock);
  EXPECT_FALSE(list.HasFree());
  // One block short of two full pages, all of which the list still holds in memory.
  for (uint32_t block = 1; block <= 2043; ++block) list.Free(block);
  EXPECT_EQ(list.start(), kNoBlock);
  list.Free(2044);
  // The page is written into block 1023, one of the free blocks that it lists itself, so keeping
  // the list costs no further block.
  EXPECT_EQ(list.start(), 1023u);  // the larger half
  EXPECT_EQ(list.Take(1000), 1000u);
  // Block 2000 is on the page already written, so the lowest one in memory comes instead.
  EXPECT_EQ(list.Take(2000), 1u);
  list.FlushAll();
  EXPECT_EQ(list.start(), 2u);

  FreeBlockList again(storage, list.start());
  std::vector<uint32_t> taken;
  while (again.HasFree()) taken.push_back(again.Take());
  // From 2 to 2044 without 1000: the blocks that held the pages are given out as well.
  std::vector<uint32_t> expected(2043);
  std::iota(expected.begin(), expected.end(), 2);
  std::erase(expected, 1000);
  EXPECT_EQ(taken, expected);

  // A page with a block that does not exist, and a damaged one.
  file.bytes().resize(2000 * 4096);
  // The first page lists only blocks below 1023 and opens without complaint. The error comes when
  // the second is needed, whose numbers go beyond the 2000 blocks left.
  FreeBlockList shorter(storage, 2);
  EXPECT_EQ(CodeOf([&] {
              while (shorter.HasFree()) shorter.Take();
            }),
            resizer_errors::kCorruptArchive.code);
  // A single flipped bit in the first page is noticed on opening.
  file.bytes()[2 * 4096] ^= 1;
  EXPECT_EQ(CodeOf([&] { FreeBlockList(storage, 2); }), resizer_errors::kCorruptArchive.code);
}

TEST(FreeBlockListTest, KeepsWhatItCannotWrite) {
  MemoryFile file(Bytes(2000 * 512));
  BlockStorage storage(file);
  storage.SetBlockSize(512);
  FreeBlockList list(storage, kNoBlock);  // pages of 126
  int writes = 0;
  file.disk().fail = [&](const fixtures::Access& access) {
    if (access.operation != fixtures::Operation::kWrite) return Common::Error();
    ++writes;
    return Common::Error(Here(), file_errors::kDiskFull);
  };
  for (uint32_t block = 0; block < 1000; ++block) list.Free(block);
  // After the first failure the list does not try again with each block, but keeps them all in
  // memory until FlushAll.
  EXPECT_EQ(writes, 1);
  file.disk().fail = nullptr;
  list.FlushAll();
  FreeBlockList again(storage, list.start());
  for (uint32_t block = 0; block < 1000; ++block) ASSERT_EQ(again.Take(), block);
  EXPECT_FALSE(again.HasFree());
}

TEST(SlotTreeTest, IsReadThroughOneSoundRoot) {
  MemoryFile file;
  BlockStorage storage(file);
  storage.SetBlockSize(512);
  ChecksummedBlock root(512);
  root.Set(3, 5);
  root.Write(storage, storage.AppendBlock());
  // Only block 0 exists, so number 7 stands for a lost root, once as the first and once as the
  // copy. Open makes do with the other one, while Resume refuses.
  for (const auto& [first, copy] : {std::pair(0u, 7u), std::pair(7u, 0u)}) {
    SlotTree tree(storage, nullptr, 100, 1);
    tree.Open(first, copy);
    EXPECT_EQ(tree.Get(3), 5u);
    EXPECT_EQ(CodeOf([&] { tree.Resume(first, copy); }), resizer_errors::kCorruptArchive.code);
  }
}

// Trees of one, two and three levels, at the counts of slots where they change.
TEST(SlotTreeTest, GrowsWhereSlotsAreSet) {
  // A block of 512 bytes holds 127 numbers beside its checksum. 126 slots need one level, 127
  // already two, and 127 * 127 = 16129 three.
  for (const uint32_t slots : {126u, 127u, 127u * 127 - 1, 127u * 127}) {
    MemoryFile file;
    BlockStorage storage(file);
    storage.SetBlockSize(512);
    FreeBlockList free_blocks(storage, kNoBlock);
    BlockAllocator allocator(storage, free_blocks);
    SlotTree tree(storage, &allocator, slots, 1);
    tree.BeginPointInTime();
    const uint32_t value = 5;
    tree.Set(slots - 1, {&value, 1});
    EXPECT_EQ(tree.Get(0), kNoBlock);
    tree.Commit();
    const uint64_t levels = slots < 127 ? 1 : slots < 127 * 127 ? 2 : 3;
    // Setting the last slot creates only the blocks on the way to it, one for each level. Slot 0
    // reads as empty without a block of its own, or shares that one.
    EXPECT_EQ(storage.GetBlockCount(), levels) << slots;

    SlotTree again(storage, nullptr, slots, 1);
    again.Open(tree.root(), kNoBlock);
    EXPECT_EQ(again.Get(slots - 1), 5u);
    EXPECT_EQ(again.Get(0), kNoBlock);
  }
}

}  // namespace
}  // namespace resizer
