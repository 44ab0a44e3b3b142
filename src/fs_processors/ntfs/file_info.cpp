#include "fs_processors/ntfs/file_info.h"

#include "fs_formats/ntfs/file_time.h"
#include "fs_processors/errors.h"

namespace resizer {

using ntfs::AttributeType;
namespace file_name = ntfs::file_name;

namespace {

constexpr size_t kLongestShortName = 15;
constexpr uint32_t kSymbolicLinkTag = 0xa000000c;
constexpr uint32_t kNameSurrogate = 0x20000000;  // of a reparse tag: stands for another place
constexpr uint32_t kFolderAttribute = 0x10;      // as the system shows kDirectory

}  // namespace

NtfsFileInfo::NtfsFileInfo(NtfsVolume& volume, FileRecordBuffer& record, const Entry& entry,
                           const std::u16string& path, uint32_t number)
    : volume_(volume), record_(record), entry_(entry), path_(path), number_(number) {
  if (file_name::kNamespace.Get(entry_.name) == file_name::kWin32) {
    short_name_pending_ = !entry_.dos_name || !TakeShortName(entry_.dos_name);
  }
}

void NtfsFileInfo::next() { set_error(Common::Error(Here(), file_errors::kNotSupported)); }

std::u16string_view NtfsFileInfo::name() {
  return std::u16string_view(path_).substr(path_.rfind(u'/') + 1);
}

bool NtfsFileInfo::TakeShortName(const uint8_t* dos_name) {
  if (file_name::kNamespace.Get(dos_name) != file_name::kDos ||
      file_name::kParent.Get(dos_name) != file_name::kParent.Get(entry_.name) ||
      file_name::kLength.Get(dos_name) > kLongestShortName) {
    return false;
  }
  short_name_ = ntfs::NameOf(dos_name);
  return true;
}

void NtfsFileInfo::LoadRecord() {
  record_.Load(ntfs::RecordNumber(entry_.reference));
  record_.CheckReference(entry_.reference);
}

void NtfsFileInfo::LookUpShortName() {
  LoadRecord();
  bool found = false;
  FileAttributes(volume_, record_)
      .ForEach(AttributeType::kFileName, [&](const ntfs::Attribute& attribute) {
        if (found || !attribute.resident() || !ntfs::IsSoundFileName(attribute.value())) return;
        found = TakeShortName(attribute.value().data());
      });
}

std::u16string_view NtfsFileInfo::short_name() {
  if (short_name_pending_) {
    short_name_pending_ = false;
    try {
      LookUpShortName();
    } catch (const Common::Error&) {  // a damaged file has none
    }
  }
  return short_name_;
}

uint32_t NtfsFileInfo::link_count() {
  try {
    LoadRecord();
    return ntfs::file_record::kLinkCount.Get(record_.record().bytes().data());
  } catch (const Common::Error&) {
    return 1;
  }
}

object_kind NtfsFileInfo::kind() {
  const uint32_t flags = file_name::kAttributes.Get(entry_.name);
  const uint32_t tag = file_name::kReparseTag.Get(entry_.name);
  const bool is_folder = flags & file_name::kDirectory;
  if (flags & file_name::kReparsePoint) {
    if (tag == kSymbolicLinkTag) {
      return is_folder ? object_kind::folder_symlink : object_kind::file_symlink;
    }
    if (is_folder && (tag & kNameSurrogate)) return object_kind::name_surrogate_folder;
  }
  return is_folder ? object_kind::folder : object_kind::file;
}

int64_t NtfsFileInfo::modified_time() {
  return ntfs::ToUnixMilliseconds(file_name::kModificationTime.Get(entry_.name));
}
int64_t NtfsFileInfo::created_time() {
  return ntfs::ToUnixMilliseconds(file_name::kCreationTime.Get(entry_.name));
}
int64_t NtfsFileInfo::accessed_time() {
  return ntfs::ToUnixMilliseconds(file_name::kAccessTime.Get(entry_.name));
}

uint32_t NtfsFileInfo::attributes() {
  const uint32_t flags = file_name::kAttributes.Get(entry_.name);
  const bool is_folder = flags & file_name::kDirectory;
  return (flags & ~(file_name::kDirectory | kFolderAttribute)) | (is_folder ? kFolderAttribute : 0);
}

bool NtfsFileInfo::is_hidden() {
  return file_name::kAttributes.Get(entry_.name) & file_name::kHidden;
}

}  // namespace resizer
