#include "fs_drivers/refs/checksums.h"

#include <array>
#include <bit>

#include "kernel/bytes.h"

namespace {

using Table = std::array<uint64_t, 256>;

// The first table is for the last byte, each further one for the byte before: eight go at once.
constexpr std::array<Table, 8> MakeTables() {
  constexpr uint64_t kPolynomial = 0x9a6c9329ac4bc9b5;  // its lowest bit stands for x^63
  std::array<Table, 8> tables{};
  for (uint64_t byte = 0; byte < 256; ++byte) {
    uint64_t rest = byte;
    for (Table& table : tables) {
      for (int bit = 0; bit < 8; ++bit) rest = rest >> 1 ^ (rest & 1 ? kPolynomial : 0);
      table[byte] = rest;
    }
  }
  return tables;
}

constexpr std::array<Table, 8> kTables = MakeTables();

}  // namespace

uint16_t ReFSChecksum16(std::span<const uint8_t> bytes, uint16_t seed) {
  for (const uint8_t byte : bytes) seed = std::rotr(seed, 1) + byte;
  return seed;
}

uint64_t TableChecksum64(std::span<const uint8_t> bytes) {
  uint64_t sum = ~uint64_t{0};
  for (; bytes.size() >= 8; bytes = bytes.subspan(8)) {
    const uint64_t mixed = sum ^ LoadLe<uint64_t>(bytes.data());
    sum = 0;
    for (int i = 0; i < 8; ++i) sum ^= kTables[7 - i][mixed >> 8 * i & 0xff];
  }
  for (const uint8_t byte : bytes) sum = kTables[0][(sum ^ byte) & 0xff] ^ sum >> 8;
  return ~sum;
}
