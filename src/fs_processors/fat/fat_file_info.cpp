/*
 * Builds the path, names, kind and times that a filter asks for from the raw bytes of one
 * directory entry, which is pointed at and not copied, so those bytes must outlive the object.
 */
#include "fs_processors/fat/fat_file_info.h"

#include "fs_formats/fat/time.h"

namespace resizer {

FatFileInfo::FatFileInfo(const fat::Entry& entry, std::u16string_view folder, const Place& place)
    : entry_(entry.data), place_(place), path_(folder), name_start_(folder.size() + 1) {
  path_ += u'/';
  const std::u16string short_name = fat::DisplayName(entry.data);
  const std::u16string long_name = entry.LongName();
  path_ += long_name.empty() ? short_name : long_name;
  if (!long_name.empty()) short_name_ = short_name;
}

object_kind FatFileInfo::kind() {
  return (attributes() & fat::kDirectory) != 0 ? object_kind::folder : object_kind::file;
}

int64_t FatFileInfo::modified_time() {
  return fat::Timestamp{fat::entry::kWriteDate.Get(entry_), fat::entry::kWriteTime.Get(entry_)}
      .ToUnixTime();
}

int64_t FatFileInfo::created_time() {
  const fat::Timestamp created{fat::entry::kCreationDate.Get(entry_),
                               fat::entry::kCreationTime.Get(entry_)};
  const int64_t time = created.ToUnixTime();
  // The creation time proper counts in steps of two seconds. The hundredths add the rest in
  // milliseconds: 150 gives 1500. An unset date stays 0.
  return time == 0 ? 0 : time + fat::entry::kCreationHundredths.Get(entry_) * 10;
}

int64_t FatFileInfo::accessed_time() {
  return fat::Timestamp{fat::entry::kAccessDate.Get(entry_), 0}.ToUnixTime();
}

}  // namespace resizer
