#include "fs_formats/ext/attribute_block.h"

#include "fs_formats/bitmap.h"

namespace ext::attribute_block {

namespace {

using fs_formats::Field;

constexpr uint32_t kHeadSize = 32;

// Of an entry, which its name follows.
constexpr uint32_t kEntrySize = 16;
constexpr Field<uint8_t> kNameLength{0};
constexpr Field<uint8_t> kNameIndex{1};
constexpr Field<uint16_t> kValueOffset{2};
constexpr Field<uint32_t> kValueInode{4};
constexpr Field<uint32_t> kValueSize{8};

uint32_t RoundUp(uint32_t size) { return (size + 3) & ~3u; }

}  // namespace

bool IsValid(std::span<const uint8_t> block) {
  return kMagic.Get(block.data()) == kMagicValue && kBlockCount.Get(block.data()) == 1 &&
         kReferenceCount.Get(block.data()) != 0;
}

bool HasSoundEntries(std::span<const uint8_t> block) {
  Bitmap taken(block.size());
  taken.SetRange(0, kHeadSize, true);
  size_t position = kHeadSize;
  while (position + 4 <= block.size()) {
    const uint8_t* entry = &block[position];
    if (LoadLe<uint32_t>(entry) == 0) return taken.ClaimRange(position, position + 4);
    if (position + kEntrySize > block.size()) return false;
    const uint32_t length = RoundUp(kEntrySize + kNameLength.Get(entry));
    const uint64_t value = kValueOffset.Get(entry);
    const uint64_t value_size = kValueSize.Get(entry);
    if (kNameIndex.Get(entry) == 0 || kValueInode.Get(entry) != 0 ||
        !taken.ClaimRange(position, position + length) ||
        (value_size > 0 && !taken.ClaimRange(value, value + value_size))) {
      return false;
    }
    position += length;
  }
  return false;
}

std::optional<std::vector<Attribute>> ReadEntries(std::span<const uint8_t> bytes, size_t position,
                                                  size_t base) {
  std::vector<Attribute> attributes;
  while (position + kEntrySize <= bytes.size() && LoadLe<uint32_t>(&bytes[position]) != 0) {
    const uint8_t* entry = &bytes[position];
    const uint32_t name_length = kNameLength.Get(entry);
    const uint64_t end = position + RoundUp(kEntrySize + name_length);
    const uint64_t value = base + kValueOffset.Get(entry);
    const uint32_t size = kValueSize.Get(entry);
    const bool has_value = size > 0;
    if (end > bytes.size() ||
        (has_value && (value < end || value > bytes.size() || size > bytes.size() - value))) {
      return std::nullopt;
    }
    attributes.push_back({kNameIndex.Get(entry),
                          {reinterpret_cast<const char*>(entry + kEntrySize), name_length},
                          has_value ? bytes.subspan(value, size) : std::span<const uint8_t>()});
    position = end;
  }
  return attributes;
}

}  // namespace ext::attribute_block
