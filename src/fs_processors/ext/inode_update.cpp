/*
 * Edits directory blocks, inode records, attribute blocks and the orphan chain in memory; writing
 * them to the disk is left to the caller. Links and users that ExtUsage lists as missing are
 * subtracted from the stored counts. UpdateLinks clears the same field in which
 * OrphanChain::Update puts the link to the next inode, so for a chained inode it has to run first.
 */
#include "fs_processors/ext/inode_update.h"

#include <algorithm>

#include "fs_formats/ext/attribute_block.h"
#include "fs_formats/ext/directory_entry.h"
#include "fs_processors/errors.h"

namespace resizer {

namespace inode = ext::inode;

bool UpdateDirectory(std::span<uint8_t> block, const RenumberInode& renumber) {
  bool changed = false;
  for (size_t position = 0; position < block.size();) {
    const auto entry = ext::DirectoryEntry::Read(block, position);
    if (!entry) ThrowInternalError(Here(), "Internal error: EXT2 directory became corrupted");
    if (entry->inode != 0) {
      // Entries count inodes from 1 and use 0 for free room, while `renumber` counts from 0: a
      // stored 12 asks for 11, and an answer of 20 is stored as 21.
      const uint32_t now = renumber(entry->inode - 1);
      const uint32_t stored = now == ext_inodes::kNone ? 0 : now + 1;
      changed = changed || stored != entry->inode;
      ext::DirectoryEntry::kInode.Set(&block[position], stored);
    }
    // A freed entry keeps its length, so the entries behind it stay where they are.
    position += entry->length;
  }
  return changed;
}

void UpdateLinks(const ExtUsage& usage, uint32_t number, uint8_t* record) {
  inode::kDeletionTime.Set(record, 0);
  const int64_t missing = usage.missing_links.Get(number);
  const uint16_t links = inode::kLinkCount.Get(record);
  if (missing == 0) return;
  // Equality fails too, because an inode that is kept must have a link left: 3 links with 1
  // missing become 2, with 3 missing it is an error.
  if (missing >= links) ThrowInternalError(Here(), "Internal error: failed to update link count");
  inode::kLinkCount.Set(record, static_cast<uint16_t>(links - missing));
}

bool UpdateAttributeBlock(const ExtUsage& usage, uint64_t block, std::span<uint8_t> contents) {
  const int64_t missing = usage.missing_attribute_users.Get(block);
  if (missing == 0) return false;
  const auto& count = ext::attribute_block::kReferenceCount;
  const uint32_t users = count.Get(contents.data());
  if (missing >= users) ThrowInternalError(Here(), "Internal error: failed to update link count");
  count.Set(contents.data(), static_cast<uint32_t>(users - missing));
  return true;
}

OrphanChain::OrphanChain(const ExtUsage& usage, const RenumberInode& renumber) {
  std::ranges::transform(usage.files_to_truncate, std::back_inserter(inodes_), renumber);
  // The new numbers need not have the order of the old ones, and both front() and the binary
  // search in Update rely on it.
  std::ranges::sort(inodes_);
}

void OrphanChain::WriteTo(ext::Superblock& superblock) const {
  superblock.Set(ext::superblock::kFirstOrphan, inodes_.empty() ? 0 : inodes_.front() + 1);
}

void OrphanChain::Update(uint32_t number, uint8_t* record) const {
  const auto found = std::ranges::lower_bound(inodes_, number);
  if (found == inodes_.end() || *found != number) return;
  // With the inodes 11, 14 and 20, the record of 11 gets 15, that of 14 gets 21 and that of 20
  // gets 0, which ends the chain.
  inode::kDeletionTime.Set(record, found + 1 == inodes_.end() ? 0 : *(found + 1) + 1);
}

}  // namespace resizer
