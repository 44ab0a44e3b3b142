/*
 * Walks through a directory's entries and answers questions about the current one. Next() passes
 * each entry it shows to Take(), which also drops what was cached for the one before. What the
 * entry itself does not hold is read from its inode when first asked for. EntryReference turns an
 * entry's place and stored name into an identifier and back.
 */
#include "fs_drivers/ext/ext_iterator.h"

#include "fs_drivers/ext/ext_driver.h"
#include "kernel/bytes.h"
#include "kernel/text/utf.h"

namespace extfs {

EntryReference EntryReference::Read(const the_identifier& identifier) {
  const std::vector<uint8_t>& blob = identifier.blob();
  // Eight bytes of position come first, little-endian, then the name: "ab" at 24 makes 10 bytes. A
  // blob without a name behind the position counts for nothing, and the wide name is taken, with
  // `near` at 0.
  if (blob.size() <= sizeof(uint64_t)) return {WideToUtf8(identifier.name())};
  return {std::string(blob.begin() + sizeof(uint64_t), blob.end()), LoadLe<uint64_t>(&blob[0])};
}

std::unique_ptr<the_identifier> EntryReference::Make() const {
  std::vector<uint8_t> blob(sizeof(uint64_t));
  StoreLe(&blob[0], near);
  blob.insert(blob.end(), name.begin(), name.end());
  return std::make_unique<the_identifier>(Utf8ToWide(name), std::move(blob));
}

ExtfsIterator::ExtfsIterator(const DirectoryEntries& directory, std::optional<Entry> entry)
    : directory_(directory) {
  if (entry) Take(std::move(*entry));
}

void ExtfsIterator::Take(Entry entry) {
  entry_ = std::move(entry);
  name_ = Utf8ToWide(entry_.name);
  details_.reset();
  link_target_.reset();
}

bool ExtfsIterator::Next() {
  std::optional<Entry> next = directory_.FindNext(entry_.next, damage_);
  while (next && next->IsDot()) next = directory_.FindNext(next->next, damage_);
  // Thrown only when no entry is left to show. The current entry stays the last one, here as at a
  // normal end.
  if (!next && damage_) throw damage_;  // the listing may lack entries
  if (next) Take(std::move(*next));
  return next.has_value();
}

std::unique_ptr<the_identifier> ExtfsIterator::CreateReference() {
  return EntryReference{entry_.name, entry_.position}.Make();
}

object_kind ExtfsIterator::GetKind() {
  const object_kind kind = KindOfEntryType(entry_.type);
  // Only this kind needs the inode; the others come from the entry alone.
  return kind == object_kind::other_drive ? details().kind : kind;
}

InodeRef ExtfsIterator::OpenInode() const {
  return directory_.inode()->driver().inodes().Get(entry_.inode);
}

uint64_t ExtfsIterator::GetAllocatedSize() {
  const InodeRef inode = OpenInode();
  return inode->GetBlockCount() * inode->driver().block_size();
}

uint32_t ExtfsIterator::GetLinkCount() { return OpenInode()->GetLinkCount(); }

std::u16string_view ExtfsIterator::GetLinkTarget() {
  if (!link_target_) link_target_ = Utf8ToWide(OpenInode()->GetLinkTarget());
  // The view points into link_target_ and ends with the next Take().
  return *link_target_;
}

const ExtfsIterator::Details& ExtfsIterator::details() {
  if (details_) return *details_;
  const InodeRef inode = OpenInode();
  details_ = {
      .kind = inode->GetKind(),
      .size = inode->GetSize(),
      .times = inode->GetTimes(),
      .changed = inode->GetTime(ext::kChanged),
      .first_sector = inode->GetFirstBlock() * inode->driver().BlockSectors(),
      .mode = uint32_t{inode->Get(ext::inode::kMode)} & ~uint32_t{ext::inode::kTypeMask},
      .owner = static_cast<uint32_t>(inode->Get(ext::inode::kUid)),
      .group = static_cast<uint32_t>(inode->Get(ext::inode::kGid)),
      .device = inode->GetDevice(),
  };
  return *details_;
}

}  // namespace extfs
