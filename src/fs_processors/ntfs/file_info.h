// What a file filter can ask about a file: most of it stands in the entry of the file's folder, the
// rest is looked up in its record.
#pragma once

#include <string>

#include "fs_formats/ntfs/file_name.h"
#include "fs_processors/file_filter.h"
#include "fs_processors/ntfs/file_attributes.h"

namespace resizer {

class NtfsFileInfo : public BackupFileInfo {
 public:
  struct Entry {
    uint64_t reference = 0;
    const uint8_t* name = nullptr;      // the entry's key, checked
    const uint8_t* dos_name = nullptr;  // that of its short name, when it is at hand
  };

  // Everything outlives the object. `record` is where the file's record is loaded when it is
  // needed.
  NtfsFileInfo(NtfsVolume& volume, FileRecordBuffer& record, const Entry& entry,
               const std::u16string& path, uint32_t number);

  uint64_t GetEntryNumber() override { return number_; }
  std::u16string_view GetEntryPath() override { return path_; }

  void next() override;
  std::u16string_view name() override;
  std::u16string_view short_name() override;
  uint64_t size() override { return ntfs::file_name::kDataSize.Get(entry_.name); }
  uint64_t allocated_size() override { return ntfs::file_name::kAllocatedSize.Get(entry_.name); }
  object_kind kind() override;
  int64_t modified_time() override;
  int64_t created_time() override;
  int64_t accessed_time() override;
  uint32_t attributes() override;
  bool is_hidden() override;
  uint32_t link_count() override;
  uint64_t file_id() override { return entry_.reference; }

 private:
  bool TakeShortName(const uint8_t* dos_name);
  void LookUpShortName();
  void LoadRecord();

  NtfsVolume& volume_;
  FileRecordBuffer& record_;
  const Entry entry_;
  const std::u16string& path_;
  const uint32_t number_;
  std::u16string short_name_;
  bool short_name_pending_ = false;
};

}  // namespace resizer
