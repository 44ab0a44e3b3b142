// What a filter sees of one entry of a FAT directory.
#pragma once

#include "fs_formats/fat/directory.h"
#include "fs_processors/file_filter.h"

namespace resizer {

class FatFileInfo : public BackupFileInfo {
 public:
  struct Place {
    uint64_t position = 0;  // byte of the partition where the entry lies
    uint64_t allocated = 0;
    uint64_t entry_number = 0;
  };

  FatFileInfo(const fat::Entry& entry, std::u16string_view folder, const Place& place);

  uint64_t GetEntryNumber() override { return place_.entry_number; }
  std::u16string_view GetEntryPath() override { return path_; }

  std::u16string_view name() override { return std::u16string_view(path_).substr(name_start_); }
  std::u16string_view short_name() override { return short_name_; }
  uint64_t size() override { return fat::entry::kSize.Get(entry_); }
  uint64_t allocated_size() override { return place_.allocated; }
  object_kind kind() override;
  int64_t modified_time() override;
  int64_t created_time() override;
  int64_t accessed_time() override;
  uint32_t attributes() override { return fat::entry::kAttributes.Get(entry_); }
  bool is_hidden() override { return (attributes() & fat::kHidden) != 0; }
  uint64_t file_id() override { return place_.position; }

 private:
  const uint8_t* entry_;
  Place place_;
  std::u16string path_;
  size_t name_start_;
  std::u16string short_name_;  // empty when the name is the short one
};

}  // namespace resizer
