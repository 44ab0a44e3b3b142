// Entries of the file-allocation table. Cluster n, counted from 2, has entry n, which tells where
// its file goes on; 0 marks it free.
#pragma once

#include <cstdint>

#include "kernel/bytes.h"

namespace fat {

// Entries have 12, 16 or 32 bits (Layout::EntryBits); the upper 4 of 32 do not count.
constexpr uint32_t EndMark(uint32_t entry_bits) {
  return entry_bits == 32 ? 0x0fffffff : (1u << entry_bits) - 1;
}
constexpr uint32_t BadMark(uint32_t entry_bits) { return EndMark(entry_bits) - 8; }
constexpr bool IsEndMark(uint32_t entry, uint32_t entry_bits) {
  return entry > BadMark(entry_bits);
}

// `entries` begins with the entry of an even cluster, as two of 12 bits share three bytes. One of
// these is read and written with the byte behind it.
inline uint32_t LoadEntry(const uint8_t* entries, uint64_t index, uint32_t entry_bits) {
  switch (entry_bits) {
    case 12:
      return LoadLe<uint16_t>(entries + index * 3 / 2) >> (index % 2 * 4) & 0xfff;
    case 16:
      return LoadLe<uint16_t>(entries + index * 2);
    default:
      return LoadLe<uint32_t>(entries + index * 4) & 0x0fffffff;
  }
}

// Writes all 32 bits of an entry that has them.
inline void StoreEntry(uint8_t* entries, uint64_t index, uint32_t entry_bits, uint32_t value) {
  switch (entry_bits) {
    case 12: {
      uint8_t* pair = entries + index * 3 / 2;
      const uint32_t shift = index % 2 * 4;
      const uint32_t others = LoadLe<uint16_t>(pair) & ~(0xfffu << shift);
      StoreLe<uint16_t>(pair, others | (value & 0xfff) << shift);
      break;
    }
    case 16:
      StoreLe<uint16_t>(entries + index * 2, value);
      break;
    default:
      StoreLe<uint32_t>(entries + index * 4, value);
  }
}

}  // namespace fat
