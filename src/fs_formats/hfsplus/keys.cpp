/*
 * Builds, checks and orders the keys of the catalog, extents and attributes trees. Each KeyOrder
 * pairs a check with a comparison. The comparisons read fields and names at fixed places without
 * looking at the key's size, so a key has to pass is_sound before it is compared. The makers start
 * from a zeroed key of the final size and then fill in the fields and the name.
 */
#include "fs_formats/hfsplus/keys.h"

namespace hfsplus {

namespace {

// The length field does not count its own two bytes: an extents key of 12 bytes stores 10. Bytes
// that no field covers stay 0.
Key MakeKey(size_t size) {
  Key key(size);
  StoreBe(&key[0], static_cast<uint16_t>(size - 2));
  return key;
}

void StoreUnits(uint8_t* bytes, std::u16string_view text) {
  for (size_t i = 0; i < text.size(); ++i) StoreBe(bytes + 2 * i, uint16_t{text[i]});
}

// Whether a key is just as long as its name makes it.
bool HasSoundName(KeyView key, Field<uint16_t> length, size_t place, size_t longest) {
  // Must come first: the length field lies in front of `place`, so it can be read only once the
  // key reaches that far. A catalog name of 3 units then needs exactly 8 + 2 * 3 = 14 bytes.
  if (key.size() < place) return false;
  const size_t units = length.Get(&key[0]);
  return units <= longest && key.size() == place + 2 * units;
}

}  // namespace

namespace catalog_key {

namespace {

bool IsSound(KeyView key) { return HasSoundName(key, kNameLength, kName, kLongestName); }

template <auto CompareNames>
std::strong_ordering Compare(KeyView a, KeyView b) {
  const auto parents = kParent.Get(&a[0]) <=> kParent.Get(&b[0]);
  return parents != 0 ? parents : CompareNames(Name(a), Name(b));
}

}  // namespace

const KeyOrder kFolded{IsSound, Compare<CompareFolded>};
const KeyOrder kExact{IsSound, Compare<CompareUnits>};

Key Make(uint32_t parent, std::u16string_view stored_name) {
  Key key = MakeKey(kName + 2 * stored_name.size());
  kParent.Set(&key[0], parent);
  // No limit is enforced here; a name of more than kLongestName units yields a key that IsSound
  // refuses.
  kNameLength.Set(&key[0], static_cast<uint16_t>(stored_name.size()));
  StoreUnits(key.data() + kName, stored_name);
  return key;
}

}  // namespace catalog_key

namespace extents_key {

namespace {

constexpr size_t kSize = 12;

std::strong_ordering Compare(KeyView a, KeyView b) {
  const auto files = kFileId.Get(&a[0]) <=> kFileId.Get(&b[0]);
  if (files != 0) return files;
  const auto forks = kForkType.Get(&a[0]) <=> kForkType.Get(&b[0]);
  // With the start block last, the extents of one fork stand side by side in rising order.
  return forks != 0 ? forks : kStartBlock.Get(&a[0]) <=> kStartBlock.Get(&b[0]);
}

}  // namespace

const KeyOrder kOrder{[](KeyView key) { return key.size() == kSize; }, Compare};

Key Make(uint32_t file_id, ForkType type, uint32_t start_block) {
  Key key = MakeKey(kSize);
  kForkType.Set(&key[0], static_cast<uint8_t>(type));
  kFileId.Set(&key[0], file_id);
  kStartBlock.Set(&key[0], start_block);
  return key;
}

}  // namespace extents_key

namespace attributes_key {

namespace {

std::strong_ordering Compare(KeyView a, KeyView b) {
  const auto files = kFileId.Get(&a[0]) <=> kFileId.Get(&b[0]);
  if (files != 0) return files;
  const auto names = CompareUnits(Name(a), Name(b));
  return names != 0 ? names : kStartBlock.Get(&a[0]) <=> kStartBlock.Get(&b[0]);
}

}  // namespace

const KeyOrder kOrder{
    [](KeyView key) { return HasSoundName(key, kNameLength, kName, kLongestAttributeName); },
    Compare};

Key Make(uint32_t file_id, std::u16string_view name, uint32_t start_block) {
  Key key = MakeKey(kName + 2 * name.size());
  kFileId.Set(&key[0], file_id);
  kStartBlock.Set(&key[0], start_block);
  kNameLength.Set(&key[0], static_cast<uint16_t>(name.size()));
  StoreUnits(key.data() + kName, name);
  return key;
}

}  // namespace attributes_key

}  // namespace hfsplus
