/*
 * Looks up, adds, removes and rewrites the names in a folder, on top of an Index ordered by name
 * without regard to case. A name to look for is first made into a key, and what the index finds is
 * then compared by exact spelling and, where one is given, by file reference. Adding also clears
 * away the name of an unfinished move that stands in its way.
 */
#include "fs_drivers/ntfs/folder_index.h"

#include <algorithm>
#include <cstring>

#include "fs_drivers/failure.h"
#include "fs_drivers/ntfs/base_file_record.h"
#include "fs_drivers/ntfs/folder_moves.h"
#include "fs_drivers/ntfs/ntfs_driver.h"
#include "fs_formats/ntfs/attribute_values.h"
#include "fs_formats/ntfs/file_name.h"
#include "fs_formats/ntfs/upcase.h"
#include "kernel/rounding.h"

namespace ntfs {

std::vector<uint8_t> MakeFileName(std::u16string_view name) {
  if (name.empty() || name.size() > 255) {
    Fail(Here(), file_errors::kCreateFailed);
  }
  // All but the length and the characters stays zero, which is enough for a search, as NameOrder()
  // compares names alone.
  std::vector<uint8_t> value(file_name::kName + 2 * name.size());
  file_name::kLength.Set(value.data(), name.size());
  std::memcpy(value.data() + file_name::kName, name.data(), 2 * name.size());
  return value;
}

FolderIndex::FolderIndex(NTFSDriver& driver, std::shared_ptr<BaseFileRecord> folder)
    : driver_(driver), folder_(std::move(folder)) {}

FolderIndex::~FolderIndex() = default;

Index& FolderIndex::index() {
  if (!index_) {
    index_ = std::make_unique<Index>(driver_, *folder_, kFolderIndex, index_root::kByFileName,
                                     NameOrder(driver_));
  }
  return *index_;
}

std::optional<IndexCursor> FolderIndex::Find(std::u16string_view name) {
  if (name.empty() || name.size() > 255) return std::nullopt;
  IndexCursor entry = index().Find(MakeFileName(name));
  std::optional<IndexCursor> found;
  // Spellings that differ only in case stand side by side, so the walk ends at the first other
  // name. With README before Readme, a search for Readme gives the second, and one for readme the
  // first.
  for (; entry.valid(); entry.Next()) {
    const std::u16string each = NameOf(entry.key().data());
    if (each == name) return entry;
    if (CompareNames(each, name, driver_.upcase()) != 0) break;
    if (!found) found = entry;
  }
  return found;
}

std::optional<IndexCursor> FolderIndex::FindExactly(std::u16string_view name, uint64_t reference) {
  IndexCursor entry = index().Find(MakeFileName(name));
  for (; entry.valid(); entry.Next()) {
    const std::u16string each = NameOf(entry.key().data());
    if (each == name && entry.reference() == reference) return entry;
    if (CompareNames(each, name, driver_.upcase()) != 0) break;
  }
  return std::nullopt;
}

IndexCursor FolderIndex::Find(std::u16string_view name, uint64_t reference) {
  std::optional<IndexCursor> entry = FindExactly(name, reference);
  if (!entry) Fail(Here(), file_errors::kNotFound);
  return std::move(*entry);
}

void FolderIndex::Add(uint64_t reference, std::span<const uint8_t> value) {
  // The entry is padded to a multiple of 8, while the key keeps its true length: 92 bytes become
  // 96.
  std::vector<uint8_t> entry(RoundUp(index_entry::kKey + value.size(), 8));
  index_entry::kReference.Set(entry.data(), reference);
  index_entry::kLength.Set(entry.data(), entry.size());
  index_entry::kKeyLength.Set(entry.data(), value.size());
  std::ranges::copy(value, entry.begin() + index_entry::kKey);
  try {
    // Inserts a copy, as the entry is needed again if a left-over name has to go first.
    return index().Insert(entry);
  } catch (const Common::Error& error) {
    if (!error.Is(file_errors::kAlreadyExists)) throw;
    const std::optional<IndexCursor> present = Find(NameOf(value.data()));
    if (!present || !IsLeftOver(driver_, *present)) throw;
    FinishMove(driver_, *driver_.GetFileRecord(present->reference()));
  }
  index().Insert(std::move(entry));
}

void FolderIndex::Remove(std::span<const uint8_t> value, uint64_t reference) {
  const auto entry = FindExactly(NameOf(value.data()), reference);
  // The reference has to match too, so the same name of another file stays.
  if (entry) index().Remove(*entry);
}

void FolderIndex::Update(const IndexCursor& entry, std::span<const uint8_t> value) {
  if (!std::ranges::equal(entry.key(), value)) index().ReplaceKey(entry, value);
}

}  // namespace ntfs
