#include "kernel/errors/message_table.h"

#include <algorithm>
#include <array>
#include <functional>

namespace {

// Nothing here is ever destroyed: other threads may still raise errors while the process ends.
constinit std::array<char16_t, MessageTable::kPoolSize> pool{};
constinit std::array<uint32_t, MessageTable::kEntryCount> starts{};
constinit size_t count = 0;

}  // namespace

void MessageTable::Fill(const std::vector<char16_t>& texts, const std::vector<uint32_t>& offsets) {
  std::ranges::copy(texts, pool.begin());
  std::ranges::copy(offsets, starts.begin());
  count = offsets.size();
}

void MessageTable::Clear() { count = 0; }

std::u16string_view MessageTable::Text(size_t index) {
  return index < count ? std::u16string_view(pool.data() + starts[index]) : std::u16string_view();
}

bool MessageTable::Holds(std::u16string_view text) {
  const std::less_equal<const char16_t*> not_after;
  return not_after(pool.data(), text.data()) &&
         not_after(text.data() + text.size(), pool.data() + pool.size());
}
