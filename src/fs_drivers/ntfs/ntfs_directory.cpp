/*
 * Looks up names in one folder of an NTFS volume, and creates, renames, links and deletes what
 * they lead to. FindEntry() turns an index entry into an Entry, and FindToChange() also refuses
 * the system's own files; the reference in the Entry then leads to the file's record or shared
 * object. A name is kept twice, as an attribute of the file's record and as an entry in the
 * folder's index, so renaming, linking and deleting alter both within one NTFSDriver::Change().
 * The order matters there: the attribute comes before its entry and goes after it.
 */
#include "fs_drivers/ntfs/ntfs_directory.h"

#include <algorithm>

#include "fs_drivers/failure.h"
#include "fs_drivers/ntfs/backup_object.h"
#include "fs_drivers/ntfs/folder_moves.h"
#include "fs_drivers/ntfs/ntfs_driver.h"
#include "fs_drivers/ntfs/ntfs_file.h"
#include "fs_drivers/ntfs/ntfs_iterator.h"
#include "fs_drivers/ntfs/reparse_point.h"
#include "fs_drivers/ntfs/restore_object.h"
#include "fs_formats/ntfs/file_name.h"

namespace ntfs {

namespace {

// A long name and the short one that accompanies it.
bool ArePair(const uint8_t* a, const uint8_t* b) {
  // A name of kind kPosix or kWin32AndDos stands alone and has no partner.
  const uint8_t first = file_name::kNamespace.Get(a), second = file_name::kNamespace.Get(b);
  return file_name::kParent.Get(a) == file_name::kParent.Get(b) &&
         ((first == file_name::kWin32 && second == file_name::kDos) ||
          (first == file_name::kDos && second == file_name::kWin32));
}

}  // namespace

NTFSDirectory::NTFSDirectory(NTFSDriver& driver, uint64_t id,
                             std::shared_ptr<BaseFileRecord> record)
    : DirectoryObject(id), driver_(driver), entries_(driver, record), object_(driver, record) {}

// --- Looking ------------------------------------------------------------------------------------

NTFSDirectory::Entry NTFSDirectory::FindEntry(std::u16string_view name) {
  const std::optional<IndexCursor> found = entries_.Find(name);
  if (!found) Fail(Here(), file_errors::kNotFound);
  const std::span<const uint8_t> value = found->key();
  // Hidden names and those left over from a move fail just like missing ones, so a caller cannot
  // tell them apart.
  if (driver_.IsHidden(RecordNumber(found->reference()),
                       RecordNumber(file_name::kParent.Get(value.data()))) ||
      IsLeftOver(driver_, *found)) {
    Fail(Here(), file_errors::kNotFound);
  }
  const bool is_directory = file_name::kAttributes.Get(value.data()) & file_name::kDirectory;
  // The entry gets its own copy of the key: RemoveName() and others still need those bytes after
  // the index has changed.
  return {*found, found->reference(), {value.begin(), value.end()}, is_directory};
}

NTFSDirectory::Entry NTFSDirectory::FindToChange(std::u16string_view name) {
  Entry entry = FindEntry(name);
  // FindEntry() lets system files pass while the driver's hiding is switched off, so they need a
  // check of their own here.
  if (NTFSDriver::IsSystemFile(RecordNumber(entry.reference),
                               RecordNumber(file_name::kParent.Get(entry.value.data())))) {
    Fail(Here(), file_errors::kNotFound);
  }
  return entry;
}

NTFSFileObject NTFSDirectory::ObjectOf(const Entry& entry) {
  // A file is reached through the object that all its users share, a folder straight through its
  // record.
  if (entry.is_directory) return {driver_, driver_.GetFileRecord(entry.reference)};
  return driver_.OpenFile(entry.reference)->object();
}

std::unique_ptr<FileSystemDriver::IteratorObject> NTFSDirectory::CreateIterator() {
  IndexCursor entry = entries_.First();
  while (entry.valid() && !NTFSIterator::IsShown(driver_, entry)) entry.Next();
  // A folder with nothing to show has no iterator at all, rather than one that is at its end.
  if (!entry.valid()) return nullptr;
  return std::make_unique<NTFSIterator>(
      driver_, std::static_pointer_cast<NTFSDirectory>(shared_from_this()), std::move(entry));
}

std::unique_ptr<FileSystemDriver::IteratorObject> NTFSDirectory::CreateIteratorAt(
    const the_identifier& entry) {
  return CreateIteratorAtName(entry.name());
}

std::unique_ptr<FileSystemDriver::IteratorObject> NTFSDirectory::CreateIteratorAtName(
    std::u16string_view name) {
  const std::optional<IndexCursor> entry = entries_.Find(name);
  if (!entry) Fail(Here(), file_errors::kNotFound);
  return std::make_unique<NTFSIterator>(
      driver_, std::static_pointer_cast<NTFSDirectory>(shared_from_this()), *entry);
}

uint64_t NTFSDirectory::LookupSubdirectory(std::u16string_view name) {
  const Entry entry = FindEntry(name);
  if (!entry.is_directory) Fail(Here(), file_errors::kOpenFailed);
  // The whole reference is returned, with its sequence number, so that GetFileRecord() can later
  // notice that the record has passed to another file.
  return entry.reference;
}

std::shared_ptr<FileSystemDriver::FileObject> NTFSDirectory::OpenFile(const the_identifier& entry) {
  return OpenFileByName(entry.name());
}

std::shared_ptr<FileSystemDriver::FileObject> NTFSDirectory::OpenFileAt(IteratorObject& entry) {
  if (IsFolderKind(entry.GetKind())) Fail(Here(), file_errors::kNotFound);
  return driver_.OpenFile(entry.GetFileId());
}

std::shared_ptr<FileSystemDriver::FileObject> NTFSDirectory::OpenFileByName(
    std::u16string_view name) {
  const Entry entry = FindEntry(name);
  if (entry.is_directory) Fail(Here(), file_errors::kNotFound);
  return driver_.OpenFile(entry.reference);
}

// --- Coming and going ---------------------------------------------------------------------------

std::shared_ptr<FileSystemDriver::FileObject> NTFSDirectory::CreateFile(std::u16string_view name) {
  try {
    return OpenFileByName(name);
  } catch (const Common::Error& error) {
    // Only kNotFound leads on to creation. It also comes for a name that is a folder's or hidden,
    // so Create() may meet a name that is taken.
    if (!error.Is(file_errors::kNotFound)) throw;
  }
  const NTFSFileObject created = driver_.Change(
      [&] { return NTFSFileObject::Create(driver_, entries_, name, /*is_directory=*/false); });
  return driver_.OpenFile(created.record().reference());
}

void NTFSDirectory::CreateDirectory(std::u16string_view name) {
  driver_.Change([&] { NTFSFileObject::Create(driver_, entries_, name, /*is_directory=*/true); });
}

void NTFSDirectory::RemoveName(const Entry& entry) {
  // A stale entry: the file is gone, or has no such name.
  if (driver_.IsGone(entry.reference)) return entries_.Remove(entry.value, entry.reference);
  const auto record = driver_.GetFileRecord(entry.reference);
  if (!record->HasFileName(entry.value)) return entries_.Remove(entry.value, entry.reference);

  // A long name takes its short partner along. If the file also has a hard link elsewhere, it has
  // three links and two are removed, so the steps so far are stored first.
  std::vector<BaseFileRecord::FileName> removed{entry.value};
  for (const BaseFileRecord::FileName& name : record->FileNames()) {
    if (ArePair(entry.value.data(), name.data())) removed.push_back(name);
  }
  // The others may be as new as the folders that lead to them.
  if (record->LinkCount() > removed.size()) driver_.StoreSteps();
  // The short one first: nobody would see it alone.
  std::ranges::sort(removed, std::greater(), IsShortName);
  // All entries go before the first attribute does. If the host is killed in between, a name
  // without an entry is left, not an entry that leads to a freed record.
  for (const BaseFileRecord::FileName& name : removed) {
    entries_.Remove(name, entry.reference);
    driver_.KeepOrder();
  }
  for (const BaseFileRecord::FileName& name : removed) record->RemoveFileName(name);
  // Else the last one who has it open frees it.
  if (record->LinkCount() == 0 && record.use_count() == 1) record->Free();
}

void NTFSDirectory::DeleteFile(std::u16string_view name) {
  const Entry entry = FindToChange(name);
  if (entry.is_directory) Fail(Here(), file_errors::kDeleteFailed);
  driver_.Change([&] { RemoveName(entry); });
}

void NTFSDirectory::DeleteDirectory(std::u16string_view name) {
  const Entry entry = FindToChange(name);
  if (!entry.is_directory) Fail(Here(), file_errors::kDeleteFailed);
  driver_.Change([&] {
    {
      // This block must end before RemoveName() is called, which frees the record only when nobody
      // else holds it. A pointer still alive here would keep its use_count() above 1.
      const auto record = driver_.GetFileRecord(entry.reference);
      // A second name from an interrupted move would keep the link count above zero after the
      // removal, and the record would not be freed.
      FinishMove(driver_, *record);
      FolderIndex entries(driver_, record);
      // Left-over entries do not count as contents. Finishing the move of such a folder takes its
      // entry out of this index, so the search starts again from the first entry. With one
      // left-over entry and nothing else, the loop runs once and the folder is empty.
      IndexCursor left = entries.First();
      for (; left.valid() && IsLeftOver(driver_, left); left = entries.First()) {
        FinishMove(driver_, *driver_.GetFileRecord(left.reference()));
      }
      // Since this fails within the change, the moves finished above are undone as well.
      if (left.valid()) Fail(Here(), file_errors::kDeleteFailed);
    }
    RemoveName(entry);
  });
}

std::vector<uint8_t> NTFSDirectory::Renamed(const Entry& entry, std::u16string_view name,
                                            BaseFileRecord& folder) {
  std::vector<uint8_t> value = MakeFileName(name);
  // Everything before the name's length is taken over from the old value, the parent included. So
  // the new parent can only be set after the copy.
  std::copy_n(entry.value.begin(), file_name::kLength.offset, value.begin());
  file_name::kParent.Set(value.data(), folder.reference());
  return value;
}

void NTFSDirectory::Rename(std::u16string_view name, DirectoryObject& target,
                           std::u16string_view new_name) {
  const Entry entry = FindToChange(name);
  // The cast is not checked: the target must be a folder object of this driver. It may be this
  // very folder.
  FolderIndex& folder = static_cast<NTFSDirectory&>(target).entries_;
  const std::vector<uint8_t> value = Renamed(entry, new_name, folder.folder());
  driver_.Change([&] {
    const auto record = driver_.GetFileRecord(entry.reference);
    if (entry.is_directory) return MoveDirectory(entry, *record, folder, value);
    // The new name is complete before the old one goes, so the file can be found at each point
    // between. RemoveName() also takes a short partner, which leaves the new name in place of the
    // two.
    record->AddFileName(value);
    driver_.KeepOrder();
    folder.Add(entry.reference, value);
    RemoveName(entry);
  });
}

// Of a folder's two names, any may count: so those of the folders that they are in come before and
// go after.
void NTFSDirectory::MoveDirectory(const Entry& entry, BaseFileRecord& record, FolderIndex& target,
                                  std::vector<uint8_t> value) {
  // An earlier move that was cut short is finished first, or the folder would end up with names
  // from two moves.
  FinishMove(driver_, record);
  const uint32_t attributes = file_name::kAttributes.Get(value.data()) & ~file_name::kMoving;
  // Only the new name carries the mark, which tells it from the old one while the folder has both.
  file_name::kAttributes.Set(value.data(), attributes | file_name::kMoving);
  record.AddFileName(value);
  driver_.StoreSteps();
  target.Add(entry.reference, value);
  // The folder has more links now than are removed here, so RemoveName() stores the new entry
  // before the old one goes, and does not free the record.
  RemoveName(entry);
  driver_.StoreSteps();

  // ReplaceFileName() is given the old bytes too, so the marked value is kept before the mark is
  // cleared.
  const std::vector<uint8_t> marked = value;
  file_name::kAttributes.Set(value.data(), attributes);
  record.ReplaceFileName(marked, value);
  target.Update(target.Find(NameOf(value.data()), entry.reference), value);
}

void NTFSDirectory::CreateHardLink(std::u16string_view new_name, DirectoryObject& source,
                                   std::u16string_view name) {
  const Entry entry = static_cast<NTFSDirectory&>(source).FindToChange(name);
  // A folder with two names is taken for one whose move was interrupted, and one of them would be
  // hidden.
  if (entry.is_directory) Fail(Here(), file_errors::kCreateFailed);
  const std::vector<uint8_t> value = Renamed(entry, new_name, entries_.folder());
  driver_.Change([&] {
    driver_.GetFileRecord(entry.reference)->AddFileName(value);
    driver_.KeepOrder();
    entries_.Add(entry.reference, value);
  });
}

void NTFSDirectory::CreateSymbolicLink(std::u16string_view name, std::u16string_view target) {
  // The target is turned into reparse data before the change begins, so one that cannot be used
  // alters nothing.
  const auto data = MakeMountPoint(target);
  if (!data) Fail(Here(), file_errors::kCreateFailed);
  driver_.Change(
      [&] { NTFSFileObject::Create(driver_, entries_, name, /*is_directory=*/true, *data); });
}

// --- Properties ---------------------------------------------------------------------------------

void NTFSDirectory::SetSecurity(std::u16string_view name, std::span<const uint8_t> security) {
  ObjectOf(FindToChange(name)).SetSecurity(security);
}

void NTFSDirectory::SetAttributes(std::u16string_view name, uint32_t attributes) {
  ObjectOf(FindToChange(name)).TouchTimes(attributes);
}

// A file has one pair of a long and a short name in a folder at most. Its names of no such pair
// have no short partner, so one of them becomes long by getting one.
void NTFSDirectory::SetShortName(std::u16string_view name, std::u16string_view short_name) {
  using namespace file_name;
  const Common::Error refusal(Here(), file_errors::kRenameFailed);
  const Entry entry = FindToChange(name);
  // The file's own present short name counts as taken, too.
  if (entries_.Find(short_name)) throw refusal;
  const uint8_t kind = kNamespace.Get(entry.value.data());

  const auto record = driver_.GetFileRecord(entry.reference);
  std::vector<uint8_t> old_short_name;
  bool has_long_name = false;
  for (const BaseFileRecord::FileName& each : record->FileNames()) {
    if (kParent.Get(each.data()) != kParent.Get(entry.value.data())) continue;
    const uint8_t other = kNamespace.Get(each.data());
    if (other == kDos) old_short_name = each;
    // The test is for a bit, as kWin32 is 1 and kWin32AndDos is 3: both count as long. kDos, 2,
    // and kPosix, 0, do not.
    if (other & kWin32) has_long_name = true;
  }
  // Here the entry would become a second long name of the file in this folder.
  if (has_long_name && kind == kPosix) throw refusal;

  // A kWin32AndDos name "A" that is given "B" becomes kWin32, and "B" joins it as kDos. A kWin32
  // name only has its old partner exchanged. A kDos name without a long one is removed, and "B"
  // stands alone as kWin32AndDos.
  std::vector<uint8_t> value = Renamed(entry, short_name, entries_.folder());
  // One that was short all along takes the place of both.
  kNamespace.Set(value.data(), kind == kDos && !has_long_name ? kWin32AndDos : kDos);
  driver_.Change([&] {
    if (kind == kPosix || kind == kWin32AndDos) {
      // Only the kind changes and the name stays the same, so the entry can be updated where it
      // is.
      std::vector<uint8_t> long_name = entry.value;
      kNamespace.Set(long_name.data(), kWin32);
      record->ReplaceFileName(entry.value, long_name);
      entries_.Update(entry.position, long_name);
    }
    // The old short name loses its entry before its attribute, and the new one gets its attribute
    // before its entry. So no entry leads to a file that lacks the name.
    if (!old_short_name.empty()) entries_.Remove(old_short_name, entry.reference);
    driver_.KeepOrder();
    if (!old_short_name.empty()) record->RemoveFileName(old_short_name);
    record->AddFileName(value);
    driver_.KeepOrder();
    entries_.Add(entry.reference, value);
  });
}

// --- Backup -------------------------------------------------------------------------------------

std::unique_ptr<FileSystemDriver::BackupObject> NTFSDirectory::CreateBackupObject(
    IteratorObject* child, uint32_t flags) {
  // Without a child, the folder itself is backed up. Of its children, only links to files are
  // taken here.
  if (!child) return std::make_unique<BackupObject>(object_, flags);
  if (child->GetKind() != object_kind::file_symlink) {
    Fail(Here(), file_errors::kNotSupported);
  }
  return OpenFileAt(*child)->CreateBackupObject(flags);
}

std::unique_ptr<FileSystemDriver::RestoreObject> NTFSDirectory::CreateRestoreObject(
    uint32_t flags) {
  return std::make_unique<RestoreObject>(object_, flags);
}

}  // namespace ntfs
