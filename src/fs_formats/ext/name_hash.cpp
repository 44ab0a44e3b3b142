#include "fs_formats/ext/name_hash.h"

#include <algorithm>
#include <array>
#include <bit>
#include <utility>

namespace ext {

namespace {

using State = std::array<uint32_t, 4>;

uint32_t LetterValue(char letter, bool has_sign) {
  return has_sign ? static_cast<uint32_t>(static_cast<int32_t>(static_cast<signed char>(letter)))
                  : static_cast<uint8_t>(letter);
}

// The start of a name as numbers, filled up with its length.
template <size_t N>
std::array<uint32_t, N> ReadWords(std::string_view name, bool has_sign) {
  const auto length = static_cast<uint32_t>(name.size());
  const uint32_t pad = (length | length << 8) | (length | length << 8) << 16;
  std::array<uint32_t, N> words;
  words.fill(pad);
  name = name.substr(0, 4 * N);
  for (size_t i = 0; i < name.size(); ++i) {
    uint32_t& word = words[i / 4];
    word = (word << 8) + LetterValue(name[i], has_sign);
  }
  return words;
}

void AddHalfMd4(State& state, const std::array<uint32_t, 8>& in) {
  constexpr int kOrder[3][8] = {
      {0, 1, 2, 3, 4, 5, 6, 7}, {1, 3, 5, 7, 0, 2, 4, 6}, {3, 7, 2, 6, 1, 5, 0, 4}};
  constexpr int kShifts[3][4] = {{3, 7, 11, 19}, {3, 5, 9, 13}, {3, 9, 11, 15}};
  constexpr uint32_t kConstants[3] = {0, 0x5a827999, 0x6ed9eba1};
  auto [a, b, c, d] = state;
  for (int round = 0; round < 3; ++round) {
    for (int step = 0; step < 8; ++step) {
      const uint32_t mixed = round == 0   ? d ^ (b & (c ^ d))
                             : round == 1 ? (b & c) + ((b ^ c) & d)
                                          : b ^ c ^ d;
      const uint32_t sum = a + mixed + in[kOrder[round][step]] + kConstants[round];
      a = d;
      d = c;
      c = b;
      b = std::rotl(sum, kShifts[round][step % 4]);
    }
  }
  state[0] += a;
  state[1] += b;
  state[2] += c;
  state[3] += d;
}

void AddTea(State& state, const std::array<uint32_t, 4>& key) {
  uint32_t sum = 0;
  uint32_t first = state[0];
  uint32_t second = state[1];
  for (int round = 0; round < 16; ++round) {
    sum += 0x9e3779b9;
    first += ((second << 4) + key[0]) ^ (second + sum) ^ ((second >> 5) + key[1]);
    second += ((first << 4) + key[2]) ^ (first + sum) ^ ((first >> 5) + key[3]);
  }
  state[0] += first;
  state[1] += second;
}

uint32_t HashLegacy(std::string_view name, bool has_sign) {
  uint32_t last = 0x37abe8f9;
  uint32_t hash = 0x12a3fe2d;
  for (const char letter : name) {
    uint32_t next = last + (hash ^ (LetterValue(letter, has_sign) * 7152373));
    if ((next & 0x80000000) != 0) next -= 0x7fffffff;
    last = std::exchange(hash, next);
  }
  return hash << 1;
}

}  // namespace

std::optional<uint32_t> HashName(std::string_view name, uint8_t version,
                                 std::span<const uint8_t, 16> seed) {
  const bool has_sign = version < kUnsignedLetters;
  State state = {0x67452301, 0xefcdab89, 0x98badcfe, 0x10325476};
  if (std::ranges::any_of(seed, [](uint8_t byte) { return byte != 0; })) {
    for (size_t i = 0; i < state.size(); ++i) state[i] = LoadLe<uint32_t>(&seed[i * 4]);
  }
  uint32_t hash = 0;
  switch (static_cast<NameHash>(has_sign ? version : version - kUnsignedLetters)) {
    case NameHash::kLegacy:
      hash = HashLegacy(name, has_sign);
      break;
    case NameHash::kHalfMd4:
      for (; !name.empty(); name.remove_prefix(std::min<size_t>(name.size(), 32))) {
        AddHalfMd4(state, ReadWords<8>(name, has_sign));
      }
      hash = state[1];
      break;
    case NameHash::kTea:
      for (; !name.empty(); name.remove_prefix(std::min<size_t>(name.size(), 16))) {
        AddTea(state, ReadWords<4>(name, has_sign));
      }
      hash = state[0];
      break;
    default:
      return std::nullopt;
  }
  constexpr uint32_t kEnd = 0xfffffffe;  // stands for the end of a directory
  hash &= ~1u;
  return hash == kEnd ? kEnd - 2 : hash;
}

uint8_t SelectHashVersion(const Superblock& superblock, uint8_t version) {
  const bool is_unsigned = (superblock.Get(superblock::kFlags) & superblock::kUnsignedHash) != 0 ||
                           superblock.Get(superblock::kHashVersion) >= kUnsignedLetters;
  return is_unsigned && version < kUnsignedLetters ? version + kUnsignedLetters : version;
}

}  // namespace ext
