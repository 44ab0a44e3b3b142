#include "kernel/text/sid.h"

#include "kernel/bytes.h"
#include "kernel/text/numbers.h"

namespace {

constexpr uint8_t kRevision = 1;
constexpr uint8_t kMaximumSubAuthorities = 15;

// In decimal when it fits 32 bits, else all of its six bytes in hexadecimal.
std::u16string FormatAuthority(std::span<const uint8_t> big_endian) {
  uint64_t value = 0;
  for (const uint8_t byte : big_endian) value = value << 8 | byte;
  if (value <= UINT32_MAX) return FormatUInt32(static_cast<uint32_t>(value));
  std::u16string text = u"0x";
  for (int shift = 44; shift >= 0; shift -= 4) text += u"0123456789abcdef"[value >> shift & 0xf];
  return text;
}

}  // namespace

std::u16string SidToString(std::span<const uint8_t> sid) {
  ByteReader reader(sid);
  const auto revision = reader.Read<uint8_t>();
  const auto sub_authorities = reader.Read<uint8_t>();
  const std::span<const uint8_t> authority = reader.ReadBytes(6);
  if (revision != kRevision || sub_authorities > kMaximumSubAuthorities) return {};

  std::u16string text = u"S-1-" + FormatAuthority(authority);
  for (int i = 0; i < sub_authorities; ++i) text += u'-' + FormatUInt32(reader.Read<uint32_t>());
  return reader.ok() ? text : std::u16string();
}
