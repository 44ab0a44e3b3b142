// A FAT volume of 200,000 files analysed, beside fsck.fat, and copied, beside cp of a file that has
// as many bytes as its clusters in use.
#include <benchmark/benchmark.h>

#include <algorithm>
#include <string>
#include <vector>

#include "fs_formats/fat/boot_sector.h"
#include "fs_formats/fat/directory.h"
#include "fs_formats/fat/table_entry.h"
#include "partition_bench.h"

namespace {

// The files and folders take 201,602 clusters of 4 KiB, some 788 MiB, so about a third of the
// volume stays free.
constexpr uint64_t kSize = uint64_t{1200} << 20;

// Adds one entry, zeroed but for the fields set here. A size of 0 makes it a folder, since FAT
// records no size for folders; an empty file can't be added this way.
void AppendEntry(std::vector<uint8_t>& folder, const std::string& name, uint32_t cluster,
                 uint32_t size) {
  folder.resize(folder.size() + fat::kEntrySize);
  uint8_t* entry = &folder[folder.size() - fat::kEntrySize];
  fat::ShortName padded = fat::kBlankName;
  std::ranges::copy(name, padded.begin());
  fat::SetName(entry, padded);
  fat::entry::kAttributes.Set(entry, size == 0 ? fat::kDirectory : fat::kArchive);
  // January 1st, 1980: the month begins at bit 5 and the day at bit 0, both counted from 1, so 0
  // would be no date.
  fat::entry::kWriteDate.Set(entry, 1 << 5 | 1);
  fat::entry::kClusterLow.Set(entry, cluster & 0xffff);
  fat::entry::kClusterHigh.Set(entry, cluster >> 16);
  fat::entry::kSize.Set(entry, size);
}

// 200 folders with 1000 files each. mcopy would take minutes.
struct ManyFiles : fixtures::DiskImage {
  ManyFiles() : DiskImage(kSize) {
    constexpr uint32_t kFolders = 200, kFiles = 1000, kClusterBytes = 4096;
    fixtures::RecordingDisk disk(path());
    PartitionInfo info = WholeDisk(disk);
    resizer::FormatPartition(info, {.kind = FileSystemKind::kFat32, .cluster_size = 8});
    std::vector<uint8_t> table(uint64_t{info.fat.sectors_per_fat} * 512);
    uint32_t next = 2;
    // Fills the contents up to whole clusters, writes them at next and chains these clusters in
    // the table. The root's 200 entries of 32 bytes make 6400 bytes, so two clusters: entry 2
    // points to 3, and 3 holds the end mark.
    const auto write = [&](std::vector<uint8_t> contents) {
      contents.resize((contents.size() + kClusterBytes - 1) / kClusterBytes * kClusterBytes);
      disk.Write(GetFatDataStart(info) + (next - 2) * 8, contents);
      for (size_t left = contents.size() / kClusterBytes; left > 0; --left, ++next) {
        fat::StoreEntry(table.data(), next, 32, left > 1 ? next + 1 : fat::EndMark(32));
      }
    };
    fat::StoreEntry(table.data(), 0, 32, 0x0ffffff8);
    fat::StoreEntry(table.data(), 1, 32, fat::EndMark(32));
    std::vector<uint8_t> root;
    constexpr uint32_t kRootClusters = 2, kFolderClusters = 8;
    for (uint32_t i = 0; i < kFolders; ++i) {
      // Clusters are foretold before anything lies in them: D0 at 4, its files at 12 to 1011, D1
      // at 1012. This holds only while the writes below keep this order and the two constants
      // match what write takes.
      AppendEntry(root, "D" + std::to_string(i), 2 + kRootClusters + i * (kFolderClusters + kFiles),
                  0);
    }
    write(root);
    for (uint32_t i = 0; i < kFolders; ++i) {
      std::vector<uint8_t> folder;
      // The folder's own cluster is still next here, as nothing of it is written yet; 0 in the
      // second entry stands for the root.
      AppendEntry(folder, ".", next, 0);
      AppendEntry(folder, "..", 0, 0);
      for (uint32_t file = 0; file < kFiles; ++file) {
        AppendEntry(folder, "F" + std::to_string(file), next + kFolderClusters + file, 100);
      }
      write(folder);
      for (uint32_t file = 0; file < kFiles; ++file) write(std::vector<uint8_t>(100, 'x'));
    }
    // Read first, so that the other fields of the sector stay as they are; next - 2 is the number
    // of clusters in use.
    std::vector<uint8_t> free_clusters = disk.Read(1, 1);
    fat::info_sector::kFreeClusters.Set(free_clusters.data(), info.block_count - (next - 2));
    disk.Write(1, free_clusters);
    for (const uint32_t copy : {0, 1}) {
      disk.Write(info.fat.reserved_sectors + copy * info.fat.sectors_per_fat, table);
    }
    CacheInLargePieces(*this);
  }
};

ManyFiles& Image() {
  static ManyFiles image;
  return image;
}

void Analyze(benchmark::State& state) { MeasureAnalysis(state, Image()); }
BENCHMARK(Analyze)->Unit(benchmark::kMillisecond)->UseRealTime();

void FsckFat(benchmark::State& state) {
  Image();
  for (auto _ : state) {
    if (!Image().Run("fsck.fat -n $img")) state.SkipWithError(Image().output().c_str());
  }
}
BENCHMARK(FsckFat)->Unit(benchmark::kMillisecond)->UseRealTime();

void Copy(benchmark::State& state) {
  MeasureCopy(state, Image(), {.kind = FileSystemKind::kFat32});
}
BENCHMARK(Copy)->Unit(benchmark::kMillisecond)->UseRealTime();

void Cp(benchmark::State& state) { MeasureCp(state, Image()); }
BENCHMARK(Cp)->Unit(benchmark::kMillisecond)->UseRealTime();

}  // namespace
