/*
 * Checks that the reported page file total is physical memory plus swap, both taken from
 * /proc/meminfo, whose kilobytes the shift by 10 turns into bytes.
 */
#include "platform/memory.h"

#include <gtest/gtest.h>

#include <fstream>
#include <map>
#include <string>

namespace platform {
namespace {

TEST(Memory, IsAllThatTheSystemTells) {
  std::map<std::string, uint64_t> kilobytes;
  std::ifstream file("/proc/meminfo");
  std::string name, unit;
  for (uint64_t value; file >> name >> value && std::getline(file, unit);) kilobytes[name] = value;
  ASSERT_GT(kilobytes["MemTotal:"], 0u);
  EXPECT_EQ(GlobalMemoryStatusEx().total_page_file,
            (kilobytes["MemTotal:"] + kilobytes["SwapTotal:"]) << 10);
}

}  // namespace
}  // namespace platform
