/*
 * Opens two NTFS tables by name in the folder kExtend, removes entries from both and adds entries
 * to the one for reparse points. Each constructor finds the file first, then opens the index
 * inside it; without the file both members are null, so removal does nothing and adding fails.
 */
#include "fs_drivers/ntfs/volume_indexes.h"

#include <algorithm>
#include <array>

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

// A valid cursor alone does not prove a match, so the keys are compared byte for byte before the
// entry goes.
void RemoveEntry(Index& table, std::span<const uint8_t> key) {
  const IndexCursor entry = table.Find(key);
  if (entry.valid() && std::ranges::equal(entry.key(), key)) table.Remove(entry);
}

// Of a reparse point.
using Key = std::array<uint8_t, 12>;
// The tag takes bytes 0 to 3 and the reference bytes 4 to 11, both little-endian: tag 0xA000000C
// begins 0C 00 00 A0.
Key MakeKey(uint32_t tag, uint64_t reference) {
  Key key;
  StoreLe(key.data(), tag);
  StoreLe(key.data() + 4, reference);
  return key;
}

}  // namespace

ObjectIdIndex::ObjectIdIndex(NTFSDriver& driver)
    : file_(FindTable(driver, kObjectIdFile)),
      table_(OpenTable(driver, file_.get(), kObjectIdIndex)) {}

ObjectIdIndex::~ObjectIdIndex() = default;

void ObjectIdIndex::Remove(std::span<const uint8_t> id) {
  if (table_) RemoveEntry(*table_, id);
}

ReparseIndex::ReparseIndex(NTFSDriver& driver)
    : file_(FindTable(driver, kReparseFile)),
      table_(OpenTable(driver, file_.get(), kReparseIndex)) {}

ReparseIndex::~ReparseIndex() = default;

void ReparseIndex::Add(uint32_t tag, uint64_t reference) {
  using namespace index_entry;
  // The 16-byte NTFS entry header and the 12-byte key make 28, rounded up to a multiple of 8.
  constexpr uint32_t kEntrySize = 32;
  if (!table_) Fail(Here(), file_errors::kCreateFailed);
  const Key key = MakeKey(tag, reference);
  std::vector<uint8_t> entry(kEntrySize);
  kDataOffset.Set(entry.data(), kKey + key.size());
  kLength.Set(entry.data(), kEntrySize);
  kKeyLength.Set(entry.data(), key.size());
  std::ranges::copy(key, entry.begin() + kKey);

  // Adding the same tag and reference twice leaves one entry.
  const IndexCursor same = table_->Find(key);
  if (same.valid() && std::ranges::equal(same.key(), key)) return;
  table_->Insert(std::move(entry));
}

void ReparseIndex::Remove(uint32_t tag, uint64_t reference) {
  if (table_) RemoveEntry(*table_, MakeKey(tag, reference));
}

}  // namespace ntfs
