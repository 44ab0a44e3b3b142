/*
 * Converts directory records between their bytes in a block and DirectoryEntry. Read checks that a
 * record fits before it returns one, while Store relies on its caller for that. Both treat a
 * length of 65536 specially, as it exceeds the 16-bit field.
 */
#include "fs_formats/ext/directory_entry.h"

#include <algorithm>

#include "fs_formats/ext/inode.h"

namespace ext {

namespace {

constexpr uint32_t kLargestBlock = 65536;  // whose size does not fit the length

uint32_t DecodeLength(uint16_t stored, size_t block_size) {
  // Neither value can be an ordinary length: 0 is below the head's size, and 0xffff is no multiple
  // of 4.
  const bool whole = block_size == kLargestBlock && (stored == 0 || stored == 0xffff);
  return whole ? kLargestBlock : stored;
}

}  // namespace

uint8_t DirectoryEntry::TypeFor(uint16_t inode_type) {
  switch (inode_type) {
    case inode::kRegularFile:
      return 1;
    case inode::kDirectory:
      return kDirectory;
    case inode::kCharacterDevice:
      return 3;
    case inode::kBlockDevice:
      return 4;
    case inode::kFifo:
      return 5;
    case inode::kSocket:
      return 6;
    case inode::kSymbolicLink:
      return kLastType;
    default:
      return 0;
  }
}

std::optional<DirectoryEntry> DirectoryEntry::Read(std::span<const uint8_t> block,
                                                   size_t position) {
  // The position is tested first, as the subtraction would wrap for one behind the end.
  if (position > block.size() || block.size() - position < kHeadSize) return std::nullopt;
  const uint8_t* record = &block[position];
  DirectoryEntry entry;
  entry.inode = kInode.Get(record);
  entry.length = DecodeLength(kLength.Get(record), block.size());
  entry.type = kType.Get(record);
  const uint32_t name_length = kNameLength.Get(record);
  // A name of 5 letters needs 13 bytes, so its record has at least 16.
  if (entry.length < kHeadSize + name_length || entry.length % 4 != 0 ||
      entry.length > block.size() - position) {
    return std::nullopt;
  }
  entry.name = {reinterpret_cast<const char*>(record + kHeadSize), name_length};
  return entry;
}

void DirectoryEntry::Store(std::span<uint8_t> block, size_t position) const {
  uint8_t* record = &block[position];
  kInode.Set(record, inode);
  // 65536 is stored as 0xffff, which DecodeLength turns back; the next smaller length, 65532, fits
  // as it is.
  kLength.Set(record, static_cast<uint16_t>(std::min(length, 0xffffu)));
  kNameLength.Set(record, static_cast<uint8_t>(name.size()));
  kType.Set(record, type);
  std::ranges::copy(name, record + kHeadSize);
}

}  // namespace ext
