// The entries of a folder. Each is a name of a file, whose value it shares with an attribute of
// the file.
#pragma once

#include <memory>
#include <optional>
#include <span>
#include <string_view>
#include <vector>

#include "fs_drivers/ntfs/index.h"

namespace ntfs {

class FolderIndex {
 public:
  // Reads nothing of the index until it is used.
  FolderIndex(NTFSDriver& driver, std::shared_ptr<BaseFileRecord> folder);
  ~FolderIndex();

  BaseFileRecord& folder() { return *folder_; }

  IndexCursor First() { return index().First(); }
  // The entry of that name; where several differ only in letter case, rather the same one.
  std::optional<IndexCursor> Find(std::u16string_view name);
  // The entry that leads to this file by exactly this name. Throws "not found".
  IndexCursor Find(std::u16string_view name, uint64_t reference);

  // Within NTFSDriver::Change(). `value` is that of the name.
  void Add(uint64_t reference, std::span<const uint8_t> value);
  // A name may have no entry.
  void Remove(std::span<const uint8_t> value, uint64_t reference);
  // Another value of the same length.
  void Update(const IndexCursor& entry, std::span<const uint8_t> value);

 private:
  Index& index();
  std::optional<IndexCursor> FindExactly(std::u16string_view name, uint64_t reference);

  NTFSDriver& driver_;
  const std::shared_ptr<BaseFileRecord> folder_;
  std::unique_ptr<Index> index_;
};

// The value of a name with nothing else in it. Throws "create failed" for a name that is empty or
// too long.
std::vector<uint8_t> MakeFileName(std::u16string_view name);

}  // namespace ntfs
