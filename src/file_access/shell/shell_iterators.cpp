/*
 * Answers for the entries of a shell folder by asking that folder on demand. StandOn puts the
 * iterator on an entry and drops what was fetched for the one before; names and details are then
 * fetched at the first question and kept. A plain shell_iterator has one entry and cannot advance,
 * while shell_listing draws its entries from an enumeration and moves to the first in its
 * constructor.
 */
#include "file_access/shell/shell_iterators.h"

#include "file_access/windows/drive_iterators.h"
#include "file_access/windows/win32_errors.h"
#include "kernel/times.h"
#include "platform/last_error.h"

using platform::IShellFolder;

shell_iterator::shell_iterator(Folder folder, platform::ItemIdList entry)
    : shell_iterator(std::move(folder)) {
  StandOn(std::move(entry));
}

void shell_iterator::StandOn(platform::ItemIdList entry) {
  entry_ = std::move(entry);
  name_.clear();
  display_name_.clear();
  details_.reset();
}

void shell_iterator::next() {
  if (!has_error()) set_error(Common::Error(Here(), file_errors::kNotSupported));
}

file_identifier* shell_iterator::identifier() {
  // The item ID list is the identity here and travels as the blob.
  return has_error() ? nullptr : new the_identifier(u"", entry_);
}

std::u16string_view shell_iterator::Name(IShellFolder::NameForm form, std::u16string& name) {
  if (has_error()) return {};
  // Empty stands for "not fetched yet", which is why StandOn clears both names.
  if (name.empty()) folder_->GetDisplayNameOf(entry_, form, name);
  return name;
}

std::u16string_view shell_iterator::name() {
  return Name(IShellFolder::NameForm::kInFolderForParsing, name_);
}

std::u16string_view shell_iterator::display_name() {
  return Name(IShellFolder::NameForm::kInFolder, display_name_);
}

// All zero for an entry that is no file or folder.
const platform::DirectoryEntry& shell_iterator::Details() {
  if (!details_) {
    details_.emplace();
    // After a failed call the record is made anew, so that nothing half filled shows. The zeros
    // are kept as well, and the folder is not asked again for this entry.
    if (!has_error() && !folder_->GetDetailsEx(entry_, *details_)) details_.emplace();
  }
  return *details_;
}

uint64_t shell_iterator::size() { return Details().size; }
uint32_t shell_iterator::attributes() { return Details().attributes; }
int64_t shell_iterator::modified_time() { return FileTimeToUnixMs(Details().modified); }
int64_t shell_iterator::created_time() { return FileTimeToUnixMs(Details().created); }
int64_t shell_iterator::accessed_time() { return FileTimeToUnixMs(Details().accessed); }

bool shell_iterator::Has(uint32_t attribute) {
  uint32_t attributes = 0;
  // A recorded error or a failed query counts as "no", so kind() then answers file.
  return !has_error() && folder_->GetAttributesOf(entry_, attribute, attributes) && attributes != 0;
}

bool shell_iterator::is_hidden() { return Has(platform::SFGAO_HIDDEN); }

object_kind shell_iterator::kind() {
  if (!Has(platform::SFGAO_FOLDER)) {
    return Has(platform::SFGAO_LINK) ? object_kind::shortcut : object_kind::file;
  }
  std::u16string place;
  folder_->GetDisplayNameOf(entry_, IShellFolder::NameForm::kForParsing, place);
  if (place == platform::kComputerName) return object_kind::computer;
  if (place == platform::kDocumentsName) return object_kind::documents;
  // A drive's full name has three units, as in "C:\".
  const bool is_drive = place.size() == 3 && place[1] == u':';
  return is_drive ? DriveTypeToKind(platform::GetDriveTypeW(place)) : object_kind::folder;
}

uint32_t shell_iterator::level() {
  if (has_error() || !IsFolderKind(kind())) return 0;
  return Has(platform::SFGAO_HASSUBFOLDER) ? 2 : 1;
}

// `listed` has been moved into the base before entries_ is set, hence the call of folder().
shell_listing::shell_listing(Folder listed)
    : shell_iterator(std::move(listed)), entries_(folder()->EnumObjects()) {
  if (!entries_) {
    set_error(Win32ErrorToError(Here(), "EnumObjects", file_errors::kOpenFailed));
  }
  // With an error recorded above, next() returns before it touches the null entries_.
  next();
}

void shell_listing::next() {
  if (has_error()) return;
  platform::ItemIdList item;
  if (entries_->Next(item)) return StandOn(std::move(item));
  // The last entry stays in place, but the error keeps identifier() and the names from answering
  // for it.
  set_error(Win32ErrorToError(Here(), "IEnumIDList::Next", file_errors::kReadFailed));
}
