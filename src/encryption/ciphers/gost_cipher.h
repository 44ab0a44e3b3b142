// The block cipher GOST 28147-89.
#pragma once

#include <array>
#include <bit>
#include <cstddef>
#include <cstdint>
#include <span>

namespace Crypto {

// The standard leaves the substitution boxes open. Row i replaces the i-th four bits of a word, the
// lowest first.
using GostSboxRows = std::array<std::array<uint8_t, 16>, 8>;

// The same boxes, two at a time and with the round's rotation done, one table for each byte.
struct GostSbox {
  std::array<std::array<uint32_t, 256>, 4> tables;

  constexpr explicit GostSbox(const GostSboxRows& rows) : tables() {
    for (int byte = 0; byte < 4; ++byte) {
      for (uint32_t value = 0; value < 256; ++value) {
        const uint32_t low = rows[2 * byte][value & 15];
        const uint32_t high = rows[2 * byte + 1][value >> 4];
        tables[byte][value] = std::rotl((high << 4 | low) << (8 * byte), 11);
      }
    }
  }
};

// The boxes of all archives: id-Gost28147-89-CryptoPro-A-ParamSet of RFC 4357.
extern const GostSbox kGostSboxA;

class GostCipher {
 public:
  static constexpr size_t kBlockSize = 8;
  static constexpr size_t kKeySize = 32;

  // `sbox` must outlive the cipher.
  GostCipher(std::span<const uint8_t, kKeySize> key, const GostSbox& sbox);
  ~GostCipher();  // wipes the key

  // One block; `in` may be `out`.
  void EncryptBlock(const uint8_t* in, uint8_t* out) const;
  void DecryptBlock(const uint8_t* in, uint8_t* out) const;

 private:
  template <int kUpwards>
  void TakeRounds(const uint8_t* in, uint8_t* out) const;
  uint32_t Round(uint32_t value) const {
    return sbox_.tables[0][value & 255] ^ sbox_.tables[1][value >> 8 & 255] ^
           sbox_.tables[2][value >> 16 & 255] ^ sbox_.tables[3][value >> 24];
  }

  const GostSbox& sbox_;
  std::array<uint32_t, 8> key_;
};

}  // namespace Crypto
