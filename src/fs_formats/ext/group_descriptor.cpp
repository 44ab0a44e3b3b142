/*
 * Computes the checksum of a group descriptor as one CRC-16 chained over the identifier, the
 * little-endian group number and the descriptor, using a table built at compile time.
 */
#include "fs_formats/ext/group_descriptor.h"

#include <array>

namespace ext {

namespace {

constexpr std::array<uint16_t, 256> kCrc16Table = [] {
  std::array<uint16_t, 256> table{};
  for (uint32_t byte = 0; byte < 256; ++byte) {
    uint32_t crc = byte;
    for (int bit = 0; bit < 8; ++bit) crc = crc >> 1 ^ ((crc & 1) != 0 ? 0xa001 : 0);
    table[byte] = static_cast<uint16_t>(crc);
  }
  return table;
}();

uint16_t Crc16(uint16_t crc, std::span<const uint8_t> bytes) {
  for (const uint8_t byte : bytes) crc = crc >> 8 ^ kCrc16Table[(crc ^ byte) & 0xff];
  return crc;
}

}  // namespace

uint16_t DescriptorChecksum(std::span<const uint8_t, 16> identifier, uint32_t group,
                            std::span<const uint8_t> descriptor) {
  uint8_t number[4];
  StoreLe(number, group);
  uint16_t crc = Crc16(0xffff, identifier);
  crc = Crc16(crc, number);
  // Leaves out bytes 30 and 31, the checksum itself. The part after them is empty in a 32-byte
  // descriptor.
  crc = Crc16(crc, descriptor.first(descriptor::kChecksum.offset));
  return Crc16(crc, descriptor.subspan(descriptor::kSmallSize));
}

}  // namespace ext
