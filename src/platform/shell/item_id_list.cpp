#include "platform/internal/little_endian.h"
#include "platform/shell.h"

namespace platform {
namespace {

constexpr size_t kSizeField = 2;

uint64_t ItemSize(const ItemIdList& list, size_t at) {
  return LoadNumber(std::span(list).subspan(at, kSizeField));
}

}  // namespace

ItemIdList EmptyItemIdList() { return ItemIdList(kSizeField); }

bool IsItemIdList(const ItemIdList& list) {
  size_t at = 0;
  while (at + kSizeField <= list.size()) {
    const uint64_t size = ItemSize(list, at);
    if (size == 0) return at + kSizeField == list.size();
    if (size < kSizeField) return false;
    at += size;
  }
  return false;
}

ItemIdList JoinItemIdLists(const ItemIdList& folder, const ItemIdList& entry) {
  ItemIdList joined(folder.begin(), folder.end() - kSizeField);
  joined.insert(joined.end(), entry.begin(), entry.end());
  return joined;
}

SplitItemIdList SplitLastItem(const ItemIdList& list) {
  size_t last = 0;
  for (size_t at = 0; ItemSize(list, at) != 0; at += ItemSize(list, at)) last = at;
  SplitItemIdList parts{.parent = {list.begin(), list.begin() + last},
                        .item = {list.begin() + last, list.end()}};
  parts.parent.resize(last + kSizeField);
  return parts;
}

}  // namespace platform
