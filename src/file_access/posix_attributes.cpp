/*
 * Converts an entry's Unix record between bytes and fields, and reads Linux access lists.
 * FromBytes and ToBytes share one layout, so a change to one needs the same change in the other:
 * five 32-bit values, then two more for a device or the target of a symbolic link. FindAccessList
 * picks out of named data the list that ModeWithoutAccessList takes.
 */
#include "file_access/posix_attributes.h"

#include <algorithm>
#include <string_view>

#include "kernel/bytes.h"

namespace {

bool IsDevice(object_kind kind) {
  return kind == object_kind::character_device || kind == object_kind::block_device;
}

}  // namespace

std::optional<PosixAttributes> PosixAttributes::FromBytes(std::span<const uint8_t> record) {
  ByteReader reader(record);
  PosixAttributes result;
  const auto size = reader.Read<uint32_t>();
  result.kind = static_cast<object_kind>(reader.Read<uint32_t>());
  result.user = reader.Read<uint32_t>();
  result.group = reader.Read<uint32_t>();
  result.mode = reader.Read<uint32_t>();
  if (IsDevice(result.kind)) {
    result.major = reader.Read<uint32_t>();
    result.minor = reader.Read<uint32_t>();
  } else if (result.kind == object_kind::file_symlink) {
    // Some writers count the target's units here and some its bytes; the record's size decides.
    reader.Skip(sizeof(uint16_t));
    // Stopping at one unit keeps the closing zero out of the target: for "ab" six bytes remain,
    // two rounds take four, and the last two are skipped.
    while (reader.remaining() >= 2 * sizeof(uint16_t)) {
      result.link_target += static_cast<char16_t>(reader.Read<uint16_t>());
    }
    reader.Skip(sizeof(uint16_t));
  }
  // The stored size counts its own four bytes: a plain file's record says 20.
  if (!reader.ok() || size != record.size()) return {};
  return result;
}

std::vector<uint8_t> PosixAttributes::ToBytes() const {
  // Room for the size, which is known only at the end and stored then.
  std::vector<uint8_t> bytes(sizeof(uint32_t));
  for (uint32_t field : {static_cast<uint32_t>(kind), user, group, mode}) Append(bytes, field);
  if (IsDevice(kind)) {
    Append(bytes, major);
    Append(bytes, minor);
  } else if (kind == object_kind::file_symlink) {
    Append(bytes, static_cast<uint16_t>(link_target.size()));
    Append(bytes, link_target);
    Append(bytes, uint16_t{0});
  }
  StoreLe(bytes.data(), static_cast<uint32_t>(bytes.size()));
  return bytes;
}

uint32_t ModeWithoutAccessList(uint32_t mode, std::span<const uint8_t> list) {
  constexpr uint32_t kVersion = 2;
  constexpr uint16_t kOwningGroup = 4;
  ByteReader reader(list);
  if (reader.Read<uint32_t>() != kVersion) return mode;
  while (reader.remaining() > 0 && reader.ok()) {
    const auto tag = reader.Read<uint16_t>();
    const uint32_t permissions = reader.Read<uint16_t>() & 7;
    reader.Skip(sizeof(uint32_t));  // for whom, where the tag does not tell
    // Bits are only taken away: for mode 0670 and an owning group with 4, the mask is 030 and the
    // result 0640.
    if (tag == kOwningGroup) return mode & ~(~permissions << 3 & 070);
  }
  return mode;
}

std::span<const uint8_t> FindAccessList(std::span<const uint8_t> named_data) {
  // The length is given because the stored name includes its closing zero, where a plain literal
  // would end.
  constexpr std::string_view kName("system.posix_acl_access\0", 24);
  ByteReader reader(named_data);
  while (reader.remaining() > 0 && reader.ok()) {
    const auto name_size = reader.Read<uint16_t>();
    const auto value_size = reader.Read<uint64_t>();
    const std::span<const uint8_t> name = reader.ReadBytes(name_size);
    const std::span<const uint8_t> value = reader.ReadBytes(value_size);
    if (std::ranges::equal(name, kName)) return value;
  }
  return {};
}
