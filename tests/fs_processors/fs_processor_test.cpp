/*
 * Checks how a processor turns sector and block numbers within a partition into transfers on the
 * disk, and which numbers and figures it refuses. Each test places a processor on a recording disk
 * first and gives it the partition's figures afterwards, where it needs them, because those are
 * checked against the placement. The disk then tells which sectors were really written. The tests
 * of single transfers get by with the placement alone.
 */
#include "fs_processors/fs_processor.h"

#include <gtest/gtest.h>

#include <functional>
#include <limits>

#include "fs_processors/errors.h"
#include "kernel/aligned_buffer.h"
#include "tests/fixtures/recording_disk.h"

namespace resizer {
namespace {

using Fdisk::IoOperation;

// The least that makes the base class usable. Loading does nothing, so the figures are just those
// a test sets.
class PlainProcessor : public FSProcessor {
 public:
  FileSystemKind GetKind() const override { return FileSystemKind::kExt2; }
  void Load() override {}
};

// 250 blocks of 8 sectors, 100 sectors from the start of a larger disk.
PartitionInfo Partition(Fdisk::SimpleDisk* disk) {
  // The figures agree with each other: 250 blocks of 8 sectors are the 2000 of the file system,
  // and the partition is 10 sectors longer. Tests change single figures to break this.
  PartitionInfo info;
  info.drive = disk;
  info.sector_size = 512;
  info.start_sector = 100;
  info.sector_count = 2010;
  info.file_system_sectors = 2000;
  info.block_size = 8;
  info.block_count = 250;
  return info;
}

TEST(FSProcessor, ReadsAndWritesOnlyItsPartition) {
  fixtures::RecordingDisk disk(4096);
  PlainProcessor processor;
  processor.SetPlacement(Partition(&disk));
  processor.SetPartitionInfo(Partition(&disk));
  AlignedBuffer buffer(64 * 512);

  // An empty transfer right at the end of the file system is allowed. One sector further even an
  // empty one is refused, as the first pair below shows.
  processor.ReadSectors(2000, 0, buffer.data());
  processor.WriteSectors(1999, 1, buffer.data());
  constexpr uint64_t kHuge = ~uint64_t{0};
  // The large numbers catch a check that merely adds: the greatest number plus 1 wraps to 0, which
  // would look like a place inside the partition.
  for (const auto& [position, count] : {std::pair<uint64_t, uint64_t>{2001, 0},
                                        {1999, 2},
                                        {kHuge, 1},
                                        {1, kHuge},
                                        {kHuge, kHuge}}) {
    EXPECT_THROW(processor.ReadSectors(position, count, buffer.data()), Common::Error);
    EXPECT_THROW(processor.WriteSectors(position, count, buffer.data()), Common::Error);
  }
  // Times 8 sectors, this number would wrap to block 0.
  EXPECT_THROW(processor.WriteBlockList({{uint64_t{1} << 61}}, buffer.data()), Common::Error);
  EXPECT_THROW(processor.WriteSectors(0, 1, buffer.data() + 1), Common::Error);  // unaligned
  // Sector 1999 lies at 100 + 1999 on the disk. As this is the sole write recorded, the refused
  // ones were stopped before they reached it.
  EXPECT_EQ(disk.writes(), (std::vector<fixtures::SectorRange>{{2099, 1}}));
}

TEST(FSProcessor, JoinsNeighboursInBlockLists) {
  fixtures::RecordingDisk disk(4096);
  PlainProcessor processor;
  processor.SetPlacement(Partition(&disk));
  processor.SetPartitionInfo(Partition(&disk));
  AlignedBuffer buffer(4 * 8 * 512);
  // Fills the four blocks of 4096 bytes with 1, 2, 3 and 4, so that a block written to the wrong
  // place can be told by its value.
  for (size_t i = 0; i < buffer.size(); ++i) buffer.data()[i] = i / 4096 + 1;

  const uint64_t blocks[] = {7, 8, 9, 20};
  processor.WriteBlockList(blocks, buffer.data());
  // Blocks 7 to 9 become one write of 24 sectors from 7 * 8 = 56. Block 20 has no neighbour and
  // gets its own, at 160, with the fourth block of the buffer.
  EXPECT_EQ(disk.writes(), (std::vector<fixtures::SectorRange>{{100 + 56, 24}, {100 + 160, 8}}));
  EXPECT_EQ(disk.Read(100 + 160, 8), std::vector<uint8_t>(4096, 4));

  AlignedBuffer read(buffer.size());
  processor.ReadBlockList(blocks, read.data());
  EXPECT_EQ(std::memcmp(read.data(), buffer.data(), buffer.size()), 0);
}

TEST(FSProcessor, CancelsBehindATransferButReportsItsFailureFirst) {
  fixtures::RecordingDisk disk(4096);
  CancelFlag cancel = true;
  PartitionInfo info = Partition(&disk);
  info.cancel = &cancel;
  PlainProcessor processor;
  processor.SetPlacement(info);
  AlignedBuffer sector(512);

  EXPECT_THROW(processor.WriteSectors(0, 1, sector.data()), Canceled);
  // The sector counts although the call threw: the flag is looked at when the transfer is done.
  EXPECT_EQ(processor.written_sectors(), 1u);
  // The flag is still set, so both reasons to throw now apply. The caller must learn of the failed
  // write, and the count must not grow.
  disk.Fail(IoOperation::kWrite);
  try {
    processor.WriteSectors(0, 1, sector.data());
    FAIL();
  } catch (const WriteError& error) {
    EXPECT_EQ(error.Suberror().Code(), file_errors::kWriteFailed.code);
  }
  EXPECT_EQ(processor.written_sectors(), 1u);
  processor.ResetCancelFlag();
  processor.ReadSectors(0, 1, sector.data());
}

TEST(FSProcessor, RefusesFiguresThatContradictEachOther) {
  // Each case spoils figures that are otherwise good. The one longer than its place raises both
  // lengths to 2011, so that they agree with each other and contradict nothing but the 2010
  // sectors of the placement.
  const std::pair<const char*, std::function<void(PartitionInfo&)>> faults[] = {
      {"no sector size", [](auto& info) { info.sector_size = 0; }},
      {"another sector size", [](auto& info) { info.sector_size = 4096; }},
      {"no sectors", [](auto& info) { info.file_system_sectors = 0; }},
      {"longer than the partition", [](auto& info) { info.file_system_sectors = 2011; }},
      {"longer than its place",
       [](auto& info) { info.file_system_sectors = info.sector_count = 2011; }},
      {"no block size", [](auto& info) { info.block_size = 0; }},
      {"no blocks", [](auto& info) { info.block_count = 0; }},
  };
  fixtures::RecordingDisk disk(4096);
  PlainProcessor processor;
  processor.SetPlacement(Partition(&disk));
  for (const auto& [name, spoil] : faults) {
    PartitionInfo info = Partition(&disk);
    spoil(info);
    EXPECT_THROW(processor.SetPartitionInfo(info), Common::Error) << name;
  }
  // The refusals above leave the processor able to take good figures.
  EXPECT_NO_THROW(processor.SetPartitionInfo(Partition(&disk)));

  // Counts that cannot be are no reason to refuse an archive.
  PartitionInfo miscounted = Partition(&disk);
  miscounted.free_blocks = miscounted.block_count;
  miscounted.bad_blocks = 1;
  processor.SetPartitionInfo(miscounted);
  // 250 free blocks and 1 bad one exceed the 250 there are, so the free count is dropped to 0.
  EXPECT_EQ(processor.GetInfo().free_blocks, 0u);

  PartitionInfo wrapping = Partition(&disk);
  // Adding the 2010 sectors to this start would wrap around, and the end would lie before the
  // start.
  wrapping.start_sector = std::numeric_limits<uint64_t>::max() - 10;
  EXPECT_THROW(processor.SetPlacement(wrapping), InvalidPartitionSize);
}

}  // namespace
}  // namespace resizer
