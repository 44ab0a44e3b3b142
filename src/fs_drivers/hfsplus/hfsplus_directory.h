// A folder of an HFS+ volume.
#pragma once

#include "fs_drivers/driver_objects.h"
#include "fs_drivers/hfsplus/hfsplus_driver.h"

namespace hfsplus {

// Stands for one folder by its id alone and holds nothing else but a reference to the driver, so
// several objects for the same folder do not get in each other's way. Names are turned into stored
// ones on the way to the catalog. Methods that change entries go through Change, and those that
// set properties go through ChangeEntry on top of it. Failures are thrown, and a change that
// throws leaves the volume as it was.
class HFSPlusDirectoryObject final : public FileSystemDriver::DirectoryObject {
 public:
  // 0 is the root. The driver outlives this object.
  HFSPlusDirectoryObject(HFSPlusDriver& driver, uint64_t id);

  // As the catalog knows it.
  uint32_t FolderId() const { return FolderId(*this); }

  // Null when the folder has no entries.
  std::unique_ptr<FileSystemDriver::IteratorObject> CreateIterator() override;
  std::unique_ptr<FileSystemDriver::IteratorObject> CreateIteratorAt(
      const the_identifier& entry) override;
  std::unique_ptr<FileSystemDriver::IteratorObject> CreateIteratorAtName(
      std::u16string_view name) override;

  uint64_t LookupSubdirectory(std::u16string_view name) override;
  std::shared_ptr<FileSystemDriver::FileObject> OpenFile(const the_identifier& entry) override;
  std::shared_ptr<FileSystemDriver::FileObject> OpenFileAt(
      FileSystemDriver::IteratorObject& entry) override;
  std::shared_ptr<FileSystemDriver::FileObject> OpenFileByName(std::u16string_view name) override;

  // Opens the existing file when the name is already taken by one.
  std::shared_ptr<FileSystemDriver::FileObject> CreateFile(std::u16string_view name) override;
  void CreateDirectory(std::u16string_view name) override;
  void DeleteFile(std::u16string_view name) override;
  void DeleteDirectory(std::u16string_view name) override;
  void Rename(std::u16string_view name, DirectoryObject& target,
              std::u16string_view new_name) override;
  void CreateHardLink(std::u16string_view new_name, DirectoryObject& source,
                      std::u16string_view name) override;
  void CreateSymbolicLink(std::u16string_view name, std::u16string_view target) override;

  void SetSecurity(std::u16string_view name, std::span<const uint8_t> security) override;
  void SetMode(std::u16string_view name, uint32_t mode) override;
  void SetOwner(std::u16string_view name, uint32_t owner, uint32_t group) override;
  // Flushes the file first if it is open, so that the times set here are the last ones.
  void SetTimes(std::u16string_view name, const FileTimes& times) override;

  std::unique_ptr<FileSystemDriver::BackupObject> CreateBackupObject(
      FileSystemDriver::IteratorObject* child, uint32_t flags) override;

 private:
  // Static so that Rename and CreateHardLink can ask it of the other folder too. Without this
  // step, 0 would be looked up as it is and not as the root.
  static uint32_t FolderId(const DirectoryObject& directory) {
    return directory.Id() == 0 ? kRootFolderId : static_cast<uint32_t>(directory.Id());
  }
  CatalogFile& catalog() { return driver_.catalog(); }
  // Throws when the name is missing; methods with an answer of their own for that case use Find
  // instead.
  CatalogEntry Get(std::u16string_view name) { return catalog().Get(FolderId(), StoredName(name)); }

  // A change of the folder's entries: happens whole or not at all.
  template <typename Steps>
  void Change(Steps steps);
  // Changes the record of an entry; that of its content when it is a hard link.
  template <typename Steps>
  void ChangeEntry(std::u16string_view name, Steps steps);

  HFSPlusDriver& driver_;
};

}  // namespace hfsplus
