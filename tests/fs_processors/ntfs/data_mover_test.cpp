/*
 * Moves the data of a volume to new places on the same disk, with a limit on the bytes held in
 * memory, and compares each moved run with a copy of the old contents. Two tests take real NTFS
 * volumes through analysis, demand and placement to get their moves; the last makes up its own.
 * Runs count in units of 4096 bytes, or 8 sectors, whatever the cluster size.
 */
#include "fs_processors/ntfs/resize/data_mover.h"

#include <gtest/gtest.h>

#include <cstring>
#include <random>

#include "fs_processors/errors.h"
#include "fs_processors/ntfs/ntfs_analysis.h"
#include "fs_processors/ntfs/resize/cluster_placement.h"
#include "tests/fs_processors/ntfs/ntfs_image.h"

namespace resizer {
namespace {

constexpr uint64_t kMib = 2048;  // sectors

using Way = ClusterPlacement::Way;

// Moves the files of a volume to larger clusters where it lies.
void MoveToClusters(const fixtures::RecordingDisk& before, uint32_t cluster, Way way,
                    uint64_t most_held_bytes) {
  // Works on a copy, so `before` stays as the reference and serves for several cluster sizes.
  const uint64_t size = before.LastSector() + 1;
  fixtures::RecordingDisk disk(size);
  disk.Write(0, before.Read(0, size));
  // Source and target lie on the same sectors and differ in their figures: the source has the old
  // cluster size, the target gets the new one.
  const auto source = OpenProcessor(Place(disk), FileSystemKind::kNtfs);
  NtfsVolume volume(*source);
  volume.Open();
  volume.LoadMft();
  PartitionInfo figures = source->GetInfo();
  const NtfsMaps maps = NtfsAnalysis(volume, {}, figures).Run(nullptr);
  const auto target = CreateProcessor(FileSystemKind::kNtfs);
  target->SetPlacement(Place(disk));
  target->info().block_size = cluster;
  // LastSector is one less than the size, which leaves out the last sector, where NTFS keeps its
  // spare boot sector. With 81,920 sectors and clusters of 16 that makes 5119, not 5120.
  target->info().block_count = disk.LastSector() / cluster;

  const ClusterRatio ratio(figures.block_size, cluster);
  const ClusterDemand demand(volume, maps, kAllFiles, ratio);
  ClusterPlacement placement(demand, *source, *target, way, 0);
  const std::vector<UnitRun> moves = placement.TakeMoves();
  DataMover(*source, *target, ratio, moves, most_held_bytes).Run();
  for (const UnitRun& run : moves) {
    ASSERT_EQ(disk.Read(run.target * 8, run.length * 8),
              before.Read(run.source * 8, run.length * 8));
  }
}

// Each cluster takes its data from many places, and lies where others still have theirs.
TEST(DataMover, HoldsLittleOfFilesThatGrewInTurns) {
  NtfsImage image(40 * kMib * 512);
  ASSERT_EQ(
      image.Run("mkntfs -F -Q -q -c 4096 $img && " + NtfsImage::Script() + " random $img 4096 6"),
      "");
  const fixtures::RecordingDisk before(image.path());
  // Up to clusters of 64 sectors the move has to manage with a limit of 0 bytes; those of 128 get
  // 4 MiB.
  for (const auto& [cluster, held_mib] : {std::pair{16, 0}, {32, 0}, {64, 0}, {128, 4}}) {
    SCOPED_TRACE(cluster);
    MoveToClusters(before, cluster, Way::kInOrder, held_mib << 20);
  }
}

TEST(DataMover, HoldsLittleOfFilesInPiecesAnywhere) {
  NtfsImage image(40 * kMib * 512);
  ASSERT_EQ(
      image.Run("mkntfs -F -Q -q -c 4096 $img && " + NtfsImage::Script() + " shatter $img 10"), "");
  const fixtures::RecordingDisk before(image.path());
  // In order, the pieces need more than 2 MiB held and the move is given up. The other way manages
  // with the same limit, on a fresh copy of the volume.
  EXPECT_THROW(MoveToClusters(before, 128, Way::kInOrder, 2 << 20), FullCopyingRequired);
  MoveToClusters(before, 128, Way::kWhereRead, 2 << 20);
}

// Everything is in the way of everything, so that one long circle goes through the whole disk:
// still no more is held than lies between old and new places.
TEST(DataMover, HoldsNoMoreThanTheDistance) {
  constexpr uint64_t kUnits = 40 * kMib / 8;
  constexpr uint64_t kWindow = 2 * kMib / 8;
  // Room for the data at 2 to 42 MiB and for both targets, 0 to 40 and 4 to 44.
  std::vector<uint8_t> contents(44 * kMib * 512);
  std::mt19937 chance(1);
  // Passed by reference, or generate would use up a copy and the swaps below would draw the same
  // numbers again.
  std::ranges::generate(contents, std::ref(chance));
  for (const uint64_t start : {0, 4}) {  // MiB; the data lies at 2
    SCOPED_TRACE(start);
    fixtures::RecordingDisk disk(44 * kMib);
    disk.Write(0, contents);
    const auto source = CreateProcessor(FileSystemKind::kNtfs);
    const auto target = CreateProcessor(FileSystemKind::kNtfs);
    PartitionInfo place = Place(disk);
    place.sector_count = 40 * kMib;
    place.start_sector = 2 * kMib;
    source->SetPlacement(place);
    place.start_sector = start * kMib;
    target->SetPlacement(place);
    std::vector<UnitRun> runs;
    for (uint64_t i = 0; i < kUnits; ++i) runs.push_back({i, i, 1});
    for (uint64_t i = 0; i < kUnits; ++i) {
      // Swaps each target with one less than 512 units, or 2 MiB, ahead, and with the last unit at
      // most. Swapping keeps the targets distinct, so no unit overwrites another's new place.
      std::swap(runs[i].target, runs[std::min(i + chance() % kWindow, kUnits - 1)].target);
    }
    // The ratio of 8 to 8 leaves the cluster size alone: only the places change, by 2 MiB down or
    // up and by the swaps.
    DataMover(*source, *target, ClusterRatio(8, 8), runs, 12 << 20).Run();
    const std::vector<uint8_t> moved = disk.Read(start * kMib, 40 * kMib);
    for (const UnitRun& run : runs) {
      ASSERT_EQ(
          std::memcmp(&moved[run.target * 4096], &contents[(2 << 20) + run.source * 4096], 4096),
          0);
    }
  }
}

}  // namespace
}  // namespace resizer
