/*
 * Tests bitmaps, their index and arrays of packed numbers. The broad tests apply the same random
 * changes to the class and to a plain vector, then compare the answers; their generators have
 * fixed seeds, so a failure repeats itself. The smaller tests fix the edges: what is refused with
 * an exception, what an object holds after a move, and where ranges stop.
 */
#include "fs_formats/bitmap.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <random>
#include <stdexcept>
#include <vector>

#include "fs_formats/number_array.h"
#include "kernel/errors/error.h"

namespace {

using Model = std::vector<bool>;

// The end is cut to the size, so kNotFound can stand for "no end". A start at or behind the end
// counts nothing.
uint64_t Count(const Model& bits, uint64_t from, uint64_t to) {
  to = std::min<uint64_t>(to, bits.size());
  return from < to ? std::count(bits.begin() + from, bits.begin() + to, true) : 0;
}

// n counts from zero and goes down on matching bits alone: in 0110, asking for set bit 1 passes
// position 1 and answers 2.
uint64_t FindNth(const Model& bits, uint64_t from, uint64_t n, uint64_t to, bool value) {
  for (; from < std::min<uint64_t>(to, bits.size()); ++from) {
    if (bits[from] == value && n-- == 0) return from;
  }
  return kNotFound;
}

// Every operation agrees with a plain list of bits, over sizes around the edges of bytes, words and
// index groups.
TEST(Bitmap, AgreesWithPlainBits) {
  std::mt19937_64 random(7);
  for (const uint64_t size : {1, 7, 8, 63, 64, 65, 127, 128, 129, 1000, 5000}) {
    Bitmap bitmap(size);
    Model model(size);
    // The size itself is among the results, because a range may begin or end there.
    const auto position = [&] { return random() % (size + 1); };
    for (int round = 0; round < 300; ++round) {
      // Short and long ranges, so that the map holds both scattered bits and full groups.
      uint64_t from = position();
      // Odd rounds take any range, even rounds one of at most 3 bits; empty ranges occur in both.
      uint64_t to = round % 2 ? position() : std::min(size, from + random() % 4);
      if (from > to) std::swap(from, to);
      const bool value = random() % 2;
      bitmap.SetRange(from, to, value);
      std::fill(model.begin() + from, model.begin() + to, value);

      // Built anew after each change of the bitmap.
      IndexedBitmap index;
      index.Build(bitmap);
      const uint64_t start = position();
      // Every fifth round searches without an end. In the others the end may lie before the start,
      // and then nothing must be found.
      const uint64_t end = round % 5 ? position() : kNotFound;
      const uint64_t n = random() % 3 ? random() % 5 : random() % size;
      SCOPED_TRACE(testing::Message() << size << " bits, [" << start << ", " << end << "), " << n);
      ASSERT_EQ(bitmap.CountSetBits(start, end), Count(model, start, end));
      ASSERT_EQ(index.CountSetBits(start, end), Count(model, start, end));
      ASSERT_EQ(bitmap.FindNthSetBit(start, n, end), FindNth(model, start, n, end, true));
      ASSERT_EQ(index.FindNthSetBit(start, n, end), FindNth(model, start, n, end, true));
      ASSERT_EQ(index.FindNthClearBit(start, n, end), FindNth(model, start, n, end, false));
      // Plain bytes don't tell how many bits of the last one count, so the end is cut to the size
      // here; otherwise the spare bits could pass for clear ones.
      ASSERT_EQ(FindNthClearBit(bitmap.bytes(), start, std::min(end, size), n),
                FindNth(model, start, n, end, false));

      Model looped(size);
      for (const uint64_t each : bitmap.Positions()) looped[each] = true;
      ASSERT_EQ(looped, model);
      uint64_t in_runs = 0;
      // The lengths add up to the count just if runs are cut at both start and end.
      for (const BitRun run : bitmap.Runs(start, end)) in_runs += run.length();
      ASSERT_EQ(in_runs, Count(model, start, end));
    }
  }
}

TEST(Bitmap, RefusesPositionsBehindItsEnd) {
  Bitmap bitmap(100);
  bitmap.SetRange(0, 100, true);
  bitmap.Shrink(70);
  EXPECT_EQ(bitmap.CountSetBits(), 70u);
  // Byte 8 holds bits 64 to 71. Of these 64 to 69 remain, six ones, which is 0x3f.
  EXPECT_EQ(bitmap.bytes()[8], 0x3f);  // bits cut off do not stay in memory
  EXPECT_THROW(bitmap.Test(70), Common::Error);
  EXPECT_THROW(bitmap.Set(70), Common::Error);
  // An end equal to the size would be fine; 71 is one too many. Shrink likewise refuses to grow
  // the map.
  EXPECT_THROW(bitmap.SetRange(0, 71, true), Common::Error);
  EXPECT_THROW(bitmap.Shrink(71), Common::Error);
}

TEST(NumberArray, KeepsValuesOfEveryWidth) {
  std::mt19937_64 random(7);
  for (int bits = 1; bits <= 64; ++bits) {
    // For 3 bits this is 7. The loop starts at 1 because a shift by 64 is undefined.
    const uint64_t maximum = ~uint64_t{0} >> (64 - bits);
    NumberArray array;
    array.Init(200, maximum);
    std::vector<uint64_t> model(200);
    for (int round = 0; round < 400; ++round) {
      const uint64_t position = random() % 200;
      model[position] = random() & maximum;
      array.Set(position, model[position]);
    }
    // Positions that no round has met must still be 0, so a value that spilled into its neighbour
    // shows too.
    for (size_t i = 0; i < model.size(); ++i) ASSERT_EQ(array.Get(i), model[i]) << bits << " bits";
  }
}

TEST(NumberArray, RefusesWhatDoesNotFit) {
  NumberArray array;
  array.Init(10, 5);
  EXPECT_THROW(array.Set(3, 6), Common::Error);  // although three bits would hold it
  EXPECT_THROW(array.Set(10, 0), Common::Error);
  EXPECT_THROW(array.Get(10), Common::Error);
  array.SetBiased(3, -3);
  EXPECT_EQ(array.GetBiased(3), -3);

  // With a maximum of 0 there is nothing to tell values apart by, yet the maximum is still
  // enforced.
  array.Init(10, 0);
  array.Set(9, 0);
  EXPECT_EQ(array.Get(9), 0u);
  EXPECT_THROW(array.Set(9, 1), Common::Error);
}

// A count from outside whose size in bytes would wrap must not give a small array.
TEST(NumberArray, HugeCountIsOutOfMemory) {
  NumberArray array;
  // 2^62 numbers of 8 bytes are 2^65 bytes, which is 0 in 64 bits.
  EXPECT_THROW(array.Init(uint64_t{1} << 62, ~uint64_t{0}), std::length_error);
}

TEST(ChunkedNumberArray, GrowsPairByPairUpToItsCapacity) {
  ChunkedNumberArray pairs;
  pairs.Init(10000, 1000000, 7);
  // The second number is over its maximum of 7. The pair is refused as a whole, so the count stays
  // 0.
  EXPECT_THROW(pairs.Append(0, 8), Common::Error);
  EXPECT_EQ(pairs.count(), 0u);
  for (uint64_t i = 0; i < 10000; ++i) pairs.Append(i * 100, i % 8);
  // All 10000 places are taken, so even a pair that fits is refused.
  EXPECT_THROW(pairs.Append(0, 0), Common::Error);
  pairs.Set(5000, 1, 2);
  EXPECT_EQ(pairs.GetFirst(5000), 1u);
  EXPECT_EQ(pairs.GetSecond(5000), 2u);
  EXPECT_EQ(pairs.GetFirst(9999), 999900u);
  EXPECT_EQ(pairs.GetSecond(9999), 7u);
  EXPECT_THROW(pairs.GetFirst(10000), Common::Error);
}

TEST(Bitmap, GivesUpItsBitsWhenMovedFrom) {
  Bitmap bits(100);
  bits.Set(70);
  const Bitmap other = std::move(bits);
  EXPECT_TRUE(other.Test(70));
  // The storage belongs to other now, so the old object must refuse the position and not reach for
  // it.
  EXPECT_THROW(bits.Test(70), Common::Error);  // NOLINT: that is the point

  NumberArray numbers;
  numbers.Init(100, 1000);
  const NumberArray moved = std::move(numbers);
  EXPECT_THROW(numbers.Get(70), Common::Error);  // NOLINT
}

TEST(Bitmap, ClaimsAndFindsRanges) {
  Bitmap bits(300);
  EXPECT_TRUE(bits.ClaimRange(100, 200));
  // Bit 199 is taken, so the claim fails as a whole, and bit 200 stays clear as checked below. A
  // range that runs past the end is answered with false too, not with an exception.
  EXPECT_FALSE(bits.ClaimRange(199, 201));
  EXPECT_FALSE(bits.ClaimRange(299, 301));
  EXPECT_FALSE(bits.Test(200));
  EXPECT_TRUE(bits.ClaimRange(290, 300));

  const BitRun first = bits.FindSetRun(0);
  EXPECT_EQ(first.from, 100u);
  EXPECT_EQ(first.to, 200u);
  // The limit cuts the run that ends at 200.
  EXPECT_EQ(bits.FindSetRun(150, 180).to, 180u);
  // The search goes on to the next run, 290 to 300. With a limit of 250 it finds none and answers
  // an empty run.
  EXPECT_EQ(bits.FindSetRun(200).to, 300u);
  EXPECT_EQ(bits.FindSetRun(200, 250).length(), 0u);
}

}  // namespace
