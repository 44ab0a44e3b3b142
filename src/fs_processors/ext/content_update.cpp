/*
 * Adapts single blocks and inode records, already read from the source, to the numbers and
 * features of the target. UpdateBlock tells by the usage bitmaps whether it has a directory, a
 * mapping block or an attribute block; UpdateInode handles a record with its links, attributes and
 * map. Block numbers go through `moves_` and inode numbers through `renumber_`. Maps listed in
 * `fragmented_` are passed over, so that list has to be complete before the first update.
 * Directory counts gather in `directories_` as inodes come by.
 */
#include "fs_processors/ext/content_update.h"

#include <algorithm>
#include <atomic>

#include "fs_formats/ext/directory_entry.h"
#include "fs_formats/ext/extent_tree.h"
#include "fs_formats/ext/indirect_blocks.h"
#include "fs_processors/errors.h"
#include "fs_processors/ext/block_walk.h"
#include "fs_processors/ext/inode_rules.h"
#include "fs_processors/ext/inode_tables.h"

namespace resizer {

namespace inode = ext::inode;

ContentUpdate::ContentUpdate(ExtVolume& source, ExtVolume& target, const ExtUsage& usage,
                             const BlockMoves& moves, const InodeNumbers& numbers)
    : source_(source),
      target_(target),
      usage_(usage),
      moves_(moves),
      numbers_(numbers),
      renumber_([this](uint32_t number) {
        // Inode numbers count from 0 here. One that is not in use has no number in the target, so
        // what refers to it gets kNone.
        return usage_.inodes.Test(number) ? numbers_.Find(number) : ext_inodes::kNone;
      }),
      chain_(usage, renumber_),
      directories_(target.geometry().group_count) {
  // Only here do directory entries need types that the source's entries lack, so the extra pass
  // over all inodes is made in this case alone.
  if (target.superblock().Has(ext::kFileTypes) && !source.superblock().Has(ext::kFileTypes)) {
    FindTypes();
  }
}

void ContentUpdate::FindTypes() {
  types_.Init(usage_.inodes.count(), ext::DirectoryEntry::kLastType);
  ForEachInodeIn(source_, usage_.inodes, [&](uint32_t number, const uint8_t* record) {
    types_.Set(number, ext::DirectoryEntry::TypeFor(TypeOf(record)));
  });
}

bool ContentUpdate::ChangesDirectories() const {
  return numbers_.MovesAny() || usage_.is_partial ||
         target_.superblock().Has(ext::kFileTypes) != source_.superblock().Has(ext::kFileTypes);
}

void ContentUpdate::UpdateBlock(uint64_t block, std::span<uint8_t> contents) const {
  const bool is_reference = usage_.references.Test(block);
  if (!is_reference) {
    // What is no reference but still comes here is treated as an attribute block; the usage
    // decides whether anything in it changes.
    UpdateAttributeBlock(usage_, block, contents);
  } else if (usage_.blocks.Test(block)) {
    if (!ChangesDirectories()) return;
    // Types come first: they are looked up by the source's inode numbers, which UpdateDirectory
    // then replaces.
    UpdateTypes(contents);
    UpdateDirectory(contents, renumber_);
  } else if (ChangesMaps() && !fragmented_.maps.Contains(block)) {
    // Pointer blocks and tree nodes can occur in one file system, so extents in the superblock do
    // not settle which one this is.
    if (!source_.superblock().Has(ext::kExtents) || usage_.indirect_blocks.Contains(block)) {
      UpdatePointers(contents);
    } else if (!UpdateNode(contents)) {
      ThrowInternalError(Here(),
                         "Internal error: indirect block contents can't be remapped inplace");
    }
  }
}

void ContentUpdate::UpdateTypes(std::span<uint8_t> directory) const {
  const bool has_types = target_.superblock().Has(ext::kFileTypes);
  // An empty list means that the source's entries have types already, and they stay. Without types
  // in the target, the loop sets the field to 0 in each entry.
  if (has_types && types_.count() == 0) return;
  for (size_t position = 0; position < directory.size();) {
    const auto entry = ext::DirectoryEntry::Read(directory, position);
    if (!entry) ThrowInternalError(Here(), "Internal error: EXT2 directory became corrupted");
    uint8_t type = 0;
    // Entries count inodes from 1 and use 0 for an unused entry, hence the test and the
    // subtraction.
    if (has_types && entry->inode != 0) type = static_cast<uint8_t>(types_.Get(entry->inode - 1));
    ext::DirectoryEntry::kType.Set(&directory[position], type);
    position += entry->length;
  }
}

void ContentUpdate::UpdatePointers(std::span<uint8_t> pointers) const {
  for (size_t at = 0; at < pointers.size(); at += 4) {
    const uint32_t block = LoadLe<uint32_t>(&pointers[at]);
    if (block != 0) StoreLe(&pointers[at], static_cast<uint32_t>(moves_.Find(block)));
  }
}

bool ContentUpdate::UpdateNode(std::span<uint8_t> bytes) const {
  const std::optional<ext::ExtentNode> node = ext::ExtentNode::Read(bytes);
  if (!node) ThrowInternalError(Here(), "Internal error: invalid extent header");
  // The node is built in a copy, because an extent may need more entries than before: one that
  // falls into three pieces takes three. When they do not fit, the original is still whole.
  std::vector<uint8_t> updated(bytes.size());
  ext::ExtentNode::Format(updated, node->depth());
  for (uint32_t i = 0; i < node->count(); ++i) {
    if (node->depth() > 0) {
      const ext::ExtentNode::Child child = node->GetChild(i);
      if (!ext::ExtentNode::Add(updated,
                                ext::ExtentNode::Child{child.logical, moves_.Find(child.block)})) {
        return false;
      }
      continue;
    }
    for (const ext::Extent& extent : moves_.Find(node->GetExtent(i))) {
      if (!ext::ExtentNode::Add(updated, extent)) return false;
    }
  }
  std::ranges::copy(updated, bytes.begin());
  return true;
}

void ContentUpdate::UpdateInode(uint32_t number, uint8_t* record) {
  const uint32_t size = target_.geometry().inode_size;
  const bool loses_journal =
      number == source_.JournalInode() && !target_.superblock().Has(ext::kJournal);
  // The blocks of these inodes are not carried over, so their records must not name them any
  // longer. A journal in an ordinary inode is emptied below instead, and the file itself remains.
  if (number == ext_inodes::kBadBlocks || number == ext_inodes::kResize ||
      (loses_journal && source_.IsReserved(number))) {
    std::fill_n(record, size, 0);
    return;
  }
  if (loses_journal) {
    inode::kFileSize.Set(record, 0);
    target_.SetBlockCount(record, 0);
    // Without this flag the zeroed map reads as pointers that are all holes; with it, UpdateMap
    // would look for an extent header there.
    inode::kFlags.Set(record, inode::kFlags.Get(record) & ~inode::kHasExtents);
    std::fill_n(record + inode::kBlockMap, inode::kBlockMapSize, 0);
  }
  const uint32_t now = numbers_.Find(number);
  // The root is reserved too, but it is a directory whose links count like those of others.
  if (!source_.IsReserved(number) || number == ext_inodes::kRoot) {
    UpdateLinks(usage_, number, record);
    chain_.Update(now, record);
  }
  if (TypeOf(record) == inode::kDirectory) {
    // Threads may meet inodes of the same group at once. With 8192 inodes in each group, number
    // 8192 counts for group 1.
    std::atomic_ref(directories_[now / target_.geometry().inodes_per_group]).fetch_add(1);
    if (!target_.superblock().Has(ext::kDirectoryIndex)) {
      inode::kFlags.Set(record, inode::kFlags.Get(record) & ~inode::kIndexedDirectory);
    }
  }
  const uint64_t attributes = source_.GetAttributeBlock(record);
  if (attributes != 0) target_.SetAttributeBlock(record, moves_.Find(attributes));
  if (ChangesMaps() && MapsBlocks(source_, record)) UpdateMap(number, record);
}

void ContentUpdate::UpdateMap(uint32_t number, uint8_t* record) const {
  const std::span map(record + inode::kBlockMap, inode::kBlockMapSize);
  if ((inode::kFlags.Get(record) & inode::kHasExtents) == 0) return UpdatePointers(map);
  // The search needs the list in ascending order of source numbers. Any tree that does not fit and
  // is not listed ends in the internal error below.
  if (std::ranges::binary_search(fragmented_.inodes, number)) return;
  if (!UpdateNode(map)) {
    ThrowInternalError(Here(), "Internal error: not extent-based inode is marked as fragmented");
  }
}

}  // namespace resizer
