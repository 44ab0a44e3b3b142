// An entry of an ext directory as a file filter sees it. Most answers come from its inode, which is
// read only when one is asked for; an inode that cannot be read leaves them unknown.
#pragma once

#include <optional>
#include <string>
#include <vector>

#include "fs_formats/ext/device_number.h"
#include "fs_formats/ext/inode_time.h"
#include "fs_processors/ext/ext_volume.h"
#include "fs_processors/file_filter.h"

namespace resizer {

class ExtFileInfo : public BackupFileInfo {
 public:
  // `type` is that of the directory's entry, 0 when it is not known.
  ExtFileInfo(ExtVolume& volume, uint32_t inode, uint8_t type, std::u16string path,
              uint64_t entry_number)
      : volume_(volume),
        inode_(inode),
        type_(type),
        path_(std::move(path)),
        entry_number_(entry_number) {}

  uint64_t GetEntryNumber() override { return entry_number_; }
  std::u16string_view GetEntryPath() override { return path_; }

  void next() override;
  std::u16string_view name() override;
  uint64_t size() override;
  uint64_t allocated_size() override;
  object_kind kind() override;
  int64_t modified_time() override { return Time(ext::kModified); }
  int64_t changed_time() override { return Time(ext::kChanged); }
  int64_t accessed_time() override { return Time(ext::kAccessed); }
  uint32_t mode() override;
  bool is_hidden() override { return name().starts_with(u'.'); }
  uint32_t owner_id() override;
  uint32_t group_id() override;
  uint32_t link_count() override;
  uint32_t driver_value_a() override { return Device().major; }
  uint32_t driver_value_b() override { return Device().minor; }
  uint64_t file_id() override { return uint64_t{inode_} + 1; }

 private:
  const uint8_t* Record();  // null when it cannot be read
  int64_t Time(ext::TimeField field);
  ext::DeviceNumber Device();

  ExtVolume& volume_;
  const uint32_t inode_;
  const uint8_t type_;
  const std::u16string path_;
  const uint64_t entry_number_;
  std::optional<std::vector<uint8_t>> record_;  // empty: it could not be read
};

}  // namespace resizer
