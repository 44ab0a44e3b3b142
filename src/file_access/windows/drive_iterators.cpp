/*
 * Walks the drive letters found in a bit mask that is taken once, at construction, and answers for
 * the letter it stands on. Both next() and Select() end in StandOn(), which either sets the name
 * and the place to search from or records end of file. The recorded error is what identifier(),
 * name(), kind() and file_id() look at first.
 */
#include "file_access/windows/drive_iterators.h"

#include "file_access/windows/win32_errors.h"

object_kind DriveTypeToKind(platform::DriveType type) {
  switch (type) {
    case platform::DriveType::kRemovable:
      return object_kind::removable_drive;
    case platform::DriveType::kFixed:
      return object_kind::fixed_drive;
    case platform::DriveType::kRemote:
      return object_kind::remote_drive;
    case platform::DriveType::kCdRom:
      return object_kind::cdrom_drive;
    case platform::DriveType::kRamDisk:
      return object_kind::ram_disk;
    default:
      return object_kind::other_drive;
  }
}

void letter_iterator::Select(char16_t letter) {
  set_error({});
  // Clearing bit 0x20 folds 'c' into 'C', so both give 2. A character below 'A' wraps to a huge
  // unsigned number, which StandOn() refuses like one above 'Z'.
  StandOn((letter & ~0x20) - u'A');
}

void letter_iterator::next() {
  if (has_error()) return;
  while (next_drive_ < kLetters && !(drives_ >> next_drive_ & 1)) ++next_drive_;
  StandOn(next_drive_);
}

void letter_iterator::StandOn(uint32_t drive) {
  // The range comes first: shifting the 32-bit mask by 32 or more is undefined.
  if (drive >= kLetters || !(drives_ >> drive & 1)) {
    name_.clear();
    set_error(Common::Error(Here(), file_errors::kEndOfFile));
    return;
  }
  name_ = {static_cast<char16_t>(u'A' + drive), u':'};
  next_drive_ = drive + 1;
}

file_identifier* letter_iterator::identifier() {
  return has_error() ? nullptr : new the_identifier(name_);
}

std::u16string_view letter_iterator::name() { return has_error() ? std::u16string_view() : name_; }

object_kind letter_iterator::kind() {
  if (has_error()) return object_kind::other_drive;
  return DriveTypeToKind(platform::GetDriveTypeW(name_ + u'\\'));
}

uint64_t letter_iterator::file_id() {
  if (has_error()) return 0;
  // With the backslash it is the root folder; "C:" alone means the current folder of that drive.
  const std::u16string root = name_ + u'\\';
  platform::DirectoryEntry entry;
  if (!platform::QueryEntry(root, entry)) {
    set_error(Win32ErrorToErrorV(Here(), "OpenFileW", root, file_errors::kOpenFailed));
  }
  return entry.file_id;
}

void root_iterator::next() {
  if (!has_error()) set_error(Common::Error(Here(), file_errors::kEndOfFile));
}
