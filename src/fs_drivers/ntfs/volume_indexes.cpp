#include "fs_drivers/ntfs/volume_indexes.h"

#include <algorithm>

#include "fs_drivers/failure.h"
#include "fs_drivers/ntfs/base_file_record.h"
#include "fs_drivers/ntfs/folder_index.h"
#include "fs_drivers/ntfs/ntfs_driver.h"
#include "fs_formats/ntfs/attribute_values.h"

namespace ntfs {

namespace {

// Null when the folder of these tables has no such file.
std::shared_ptr<BaseFileRecord> FindTable(NTFSDriver& driver, std::u16string_view name) {
  FolderIndex folder(driver, driver.OpenRecord(system_record::kExtend));
  const std::optional<IndexCursor> entry = folder.Find(name);
  return entry ? driver.GetFileRecord(entry->reference()) : nullptr;
}

std::unique_ptr<Index> OpenTable(NTFSDriver& driver, BaseFileRecord* file,
                                 std::u16string_view name) {
  if (!file) return nullptr;
  return std::make_unique<Index>(driver, *file, name, index_root::kByNumbers, CompareNumbers);
}

}  // namespace

ObjectIdIndex::ObjectIdIndex(NTFSDriver& driver)
    : file_(FindTable(driver, kObjectIdFile)),
      table_(OpenTable(driver, file_.get(), kObjectIdIndex)) {}

ObjectIdIndex::~ObjectIdIndex() = default;

void ObjectIdIndex::Remove(std::span<const uint8_t> id) {
  if (!table_) return;
  const IndexCursor entry = table_->Find(id);
  if (entry.valid() && std::ranges::equal(entry.key(), id)) table_->Remove(entry);
}

ReparseIndex::ReparseIndex(NTFSDriver& driver)
    : file_(FindTable(driver, kReparseFile)),
      table_(OpenTable(driver, file_.get(), kReparseIndex)) {}

ReparseIndex::~ReparseIndex() = default;

void ReparseIndex::Add(uint32_t tag, uint64_t reference) {
  using namespace index_entry;
  constexpr uint32_t kKeySize = 12, kEntrySize = 32;
  if (!table_) Fail(Here(), file_errors::kCreateFailed);
  std::vector<uint8_t> entry(kEntrySize);
  kDataOffset.Set(entry.data(), kKey + kKeySize);
  kLength.Set(entry.data(), kEntrySize);
  kKeyLength.Set(entry.data(), kKeySize);
  StoreLe(entry.data() + kKey, tag);
  StoreLe(entry.data() + kKey + 4, reference);

  const std::span<const uint8_t> key(entry.data() + kKey, kKeySize);
  const IndexCursor same = table_->Find(key);
  if (same.valid() && std::ranges::equal(same.key(), key)) return;
  table_->Insert(std::move(entry));
}

}  // namespace ntfs
