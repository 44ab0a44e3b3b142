#include "fs_drivers/ext/ext_iterator.h"

#include "fs_drivers/ext/ext_driver.h"
#include "kernel/bytes.h"
#include "kernel/text/utf.h"

namespace extfs {

EntryReference EntryReference::Read(const the_identifier& identifier) {
  const std::vector<uint8_t>& blob = identifier.blob();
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
}

bool ExtfsIterator::Next() {
  std::optional<Entry> next = directory_.FindNext(entry_.next);
  while (next && next->IsDot()) next = directory_.FindNext(next->next);
  if (next) Take(std::move(*next));
  return next.has_value();
}

std::unique_ptr<the_identifier> ExtfsIterator::CreateReference() {
  return EntryReference{entry_.name, entry_.position}.Make();
}

object_kind ExtfsIterator::GetKind() {
  const object_kind kind = KindOfEntryType(entry_.type);
  return kind == object_kind::other_drive ? details().kind : kind;
}

const ExtfsIterator::Details& ExtfsIterator::details() {
  if (details_) return *details_;
  ExtfsDriver& driver = directory_.inode()->driver();
  const InodeRef inode = driver.inodes().Get(entry_.inode);
  const BlockRun start = inode->HasBlockMap() ? inode->MapBlock(0) : BlockRun{};
  details_ = {
      .kind = inode->GetKind(),
      .size = inode->GetSize(),
      .allocated_size = inode->GetBlockCount() * driver.block_size(),
      .times = inode->GetTimes(),
      .changed = inode->GetTime(ext::kChanged),
      .first_sector =
          start.physical == BlockRun::kHole ? 0 : start.physical * driver.BlockSectors(),
      .mode = uint32_t{inode->Get(ext::inode::kMode)} & ~uint32_t{ext::inode::kTypeMask},
      .owner = static_cast<uint32_t>(inode->Get(ext::inode::kUid)),
      .group = static_cast<uint32_t>(inode->Get(ext::inode::kGid)),
      .links = inode->GetLinkCount(),
      .device = inode->GetDevice(),
      .link_target = Utf8ToWide(inode->GetLinkTarget()),
  };
  return *details_;
}

}  // namespace extfs
