// What is measured of every kind of partition: its analysis, its copy to another disk, and cp of a
// file that has as many bytes as its clusters in use.
#pragma once

#include <benchmark/benchmark.h>

#include <optional>
#include <string>

#include "tests/fixtures/disk_image.h"
#include "tests/fixtures/recording_disk.h"
#include "fs_processors/partition_operation.h"

inline PartitionInfo WholeDisk(fixtures::RecordingDisk& disk) {
  PartitionInfo info;
  info.drive = &disk;
  info.sector_size = 512;
  info.sector_count = SectorCount(disk);
  info.probe_mask = ~0u;
  return info;
}

// The system caches a file in pieces as large as its writes were, and reads small ones slowly.
// Makes the image like the file that cp copies. Both are on the disk before anything is measured:
// the system slows down who writes while much is still to be brought there.
inline void CacheInLargePieces(fixtures::DiskImage& image) {
  image.Run("cat $img > again && sync again && mv again $img");
}

inline void MeasureAnalysis(benchmark::State& state, fixtures::DiskImage& image) {
  fixtures::RecordingDisk disk(image.path());
  for (auto _ : state) {
    PartitionInfo info = WholeDisk(disk);
    resizer::AnalyzePartition(info);
    state.counters["files"] = info.file_count;
  }
}

inline void MeasureCopy(benchmark::State& state, fixtures::DiskImage& image,
                        const ResizeParameters& parameters) {
  fixtures::RecordingDisk from(image.path());
  std::optional<fixtures::RecordingDisk> to;
  for (auto _ : state) {
    state.PauseTiming();  // also for the removal of the last copy
    to.emplace(SectorCount(from));
    state.ResumeTiming();
    PartitionInfo info = WholeDisk(*to);
    resizer::CopyPartition(info, WholeDisk(from), parameters);
  }
}

inline void MeasureCp(benchmark::State& state, fixtures::DiskImage& image) {
  fixtures::RecordingDisk disk(image.path());
  PartitionInfo info = WholeDisk(disk);
  resizer::AnalyzePartition(info);
  const uint64_t bytes = (info.block_count - info.free_blocks) * info.block_size * 512;
  image.Run("head -c " + std::to_string(bytes) + " $img > clusters && sync clusters");
  for (auto _ : state) {
    state.PauseTiming();
    image.Run("rm -f copy");
    state.ResumeTiming();
    image.Run("cp clusters copy");
  }
  image.Run("rm -f copy clusters");
}
