#include "encryption/ciphers/gost_hash.h"

#include <openssl/crypto.h>

#include <algorithm>
#include <functional>

#include "kernel/bytes.h"

namespace Crypto {
namespace {

using Block = std::array<uint8_t, GostHash::kSize>;

// The one constant of the key generation that is not zero.
constexpr Block kThirdKeyConstant = {
    0x00, 0xff, 0x00, 0xff, 0x00, 0xff, 0x00, 0xff, 0xff, 0x00, 0xff, 0x00, 0xff, 0x00, 0xff, 0x00,
    0x00, 0xff, 0xff, 0x00, 0xff, 0x00, 0x00, 0xff, 0xff, 0x00, 0x00, 0x00, 0xff, 0xff, 0x00, 0xff};

Block Xor(const Block& a, const Block& b) {
  Block result;
  std::transform(a.begin(), a.end(), b.begin(), result.begin(), std::bit_xor());
  return result;
}

// A: shifts by eight bytes; the two lowest quarters together become the highest.
Block ShiftQuarters(const Block& block) {
  Block result;
  std::copy(block.begin() + 8, block.end(), result.begin());
  for (int i = 0; i < 8; ++i) result[24 + i] = block[i] ^ block[8 + i];
  return result;
}

// P: reads the block as four rows of eight bytes and answers its columns.
Block Transpose(const Block& block) {
  Block result;
  for (int row = 0; row < 4; ++row) {
    for (int column = 0; column < 8; ++column) result[4 * column + row] = block[8 * row + column];
  }
  return result;
}

// Psi, `rounds` times: a shift register of sixteen 16-bit words.
Block Mix(const Block& block, int rounds) {
  std::array<uint16_t, 16 + 61> words;
  for (int i = 0; i < 16; ++i) words[i] = LoadLe<uint16_t>(&block[2 * i]);
  for (int i = 0; i < rounds; ++i) {
    words[i + 16] =
        words[i] ^ words[i + 1] ^ words[i + 2] ^ words[i + 3] ^ words[i + 12] ^ words[i + 15];
  }
  Block result;
  for (int i = 0; i < 16; ++i) StoreLe(&result[2 * i], words[rounds + i]);
  return result;
}

}  // namespace

GostHash::~GostHash() {
  OPENSSL_cleanse(state_.data(), kSize);
  OPENSSL_cleanse(sum_.data(), kSize);
  OPENSSL_cleanse(tail_.data(), kSize);
}

void GostHash::Update(std::span<const uint8_t> data) {
  while (!data.empty()) {
    const size_t used = length_ % kSize;
    const size_t count = std::min(data.size(), kSize - used);
    std::copy_n(data.begin(), count, tail_.begin() + used);
    length_ += count;
    data = data.subspan(count);
    if (length_ % kSize == 0) AddBlock();
  }
}

void GostHash::Finish(std::span<uint8_t, kSize> digest) {
  if (const size_t used = length_ % kSize) {
    std::fill(tail_.begin() + used, tail_.end(), 0);
    AddBlock();
  }
  Block bits{};
  StoreLe(bits.data(), length_ * 8);
  Step(bits);
  Step(sum_);
  std::copy(state_.begin(), state_.end(), digest.begin());
}

void GostHash::AddBlock() {
  Step(tail_);
  unsigned carry = 0;
  for (size_t i = 0; i < kSize; ++i) {
    carry += sum_[i] + tail_[i];
    sum_[i] = static_cast<uint8_t>(carry);
    carry >>= 8;
  }
}

// Enciphers the state, each quarter with a key made of state and block, and mixes the three.
void GostHash::Step(const Block& block) {
  Block enciphered;
  Block from_state = state_;
  Block from_block = block;
  for (int quarter = 0; quarter < 4; ++quarter) {
    if (quarter > 0) {
      from_state = ShiftQuarters(from_state);
      if (quarter == 2) from_state = Xor(from_state, kThirdKeyConstant);
      from_block = ShiftQuarters(ShiftQuarters(from_block));
    }
    const GostCipher cipher(Transpose(Xor(from_state, from_block)), sbox_);
    cipher.EncryptBlock(&state_[8 * quarter], &enciphered[8 * quarter]);
  }
  state_ = Mix(Xor(state_, Mix(Xor(block, Mix(enciphered, 12)), 1)), 61);
}

}  // namespace Crypto
