#include "fs_formats/ntfs/attribute_list.h"

#include <cstring>

#include "fs_formats/fields.h"
#include "kernel/rounding.h"

namespace ntfs {

namespace {

using fs_formats::Field;

constexpr Field<uint32_t> kType{0x00};
constexpr Field<uint16_t> kLength{0x04};
constexpr Field<uint8_t> kNameLength{0x06};
constexpr Field<uint8_t> kNameOffset{0x07};
constexpr Field<uint64_t> kFirstVcn{0x08};
constexpr Field<uint64_t> kReference{0x10};
constexpr Field<uint16_t> kId{0x18};
constexpr size_t kHeader = 0x1a;
constexpr size_t kLongest = 0xfff8;

}  // namespace

std::optional<std::vector<AttributeListEntry>> ParseAttributeList(std::span<const uint8_t> value) {
  std::vector<AttributeListEntry> entries;
  while (!value.empty()) {
    const uint8_t* bytes = value.data();
    if (value.size() < kHeader) return std::nullopt;
    const size_t length = kLength.Get(bytes);
    const size_t name_offset = kNameOffset.Get(bytes);
    const size_t name_size = 2 * size_t{kNameLength.Get(bytes)};
    AttributeListEntry entry;
    entry.type = AttributeType{kType.Get(bytes)};
    if (length < kHeader || length > value.size() || entry.type == AttributeType::kEnd ||
        (name_size > 0 && (name_offset < kHeader || name_offset + name_size > length)) ||
        (!entries.empty() && entry.type < entries.back().type)) {
      return std::nullopt;
    }
    entry.name.resize(name_size / 2);
    std::memcpy(entry.name.data(), bytes + name_offset, name_size);
    entry.first_vcn = kFirstVcn.Get(bytes);
    entry.reference = kReference.Get(bytes);
    entry.id = kId.Get(bytes);
    entries.push_back(std::move(entry));
    value = value.subspan(length);
  }
  return entries;
}

std::vector<uint8_t> MakeAttributeList(std::span<const AttributeListEntry> entries) {
  std::vector<uint8_t> value;
  for (const AttributeListEntry& entry : entries) {
    const size_t begin = value.size();
    const size_t length = RoundUp(kHeader + 2 * entry.name.size(), 8);
    value.resize(begin + length);
    uint8_t* bytes = value.data() + begin;
    kType.Set(bytes, static_cast<uint32_t>(entry.type));
    kLength.Set(bytes, length);
    kNameLength.Set(bytes, entry.name.size());
    kNameOffset.Set(bytes, kHeader);
    kFirstVcn.Set(bytes, entry.first_vcn);
    kReference.Set(bytes, entry.reference);
    kId.Set(bytes, entry.id);
    std::memcpy(bytes + kHeader, entry.name.data(), 2 * entry.name.size());
  }
  return value;
}

std::optional<std::vector<uint8_t>> DropFromAttributeList(
    std::span<const uint8_t> value, std::span<const AttributeListEntry> kept) {
  const auto entries = ParseAttributeList(value);
  if (!entries) return std::nullopt;
  std::vector<uint8_t> result(value.begin(), value.end());
  size_t offset = 0, last = 0, end = 0;  // of the last one that stays
  for (const AttributeListEntry& entry : *entries) {
    const size_t length = kLength.Get(&value[offset]);
    if (!kept.empty() && entry == kept.front()) {
      if (offset - last > kLongest) return std::nullopt;
      if (offset > end) kLength.Set(&result[last], offset - last);
      last = offset;
      end = offset + length;
      kept = kept.subspan(1);
    } else if (offset == 0) {
      return std::nullopt;
    }
    offset += length;
  }
  if (!kept.empty()) return std::nullopt;
  result.resize(end);
  return result;
}

}  // namespace ntfs
