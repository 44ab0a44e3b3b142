// A position in the listing of a folder. Shows neither the system's own files nor short names that
// only accompany long ones.
#pragma once

#include <memory>
#include <string>
#include <vector>

#include "fs_drivers/driver_objects.h"
#include "fs_drivers/ntfs/folder_index.h"

namespace ntfs {

class NTFSDirectory;
class NTFSDriver;

class NTFSIterator final : public FileSystemDriver::IteratorObject {
 public:
  // `entry` is valid. Throws "not found" for one that is not shown.
  NTFSIterator(NTFSDriver& driver, std::shared_ptr<NTFSDirectory> directory, IndexCursor entry);
  static bool IsShown(NTFSDriver& driver, const IndexCursor& entry);

  bool Next() override;

  std::unique_ptr<the_identifier> CreateReference() override;
  std::u16string_view GetName() override { return name_; }
  uint64_t GetSize() override;
  uint64_t GetAllocatedSize() override;
  object_kind GetKind() override;
  int64_t GetModificationTime() override;
  int64_t GetChangeTime() override;
  int64_t GetCreationTime() override;
  int64_t GetAccessTime() override;
  bool IsHidden() override;
  uint64_t GetFileId() override;
  uint64_t GetPhysicalLocation() override;
  std::u16string_view GetShortName() override;
  uint32_t GetAttributes() override;
  std::vector<uint8_t> GetSecurity() override;
  uint32_t GetLinkCount() override;
  std::u16string_view GetLinkTarget() override;

 private:
  void Take();
  // The entry's value, found again when the folder has changed meanwhile.
  const uint8_t* Value();

  NTFSDriver& driver_;
  const std::shared_ptr<NTFSDirectory> directory_;
  IndexCursor entry_;
  uint64_t changes_;
  uint64_t reference_ = 0;
  std::u16string name_;
  std::u16string short_name_;
  std::u16string link_target_;
};

}  // namespace ntfs
