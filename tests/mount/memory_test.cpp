// What a host gets when memory runs out.
#include <gtest/gtest.h>
#include <sys/resource.h>
#include <unistd.h>

#include <fstream>

#include "tests/mount/backup.h"

namespace {

void LimitMemory(rlim_t bytes) {
  const rlimit limit = {bytes, RLIM_INFINITY};
  ASSERT_EQ(::setrlimit(RLIMIT_AS, &limit), 0);
}

rlim_t MemoryInUse() {
  rlim_t pages = 0;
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
    LimitMemory(MemoryInUse() + (64 << 20));
    const uint32_t result = backup.Prepare(items);
    LimitMemory(RLIM_INFINITY);
    EXPECT_EQ(result, 8u);
    EXPECT_TRUE(backup.FilesIn("archive") == archive);
    EXPECT_EQ(backup.Prepare(items), 0u);
  }
}

}  // namespace
