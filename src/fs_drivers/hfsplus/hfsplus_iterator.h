// A position in the listing of an HFS+ folder.
#pragma once

#include "fs_drivers/driver_objects.h"
#include "fs_drivers/hfsplus/hfsplus_driver.h"

namespace hfsplus {

// What an entry is, from its mode.
object_kind KindOf(const CatalogEntry& entry);

// The text of a symbolic link. Throws "file corrupted" when it has none.
std::u16string ReadLinkTarget(HFSPlusDriver& driver, const CatalogEntry& link);

class HFSPlusIteratorObject final : public FileSystemDriver::IteratorObject {
 public:
  // The driver outlives this object.
  HFSPlusIteratorObject(HFSPlusDriver& driver, CatalogFile::Children position);

  uint32_t folder() const { return position_.entry().parent; }

  bool Next() override;  // passes by what users do not see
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
  uint64_t GetFileId() override { return position_.entry().id(); }
  uint64_t GetPhysicalLocation() override;
  uint32_t GetMode() override;
  uint32_t GetOwner() override;
  uint32_t GetGroup() override;
  std::vector<uint8_t> GetSecurity() override;
  uint32_t GetLinkCount() override;
  uint32_t GetDeviceMajor() override;
  uint32_t GetDeviceMinor() override;
  std::u16string_view GetLinkTarget() override;

 private:
  // The entry, or the content of a hard link that has one.
  const CatalogEntry& content();
  uint32_t DeviceNumber();
  void ReadName();

  HFSPlusDriver& driver_;
  CatalogFile::Children position_;
  std::u16string name_;
  std::optional<CatalogEntry> content_;
  std::u16string link_target_;
};

}  // namespace hfsplus
