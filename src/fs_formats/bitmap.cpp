/*
 * Counts, finds and changes bits in ranges that include `from` but not `to`, with bit 0 as the
 * lowest bit of the first byte. The free functions work on plain bytes and trust the caller's
 * bounds; Bitmap owns its words and applies its own count as the limit. IndexedBitmap adds running
 * totals per group over a Bitmap, so that counting and finding need not scan from the start. Build
 * must come before its queries, and again after the bitmap changes.
 */
#include "fs_formats/bitmap.h"

#include <algorithm>
#include <bit>
#include <cstring>

#include "kernel/errors/internal_error.h"

namespace {

// Bit 3 and all above: BitsFrom(3) is 0xf8.
constexpr uint8_t BitsFrom(uint64_t bit) { return 0xff << (bit % 8); }
// Includes the bit itself, so callers pass to - 1: BitsUpTo(3) is 0x0f.
constexpr uint8_t BitsUpTo(uint64_t bit) { return 0xff >> (7 - bit % 8); }

uint64_t LoadWord(const uint8_t* bytes) {
  uint64_t word;
  // The bytes may stand at any address, where reading a uint64_t directly could be misaligned.
  std::memcpy(&word, bytes, sizeof(word));
  return word;
}

// Counts from 0 and needs more than n set bits: in 0b10110100, n = 2 drops bits 2 and 4 and gives
// 5.
uint64_t PositionOfNthSetBit(uint8_t byte, uint64_t n) {
  for (; n > 0; --n) byte &= byte - 1;  // drops the lowest set bit
  return std::countr_zero(byte);
}

// The n-th bit equal to `value`.
uint64_t FindNthBit(const uint8_t* bits, uint64_t from, uint64_t to, uint64_t n, bool value) {
  if (from >= to) return kNotFound;
  // Inverting turns the search for clear bits into one for set bits.
  const uint64_t flip = value ? 0 : ~uint64_t{0};
  const uint64_t last = (to - 1) / 8;
  uint64_t byte = from / 8;
  uint8_t candidates = (bits[byte] ^ flip) & BitsFrom(from);
  while (true) {
    const uint64_t found = std::popcount(candidates);
    if (n < found) {
      const uint64_t position = byte * 8 + PositionOfNthSetBit(candidates, n);
      // Bits of the last byte at or behind `to` are not masked out, so a hit there means that
      // there is none in the range.
      return position < to ? position : kNotFound;
    }
    n -= found;
    for (++byte; byte + 8 <= last; byte += 8) {
      const uint64_t in_word = std::popcount(LoadWord(bits + byte) ^ flip);
      // `byte` stays at the start of this word, and the outer loop then finds the bit byte by
      // byte.
      if (n < in_word) break;
      n -= in_word;
    }
    if (byte > last) return kNotFound;
    candidates = bits[byte] ^ flip;
  }
}

template <typename Change>
void ChangeBitRange(uint8_t* bits, uint64_t from, uint64_t to, uint8_t whole, Change change) {
  if (from >= to) return;
  const uint64_t first = from / 8;
  const uint64_t last = (to - 1) / 8;
  if (first == last) {
    // Both ends in one byte need both masks: bits 10 to 13 are 0xfc & 0x3f = 0x3c of byte 1.
    change(bits[first], BitsFrom(from) & BitsUpTo(to - 1));
    return;
  }
  change(bits[first], BitsFrom(from));
  // The bytes between need no mask. For neighbouring bytes the length is 0.
  std::memset(bits + first + 1, whole, last - first - 1);
  change(bits[last], BitsUpTo(to - 1));
}

}  // namespace

uint64_t CountSetBitsInRange(const uint8_t* bits, uint64_t from, uint64_t to) {
  if (from >= to) return 0;
  const uint64_t last = (to - 1) / 8;
  uint64_t byte = from / 8;
  const uint8_t head = bits[byte] & BitsFrom(from);
  if (byte == last) return std::popcount<uint8_t>(head & BitsUpTo(to - 1));

  // Both partial bytes are counted first, which leaves whole ones between. The type is named
  // because & yields an int, which popcount does not take.
  uint64_t count = std::popcount(head) + std::popcount<uint8_t>(bits[last] & BitsUpTo(to - 1));
  for (++byte; byte + 8 <= last; byte += 8) count += std::popcount(LoadWord(bits + byte));
  // Fewer than 8 bytes are left here.
  for (; byte < last; ++byte) count += std::popcount(bits[byte]);
  return count;
}

uint64_t FindNthClearBit(const uint8_t* bits, uint64_t from, uint64_t to, uint64_t n) {
  return FindNthBit(bits, from, to, n, false);
}

void SetBitRange(uint8_t* bits, uint64_t from, uint64_t to) {
  ChangeBitRange(bits, from, to, 0xff, [](uint8_t& byte, uint8_t mask) { byte |= mask; });
}

void ClearBitRange(uint8_t* bits, uint64_t from, uint64_t to) {
  ChangeBitRange(bits, from, to, 0, [](uint8_t& byte, uint8_t mask) { byte &= ~mask; });
}

void Bitmap::Init(uint64_t count) {
  // Rounds up without adding to the count, which could overflow: 130 bits take 3 words.
  words_.assign(count / 64 + (count % 64 != 0), 0);
  count_ = count;
}

