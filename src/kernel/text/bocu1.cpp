#include "kernel/text/bocu1.h"

#include <cstdint>

#include "kernel/text/utf.h"

namespace {

// A letter is stored as its difference from a reference near the letter before it. The lead byte
// tells the difference's range, each trail byte is a digit to the base 243.
constexpr int32_t kInitialReference = 0x40;
constexpr int32_t kTrailCount = 243;
constexpr uint8_t kReset = 0xff;  // a lead that only takes the reference back

struct Range {
  uint8_t last_lead;  // the first follows the range before
  uint8_t base_lead;  // the lead of `base`; the leads count up from there, or down to it
  int32_t base;
  int trails;
};

constexpr Range kRanges[] = {
    {0x21, 0x22, -187660, 3},  //
    {0x24, 0x25, -10513, 2},   //
    {0x4f, 0x50, -64, 1},      //
    {0xcf, 0x90, 0, 0},        //
    {0xfa, 0xd0, 64, 1},       //
    {0xfd, 0xfb, 10513, 2},    //
    {0xfe, 0xfe, 187660, 3},
};

constexpr const Range& RangeOfLead(uint8_t lead) {
  const Range* range = kRanges;
  while (lead > range->last_lead) ++range;
  return *range;
}

constexpr const Range& RangeOfDifference(int32_t difference) {
  if (difference < -10513) return kRanges[1];
  if (difference < -64) return kRanges[2];
  if (difference < 64) return kRanges[3];
  if (difference < 10513) return kRanges[4];
  return kRanges[5];
}

// Digits below 20 use control bytes that no text line or shell gives a meaning to.
constexpr uint8_t kLowTrails[] = {0x01, 0x02, 0x03, 0x04, 0x05, 0x06, 0x10, 0x11, 0x12, 0x13,
                                  0x14, 0x15, 0x16, 0x17, 0x18, 0x19, 0x1c, 0x1d, 0x1e, 0x1f};
constexpr int32_t kLowTrailCount = sizeof(kLowTrails);
constexpr int32_t kHighTrailOffset = 0x21 - kLowTrailCount;

char TrailByte(int32_t digit) {
  return static_cast<char>(digit < kLowTrailCount ? kLowTrails[digit] : digit + kHighTrailOffset);
}

// -1 for a byte that is no trail.
int32_t TrailDigit(uint8_t byte) {
  if (byte > 0x20) return byte - kHighTrailOffset;
  for (int32_t digit = 0; digit < kLowTrailCount; ++digit) {
    if (kLowTrails[digit] == byte) return digit;
  }
  return -1;
}

// The middle of the letter's script, so that its neighbours are near.
int32_t ReferenceAfter(int32_t letter) {
  if (letter >= 0x3040 && letter <= 0x309f) return 0x3070;
  if (letter >= 0x4e00 && letter <= 0x9fa5) return 0x4e00 + 10513;
  if (letter >= 0xac00 && letter <= 0xd7a3) return (0xac00 + 0xd7a3) / 2;
  return (letter & ~0x7f) + kInitialReference;
}

void AppendDifference(std::string& bytes, int32_t difference) {
  const Range& range = RangeOfDifference(difference);
  int32_t rest = difference - range.base;
  char trails[2];
  for (int i = range.trails; i-- > 0;) {
    int32_t digit = rest % kTrailCount;
    if (digit < 0) digit += kTrailCount;
    trails[i] = TrailByte(digit);
    rest = (rest - digit) / kTrailCount;
  }
  bytes.push_back(static_cast<char>(range.base_lead + rest));
  bytes.append(trails, range.trails);
}

// Appends the digits of `count` trail bytes to `value`. A byte that is no trail ends the sequence
// and is lost with it.
bool ReadTrails(std::string_view& bytes, int count, int32_t& value) {
  for (; count > 0; --count) {
    if (bytes.empty()) return false;
    const int32_t digit = TrailDigit(static_cast<uint8_t>(bytes.front()));
    bytes.remove_prefix(1);
    if (digit < 0) return false;
    value = value * kTrailCount + digit;
  }
  return true;
}

}  // namespace

std::string EncodeBocu1(std::u16string_view text) {
  text = text.substr(0, text.find(u'\0'));
  std::string bytes;
  bytes.reserve(text.size());
  int32_t reference = kInitialReference;
  for (const char16_t unit : text) {
    if (unit <= 0x20) {
      bytes.push_back(static_cast<char>(unit));
      if (unit != 0x20) reference = kInitialReference;
      continue;
    }
    AppendDifference(bytes, unit - reference);
    reference = ReferenceAfter(unit);
  }
  return bytes;
}

std::u16string DecodeBocu1(std::string_view bytes, bool* valid) {
  bytes = bytes.substr(0, bytes.find('\0'));
  std::u16string text;
  text.reserve(bytes.size());
  bool well_formed = true;
  int32_t reference = kInitialReference;
  while (!bytes.empty()) {
    const auto lead = static_cast<uint8_t>(bytes.front());
    bytes.remove_prefix(1);
    if (lead <= 0x20) {
      text.push_back(lead);
      if (lead != 0x20) reference = kInitialReference;
      continue;
    }
    if (lead == kReset) {
      reference = kInitialReference;
      continue;
    }
    const Range& range = RangeOfLead(lead);
    int32_t difference = lead - range.base_lead;
    const bool complete = ReadTrails(bytes, range.trails, difference);
    const int32_t letter = reference + range.base + difference;
    if (!complete || letter < 0 || letter > 0x10ffff) {
      well_formed = false;
      reference = kInitialReference;
      continue;
    }
    AppendCodePoint(text, letter);
    reference = ReferenceAfter(letter);
  }
  if (valid) *valid = well_formed;
  return text;
}
