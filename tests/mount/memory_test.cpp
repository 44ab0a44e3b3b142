// What a host gets when memory runs out.
#include <gtest/gtest.h>
#include <sys/resource.h>
#include <sys/wait.h>
#include <unistd.h>

#include <atomic>
#include <cerrno>
#include <fstream>

#include "tests/mount/backup.h"

#if !defined(__SANITIZE_ADDRESS__) && !defined(__SANITIZE_THREAD__)

// The system's allocations, of which one can be made to fail.
namespace {

// Counts down over all threads. From 3, two allocations pass, the third fails and the fourth
// passes again at -1, so just one fails.
std::atomic<int64_t> allocations_left = INT64_MAX;  // up to the one that fails

// Runs inside malloc, so it must not allocate anything itself.
bool Fails() {
  if (--allocations_left != 0) return false;
  errno = ENOMEM;
  return true;
}

}  // namespace

extern "C" {
// glibc's own names for its allocator, needed because the definitions below take over the usual
// ones. free is not replaced, so the memory must still come from glibc's heap.
void* __libc_malloc(size_t size);
void* __libc_calloc(size_t count, size_t size);
void* __libc_realloc(void* memory, size_t size);
void* __libc_memalign(size_t alignment, size_t size);

// Also serves the libraries and operator new, which turns the null into std::bad_alloc.
void* malloc(size_t size) { return Fails() ? nullptr : __libc_malloc(size); }
void* calloc(size_t count, size_t size) { return Fails() ? nullptr : __libc_calloc(count, size); }
void* realloc(void* memory, size_t size) {
  return Fails() ? nullptr : __libc_realloc(memory, size);
}
void* aligned_alloc(size_t alignment, size_t size) {
  return Fails() ? nullptr : __libc_memalign(alignment, size);
}
}

namespace {

// Each in a process of its own, so that all that a first call makes is made again.
template <typename Action>
int RunInChild(Action action) {
  const pid_t child = ::fork();
  // _exit keeps the child from going on with the test and from running exit handlers or
  // destructors on what it shares with the parent.
  if (child == 0) ::_exit(action());
  int status = 0;
  ::waitpid(child, &status, 0);
  // A signal gives a negative number, such as -11 for a segmentation fault, which no result
  // equals. An exit status keeps only eight bits: 267 would arrive as 11.
  return WIFEXITED(status) ? WEXITSTATUS(status) : -WTERMSIG(status);
}

TEST(Prepare, TellsOfMemoryWhereverItRunsOut) {
  constexpr int kNoneFailed = 100;
  constexpr char kKey[] = "01000102030405060708090a0b0c0d0e0f";
  struct Case {
    std::string options;
    bool on_volume;
    int64_t most;  // that are tried
  };
  // OpenSSL makes thousands more while it reads its settings, and may not survive that one fails.
  constexpr int64_t kFirstOfOpenSsl = 500;
  for (const auto& [options, on_volume, most] :
       {Case{"", false, INT64_MAX}, Case{"--volumes 2", true, INT64_MAX},
        Case{std::string("--key ") + kKey, false, kFirstOfOpenSsl}}) {
    SCOPED_TRACE(options);
    Backup backup;
    ASSERT_TRUE(backup.Run("truncate -s 1M part && mkfs.fat part"));
    ASSERT_TRUE(backup.Pack(options, "part")) << backup.output();
    if (options.find(kKey) != options.npos) {
      backup.key = {1};
      for (uint8_t i = 0; i < 16; ++i) backup.key.push_back(i);
    }
    if (on_volume) {
      ASSERT_TRUE(
          backup.Run("truncate -s 4M volume && mkfs.fat volume &&"
                     "mcopy -i volume archive/* ::"));
      backup.volume = backup.Path("volume");
      backup.archive_names = {"backup.zar", "backup2.zar"};
    }
    const auto prepare = [&](int64_t allocations) {
      std::vector<MountItem> items = {{Backup::kFirstPartition, 1}};
      // Set once items has its memory, so that the count starts with Backup::Prepare.
      allocations_left = allocations;
      // Stays when the strings and lists that Backup::Prepare builds for the call throw, as no
      // result comes back then.
      uint32_t result = 8;
      try {
        result = backup.Prepare(items);
      } catch (const std::bad_alloc&) {  // the host's own
      }
      // A count above zero means that the call ended before it came to the chosen allocation.
      return allocations_left > 0 ? kNoneFailed : static_cast<int>(result);
    };

    const auto archive = backup.FilesIn("archive");
    int failures = 0;
    // Tries allocations 1, 4, 7 and so on, each in a new process. The limit of 500 allows 167 of
    // them at most.
    for (int64_t n = 1; n < most; n += 3) {
      ASSERT_TRUE(backup.Run("rm -f mount/*"));
      const int result = RunInChild([&] { return prepare(n); });
      if (result == kNoneFailed) break;
      // 0 is allowed because the call may manage without the memory it was refused.
      ASSERT_TRUE(result == 0 || result == 8) << "allocation " << n << ": " << result;
      failures += result != 0;
    }
    // Shows that the replaced functions are in use: otherwise the loop would end at n = 1 without
    // a failure.
    EXPECT_GT(failures, 10);
    EXPECT_TRUE(backup.FilesIn("archive") == archive);
  }
}

}  // namespace
#endif

namespace {

void LimitMemory(rlim_t bytes) {
  const rlimit limit = {bytes, RLIM_INFINITY};
  ASSERT_EQ(::setrlimit(RLIMIT_AS, &limit), 0);
}

rlim_t MemoryInUse() {
  rlim_t pages = 0;
  // The first number is the virtual size in pages, the same measure that RLIMIT_AS limits.
  std::ifstream("/proc/self/statm") >> pages;
  return pages * ::sysconf(_SC_PAGESIZE);
}

TEST(Prepare, TellsThatMemoryRanOut) {
#if defined(__SANITIZE_ADDRESS__) || defined(__SANITIZE_THREAD__)
  GTEST_SKIP() << "Sanitizers need the memory that is taken away here.";
#endif
  for (const char* options : {"", "--volumes 2"}) {
    SCOPED_TRACE(options);
    Backup backup;
    ASSERT_TRUE(backup.Run("truncate -s 1M part && mkfs.fat part"));
    // Chunks of 128 MiB.
    ASSERT_TRUE(backup.Pack(std::string("--blocks-per-chunk 32768 ") + options, "part"))
        << backup.output();
    const auto archive = backup.FilesIn("archive");
    std::vector<MountItem> items = {{Backup::kFirstPartition, 1}};
    // Leaves 64 MiB of new address space, half of what a whole chunk would take.
    LimitMemory(MemoryInUse() + (64 << 20));
    const uint32_t result = backup.Prepare(items);
    LimitMemory(RLIM_INFINITY);
    EXPECT_EQ(result, 8u);
    EXPECT_TRUE(backup.FilesIn("archive") == archive);
    // The same items work once there is memory again, so the failed call left nothing behind that
    // stands in the way.
    EXPECT_EQ(backup.Prepare(items), 0u);
  }
}

}  // namespace