void Bitmap::Shrink(uint64_t count) {
  if (count > count_) {
    ThrowInternalError(Here(), "Internal error: Bitmap::Shrink only shrinks");
  }
  words_.resize(count / 64 + (count % 64 != 0));
  // Clears what the last word still holds behind the new end: shrinking to 70 keeps 2 words and
  // clears bits 70 to 127.
  if (count % 64 != 0) ClearBitRange(bytes(), count, uint64_t{words_.size()} * 64);
  count_ = count;
}

void Bitmap::SetRange(uint64_t from, uint64_t to, bool value) {
  // An empty range is accepted wherever it lies, as this comes before the check of the bounds.
  if (from >= to) return;
  if (to > count_) ThrowIndexError();
  if (value) {
    SetBitRange(bytes(), from, to);
  } else {
    ClearBitRange(bytes(), from, to);
  }
}

bool Bitmap::ClaimRange(uint64_t from, uint64_t to) {
  // Takes all or nothing: one set bit leaves the bitmap as it was. An empty range within the
  // bounds succeeds.
  if (from > to || to > count_ || CountSetBits(from, to) != 0) return false;
  SetBitRange(bytes(), from, to);
  return true;
}

void Bitmap::Add(const Bitmap& other) {
  if (other.count_ != count_) ThrowIndexError();
  for (size_t i = 0; i < words_.size(); ++i) words_[i] |= other.words_[i];
}

void Bitmap::Remove(const Bitmap& other) {
  if (other.count_ != count_) ThrowIndexError();
  for (size_t i = 0; i < words_.size(); ++i) words_[i] &= ~other.words_[i];
}

BitRun Bitmap::FindSetRun(uint64_t start, uint64_t limit) const {
  limit = std::min(limit, count_);
  const uint64_t from = FindNthSetBit(start, 0, limit);
  // An empty run at the limit stands for no set bit.
  if (from == kNotFound) return {limit, limit};
  // A run that reaches the limit has no clear bit behind it, and the minimum turns kNotFound into
  // the limit.
  return {from, std::min(FindNthClearBit(bytes(), from, limit, 0), limit)};
}

uint64_t Bitmap::CountSetBits(uint64_t from, uint64_t to) const {
  return CountSetBitsInRange(bytes(), from, std::min(to, count_));
}

uint64_t Bitmap::FindNthSetBit(uint64_t start, uint64_t n, uint64_t limit) const {
  return FindNthBit(bytes(), start, std::min(limit, count_), n, true);
}

void Bitmap::ThrowIndexError() {
  ThrowInternalError(Here(), "Internal error: invalid bitmap index");
}

void IndexedBitmap::Build(const Bitmap& bitmap) {
  // Just the address is kept, so the bitmap must outlive the index.
  bitmap_ = &bitmap;
  // Entry i is the number of set bits before group i. CountBefore may ask for the position count()
  // itself, so there must be an entry for the group that begins or lies there.
  set_before_.assign(bitmap.count() / kGroup + 2, 0);
  for (size_t group = 1; group < set_before_.size(); ++group) {
    set_before_[group] =
        set_before_[group - 1] + bitmap.CountSetBits((group - 1) * kGroup, group * kGroup);
  }
}

uint64_t IndexedBitmap::CountBefore(uint64_t position, bool value) const {
  const uint64_t group = position / kGroup;
  // The total covers the whole groups, so at most a part of one group is scanned.
  const uint64_t set =
      set_before_[group] + CountSetBitsInRange(bitmap_->bytes(), group * kGroup, position);
  return value ? set : position - set;
}

uint64_t IndexedBitmap::CountSetBits(uint64_t from, uint64_t to) const {
  to = std::min(to, bitmap_->count());
  return from < to ? CountBefore(to, true) - CountBefore(from, true) : 0;
}

uint64_t IndexedBitmap::FindNthSetBit(uint64_t start, uint64_t n, uint64_t limit) const {
  return FindNth(start, n, limit, true);
}

uint64_t IndexedBitmap::FindNthClearBit(uint64_t start, uint64_t n, uint64_t limit) const {
  return FindNth(start, n, limit, false);
}

uint64_t IndexedBitmap::FindNth(uint64_t start, uint64_t n, uint64_t limit, bool value) const {
  limit = std::min(limit, bitmap_->count());
  if (start >= limit) return kNotFound;
  const uint64_t before_start = CountBefore(start, value);
  // Makes sure that the wanted bit exists, which the search below takes for granted.
  if (n >= CountBefore(limit, value) - before_start) return kNotFound;

  // The last group with no more than `rank` such bits before it holds the wanted one.
  const uint64_t rank = before_start + n;
  // With 40 such bits before `start` and n = 5, rank is 45. Each step keeps the wanted bit at or
  // behind the start of `group` and before that of `end`; at group starts CountBefore just looks
  // up a total.
  uint64_t group = start / kGroup;
  uint64_t end = (limit - 1) / kGroup + 1;
  while (end - group > 1) {
    const uint64_t middle = group + (end - group) / 2;
    (CountBefore(middle * kGroup, value) <= rank ? group : end) = middle;
  }
  const uint64_t first = group * kGroup;
  // The scan may begin before `start`, which is right because rank counts from the start of the
  // bitmap.
  return FindNthBit(bitmap_->bytes(), first, limit, rank - CountBefore(first, value), value);
}
