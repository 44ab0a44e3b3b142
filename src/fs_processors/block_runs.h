// Lists of blocks are read and written in as few transfers as they allow.
#pragma once

#include <cstddef>
#include <cstdint>
#include <span>

namespace resizer {

// Calls `transfer` with each run of neighbours among `blocks`: its first block, its length, and its
// place in the list.
template <typename Transfer>
void ForEachRun(std::span<const uint64_t> blocks, Transfer transfer) {
  for (size_t begin = 0; begin < blocks.size();) {
    size_t end = begin + 1;
    while (end < blocks.size() && blocks[end] == blocks[end - 1] + 1) ++end;
    transfer(blocks[begin], uint64_t{end - begin}, begin);
    begin = end;
  }
}

}  // namespace resizer
