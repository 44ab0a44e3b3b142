// Names of the 8.3 form, which every entry of a FAT directory has, beside its long name or alone.
#pragma once

#include <cstdint>
#include <optional>
#include <string_view>

#include "fs_formats/fat/directory.h"

// How a name that is of this form already is stored. Letter case does not count.
std::optional<fat::ShortName> ToShortName(std::u16string_view name);

// What the short name for a new entry is made of.
struct ShortNameBasis {
  fat::ShortName name = fat::kBlankName;
  bool lossless = true;          // `name` is all of the entry's name
  bool needs_long_name = false;  // as it has lower case, or more than fits
  // For a name that is not lossless: how much of it stays before a tail like "~1" or "~3F2A1".
  uint32_t short_tail_position = 0;
  uint32_t long_tail_position = 0;
};

// Throws "create failed" for characters that no name may have.
ShortNameBasis MakeShortNameBasis(std::u16string_view name);
