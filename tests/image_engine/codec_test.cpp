/*
 * Tests the compressors and decompressors that are created by number. Small generators with fixed
 * seeds make the inputs, and Compress packs them into a buffer of MaxOutputSize that is then cut
 * to what was written. The results are compared with known bytes, unpacked again, damaged on
 * purpose and shown to zlib for a second opinion. Damaged data has to end in kCorrupt, a caller's
 * mistake in kInternalError.
 */
#include <gtest/gtest.h>
#include <openssl/evp.h>
#include <zlib.h>

#include <algorithm>
#include <optional>
#include <random>
#include <string_view>

#include "image_engine/compressor.h"
#include "kernel/errors/error.h"
#include "tests/fixtures/code_of.h"
#include "tests/fixtures/hex.h"

namespace resizer {
namespace {

using fixtures::CodeOf;
using fixtures::FromHex;
using Bytes = std::vector<uint8_t>;

constexpr uint32_t kCorrupt = resizer_errors::kCorruptArchive.code;

Bytes Compress(Compressor& compressor, const Bytes& data) {
  Bytes packed(compressor.MaxOutputSize(data.size()));
  packed.resize(compressor.Process(data, packed));
  return packed;
}

Bytes Compress(uint32_t compression, const Bytes& data) {
  return Compress(*CreateCompressor(compression), data);
}

Bytes Md5(const Bytes& data) {
  Bytes digest(16);
  EVP_Digest(data.data(), data.size(), digest.data(), nullptr, EVP_md5(), nullptr);
  return digest;
}

Bytes Repeat(std::string_view text, int times) {
  Bytes data;
  for (int i = 0; i < times; ++i) data.insert(data.end(), text.begin(), text.end());
  return data;
}

// The digests below hold for exactly these numbers, so neither the formula nor the order of the
// calls may change. The result comes from the upper bits, as the low ones of such a generator
// repeat soon, and is below 32768 whatever the end. From state 1 the next state is 1103527590; its
// upper bits are 16838, and Next(256) returns 198.
struct Numbers {
  uint32_t state;
  uint32_t Next(uint32_t end) {
    state = (state * 1103515245 + 12345) & 0x7fffffff;
    return (state >> 16) % end;
  }
};

// Copies of what came before, from near and from far, between fresh bytes below `values`.
Bytes Copies(uint32_t seed, uint32_t values) {
  Numbers numbers{seed};
  Bytes data;
  while (data.size() < 200'000) {
    if (!data.empty() && numbers.Next(3) != 0) {
      const uint32_t farthest = numbers.Next(2) != 0 ? 32767 : 40;
      // From 1 to 32767, which is within deflate's window of 32768, and no farther back than the
      // data goes.
      const size_t distance =
          1 + numbers.Next(std::min(static_cast<uint32_t>(data.size()), farthest));
      // Some copies may be up to 300 bytes long, more than the 258 of deflate's longest match.
      const uint32_t length = 1 + numbers.Next(numbers.Next(8) == 0 ? 300 : 8);
      // The source moves along with the end, so a copy may overlap itself: distance 1 and length 5
      // behind an x give five more x.
      for (uint32_t i = 0; i < length; ++i) data.push_back(data[data.size() - distance]);
    } else {
      const uint32_t length = 1 + numbers.Next(6);
      for (uint32_t i = 0; i < length; ++i) {
        data.push_back(static_cast<uint8_t>(numbers.Next(values)));
      }
    }
  }
  return data;
}

Bytes Random(size_t size) {
  Numbers numbers{1};
  Bytes data(size);
  std::ranges::generate(data, [&] { return static_cast<uint8_t>(numbers.Next(256)); });
  return data;
}

// The digests come from a second encoder, written for this purpose from the same rules.
TEST(Codec, FastEncoderWritesTheseBytes) {
  // A block is the zlib header 78 01, the deflate data and the Adler-32 of the input, high byte
  // first. For abc the sums are 1 + 97 + 98 + 99 = 0x127 and 98 + 196 + 295 = 0x24d, hence 02 4d
  // 01 27.
  for (const auto& [data, packed] : {
           std::pair{Bytes{}, FromHex("78 01 03 00 00 00 00 01")},
           std::pair{Repeat("abc", 1), FromHex("78 01 4b 4c 4a 06 00 02 4d 01 27")},
           std::pair{Repeat("a", 10), FromHex("78 01 4b 84 03 00 14 e1 03 cb")},
           std::pair{Repeat("ab", 200), FromHex("78 01 4b 4c 1a 85 83 09 02 00 59 11 98 59")},
       }) {
    EXPECT_EQ(Compress(compression::kFast, data), packed);
  }

  for (const auto& [data, digest] : {
           std::pair{Repeat("The quick brown fox jumps over the lazy dog. ", 40),
                     FromHex("e2 1c d6 5c 1d 70 74 2a ad ef 57 90 a4 0c f4 d4")},
           std::pair{Copies(7, 4), FromHex("5e ee ed 37 c1 e2 45 d2 97 0f 8e b4 b3 76 62 d9")},
           std::pair{Copies(7, 256), FromHex("c4 9d 21 e1 ca 17 6b 5e de 41 06 de 86 33 6f 0e")},
       }) {
    EXPECT_EQ(Md5(Compress(compression::kFast, data)), digest);
  }
}

TEST(Codec, EveryCompressorIsReadBack) {
  std::vector<Bytes> inputs = {Repeat("a", 300'000), Copies(1, 4), Copies(2, 256)};
  // A stored block of deflate holds 65535 bytes at most, so one byte more needs a second block.
  for (size_t size : {0, 1, 2, 3, 4, 5, 100, 65535, 65536, 200'000}) {
    inputs.push_back(Random(size));
    inputs.push_back(Repeat("x", static_cast<int>(size)));
  }
  for (uint32_t compression = 0; compression <= compression::kFast; ++compression) {
    SCOPED_TRACE(compression);
    // One pair serves all inputs, so anything left over from one block would spoil the next.
    const auto compressor = CreateCompressor(compression);
    const auto decompressor = CreateDecompressor(compression);
    for (const Bytes& data : inputs) {
      const Bytes packed = Compress(*compressor, data);
      Bytes unpacked(data.size());
      ASSERT_EQ(decompressor->Process(packed, unpacked), data.size());
      ASSERT_EQ(unpacked, data);

      Bytes grown;
      grown.resize(decompressor->ProcessToBuffer(packed, grown));
      ASSERT_EQ(grown, data);
    }
  }
}

TEST(Codec, RefusesDamagedDataAndGoesOn) {
  const Bytes data = Copies(3, 16);
  for (uint32_t compression : {compression::kStored, compression::kFast}) {
    SCOPED_TRACE(compression);
    const auto decompressor = CreateDecompressor(compression);
    const Bytes good = Compress(compression, data);
    Bytes flipped = good;
    flipped[good.size() / 2] ^= 1;
    Bytes longer = good;
    longer.push_back(0);
    const Bytes shorter(good.begin(), good.end() - 1);

    Bytes room(data.size());
    Bytes grown;
    for (const Bytes& bad : {Bytes{}, Bytes{1, 2, 3}, flipped, longer, shorter}) {
      EXPECT_EQ(CodeOf([&] { decompressor->Process(bad, room); }), kCorrupt);
      EXPECT_EQ(CodeOf([&] { decompressor->ProcessToBuffer(bad, grown); }), kCorrupt);
    }
    // Room that is one byte short gives the same code as damage. After all these failures the same
    // decompressor still has to read the good block.
    EXPECT_EQ(CodeOf([&] { decompressor->Process(good, std::span(room).subspan(1)); }), kCorrupt);
    EXPECT_EQ(decompressor->Process(good, room), data.size());
    EXPECT_EQ(room, data);
  }
}

// Nothing when zlib refuses the block or finds something behind it.
std::optional<Bytes> InflateWithZlib(const Bytes& packed, size_t room) {
  // The spare byte keeps the pointer from being null when the room is 0, which zlib would refuse.
  // It is not counted in avail_out.
  Bytes data(room + 1);
  z_stream stream{};
  inflateInit(&stream);
  stream.next_in = const_cast<uint8_t*>(packed.data());
  stream.avail_in = packed.size();
  stream.next_out = data.data();
  stream.avail_out = room;
  const bool is_sound = inflate(&stream, Z_FINISH) == Z_STREAM_END && stream.avail_in == 0;
  data.resize(stream.total_out);
  inflateEnd(&stream);
  return is_sound ? std::optional(data) : std::nullopt;
}

// What zlib refuses is refused, too, unless the damage changes nothing: then the data is whole.
TEST(Codec, JudgesDamageAsZlibDoes) {
  const auto decompressor = CreateDecompressor(compression::kFast);
  std::mt19937 random(1);
  int refused = 0;
  for (int i = 0; i < 20'000; ++i) {
    const Bytes data = i % 3 == 0 ? Random(random() % 50) : Repeat("abcab", random() % 300);
    Bytes packed = Compress(random() % 12 + 1, data);
    for (uint32_t changes = random() % 3; changes > 0; --changes) {
      packed[random() % packed.size()] ^= 1 << random() % 8;
    }
    const size_t whole = packed.size();
    // At least one byte is left, as the cut takes no more than size - 1.
    if (random() % 4 == 0) packed.resize(packed.size() - random() % packed.size());
    if (random() % 4 == 0) packed.push_back(0);
    Bytes room(data.size() - (data.empty() ? 0 : random() % 4 == 0));

    const std::optional<Bytes> expected = InflateWithZlib(packed, room.size());
    uint64_t size = 0;
    const uint32_t code = CodeOf([&] { size = decompressor->Process(packed, room); });
    refused += code != 0;
    // Here zlib is the stricter one. That will do only if the block has kept its length and the
    // data fills the room and equals the input.
    if (!expected && code == 0) {
      ASSERT_EQ(packed.size(), whole);
      ASSERT_EQ(room, data);
      continue;
    }
    ASSERT_EQ(code, expected ? 0 : kCorrupt) << i;
    if (expected) {
      ASSERT_EQ(Bytes(room.begin(), room.begin() + size), *expected) << i;
    }
  }
  // If nearly all or nearly none were refused, the comparison would say little about one of the
  // two outcomes.
  EXPECT_GT(refused, 1000);
  EXPECT_LT(refused, 19'000);
}

TEST(Codec, MisuseIsAnInternalError) {
  EXPECT_EQ(CodeOf([] { CreateCompressor(13); }), kInternalError);
  EXPECT_EQ(CodeOf([] { CreateDecompressor(~0u); }), kInternalError);
  const Bytes data = Random(1000);
  // Three spare bytes are too few for each compressor; the header and checksum of zlib alone take
  // six. The buffer is the caller's choice, so this is no damage.
  Bytes room(1003);
  for (uint32_t compression = 0; compression <= compression::kFast; ++compression) {
    EXPECT_EQ(CodeOf([&] { CreateCompressor(compression)->Process(data, room); }), kInternalError);
  }
}

}  // namespace
}  // namespace resizer
