/*
 * Presents the table of a ReFS directory as a directory object that can be read but not changed.
 * Lookups by name go through Find, which returns a positioned iterator; files and subdirectories
 * are then opened from that iterator. Iterators work on copies of the cursor records_ and share
 * ownership of the directory, so it outlives them. Operations that would change the volume throw
 * "read only".
 */
#include "fs_drivers/refs/refs_directory.h"

#include "fs_drivers/failure.h"
#include "kernel/bytes.h"

namespace {

constexpr uint64_t kRoot = 0x600;

// The caller passes its own site, so the error points to the refused operation and not to this
// helper.
[[noreturn]] void RefuseChange(ErrorSiteId site) { Fail(site, file_errors::kReadOnly); }

}  // namespace

// Id 0 stands for the root and is kept as the object's id, while table_ gets 0x600. table_ is
// declared before records_, which needs it to open the tree.
ReFSDriver::ReFSDirectory::ReFSDirectory(ReFSDriver& driver, uint64_t id)
    : DirectoryObject(id),
      driver_(driver),
      table_{0, id != 0 ? id : kRoot},
      records_(driver.OpenTable(table_)) {}

ReFSTreeCursor ReFSDriver::ReFSDirectory::OwnAttributes() {
  constexpr uint16_t kSelf = 0x10;
  ReFSTreeCursor cursor = Records();
  // The result is the wanted kind minus the key's kind, so its sign tells the direction: a key of
  // kind 0x30 gives -32. Only the first two bytes are compared here; the rest of the key is
  // checked after the search.
  const auto record = cursor.Seek([](ByteSpan key) {
    if (key.size() < 4) Fail(Here(), file_errors::kFileCorrupted);
    return kSelf - LoadLe<uint16_t>(key.data());
  });
  if (!record || record->key.size() != 4 || LoadLe<uint16_t>(&record->key[2]) != 0) {
    Fail(Here(), file_errors::kFileCorrupted);
  }
  // The record's value is itself a tree, read under the same table id.
  return {driver_, table_, record->Value()};
}

std::unique_ptr<FileSystemDriver::IteratorObject> ReFSDriver::ReFSDirectory::CreateIterator() {
  auto position = std::make_unique<ReFSIterator>(
      std::static_pointer_cast<ReFSDirectory>(shared_from_this()), Records());
  // The new iterator stands before the first record, so Next must succeed once; an empty directory
  // gives null.
  return position->Next() ? std::move(position) : nullptr;
}

std::unique_ptr<ReFSDriver::ReFSIterator> ReFSDriver::ReFSDirectory::Find(
    std::u16string_view name) {
  auto position = std::make_unique<ReFSIterator>(
      std::static_pointer_cast<ReFSDirectory>(shared_from_this()), Records());
  // An empty name is refused before any search, with the same error as an unknown one.
  if (name.empty() || !position->Seek(name)) Fail(Here(), file_errors::kNotFound);
  return position;
}

std::unique_ptr<FileSystemDriver::IteratorObject> ReFSDriver::ReFSDirectory::CreateIteratorAt(
    const the_identifier& entry) {
  return Find(entry.name());
}

std::unique_ptr<FileSystemDriver::IteratorObject> ReFSDriver::ReFSDirectory::CreateIteratorAtName(
    std::u16string_view name) {
  return Find(name);
}

// An entry that leads back to the root would make the volume's tree endless.
uint64_t ReFSDriver::ReFSDirectory::LookupSubdirectory(std::u16string_view name) {
  // A file under this name already fails in GetDirectoryId. An id of 0 is refused below as well,
  // because the constructor would take it for the root.
  const uint64_t id = Find(name)->GetDirectoryId();
  if (id == 0 || id == kRoot) Fail(Here(), file_errors::kFileCorrupted);
  return id;
}

std::shared_ptr<FileSystemDriver::FileObject> ReFSDriver::ReFSDirectory::OpenFile(
    const the_identifier& entry) {
  return Find(entry.name())->OpenFile();
}

std::shared_ptr<FileSystemDriver::FileObject> ReFSDriver::ReFSDirectory::OpenFileAt(
    IteratorObject& position) {
  const auto* iterator = dynamic_cast<ReFSIterator*>(&position);
  // Compares object identity: a position from another directory object is refused, even if both
  // show the same directory.
  if (!iterator || &iterator->directory() != this) {
    Fail(Here(), file_errors::kOpenFailed);
  }
  return iterator->OpenFile();
}

std::shared_ptr<FileSystemDriver::FileObject> ReFSDriver::ReFSDirectory::OpenFileByName(
    std::u16string_view name) {
  return Find(name)->OpenFile();
}

std::shared_ptr<FileSystemDriver::FileObject> ReFSDriver::ReFSDirectory::CreateFile(
    std::u16string_view) {
  RefuseChange(Here());
}
void ReFSDriver::ReFSDirectory::CreateDirectory(std::u16string_view) { RefuseChange(Here()); }
void ReFSDriver::ReFSDirectory::DeleteFile(std::u16string_view) { RefuseChange(Here()); }
void ReFSDriver::ReFSDirectory::DeleteDirectory(std::u16string_view) { RefuseChange(Here()); }
void ReFSDriver::ReFSDirectory::Rename(std::u16string_view, DirectoryObject&, std::u16string_view) {
  RefuseChange(Here());
}
void ReFSDriver::ReFSDirectory::CreateHardLink(std::u16string_view, DirectoryObject&,
                                               std::u16string_view) {
  RefuseChange(Here());
}
void ReFSDriver::ReFSDirectory::CreateSymbolicLink(std::u16string_view, std::u16string_view) {
  RefuseChange(Here());
}
void ReFSDriver::ReFSDirectory::SetAttributes(std::u16string_view, uint32_t) {
  RefuseChange(Here());
}
