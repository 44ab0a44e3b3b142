#include "image_engine/codec/fast_deflate.h"

#include <algorithm>
#include <array>
#include <bit>
#include <cstring>

namespace resizer {

namespace {

static_assert(std::endian::native == std::endian::little, "words are loaded as they lie in memory");

constexpr size_t kHashCount = 0x4000;
constexpr size_t kShortestMatch = 3;
constexpr size_t kLongestMatch = 258;
constexpr size_t kLongestDistance = 32768;
constexpr size_t kLongestWorthwhileDistance = 16384;  // of a match of three bytes

// --- Deflate's fixed codes ---------------------------------------------------------------------

// Bits as they go out, the first one lowest.
struct Code {
  uint16_t bits;
  uint16_t width;
};

constexpr uint16_t Reverse(unsigned value, unsigned width) {
  unsigned reversed = 0;
  for (unsigned i = 0; i < width; ++i) reversed |= (value >> i & 1) << (width - 1 - i);
  return static_cast<uint16_t>(reversed);
}

constexpr Code FixedCode(unsigned symbol) {
  if (symbol < 144) return {Reverse(0x30 + symbol, 8), 8};
  if (symbol < 256) return {Reverse(0x190 + symbol - 144, 9), 9};
  if (symbol < 280) return {Reverse(symbol - 256, 7), 7};
  return {Reverse(0xc0 + symbol - 280, 8), 8};
}

constexpr Code kEndOfBlock = FixedCode(256);

constexpr auto kLiterals = [] {
  std::array<Code, 256> codes{};
  for (unsigned i = 0; i < codes.size(); ++i) codes[i] = FixedCode(i);
  return codes;
}();

// By length, with the extra bits.
constexpr auto kLengths = [] {
  std::array<Code, kLongestMatch + 1> codes{};
  unsigned length = kShortestMatch;
  for (unsigned i = 0; i < 28; ++i) {
    const unsigned extra_width = i < 8 ? 0 : i / 4 - 1;
    const Code code = FixedCode(257 + i);
    for (unsigned extra = 0; extra < 1u << extra_width; ++extra) {
      codes[length++] = {static_cast<uint16_t>(code.bits | extra << code.width),
                         static_cast<uint16_t>(code.width + extra_width)};
    }
  }
  codes[kLongestMatch] = FixedCode(285);  // has a symbol of its own
  return codes;
}();

struct DistanceCode {
  uint8_t bits;
  uint8_t extra_width;
  uint16_t base;
};

// Short distances have an entry each, longer ones share one with the 127 next to them.
constexpr size_t DistanceIndex(size_t distance) {
  return distance <= 256 ? distance - 1 : 256 + ((distance - 1) >> 7);
}

constexpr auto kDistances = [] {
  std::array<DistanceCode, 512> codes{};
  unsigned distance = 1;
  for (unsigned i = 0; i < 30; ++i) {
    const unsigned extra_width = i < 4 ? 0 : i / 2 - 1;
    const unsigned base = distance;
    for (; distance < base + (1u << extra_width); ++distance) {
      codes[DistanceIndex(distance)] = {static_cast<uint8_t>(Reverse(i, 5)),
                                        static_cast<uint8_t>(extra_width),
                                        static_cast<uint16_t>(base)};
    }
  }
  return codes;
}();

// --- Output ------------------------------------------------------------------------------------

// Whole bytes are in memory after each Put; so are the bits of the byte that is not full yet.
class BitWriter {
 public:
  explicit BitWriter(uint8_t* out) : out_(out) {}

  // At most 56 bits. Touches the 8 bytes at the current place.
  void Put(uint64_t bits, unsigned width) {
    bits_ |= bits << pending_;
    pending_ += width;
    std::memcpy(out_, &bits_, sizeof(bits_));
    out_ += pending_ / 8;
    bits_ >>= pending_ & ~7u;
    pending_ %= 8;
  }

  // Takes the last bits back.
  void Cut(unsigned width) {
    const unsigned bytes = (width + 7 - pending_) / 8;
    out_ -= bytes;
    pending_ += 8 * bytes - width;
    bits_ = *out_ & ((1u << pending_) - 1);
  }

  uint8_t* position() const { return out_; }
  uint8_t* end() const { return out_ + (pending_ > 0); }

 private:
  uint8_t* out_;
  uint64_t bits_ = 0;
  unsigned pending_ = 0;  // bits of the byte at out_
};

// --- Matches -----------------------------------------------------------------------------------

template <typename T>
T Load(const uint8_t* bytes) {
  T value;
  std::memcpy(&value, bytes, sizeof(value));
  return value;
}

// Of the last three bytes of a word; its first byte does not count.
uint32_t Hash(uint32_t word) {
  const uint32_t bytes = __builtin_bswap32(word);
  return (bytes >> 10 ^ bytes) % kHashCount;
}

// Where the bytes from `position` on stop being those `distance` before; not behind `end`.
size_t FindMatchEnd(const uint8_t* source, size_t position, size_t distance, size_t end) {
  while (position + 8 <= end) {
    const uint64_t difference =
        Load<uint64_t>(source + position) ^ Load<uint64_t>(source + position - distance);
    if (difference != 0) return position + std::countr_zero(difference) / 8;
    position += 8;
  }
  while (position < end && source[position] == source[position - distance]) ++position;
  return position;
}

// What was written last: a literal or a match, found by the position behind it. A match may begin
// earlier than it was seen and take the place of whole tokens.
class TokenLog {
 public:
  void Add(size_t end, size_t length, unsigned width) {
    tokens_[end % tokens_.size()] = static_cast<uint16_t>(length | width << 9);
  }

