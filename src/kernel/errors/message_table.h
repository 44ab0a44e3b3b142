// The numbered texts that the message file supplies when the library is loaded.
//
// Empty until then, and empty for good when the message file is missing: an error raised
// without its text still carries its code. Filled once, on the loading thread; read by any.
#pragma once

#include <cstddef>
#include <cstdint>
#include <string_view>
#include <vector>

class MessageTable {
 public:
  static constexpr size_t kEntryCount = 1501;
  // Units. A file may hold a text for every index; memory that stays unused costs nothing.
  static constexpr size_t kPoolSize = 0x20000;

  // Copies texts: `offsets[i]` is where message i starts in `texts`, in units. At most kEntryCount
  // and kPoolSize; every offset must lie in the texts, which must end with a NUL. Errors refer to
  // what is kept here, so it may be replaced only while no error is alive.
  static void Fill(const std::vector<char16_t>& texts, const std::vector<uint32_t>& offsets);
  static void Clear();

  // The text of a message; one without data when none is loaded.
  static std::u16string_view Text(size_t index);

  // Whether `text` lies in the pool, so that it may be referred to instead of copied.
  static bool Holds(std::u16string_view text);
};
