/*
 * Asks for 4096 bytes with the flag set and clear, and judges them by how often each byte value
 * occurs. A second test repeats this in a child process where a seccomp filter makes getrandom
 * fail: there only the request with a clear flag may succeed.
 */
#include "kernel/random.h"

#include <gtest/gtest.h>
#include <linux/filter.h>
#include <linux/seccomp.h>
#include <sys/prctl.h>
#include <sys/syscall.h>

#include <algorithm>
#include <array>
#include <cerrno>
#include <cstddef>
#include <cstdlib>

namespace {

using Bytes = std::array<uint8_t, 4096>;

// Random enough that nobody would take it for a constant or a counter.
bool LooksRandom(const Bytes& bytes) {
  std::array<int, 256> counts{};
  for (const uint8_t byte : bytes) ++counts[byte];
  const auto [least, most] = std::minmax_element(counts.begin(), counts.end());
  // A constant fails at once, because it leaves 255 of the counts at 0.
  return *least > 0 && *most < 48;  // 16 are expected
}

TEST(GenerateRandom, FillsTheWholeBuffer) {
  Bytes first{}, second{};
  EXPECT_TRUE(GenerateRandom(first, true));
  EXPECT_TRUE(GenerateRandom(second, false));
  EXPECT_TRUE(LooksRandom(first));
  EXPECT_TRUE(LooksRandom(second));
  EXPECT_NE(first, second);
  EXPECT_TRUE(GenerateRandom({}, true));
}

// Makes getrandom fail for the rest of the process.
bool TakeSystemSourceAway() {
  // The jump falls through to the ENOSYS answer when the call is getrandom, and skips one
  // instruction to the permission otherwise.
  sock_filter program[] = {
      BPF_STMT(BPF_LD | BPF_W | BPF_ABS, offsetof(seccomp_data, nr)),
      BPF_JUMP(BPF_JMP | BPF_JEQ | BPF_K, SYS_getrandom, 0, 1),
      BPF_STMT(BPF_RET | BPF_K, SECCOMP_RET_ERRNO | ENOSYS),
      BPF_STMT(BPF_RET | BPF_K, SECCOMP_RET_ALLOW),
  };
  const sock_fprog filter{std::size(program), program};
  // Without this flag the kernel refuses a filter from a process that lacks privileges, so it
  // comes first.
  return prctl(PR_SET_NO_NEW_PRIVS, 1, 0, 0, 0) == 0 &&
         prctl(PR_SET_SECCOMP, SECCOMP_MODE_FILTER, &filter) == 0;
}

TEST(GenerateRandom, OnlyWeakBytesDoWithoutTheSystem) {
  const auto run = [] {
    if (!TakeSystemSourceAway()) std::_Exit(2);
    Bytes first{}, second{};
    if (GenerateRandom(first, true)) std::_Exit(3);
    if (!GenerateRandom(first, false) || !GenerateRandom(second, false)) std::_Exit(4);
    std::_Exit(LooksRandom(first) && LooksRandom(second) && first != second ? 0 : 5);
  };
  // EXPECT_EXIT runs the lambda in a child, so the filter, which cannot be removed, does not reach
  // the other tests. The exit code tells which step failed.
  EXPECT_EXIT(run(), testing::ExitedWithCode(0), "");
}

}  // namespace
