// An attribute put together from all of its pieces.
#pragma once

#include <optional>
#include <string_view>
#include <vector>

#include "fs_processors/ntfs/file_attributes.h"

namespace resizer {

struct WholeAttribute {
  std::vector<uint8_t> first;  // its record, or that of its first piece
  ntfs::RunList runs;          // of all pieces

  ntfs::Attribute attribute() const { return ntfs::Attribute(const_cast<uint8_t*>(first.data())); }
};

// Nothing when the file has no such attribute.
std::optional<WholeAttribute> LoadWhole(FileAttributes& file, ntfs::AttributeType type,
                                        std::u16string_view name);

}  // namespace resizer
