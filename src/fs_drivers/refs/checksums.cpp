#include "fs_drivers/refs/checksums.h"

#include <array>
#include <bit>

namespace {

constexpr std::array<uint64_t, 256> MakeTable() {
  constexpr uint64_t kPolynomial = 0x9a6c9329ac4bc9b5;  // its lowest bit stands for x^63
  std::array<uint64_t, 256> table{};
  for (uint64_t byte = 0; byte < table.size(); ++byte) {
    uint64_t rest = byte;
    for (int bit = 0; bit < 8; ++bit) rest = rest >> 1 ^ (rest & 1 ? kPolynomial : 0);
    table[byte] = rest;
  }
  return table;
}

constexpr std::array<uint64_t, 256> kTable = MakeTable();

}  // namespace

uint16_t ReFSChecksum16(std::span<const uint8_t> bytes, uint16_t seed) {
  for (const uint8_t byte : bytes) seed = std::rotr(seed, 1) + byte;
  return seed;
}

uint64_t TableChecksum64(std::span<const uint8_t> bytes) {
  uint64_t sum = ~uint64_t{0};
  for (const uint8_t byte : bytes) sum = kTable[(sum ^ byte) & 0xff] ^ sum >> 8;
  return ~sum;
}
