// One bit for each block or file record: used, copied, kept. Bit i is bit i mod 8 of byte i / 8, as
// file systems and archives store it.
#pragma once

#include <cstdint>
#include <iterator>
#include <utility>
#include <vector>

// No position: a search found nothing.
inline constexpr uint64_t kNotFound = ~uint64_t{0};

// Over plain bytes, without a check of the bounds. Ranges are [from, to).
inline bool TestBit(const uint8_t* bits, uint64_t position) {
  return (bits[position / 8] >> (position % 8) & 1) != 0;
}
uint64_t CountSetBitsInRange(const uint8_t* bits, uint64_t from, uint64_t to);
uint64_t FindNthClearBit(const uint8_t* bits, uint64_t from, uint64_t to, uint64_t n);
void SetBitRange(uint8_t* bits, uint64_t from, uint64_t to);
void ClearBitRange(uint8_t* bits, uint64_t from, uint64_t to);

// [from, to), empty when nothing was found.
struct BitRun {
  uint64_t from = 0;
  uint64_t to = 0;

  uint64_t length() const { return to - from; }
};

class BitRuns;
class BitPositions;

class Bitmap {
 public:
  Bitmap() = default;
  explicit Bitmap(uint64_t count) { Init(count); }
  Bitmap(const Bitmap&) = default;
  Bitmap& operator=(const Bitmap&) = default;
  // A moved-from bitmap is empty.
  Bitmap(Bitmap&& other) noexcept
      : count_(std::exchange(other.count_, 0)), words_(std::exchange(other.words_, {})) {}
  Bitmap& operator=(Bitmap&& other) noexcept {
    count_ = std::exchange(other.count_, 0);
    words_ = std::exchange(other.words_, {});
    return *this;
  }

  // `count` clear bits. One too large for the memory is std::bad_alloc or std::length_error.
  void Init(uint64_t count);
  void Shrink(uint64_t count);

  uint64_t count() const { return count_; }

  // A position at or behind the count is an internal error.
  bool Test(uint64_t position) const {
    CheckPosition(position);
    return TestBit(bytes(), position);
  }
  // The same for any position: what lies behind the end is not set.
  bool Contains(uint64_t position) const { return position < count_ && Test(position); }
  void Set(uint64_t position) {
    CheckPosition(position);
    bytes()[position / 8] |= 1 << (position % 8);
  }
  void Clear(uint64_t position) {
    CheckPosition(position);
    bytes()[position / 8] &= ~(1 << (position % 8));
  }
  void SetRange(uint64_t from, uint64_t to, bool value);
  // Sets the range. False, and nothing changes, when a bit of it was set or lies behind the end.
  [[nodiscard]] bool ClaimRange(uint64_t from, uint64_t to);
  // Sets or clears every bit that is set in `other`, which has as many.
  void Add(const Bitmap& other);
  void Remove(const Bitmap& other);

  uint64_t CountSetBits(uint64_t from = 0, uint64_t to = kNotFound) const;
  // The n-th set bit (0: the first) at or after `start` and below `limit`; kNotFound when none.
  uint64_t FindNthSetBit(uint64_t start, uint64_t n, uint64_t limit = kNotFound) const;
  // The next set bits at or after `start` and below `limit`, as far as they have no gap. Without
  // any, an empty run at the limit or the end.
  BitRun FindSetRun(uint64_t start, uint64_t limit = kNotFound) const;

  // The set bits, for range-based loops. They are looked for as the loop goes on, and may change.
  //
  //   for (const BitRun run : used.Runs()) ...
  //   for (const uint64_t block : used.Positions()) ...
  BitRuns Runs(uint64_t from = 0, uint64_t to = kNotFound) const;
  BitPositions Positions() const;

  // Whole words; the bits behind the count are clear. May be filled from outside as long as they
  // stay so.
  uint8_t* bytes() { return reinterpret_cast<uint8_t*>(words_.data()); }
  const uint8_t* bytes() const { return reinterpret_cast<const uint8_t*>(words_.data()); }
  uint64_t byte_count() const { return (count_ + 7) / 8; }

 private:
  void CheckPosition(uint64_t position) const {
    if (position >= count_) ThrowIndexError();
  }
  [[noreturn]] static void ThrowIndexError();

  uint64_t count_ = 0;
  std::vector<uint64_t> words_;
};

// Both are their own iterators. The bitmap outlives the loop.
class BitRuns {
 public:
  BitRuns(const Bitmap& bits, uint64_t from, uint64_t to)
      : bits_(bits), to_(to), run_(bits.FindSetRun(from, to)) {}

  BitRuns begin() const { return *this; }
  std::default_sentinel_t end() const { return {}; }
  bool operator!=(std::default_sentinel_t) const { return run_.length() > 0; }
  BitRun operator*() const { return run_; }
  BitRuns& operator++() {
    run_ = bits_.FindSetRun(run_.to, to_);
    return *this;
  }

 private:
  const Bitmap& bits_;
  const uint64_t to_;
  BitRun run_;
};

class BitPositions {
 public:
  explicit BitPositions(const Bitmap& bits) : bits_(bits), run_(bits.FindSetRun(0)) {}

  BitPositions begin() const { return *this; }
  std::default_sentinel_t end() const { return {}; }
  bool operator!=(std::default_sentinel_t) const { return run_.length() > 0; }
  uint64_t operator*() const { return run_.from; }
  BitPositions& operator++() {
    if (++run_.from == run_.to) run_ = bits_.FindSetRun(run_.to);
    return *this;
  }

 private:
  const Bitmap& bits_;
  BitRun run_;  // what is left of it
};

inline BitRuns Bitmap::Runs(uint64_t from, uint64_t to) const { return {*this, from, to}; }
inline BitPositions Bitmap::Positions() const { return BitPositions(*this); }

// Counts and searches in a large bitmap in constant and logarithmic time. The bitmap is not owned;
// Build again when it has changed. Positions may lie behind its end, as in Bitmap.
class IndexedBitmap {
 public:
  void Build(const Bitmap& bitmap);

  uint64_t CountSetBits(uint64_t from, uint64_t to) const;
  uint64_t FindNthSetBit(uint64_t start, uint64_t n, uint64_t limit = kNotFound) const;
  uint64_t FindNthClearBit(uint64_t start, uint64_t n, uint64_t limit = kNotFound) const;

 private:
  static constexpr uint64_t kGroup = 128;

  // Both count and search for the bits equal to `value`.
  uint64_t CountBefore(uint64_t position, bool value) const;
  uint64_t FindNth(uint64_t start, uint64_t n, uint64_t limit, bool value) const;

  const Bitmap* bitmap_ = nullptr;
  std::vector<uint64_t> set_before_;  // entry k: set bits in the first k groups
};
