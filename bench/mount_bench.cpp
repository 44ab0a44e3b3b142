// The whole call on a partition of 1 GiB, in both kinds of archive.
//
// Counters, in MiB: the archive's size, what one call reads of it, and what it writes.
#include <benchmark/benchmark.h>

#include "tests/mount/backup.h"

namespace {

struct Partition {
  const char* name;
  const char* make;
};

constexpr Partition kPartitions[] = {
    {"FAT32", "mkfs.fat -F32 part && mcopy -i part noise ::"},
    {"NTFS", "mkntfs -FQ -p 2048 -H 16 -S 63 part && ntfscp -f part noise noise"},
};

// Bytes that this process has read and written so far.
struct Traffic {
  Traffic() {
    std::ifstream counters("/proc/self/io");
    std::string name;
    counters >> name >> read >> name >> written;
  }
  uint64_t read = 0, written = 0;
};

// Kept until another one is asked for: a benchmark's function runs several times.
Backup& MakeBackup(const Partition& partition, const char* options) {
  static std::unique_ptr<Backup> backup;
  static std::pair<const void*, const void*> made_from;
  if (made_from != std::pair<const void*, const void*>(&partition, options)) {
    made_from = {&partition, options};
    backup = std::make_unique<Backup>();
    backup->Run("truncate -s 1G part && head -c 200M /dev/urandom >noise && " +
                std::string(partition.make)) &&
        backup->Pack(options, "part");
  }
  return *backup;
}

void PrepareForMounting(benchmark::State& state, const Partition& partition, const char* options) {
  Backup& backup = MakeBackup(partition, options);
  if (backup.archive_names.empty()) return state.SkipWithError(backup.output().c_str());
  uint64_t size = 0;
  for (const std::string& name : backup.archive_names) size += std::filesystem::file_size(name);

  uint64_t read = 0, written = 0;
  for (auto _ : state) {
    std::vector<MountItem> items = {{Backup::kFirstPartition, 1}};
    const Traffic before;
    if (backup.Prepare(items) != 0) state.SkipWithError("the call failed");
    state.PauseTiming();
    const Traffic after;
    read += after.read - before.read;
    written += after.written - before.written;
    backup.Run("rm mount/*");
    state.ResumeTiming();
  }
  const auto per_call = [&](uint64_t bytes) {
    return benchmark::Counter(static_cast<double>(bytes) / (1 << 20),
                              benchmark::Counter::kAvgIterations);
  };
  state.counters["archive"] = static_cast<double>(size) / (1 << 20);
  state.counters["read"] = per_call(read);
  state.counters["written"] = per_call(written);
}

const int kRegistered = [] {
  for (const Partition& partition : kPartitions) {
    for (const auto& [kind, options] : {std::pair{"OneFile", ""}, {"Volumes", "--volumes 3"}}) {
      benchmark::RegisterBenchmark((std::string(kind) + "/" + partition.name).c_str(),
                                   PrepareForMounting, std::cref(partition), options)
          ->Unit(benchmark::kMillisecond)
          ->UseRealTime();
    }
  }
  return 0;
}();

}  // namespace
