/*
 * Reads the nodes of a directory's hash index into sorted lists of hash and block. ReadRoot and
 * Read each check what precedes the entries in their kind of node, and share ReadEntries for the
 * table itself. A node is returned only when all of these checks pass.
 */
#include "fs_formats/ext/directory_index.h"

#include "fs_formats/ext/directory_entry.h"

namespace ext {

namespace {

using fs_formats::Field;

// The root's own part.
constexpr Field<uint32_t> kReserved{24};
constexpr Field<uint8_t> kVersion{28};
constexpr Field<uint8_t> kInfoSize{29};
constexpr Field<uint8_t> kLevels{30};
constexpr size_t kRootEntries = 32;

constexpr size_t kEntrySize = 8;  // hash, block. The first has counts in place of its hash
constexpr Field<uint16_t> kLimit{0};
constexpr Field<uint16_t> kCount{2};

std::optional<std::vector<IndexNode::Entry>> ReadEntries(std::span<const uint8_t> bytes) {
  const size_t limit = kLimit.Get(bytes.data());
  const size_t count = kCount.Get(bytes.data());
  // In a block of 4096 bytes a root has room for (4096 - 32) / 8 = 508 entries, so its limit is
  // 508 or 507. Any other node has room for 511.
  const size_t room = bytes.size() / kEntrySize;
  // A checksum may take the place of the last one.
  if ((limit != room && limit + 1 != room) || count == 0 || count > limit) return std::nullopt;
  std::vector<IndexNode::Entry> entries;
  for (size_t i = 0; i < count; ++i) {
    const uint8_t* entry = &bytes[i * kEntrySize];
    // The first entry's hash bytes hold the limit and the count, so it gets 0, which keeps the
    // order below intact.
    const uint32_t hash = i == 0 ? 0 : LoadLe<uint32_t>(entry);
    // Equal hashes may follow each other; only a descent is refused.
    if (i > 0 && hash < entries.back().hash) return std::nullopt;
    entries.push_back({hash, LoadLe<uint32_t>(entry + 4)});
  }
  return entries;
}

}  // namespace

std::optional<IndexNode> IndexNode::ReadRoot(std::span<const uint8_t> block) {
  constexpr uint8_t kKnownInfoSize = 8;
  IndexNode node;
  node.hash_version = kVersion.Get(block.data());
  node.levels = kLevels.Get(block.data());
  auto entries = ReadEntries(block.subspan(kRootEntries));
  if (!entries || kReserved.Get(block.data()) != 0 ||
      kInfoSize.Get(block.data()) != kKnownInfoSize || node.levels > kDeepest) {
    return std::nullopt;
  }
  node.entries = std::move(*entries);
  return node;
}

std::optional<IndexNode> IndexNode::Read(std::span<const uint8_t> block) {
  const auto entry = DirectoryEntry::Read(block, 0);
  // The unused entry has to span the whole block, or this is an ordinary block of entries.
  if (!entry || entry->inode != 0 || entry->length != block.size()) return std::nullopt;
  auto entries = ReadEntries(block.subspan(DirectoryEntry::kHeadSize));
  if (!entries) return std::nullopt;
  IndexNode node;
  node.entries = std::move(*entries);
  return node;
}

}  // namespace ext
