/*
 * Checks fields of inode records, throwing at the first broken rule, and reads the chain of
 * orphans. CheckInode applies the general rules, then sends reserved inodes other than the root
 * and the journal to CheckReserved and the rest to CheckOrdinary, and looks at the attribute
 * block's number last. ReadOrphans sorts the chained inodes into deleted ones and ones to
 * truncate, a difference that CheckInode takes from its caller, because in both cases the deletion
 * time holds a link.
 */
#include "fs_processors/ext/inode_rules.h"

#include <algorithm>

#include "fs_formats/ext/attribute_block.h"
#include "fs_processors/errors.h"
#include "fs_processors/ext/block_walk.h"

namespace resizer {

namespace inode = ext::inode;

namespace {

constexpr uint32_t kMostLinks = 65000;

void Require(bool condition) {
  if (!condition) throw CorruptInode(Here());
}

void CheckReserved(const ExtVolume& volume, uint32_t number, const uint8_t* record) {
  const uint16_t mode = inode::kMode.Get(record);
  const bool has_attributes = volume.GetAttributeBlock(record) != 0;
  switch (number) {
    case ext_inodes::kBadBlocks: {
      const std::span map(record + inode::kBlockMap, inode::kBlockMapSize);
      // A map that leads to no blocks has to be all zero; leftover bytes count as corruption.
      return Require(mode == 0 && !has_attributes &&
                     (MapsBlocks(volume, record) ||
                      std::ranges::all_of(map, [](uint8_t byte) { return byte == 0; })));
    }
    case ext_inodes::kBootLoader:
      return Require(TypeOf(record) != inode::kDirectory);
    case ext_inodes::kResize:
      return Require((mode == 0 || TypeOf(record) == inode::kRegularFile) && !has_attributes);
    // The journal in use does not get here, as CheckInode sends it to CheckOrdinary. When the
    // volume's journal is another inode, this one has to be empty.
    case ext_inodes::kJournal:
      return Require(mode == 0 && volume.GetBlockCount(record) == 0);
    default:
      return Require(mode == 0);
  }
}

// Of a device, a pipe or a socket. Behind a device's number, its map may hold the rest of what the
// inode was before.
void CheckSpecial(const uint8_t* record) {
  Require(inode::kFileSize.Get(record) == 0 &&
          (inode::kFlags.Get(record) & inode::kHasExtents) == 0);
}

void CheckOrdinary(const ExtVolume& volume, const uint8_t* record) {
  const uint32_t flags = inode::kFlags.Get(record);
  Require(inode::kFragment.Get(record) == 0 && (flags & inode::kUnknownForms) == 0);
  Require((flags & inode::kIndexedDirectory) == 0 || TypeOf(record) == inode::kDirectory);
  switch (TypeOf(record)) {
    case inode::kFifo:
    case inode::kCharacterDevice:
    case inode::kBlockDevice:
    case inode::kSocket:
      return CheckSpecial(record);
    case inode::kSymbolicLink:
      // A short link keeps its target in the map itself, where no extent tree can be at the same
      // time.
      return Require(MapsBlocks(volume, record) || (flags & inode::kHasExtents) == 0);
    case inode::kRegularFile:
      return;
    case inode::kDirectory: {
      const uint64_t size = inode::kFileSize.Get(record);
      // A directory has whole blocks, at least one, and stays below 4 GiB: with blocks of 4096
      // bytes a size of 8192 passes, while 0 and 5000 fail.
      return Require(size > 0 && size % volume.block_size() == 0 && size >> 32 == 0);
    }
    default:
      throw CorruptInode(Here());
  }
}

}  // namespace

void CheckInode(const ExtVolume& volume, uint32_t number, const uint8_t* record, InodeState state,
                bool to_truncate) {
  Require(inode::kLinkCount.Get(record) <= kMostLinks);
  const uint32_t inode_size = volume.geometry().inode_size;
  // A record of the smallest size ends before the extra fields, so reading them would run into the
  // next inode. With inodes of 256 bytes and a smallest size of 128, `extra` may be up to 128 in
  // steps of 4.
  if (inode_size > inode::kSmallestSize) {
    const uint32_t extra = inode::kExtraSize.Get(record);
    Require(inode::kSmallestSize + extra <= inode_size && extra % 4 == 0);
    if (!ext::attribute_block::HasSoundEntriesInInode({record, inode_size})) {
      throw CorruptAttributeList(Here());
    }
  }
  const bool is_journal = number == volume.JournalInode();
  if (number == ext_inodes::kRoot) Require(TypeOf(record) == inode::kDirectory);
  if (is_journal) {
    Require(TypeOf(record) == inode::kRegularFile);
    Require(!volume.IsReserved(number) || volume.GetAttributeBlock(record) == 0);
  }
  if (number == ext_inodes::kRoot || is_journal) Require(inode::kLinkCount.Get(record) > 0);

  // The root and the journal in use hold real contents even where their numbers are reserved, so
  // the ordinary rules apply to them.
  if (volume.IsReserved(number) && number != ext_inodes::kRoot && !is_journal) {
    CheckReserved(volume, number, record);
  } else {
    // Of a deleted one the field holds a link of the chain.
    Require(inode::kDeletionTime.Get(record) == 0 || to_truncate || state == InodeState::kDeleted);
    CheckOrdinary(volume, record);
  }
  Require(volume.superblock().Has(ext::k64Bit) || inode::kAttributeBlock.high.Get(record) == 0);
  const uint64_t attributes = volume.GetAttributeBlock(record);
  if (attributes != 0) {
    Require(volume.superblock().Has(ext::kExtendedAttributes));
    if (attributes >= volume.geometry().block_count) throw InvalidBlockList(Here());
  }
}

bool HasUncountedLinks(const ExtVolume& volume, const uint8_t* directory) {
  // A directory has at least two links, its name and its own ".", so a count of 1 is free to mean
  // that counting has stopped.
  return inode::kLinkCount.Get(directory) == 1 && volume.superblock().Has(ext::kManySubdirectories);
}

Orphans ReadOrphans(ExtVolume& volume) {
  Orphans orphans;
  uint32_t next = volume.superblock().Get(ext::superblock::kFirstOrphan);
  if (next == 0) return orphans;
  // Marks the inodes already met, which turns a chain that loops into an error instead of an
  // endless walk.
  Bitmap seen(volume.geometry().InodeCount());
  while (next != 0) {
    // On disk inodes count from 1 and 0 ends the chain, while numbers here count from 0: a stored
    // 13 is number 12.
    const uint32_t number = next - 1;
    if (volume.IsReserved(number) || number >= seen.count() || seen.Test(number)) {
      throw CorruptInode(Here());
    }
    seen.Set(number);
    const uint8_t* record = volume.ReadInode(number).data();
    const bool deleted = inode::kLinkCount.Get(record) == 0;
    (deleted ? orphans.deleted : orphans.to_truncate).push_back(number);
    next = inode::kDeletionTime.Get(record);
  }
  std::ranges::sort(orphans.deleted);
  std::ranges::sort(orphans.to_truncate);
  return orphans;
}

}  // namespace resizer
