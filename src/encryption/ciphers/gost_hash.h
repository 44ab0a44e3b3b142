// The hash GOST R 34.11-94.
#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <span>

#include "encryption/ciphers/gost_cipher.h"

namespace Crypto {

class GostHash {
 public:
  static constexpr size_t kSize = 32;

  // The hash is built on the cipher and takes its boxes, which must outlive it.
  explicit GostHash(const GostSbox& sbox) : sbox_(sbox) {}
  ~GostHash();  // wipes what it knows of the data

  void Update(std::span<const uint8_t> data);
  void Finish(std::span<uint8_t, kSize> digest);  // the hash is used up then

 private:
  using Block = std::array<uint8_t, kSize>;

  void AddBlock();  // the full tail
  void Step(const Block& block);

  const GostSbox& sbox_;
  Block state_{};
  Block sum_{};   // of all blocks, as 256-bit numbers
  Block tail_{};  // the bytes after the last whole block
  uint64_t length_ = 0;
};

}  // namespace Crypto
