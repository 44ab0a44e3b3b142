// Listing a folder and finding one name in it, next to plain readdir with stat, and stat.
//
// The argument is the number of entries: listing should grow with it, finding should not.
#include <benchmark/benchmark.h>
#include <dirent.h>
#include <fcntl.h>
#include <sys/stat.h>

#include <filesystem>
#include <fstream>
#include <map>

#include "file_access/join_path.h"
#include "file_access/windows/winnt_dir.h"
#include "platform/paths.h"

namespace {

namespace fs = std::filesystem;

// A folder of so many empty files, made once for each size and removed at the end.
class Tree {
 public:
  explicit Tree(int64_t entries) {
    std::string pattern = fs::temp_directory_path() / "folders_bench_XXXXXX";
    path_ = mkdtemp(pattern.data());
    for (int64_t i = 0; i < entries; ++i) std::ofstream(path_ / std::to_string(i));
  }
  ~Tree() { fs::remove_all(path_); }

  static const fs::path& Of(int64_t entries) {
    static std::map<int64_t, Tree> trees;
    return trees.try_emplace(entries, entries).first->second.path_;
  }

 private:
  fs::path path_;
};

winnt_dir OpenFolder(const fs::path& path) {
  return winnt_dir(JoinPath(u"", platform::PathFromLinux(path.native())).value());
}

void ListWithReaddir(benchmark::State& state) {
  const fs::path& path = Tree::Of(state.range(0));
  for (auto _ : state) {
    DIR* const folder = opendir(path.c_str());
    struct stat info;
    while (const dirent* entry = readdir(folder)) {
      benchmark::DoNotOptimize(fstatat(dirfd(folder), entry->d_name, &info, AT_SYMLINK_NOFOLLOW));
    }
    closedir(folder);
  }
}
BENCHMARK(ListWithReaddir)->Arg(1'000)->Arg(100'000)->Unit(benchmark::kMillisecond);

void ListFolder(benchmark::State& state) {
  winnt_dir folder = OpenFolder(Tree::Of(state.range(0)));
  for (auto _ : state) {
    int64_t count = 0;
    const std::unique_ptr<i_dir::iterator> entry(folder.begin());
    for (; entry && !entry->has_error(); entry->next()) ++count;
    if (count != state.range(0)) state.SkipWithError("entries are missing");
  }
}
BENCHMARK(ListFolder)->Arg(1'000)->Arg(100'000)->Unit(benchmark::kMillisecond);

void FindWithStat(benchmark::State& state) {
  const fs::path path = Tree::Of(state.range(0)) / "777";
  struct stat info;
  for (auto _ : state) benchmark::DoNotOptimize(lstat(path.c_str(), &info));
}
BENCHMARK(FindWithStat)->Arg(1'000)->Arg(100'000);

void FindInFolder(benchmark::State& state) {
  winnt_dir folder = OpenFolder(Tree::Of(state.range(0)));
  for (auto _ : state) {
    const std::unique_ptr<i_dir::iterator> entry(folder.find(u"777"));
    if (!entry) state.SkipWithError("not found");
  }
}
BENCHMARK(FindInFolder)->Arg(1'000)->Arg(100'000);

}  // namespace
