/*
 * Carries out what is asked of one folder and its entries. The object keeps no entries: each call
 * turns the name into its stored form and looks it up in the catalog under the folder's id.
 * Creating, deleting, renaming and setting run inside Change, tests included, so a refusal thrown
 * halfway takes back what was done before it. The setters go through ChangeEntry, which follows a
 * hard link to its content. The driver's open files are asked wherever a change could pull a file
 * away from somebody who uses it.
 */
#include "fs_drivers/hfsplus/hfsplus_directory.h"

#include <algorithm>

#include "fs_drivers/failure.h"
#include "fs_drivers/hfsplus/hfsplus_backup.h"
#include "fs_drivers/hfsplus/hfsplus_file.h"
#include "fs_drivers/hfsplus/hfsplus_iterator.h"
#include "fs_formats/hfsplus/date.h"
#include "kernel/text/utf.h"
#include "kernel/times.h"

namespace hfsplus {

using namespace catalog_record;

namespace {

// These two names mean the folder itself and its parent, so no entry may be made, moved or removed
// under them. The site comes from the caller so that the error tells of the operation and not of
// this helper.
void RefuseDots(std::u16string_view name, ErrorSiteId site, CodedMessage refusal) {
  if (IsDotOrDotDot(name)) Fail(site, refusal);
}

}  // namespace

HFSPlusDirectoryObject::HFSPlusDirectoryObject(HFSPlusDriver& driver, uint64_t id)
    : DirectoryObject(id), driver_(driver) {
  try {
    // A missing folder, or an id that belongs to a file, is found out here and not at the first
    // use. Only errors that count as damage are passed over.
    if (!catalog().GetById(FolderId()).IsFolder()) Fail(Here(), file_errors::kOpenFailed);
  } catch (const Common::Error& error) {
    if (!IsDamage(error)) throw;  // its entries may lie elsewhere
  }
}

// The folder is touched in the same change as the steps, so both are kept or both undone. Steps
// that return early without doing anything still leave it touched; to prevent that they have to
// throw.
template <typename Steps>
void HFSPlusDirectoryObject::Change(Steps steps) {
  driver_.metadata().Change([&] {
    catalog().TouchFolder(FolderId());
    steps();
  });
}

std::unique_ptr<FileSystemDriver::IteratorObject> HFSPlusDirectoryObject::CreateIterator() {
  auto iterator = std::make_unique<HFSPlusIteratorObject>(
      driver_, CatalogFile::Children(catalog(), FolderId()));
  // The iterator begins before the first entry, so it has to be moved once. An empty folder gives
  // null.
  return iterator->Next() ? std::move(iterator) : nullptr;
}

std::unique_ptr<FileSystemDriver::IteratorObject> HFSPlusDirectoryObject::CreateIteratorAt(
    const the_identifier& entry) {
  return CreateIteratorAtName(entry.name());
}

std::unique_ptr<FileSystemDriver::IteratorObject> HFSPlusDirectoryObject::CreateIteratorAtName(
    std::u16string_view name) {
  // Starts at the entry itself, so no call of Next is needed. A name that is not there throws.
  return std::make_unique<HFSPlusIteratorObject>(driver_,
                                                 CatalogFile::Children(catalog(), Get(name)));
}

uint64_t HFSPlusDirectoryObject::LookupSubdirectory(std::u16string_view name) {
  const CatalogEntry entry = Get(name);
  if (!entry.IsFolder()) Fail(Here(), file_errors::kOpenFailed);
  // Ids up to the root's cannot belong to a subfolder. An id of 0 would even lead back to the
  // root, since this class takes 0 for it.
  RequireSound(entry.id() > kRootFolderId, Here());
  return entry.id();
}

std::shared_ptr<FileSystemDriver::FileObject> HFSPlusDirectoryObject::OpenFile(
    const the_identifier& entry) {
  return OpenFileByName(entry.name());
}

std::shared_ptr<FileSystemDriver::FileObject> HFSPlusDirectoryObject::OpenFileAt(
    FileSystemDriver::IteratorObject& entry) {
  const auto* iterator = dynamic_cast<HFSPlusIteratorObject*>(&entry);
  // The name is looked up in this folder, so an iterator of another one could lead to a different
  // file of the same name.
  if (!iterator || iterator->folder() != FolderId()) Fail(Here(), file_errors::kOpenFailed);
  return OpenFileByName(entry.GetName());
}

std::shared_ptr<FileSystemDriver::FileObject> HFSPlusDirectoryObject::OpenFileByName(
    std::u16string_view name) {
  const CatalogEntry entry = Get(name);
  if (entry.IsFolder()) Fail(Here(), file_errors::kOpenFailed);
  return driver_.OpenFile(entry);
}

// When a file already has the name, no new record is made and the existing file is opened. A
// folder in its place is refused.
std::shared_ptr<FileSystemDriver::FileObject> HFSPlusDirectoryObject::CreateFile(
    std::u16string_view name) {
  RefuseDots(name, Here(), file_errors::kCreateFailed);
  std::optional<CatalogEntry> entry;
  Change([&] {
    entry = catalog().Find(FolderId(), StoredName(name));
    if (!entry) {
      entry = catalog().CreateFile(FolderId(), StoredName(name));
      return;
    }
    // Whoever has the file open by another name keeps its contents.
    const bool is_shared =
        entry->IsHardLink() && driver_.FindOpenFile(catalog().Resolve(*entry).id());
    if (entry->IsFolder() || is_shared) Fail(Here(), file_errors::kDeleteFailed);
  });
  // Opened only after the change is complete, so that no file object exists for a record that was
  // undone.
  return driver_.OpenFile(*entry);
}

void HFSPlusDirectoryObject::CreateDirectory(std::u16string_view name) {
  RefuseDots(name, Here(), file_errors::kCreateFailed);
  Change([&] {
    if (const auto entry = catalog().Find(FolderId(), StoredName(name))) {
      Fail(Here(), entry->IsFolder() ? file_errors::kCreateFailed : file_errors::kAlreadyExists);
    }
    catalog().CreateFolder(FolderId(), StoredName(name));
  });
}

void HFSPlusDirectoryObject::DeleteFile(std::u16string_view name) {
  RefuseDots(name, Here(), file_errors::kDeleteFailed);
  Change([&] {
    const auto entry = catalog().Find(FolderId(), StoredName(name));
    // The files in the private folder are the contents of hard links, and removing one there would
    // leave its names without a file. Where no such folder exists its id is 0, which FolderId does
    // not give for the root.
    const bool may_go = entry && !entry->IsFolder() && !entry->IsOfJournal() &&
                        FolderId() != catalog().GetPrivateDataFolderID();
    if (!may_go) Fail(Here(), file_errors::kDeleteFailed);
    // Of an open file another name may go, but not the last one.
    const CatalogEntry content = catalog().Resolve(*entry);
    // The content's special number counts its names. At 2, one name may go while the file is open;
    // at 1, the name is the last and has to stay until the file is closed.
    const bool is_last = !entry->IsHardLink() || kSpecial.Get(content.data()) <= 1;
    if (is_last && driver_.FindOpenFile(content.id())) Fail(Here(), file_errors::kDeleteFailed);
    catalog().Delete(*entry);
  });
}

void HFSPlusDirectoryObject::DeleteDirectory(std::u16string_view name) {
  RefuseDots(name, Here(), file_errors::kDeleteFailed);
  Change([&] {
    const auto entry = catalog().Find(FolderId(), StoredName(name));
    // The tests build on each other: the entry must exist and be a folder before its count can be
    // read. The count may be wrong, so the folder is also searched for a first entry. If damage
    // hides entries, the search throws and the folder stays.
    const bool may_go = entry && entry->IsFolder() && entry->id() != kRootFolderId &&
                        kValence.Get(entry->data()) == 0 &&
                        entry->id() != catalog().GetPrivateDataFolderID() &&
                        !CatalogFile::Children(catalog(), entry->id()).Next();
    if (!may_go) Fail(Here(), file_errors::kDeleteFailed);
    catalog().Delete(*entry);
  });
}

// Renames within the folder or moves to `target`. All tests come before Move, the only step that
// changes the entry.
void HFSPlusDirectoryObject::Rename(std::u16string_view name, DirectoryObject& target,
                                    std::u16string_view new_name) {
  RefuseDots(name, Here(), file_errors::kRenameFailed);
  RefuseDots(new_name, Here(), file_errors::kRenameFailed);
  const uint32_t target_id = FolderId(target);
  const bool leaves_folder = target_id != FolderId();
  Change([&] {
    const auto entry = catalog().Find(FolderId(), StoredName(name));
    if (!entry) Fail(Here(), file_errors::kRenameFailed);
    const uint32_t private_folder = catalog().GetPrivateDataFolderID();
    // Neither the folder of the hard links' contents nor anything in it may be moved, and nothing
    // may be moved into it, since links find their files there.
    const bool is_private = FolderId() == private_folder || target_id == private_folder ||
                            entry->id() == private_folder;
    const bool is_full = entry->IsFolder() && kValence.Get(entry->data()) != 0;
    // A link whose content is missing stands for itself here, so it can still be renamed; Resolve
    // would throw.
    const bool is_open =
        !entry->IsFolder() &&
        driver_.FindOpenFile(catalog().ResolveWherePossible(*entry).id()) != nullptr;
    // A folder with entries and an open file may get a new name where they are, but may not go to
    // another folder.
    if (is_private || entry->IsOfJournal() || (leaves_folder && (is_full || is_open))) {
      Fail(Here(), file_errors::kRenameFailed);
    }

    if (const auto taken = catalog().Find(target_id, StoredName(new_name))) {
      // In a hard link the special number tells which content it refers to. Two links with the
      // same number are names of one file, so there is nothing to replace and both stay.
      const bool is_same_content = entry->IsHardLink() && taken->IsHardLink() &&
                                   kSpecial.Get(entry->data()) == kSpecial.Get(taken->data());
      if (is_same_content || (taken->id() == entry->id() && name == new_name)) return;
      // Not even to change the case of its letters.
      Fail(Here(),
           taken->id() == entry->id() ? file_errors::kRenameFailed : file_errors::kAlreadyExists);
    }
    catalog().Move(*entry, target_id, StoredName(new_name));
  });
}

// This folder gets the new name, and `source` is where the existing one stands.
void HFSPlusDirectoryObject::CreateHardLink(std::u16string_view new_name, DirectoryObject& source,
                                            std::u16string_view name) {
  RefuseDots(new_name, Here(), file_errors::kCreateFailed);
  RefuseDots(name, Here(), file_errors::kCreateFailed);
  const uint32_t source_id = FolderId(source);
  Change([&] {
    if (catalog().Find(FolderId(), StoredName(new_name))) {
      Fail(Here(), file_errors::kDeleteFailed);
    }
    const CatalogEntry entry = catalog().Get(source_id, StoredName(name));
    // A device keeps its own number in the field that a file with several names needs for counting
    // them, so it cannot have a second name.
    if (entry.IsFolder() || IsDeviceObject(entry.data()) || entry.IsOfJournal() ||
        source_id == catalog().GetPrivateDataFolderID()) {
      Fail(Here(), file_errors::kCreateFailed);
    }
    catalog().CreateHardLink(FolderId(), StoredName(new_name), entry);
  });
}

void HFSPlusDirectoryObject::CreateSymbolicLink(std::u16string_view name,
                                                std::u16string_view target) {
  RefuseDots(name, Here(), file_errors::kCreateFailed);
  if (target.empty()) Fail(Here(), file_errors::kNotSupported);
  // The target is stored as the contents of the link, in UTF-8.
  const std::string text = WideToUtf8(target);
  Change([&] {
    if (catalog().Find(FolderId(), StoredName(name))) return;
    // Record and contents belong to one change, so if writing the target fails, no link without a
    // target remains.
    const CatalogEntry link = catalog().CreateSymbolicLink(FolderId(), StoredName(name));
    HFSPlusFileObject(driver_, link)
        .SetFirstContents({reinterpret_cast<const uint8_t*>(text.data()), text.size()});
  });
}

// Works on a copy of the record, which counts only once it is stored. The date is set first so
// that whatever the steps write stays as they wrote it. A missing name throws before anything is
// stored.
template <typename Steps>
void HFSPlusDirectoryObject::ChangeEntry(std::u16string_view name, Steps steps) {
  Change([&] {
    CatalogEntry entry = catalog().Resolve(Get(name));
    kAttributeModifyDate.Set(entry.data(), DateFromMilliseconds(CurrentTimeMilliseconds()));
    steps(entry);
    catalog().Store(entry);
  });
}

// All but what kind of file it is, and the special number, which belongs to links and devices.
void HFSPlusDirectoryObject::SetSecurity(std::u16string_view name,
                                         std::span<const uint8_t> security) {
  RequireSound(security.size() == kPermissionsSize, Here());
  ChangeEntry(name, [&](CatalogEntry& entry) {
    // Read before the copy below overwrites the mode.
    const uint16_t type = ModeTypeOf(entry.data());
    // The special number is the last field of the permissions, so copying stops right before it.
    std::ranges::copy(security.first(kSpecial.offset - kPermissions), entry.data() + kPermissions);
    const uint16_t permissions = kMode.Get(entry.data()) & ~kModeType;
    kMode.Set(entry.data(), type | permissions);
  });
}

// Only the permission bits are taken over. If 0100600 is asked for a folder, 0040600 is stored,
// because a changed type would turn it into something else.
void HFSPlusDirectoryObject::SetMode(std::u16string_view name, uint32_t mode) {
  ChangeEntry(name, [&](CatalogEntry& entry) {
    const uint16_t permissions = mode & ~uint32_t{kModeType};
    kMode.Set(entry.data(), ModeTypeOf(entry.data()) | permissions);
  });
}

void HFSPlusDirectoryObject::SetOwner(std::u16string_view name, uint32_t owner, uint32_t group) {
  ChangeEntry(name, [&](CatalogEntry& entry) {
    kOwner.Set(entry.data(), owner);
    kGroup.Set(entry.data(), group);
  });
}

void HFSPlusDirectoryObject::SetTimes(std::u16string_view name, const FileTimes& times) {
  // What was written before must not count as a later change.
  if (const auto open = driver_.FindOpenFile(catalog().Resolve(Get(name)).id())) open->Flush();
  // The entry is looked up anew here, so it includes what the flush has stored.
  ChangeEntry(name, [&](CatalogEntry& entry) { StoreTimes(entry, times); });
}

std::unique_ptr<FileSystemDriver::BackupObject> HFSPlusDirectoryObject::CreateBackupObject(
    FileSystemDriver::IteratorObject* child, uint32_t flags) {
  // Without a child, the folder itself is meant. Links are resolved first because CreateBackup
  // does not take them.
  const CatalogEntry entry =
      child ? catalog().Resolve(Get(child->GetName())) : catalog().GetById(FolderId());
  return CreateBackup(driver_, entry, flags);
}

}  // namespace hfsplus
