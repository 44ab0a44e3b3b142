// The hash MD5 (RFC 1321).
#pragma once

#include <array>
#include <cstdint>
#include <span>

class Md5 {
 public:
  using Digest = std::array<uint8_t, 16>;

  ~Md5();  // wipes what it knows of the data

  Md5& Update(std::span<const uint8_t> data);
  Digest Finish();  // the hash is used up then

 private:
  void AddBlock();  // the full tail

  std::array<uint32_t, 4> state_{0x67452301, 0xefcdab89, 0x98badcfe, 0x10325476};
  std::array<uint8_t, 64> tail_{};  // the bytes after the last whole block
  uint64_t length_ = 0;
};
