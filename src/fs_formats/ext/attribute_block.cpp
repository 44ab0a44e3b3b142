/*
 * Checks and lists extended attributes, both in a block of their own and in the rest of an inode's
 * record. The entries run upward from a start to a zero word, and each finds its value by an
 * offset from a base that the caller picks. The two soundness checks share one walk, AreSound,
 * which marks the bytes in use and recomputes the hashes. ReadEntries is a lighter walk that tests
 * bounds alone and returns views into the caller's bytes.
 */
#include "fs_formats/ext/attribute_block.h"

#include <algorithm>

#include "fs_formats/bitmap.h"
#include "fs_formats/ext/inode.h"
#include "kernel/rounding.h"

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
constexpr Field<uint32_t> kHash{12};

}  // namespace

bool IsValid(std::span<const uint8_t> block) {
  return kMagic.Get(block.data()) == kMagicValue && kBlockCount.Get(block.data()) == 1 &&
         kReferenceCount.Get(block.data()) != 0;
}

namespace {

// Systems disagree on whether a letter has a sign.
uint32_t HashOf(std::span<const uint8_t> name, std::span<const uint8_t> value, bool has_sign) {
  uint32_t hash = 0;
  for (const uint8_t letter : name) {
    // A signed letter from 0x80 on widens to 32 bits with ones in front: 0x80 becomes 0xffffff80.
    const uint32_t sign = has_sign && letter >= 0x80 ? 0xffffff00 : 0;
    hash = hash << 5 ^ hash >> 27 ^ letter ^ sign;
  }
  // Takes four bytes at a time, so the size has to be a multiple of 4. AreSound passes the rounded
  // size, so the padding counts too.
  for (size_t at = 0; at < value.size(); at += 4) {
    hash = hash << 16 ^ hash >> 16 ^ LoadLe<uint32_t>(&value[at]);
  }
  return hash;
}

// Entries from `position` on, whose values are counted from `base`. The bytes before `position` are
// no place for values.
bool AreSound(std::span<const uint8_t> bytes, size_t position, size_t base, bool may_lack_hash) {
  // One bit for each byte, so that a claim fails on an overlap as well as behind the end.
  Bitmap taken(bytes.size());
  taken.SetRange(0, position, true);
  while (position + 4 <= bytes.size()) {
    const uint8_t* entry = &bytes[position];
    // The end mark needs four free bytes of its own; a value that reaches into them fails here.
    if (LoadLe<uint32_t>(entry) == 0) return taken.ClaimRange(position, position + 4);
    if (position + kEntrySize > bytes.size()) return false;
    const uint32_t name_length = kNameLength.Get(entry);
    const uint64_t length = RoundUp(kEntrySize + name_length, 4);
    const uint64_t value = base + kValueOffset.Get(entry);
    const uint64_t value_size = RoundUp(kValueSize.Get(entry), 4);
    // The claims also prove the bounds, so they come before the subspan calls below. Two entries
    // that share a value fail.
    if (kNameIndex.Get(entry) == 0 || kValueInode.Get(entry) != 0 ||
        !taken.ClaimRange(position, position + length) ||
        (value_size > 0 && !taken.ClaimRange(value, value + value_size))) {
      return false;
    }
    const std::span name = bytes.subspan(position + kEntrySize, name_length);
    const std::span contents =
        value_size > 0 ? bytes.subspan(value, value_size) : std::span<const uint8_t>();
    const uint32_t hash = kHash.Get(entry);
    if (!(may_lack_hash && hash == 0) && hash != HashOf(name, contents, false) &&
        hash != HashOf(name, contents, true)) {
      return false;
    }
    position += length;
  }
  // The bytes ran out before an end mark.
  return false;
}

}  // namespace

std::optional<std::vector<Attribute>> ReadEntries(std::span<const uint8_t> bytes, size_t position,
                                                  size_t base) {
  std::vector<Attribute> attributes;
  while (position + kEntrySize <= bytes.size() && LoadLe<uint32_t>(&bytes[position]) != 0) {
    const uint8_t* entry = &bytes[position];
    const uint32_t name_length = kNameLength.Get(entry);
    const uint64_t end = position + RoundUp(kEntrySize + name_length, 4);
    const uint64_t value = base + kValueOffset.Get(entry);
    const uint32_t size = kValueSize.Get(entry);
    const bool has_value = size > 0;
    // Comparing `value` with the size first keeps the subtraction from wrapping. The offset of an
    // empty value is ignored.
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

bool HasSoundEntries(std::span<const uint8_t> block) {
  return AreSound(block, kHeadSize, 0, false);
}

bool HasSoundEntriesInInode(std::span<const uint8_t> record) {
  if (record.size() <= inode::kSmallestSize) return true;
  const size_t start = inode::kSmallestSize + inode::kExtraSize.Get(record.data());
  // Needs room for the magic number and an end mark. Without them the record has no attributes,
  // which is sound.
  if (start + 8 > record.size() || LoadLe<uint32_t>(&record[start]) != kMagicValue) return true;
  return AreSound(record, start + 4, start + 4, true);
}

}  // namespace ext::attribute_block
