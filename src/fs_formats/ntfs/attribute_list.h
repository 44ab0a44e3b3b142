// Where the attributes of a file lie that has more than one file record: the value of its attribute
// list, one entry for each attribute record but that of the list itself, sorted by type.
#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <string>
#include <vector>

#include "fs_formats/ntfs/attribute.h"

namespace ntfs {

constexpr uint64_t kLargestAttributeList = 0x40000;

struct AttributeListEntry {
  AttributeType type = AttributeType::kEnd;
  std::u16string name;
  uint64_t first_vcn = 0;
  uint64_t reference = 0;  // of the file record that holds it
  uint16_t id = 0;         // there

  friend bool operator==(const AttributeListEntry&, const AttributeListEntry&) = default;
};

// Nothing when the entries do not fill `value` exactly or are out of order.
std::optional<std::vector<AttributeListEntry>> ParseAttributeList(std::span<const uint8_t> value);

std::vector<uint8_t> MakeAttributeList(std::span<const AttributeListEntry> entries);

// A list without those of its entries that are not in `kept`, each of which goes into the length of
// the one before it: all others stay where they are. Half of that written is a list, too. Nothing
// when that cannot be, as `kept` holds others or the first one goes.
std::optional<std::vector<uint8_t>> DropFromAttributeList(std::span<const uint8_t> value,
                                                          std::span<const AttributeListEntry> kept);

}  // namespace ntfs
