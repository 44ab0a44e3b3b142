/*
 * Computes MD5 over data that arrives in pieces of any size. Update gathers bytes in the tail and
 * has AddBlock work each full block into the state; Finish sends the padding the same way and then
 * writes out the state. Finish does not reset anything, so a new digest needs a new object.
 */
#include "encryption/md5.h"

#include <openssl/crypto.h>

#include <algorithm>
#include <bit>

#include "kernel/bytes.h"

namespace {

constexpr int kShifts[4][4] = {{7, 12, 17, 22}, {5, 9, 14, 20}, {4, 11, 16, 23}, {6, 10, 15, 21}};

// floor(2^32 * |sin(i + 1)|)
constexpr uint32_t kSines[64] = {
    0xd76aa478, 0xe8c7b756, 0x242070db, 0xc1bdceee, 0xf57c0faf, 0x4787c62a, 0xa8304613, 0xfd469501,
    0x698098d8, 0x8b44f7af, 0xffff5bb1, 0x895cd7be, 0x6b901122, 0xfd987193, 0xa679438e, 0x49b40821,
    0xf61e2562, 0xc040b340, 0x265e5a51, 0xe9b6c7aa, 0xd62f105d, 0x02441453, 0xd8a1e681, 0xe7d3fbc8,
    0x21e1cde6, 0xc33707d6, 0xf4d50d87, 0x455a14ed, 0xa9e3e905, 0xfcefa3f8, 0x676f02d9, 0x8d2a4c8a,
    0xfffa3942, 0x8771f681, 0x6d9d6122, 0xfde5380c, 0xa4beea44, 0x4bdecfa9, 0xf6bb4b60, 0xbebfbc70,
    0x289b7ec6, 0xeaa127fa, 0xd4ef3085, 0x04881d05, 0xd9d4d039, 0xe6db99e5, 0x1fa27cf8, 0xc4ac5665,
    0xf4292244, 0x432aff97, 0xab9423a7, 0xfc93a039, 0x655b59c3, 0x8f0ccc92, 0xffeff47d, 0x85845dd1,
    0x6fa87e4f, 0xfe2ce6e0, 0xa3014314, 0x4e0811a1, 0xf7537e82, 0xbd3af235, 0x2ad7d2bb, 0xeb86d391,
};

}  // namespace

Md5::~Md5() {
  OPENSSL_cleanse(state_.data(), sizeof(state_));
  OPENSSL_cleanse(tail_.data(), sizeof(tail_));
}

Md5& Md5::Update(std::span<const uint8_t> data) {
  while (!data.empty()) {
    // The place in the tail follows from the total length, so no separate counter has to be kept
    // in step.
    const size_t used = length_ % tail_.size();
    const size_t count = std::min(data.size(), tail_.size() - used);
    std::copy_n(data.begin(), count, tail_.begin() + used);
    length_ += count;
    data = data.subspan(count);
    if (length_ % tail_.size() == 0) AddBlock();
  }
  return *this;
}

Md5::Digest Md5::Finish() {
  std::array<uint8_t, 8> bits;
  // The length in bits is taken before the padding, which goes through Update and adds to length_.
  StoreLe(bits.data(), length_ * 8);
  // Zeros follow until eight bytes are free in the block, and the length fills those and triggers
  // the last AddBlock. After 60 bytes of data, 0x80 and 59 zeros lead to 120, and the length ends
  // the second block at 128.
  Update(std::array<uint8_t, 1>{0x80});
  while (length_ % tail_.size() != tail_.size() - bits.size()) Update(std::array<uint8_t, 1>{0});
  Update(bits);

  Digest digest;
  for (size_t i = 0; i < state_.size(); ++i) StoreLe(&digest[4 * i], state_[i]);
  return digest;
}

void Md5::AddBlock() {
  // These are copies; state_ keeps its old value, which is added to at the end.
  auto [a, b, c, d] = state_;
  for (int i = 0; i < 64; ++i) {
    uint32_t mixed = 0;
    int word = 0;
    switch (i / 16) {
      case 0:
        mixed = (b & c) | (~b & d), word = i;
        break;
      case 1:
        mixed = (b & d) | (c & ~d), word = 5 * i + 1;
        break;
      case 2:
        mixed = b ^ c ^ d, word = 3 * i + 5;
        break;
      case 3:
        mixed = c ^ (b | ~d), word = 7 * i;
        break;
    }
    // The word number wraps at 16: step 20 has 5 * 20 + 1 = 101 and reads word 5.
    mixed += a + kSines[i] + LoadLe<uint32_t>(&tail_[4 * (word % 16)]);
    a = d;
    d = c;
    c = b;
    b += std::rotl(mixed, kShifts[i / 16][i % 4]);
  }
  state_[0] += a;
  state_[1] += b;
  state_[2] += c;
  state_[3] += d;
}
