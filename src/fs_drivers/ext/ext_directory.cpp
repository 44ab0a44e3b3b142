/*
 * Carries out the operations on one directory, with DirectoryEntries for the names and the
 * driver's inode cache for what they name. A name, a reference or an iterator is first turned into
 * an Entry, and its index then leads to the inode. Creating, linking, deleting and renaming run
 * inside driver_.Change(), where KeepOrder() and StoreSteps() separate steps that must reach the
 * volume in sequence. The rule behind these sequences is that a name is written after what it
 * names is ready, and goes before the inode loses its link.
 */
#include "fs_drivers/ext/ext_directory.h"

#include "fs_drivers/ext/backup_object.h"
#include "fs_drivers/ext/ext_driver.h"
#include "fs_drivers/ext/ext_file.h"
#include "fs_drivers/ext/ext_iterator.h"
#include "fs_drivers/failure.h"
#include "kernel/text/utf.h"

namespace extfs {

// Outside, the root has id 0; inside, it has the index kRoot. LookupSubdirectory translates back.
// Other ids are inode indexes.
ExtfsDirectory::ExtfsDirectory(ExtfsDriver& driver, uint64_t id)
    : DirectoryObject(id),
      driver_(driver),
      entries_(driver.inodes().Get(id == 0 ? ExtfsDriver::kRoot : static_cast<uint32_t>(id))) {}

// --- Searches -----------------------------------------------------------------------------------

Entry ExtfsDirectory::Require(std::u16string_view name) const {
  auto entry = entries_.Find(WideToUtf8(name));
  if (!entry) Fail(Here(), file_errors::kNotFound);
  return std::move(*entry);
}

// The name decides; the position in the reference only tells where to look first.
std::optional<Entry> ExtfsDirectory::Find(const the_identifier& entry) const {
  const auto reference = EntryReference::Read(entry);
  return entries_.Find(reference.name, reference.near);
}

// Takes only an iterator of this driver that walks this same directory. The entry is looked up
// anew, so one that was deleted since is not found, whatever the iterator still shows.
std::optional<Entry> ExtfsDirectory::Find(IteratorObject& position) const {
  const auto* iterator = dynamic_cast<ExtfsIterator*>(&position);
  if (!iterator || iterator->directory() != entries_.inode()) {
    Fail(Here(), file_errors::kOpenFailed);
  }
  return Find(*position.CreateReference());
}

InodeRef ExtfsDirectory::OpenChild(std::u16string_view name) const {
  return driver_.inodes().Get(Require(name).inode);
}

// The new iterator stands before the first entry until Next() moves it there. If that fails there
// is nothing to stand on, hence null.
std::unique_ptr<FileSystemDriver::IteratorObject> ExtfsDirectory::CreateIterator() {
  auto iterator = std::make_unique<ExtfsIterator>(entries_, std::nullopt);
  if (!iterator->Next()) return nullptr;
  return iterator;
}

std::unique_ptr<FileSystemDriver::IteratorObject> ExtfsDirectory::CreateIteratorAt(
    const the_identifier& entry) {
  const std::optional<Entry> found = Find(entry);
  if (!found) Fail(Here(), file_errors::kNotFound);
  return std::make_unique<ExtfsIterator>(entries_, found);
}

std::unique_ptr<FileSystemDriver::IteratorObject> ExtfsDirectory::CreateIteratorAtName(
    std::u16string_view name) {
  return std::make_unique<ExtfsIterator>(entries_, Require(name));
}

uint64_t ExtfsDirectory::LookupSubdirectory(std::u16string_view name) {
  const InodeRef child = OpenChild(name);
  if (!child->IsDirectory()) Fail(Here(), file_errors::kOpenFailed);
  // The root can be reached as a child, through ".." of a folder in it, and must then get its
  // outside id.
  return child->index() == ExtfsDriver::kRoot ? 0 : child->index();
}

// All ways to open a file end here. A missing entry and one that is no regular file give the same
// error, but OpenFileByName reports a missing name as "not found" before it gets this far.
std::shared_ptr<FileSystemDriver::FileObject> ExtfsDirectory::OpenFile(
    const std::optional<Entry>& entry) const {
  if (!entry) Fail(Here(), file_errors::kOpenFailed);
  const InodeRef inode = driver_.inodes().Get(entry->inode);
  if (inode->GetType() != ext::inode::kRegularFile) Fail(Here(), file_errors::kOpenFailed);
  return driver_.OpenFile(inode);
}

std::shared_ptr<FileSystemDriver::FileObject> ExtfsDirectory::OpenFile(
    const the_identifier& entry) {
  return OpenFile(Find(entry));
}

std::shared_ptr<FileSystemDriver::FileObject> ExtfsDirectory::OpenFileAt(IteratorObject& entry) {
  return OpenFile(Find(entry));
}

std::shared_ptr<FileSystemDriver::FileObject> ExtfsDirectory::OpenFileByName(
    std::u16string_view name) {
  return OpenFile(Require(name));
}

std::unique_ptr<FileSystemDriver::BackupObject> ExtfsDirectory::CreateBackupObject(
    IteratorObject* child, uint32_t flags) {
  // Neither call hands over a file, so these backups have no content record.
  if (!child) return CreateBackup(entries_.inode(), flags);
  const std::optional<Entry> entry = Find(*child);
  if (!entry) Fail(Here(), file_errors::kOpenFailed);
  return CreateBackup(driver_.inodes().Get(entry->inode), flags);
}

// --- New entries --------------------------------------------------------------------------------

InodeRef ExtfsDirectory::CreateChild(std::u16string_view name, NewInode wanted,
                                     const std::string& target) {
  (void)ModeOfKind(wanted.kind);  // refuses what no inode can be
  // Reserve comes first, so that a bad or existing name is refused before an inode is allocated.
  // The inode, its contents and its link are then prepared, and only the last step makes it
  // visible under its name. An interruption before that leaves an inode without a name, not a name
  // without an inode.
  return driver_.Change([&] {
    const InodeRef& parent = entries_.inode();
    DirectoryEntries::Place place = entries_.Reserve(name);
    // Read after Reserve, which may have cleared the index flag: the new inode is not told of an
    // index that is gone.
    wanted.parent_flags = parent->Get(ext::inode::kFlags);
    driver_.LeaveFirstStep();  // to the contents
    const InodeRef child =
        driver_.inodes().Create(driver_.inode_allocator().Allocate(wanted.kind), wanted);
    if (wanted.kind == object_kind::file_symlink) child->SetLinkTarget(target);
    if (wanted.kind == object_kind::folder) {
      DirectoryEntries::Initialize(*child, *parent);
      // For the ".." of the new folder, which names the parent. Remove takes this link back.
      parent->AddLink();
    }
    child->AddLink();
    driver_.KeepOrder();  // the name comes last
    place.Put(*child);
    return child;
  });
}

std::shared_ptr<FileSystemDriver::FileObject> ExtfsDirectory::CreateFile(std::u16string_view name) {
  // The existing file goes through the same driver_.OpenFile as in the other open calls. Anything
  // else under that name is refused.
  if (const auto entry = entries_.Find(WideToUtf8(name))) {
    const InodeRef inode = driver_.inodes().Get(entry->inode);
    if (inode->GetType() != ext::inode::kRegularFile) Fail(Here(), file_errors::kCreateFailed);
    return driver_.OpenFile(inode);
  }
  return driver_.OpenFile(CreateChild(name, {.kind = object_kind::file}));
}

void ExtfsDirectory::CreateDirectory(std::u16string_view name) {
  CreateChild(name, {.kind = object_kind::folder});
}

void ExtfsDirectory::CreateNode(std::u16string_view name, object_kind kind, uint16_t mode,
                                int32_t major, int32_t minor) {
  // A symbolic link needs a target, which this call does not have. A device needs a number other
  // than 0:0; for other kinds the numbers are not checked.
  const bool is_device = kind == object_kind::character_device || kind == object_kind::block_device;
  RequireSound(kind != object_kind::file_symlink && (!is_device || major != 0 || minor != 0),
               Here());
  CreateChild(name, {.kind = kind,
                     .mode = mode,
                     .device = {static_cast<uint32_t>(major), static_cast<uint32_t>(minor)}});
}

void ExtfsDirectory::CreateSymbolicLink(std::u16string_view name, std::u16string_view target) {
  const std::string bytes = WideToUtf8(target);
  if (bytes.empty()) Fail(Here(), file_errors::kCreateFailed);
  const auto entry = entries_.Find(WideToUtf8(name));
  if (!entry) {
    CreateChild(name, {.kind = object_kind::file_symlink}, bytes);
    return;
  }
  // An existing link gets the new target and keeps its name and inode. Whatever else has the name
  // is left alone, and the call fails.
  if (entry->IsDot()) Fail(Here(), file_errors::kCreateFailed);
  const InodeRef inode = driver_.inodes().Get(entry->inode);
  if (inode->GetType() != ext::inode::kSymbolicLink) Fail(Here(), file_errors::kAlreadyExists);
  driver_.Change([&] { inode->SetLinkTarget(bytes); });
}

void ExtfsDirectory::CreateHardLink(std::u16string_view new_name, DirectoryObject& source,
                                    std::u16string_view name) {
  // The cast throws std::bad_cast when the source belongs to another driver. Folders are refused,
  // as each has just one name besides "." and "..".
  const InodeRef inode = dynamic_cast<ExtfsDirectory&>(source).OpenChild(name);
  if (inode->IsDirectory()) Fail(Here(), file_errors::kCreateFailed);
  driver_.Change([&] {
    DirectoryEntries::Place place = entries_.Reserve(new_name);
    // The count rises before the second name is written. Interrupted in between, the inode has one
    // link too many, which loses no data; one too few could free it while a name still leads to
    // it.
    inode->AddLink();
    driver_.KeepOrder();
    place.Put(*inode);
    driver_.StoreSteps();  // the older name may go next
  });
}

// --- Entries that go ----------------------------------------------------------------------------

void ExtfsDirectory::DeleteFile(std::u16string_view name) { Remove(name, false); }

void ExtfsDirectory::DeleteDirectory(std::u16string_view name) { Remove(name, true); }

// The name goes before the inode, so that no name is left of one that is no more.
void ExtfsDirectory::Remove(std::u16string_view name, bool is_directory) {
  // All refusals come before the change begins, so they leave the directory untouched. An inode
  // that somebody else still holds is not deleted.
  const Entry entry = Require(name);
  if (entry.IsDot()) Fail(Here(), file_errors::kDeleteFailed);
  const InodeRef inode = driver_.inodes().Get(entry.inode);
  if (inode->IsDirectory() != is_directory) Fail(Here(), file_errors::kDeleteFailed);
  if (ExtfsInodeCache::IsShared(inode)) Fail(Here(), file_errors::kAccessDenied);
  driver_.Change([&] {
    entries_.Remove(entry);
    driver_.KeepOrder();
    entries_.inode()->Touch({ext::kModified, ext::kChanged});
    // Undoes the parent's link from CreateChild.
    if (is_directory) entries_.inode()->DropLink();  // that was its ".."
    inode->Unlink();
  });
}

// At any time it has a name in a folder that is there, and a file no more names than links.
void ExtfsDirectory::Rename(std::u16string_view name, DirectoryObject& target,
                            std::u16string_view new_name) {
  // The target must be a directory of this driver, or the cast throws. The new name is reserved
  // before anything else is changed, so an existing entry of that name ends the call early.
  DirectoryEntries& to = dynamic_cast<ExtfsDirectory&>(target).entries_;
  const auto entry = entries_.Find(WideToUtf8(name));
  if (!entry) Fail(Here(), file_errors::kOpenFailed);
  if (entry->IsDot()) Fail(Here(), file_errors::kCreateFailed);
  const InodeRef inode = driver_.inodes().Get(entry->inode);
  FolderMoves& moves = driver_.folder_moves();
  driver_.Change([&] {
    DirectoryEntries::Place place = to.Reserve(new_name);
    // When both names are in one block, a single write exchanges them. There is no moment with two
    // names on the volume, so the link count can stay.
    if (&to == &entries_ && place.IsBeside(*entry)) {
      entries_.Replace(*entry, place, *inode);
      entries_.inode()->Touch({ext::kModified, ext::kChanged});
      return;
    }
    entries_.inode()->Touch({ext::kModified, ext::kChanged});
    if (inode->IsDirectory()) {
      moves.Begin(*entry, entries_, to);
    } else {
      // Covers the time with two names. A file with 1 link goes to 2 links, then gets its second
      // name, loses the old one, and only then returns to 1. FolderMoves handles folders instead,
      // in Begin and End around the new name.
      inode->ChangeLinkCount(+1);
    }
    driver_.StoreSteps();  // also the folders on the way to the new name
    place.Put(*inode);
    driver_.KeepOrder();
    if (inode->IsDirectory()) {
      moves.End(*entry, entries_, to);
    } else {
      entries_.Remove(*entry);
      // The old name must be gone before the count falls, or there would be two names for one
      // link.
      driver_.KeepOrder();
      inode->ChangeLinkCount(-1);
    }
    driver_.StoreSteps();  // who then changes one of its names finds no other left
  });
}

// --- Children's inodes --------------------------------------------------------------------------

void ExtfsDirectory::SetMode(std::u16string_view name, uint32_t mode) {
  OpenChild(name)->SetMode(mode);
}

void ExtfsDirectory::SetOwner(std::u16string_view name, uint32_t owner, uint32_t group) {
  OpenChild(name)->SetOwner(owner, group);
}

void ExtfsDirectory::SetTimes(std::u16string_view name, const FileTimes& times) {
  const InodeRef inode = OpenChild(name);
  // The object of an open file may hold back changes until Flush(), so the times are given to it
  // and not to the inode behind its back.
  if (const auto open = driver_.FindOpenFile(*inode)) {
    open->SetTimes(times);
  } else {
    inode->SetTimes(times);
  }
}

}  // namespace extfs