  // Where the match that was seen at `start` can begin, at `earliest` or later. Adds the width of
  // what it replaces to `width`.
  size_t Absorb(const uint8_t* source, size_t start, size_t distance, size_t earliest,
                unsigned& width) const {
    while (start > earliest && source[start - 1] == source[start - 1 - distance]) {
      const uint16_t token = tokens_[start % tokens_.size()];
      const size_t length = token & 0x1ff;
      if (length > start - earliest) break;
      const uint8_t* const bytes = source + start - length;
      if (std::memcmp(bytes, bytes - distance, length) != 0) break;
      start -= length;
      width += token >> 9;
    }
    return start;
  }

 private:
  std::array<uint16_t, 256> tokens_;  // the length, and the width in bits from bit 9 on
};

struct Match {
  size_t start;
  size_t end;
  size_t distance;
  unsigned replaced;  // bits of the tokens whose place it takes

  size_t length() const { return end - start; }
  bool IsWorthwhile() const {
    return length() > kShortestMatch || distance <= kLongestWorthwhileDistance;
  }
};

// The longest match around three bytes that repeat.
Match ExtendMatch(std::span<const uint8_t> data, size_t position, size_t distance,
                  const TokenLog& tokens) {
  const size_t end = FindMatchEnd(data.data(), position + kShortestMatch, distance,
                                  std::min(position + kLongestMatch, data.size()));
  const size_t earliest = std::max(distance, end > kLongestMatch ? end - kLongestMatch : 0);
  unsigned replaced = 0;
  const size_t start = tokens.Absorb(data.data(), position, distance, earliest, replaced);
  return {start, end, distance, replaced};
}

// Answers its width.
unsigned PutMatch(BitWriter& writer, const Match& match) {
  const Code length = kLengths[match.length()];
  const DistanceCode& distance = kDistances[DistanceIndex(match.distance)];
  const uint64_t distance_bits = distance.bits | (match.distance - distance.base) << 5;
  const unsigned width = length.width + 5 + distance.extra_width;
  writer.Cut(match.replaced);
  writer.Put(length.bits | distance_bits << length.width, width);
  return width;
}

}  // namespace

uint8_t* FastDeflateEncode(std::span<const uint8_t> data, uint8_t* out, const uint8_t* limit) {
  const uint8_t* const source = data.data();
  const size_t size = data.size();
  uint16_t places[kHashCount] = {};  // the low half of the last position with a hash
  TokenLog tokens;
  BitWriter writer(out);
  size_t position = 0;

  const auto put_literal = [&] {
    const Code code = kLiterals[source[position]];
    writer.Put(code.bits, code.width);
    tokens.Add(++position, 1, code.width);
  };

  writer.Put(0b011, 3);  // the last block, with fixed codes
  if (size > 0) put_literal();
  while (position + kShortestMatch <= size) {
    // The next three bytes go on with the byte before them, or were seen where the hash tells.
    const auto word = Load<uint32_t>(source + position - 1);
    uint16_t& place = places[Hash(word)];
    const bool run = word == std::rotl(word, 8);
    const size_t distance = run ? 1 : static_cast<uint16_t>(position - place);
    if (run || (distance > 1 && distance <= kLongestDistance &&
                Load<uint32_t>(source + position - distance) << 8 == (word & ~0xffu))) {
      const Match match = ExtendMatch(data, position, distance, tokens);
      if (match.IsWorthwhile()) {
        const unsigned width = PutMatch(writer, match);
        if (writer.position() >= limit) return nullptr;
        position = match.end;
        if (position + kShortestMatch > size) break;
        tokens.Add(position, match.length(), width);
        const size_t remembered = run ? 2 : std::min(match.length(), distance + 2);
        for (size_t i = position - remembered; i < position; ++i) {
          places[Hash(Load<uint32_t>(source + i - 1))] = static_cast<uint16_t>(i);
        }
        continue;
      }
    }
    place = static_cast<uint16_t>(position);
    put_literal();
    if (writer.position() >= limit) return nullptr;
  }

  // The last literals and the end in one piece: there is room for no more.
  uint64_t rest = 0;
  unsigned width = 0;
  for (; position < size; ++position) {
    const Code code = kLiterals[source[position]];
    rest |= uint64_t{code.bits} << width;
    width += code.width;
  }
  writer.Put(rest | uint64_t{kEndOfBlock.bits} << width, width + kEndOfBlock.width);
  return writer.end();
}

}  // namespace resizer
