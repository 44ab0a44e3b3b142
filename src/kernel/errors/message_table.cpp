#include "kernel/errors/message_table.h"

#include <functional>
#include <utility>

namespace {

struct LoadedTexts {
  std::vector<char16_t> pool;
  std::vector<uint32_t> offsets;
};

LoadedTexts& Loaded() {
  static LoadedTexts texts;
  return texts;
}

}  // namespace

void MessageTable::Fill(std::vector<char16_t> pool, std::vector<uint32_t> offsets) {
  Loaded() = {std::move(pool), std::move(offsets)};
}

void MessageTable::Clear() { Loaded() = {}; }

std::u16string_view MessageTable::Text(size_t index) {
  const LoadedTexts& texts = Loaded();
  if (index >= texts.offsets.size()) return {};
  return texts.pool.data() + texts.offsets[index];
}

bool MessageTable::Holds(std::u16string_view text) {
  const std::vector<char16_t>& pool = Loaded().pool;
  const std::less_equal<const char16_t*> not_after;
  return !pool.empty() && not_after(pool.data(), text.data()) &&
         not_after(text.data() + text.size(), pool.data() + pool.size());
}
