// A folder of an NTFS volume, and positions in its listing.
#pragma once

#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "fs_drivers/driver_objects.h"
#include "fs_drivers/ntfs/file_object.h"
#include "fs_drivers/ntfs/folder_index.h"

namespace ntfs {

class NTFSDriver;

class NTFSDirectory final : public FileSystemDriver::DirectoryObject {
 public:
  using IteratorObject = FileSystemDriver::IteratorObject;
  using FileObject = FileSystemDriver::FileObject;

  NTFSDirectory(NTFSDriver& driver, uint64_t id, std::shared_ptr<BaseFileRecord> record);

  FolderIndex& entries() { return entries_; }

  std::unique_ptr<IteratorObject> CreateIterator() override;
  std::unique_ptr<IteratorObject> CreateIteratorAt(const the_identifier& entry) override;
  std::unique_ptr<IteratorObject> CreateIteratorAtName(std::u16string_view name) override;
  uint64_t LookupSubdirectory(std::u16string_view name) override;
  std::shared_ptr<FileObject> OpenFile(const the_identifier& entry) override;
  std::shared_ptr<FileObject> OpenFileAt(IteratorObject& entry) override;
  std::shared_ptr<FileObject> OpenFileByName(std::u16string_view name) override;

  std::shared_ptr<FileObject> CreateFile(std::u16string_view name) override;
  void CreateDirectory(std::u16string_view name) override;
  void DeleteFile(std::u16string_view name) override;
  void DeleteDirectory(std::u16string_view name) override;
  void Rename(std::u16string_view name, DirectoryObject& target,
              std::u16string_view new_name) override;
  void CreateHardLink(std::u16string_view new_name, DirectoryObject& source,
                      std::u16string_view name) override;
  // A folder that leads to another one by its whole path.
  void CreateSymbolicLink(std::u16string_view name, std::u16string_view target) override;
  void SetSecurity(std::u16string_view name, std::span<const uint8_t> security) override;
  void SetAttributes(std::u16string_view name, uint32_t attributes) override;
  void SetShortName(std::u16string_view name, std::u16string_view short_name) override;

  std::unique_ptr<FileSystemDriver::BackupObject> CreateBackupObject(IteratorObject* child,
                                                                     uint32_t flags) override;
  std::unique_ptr<FileSystemDriver::RestoreObject> CreateRestoreObject(uint32_t flags) override;

 private:
  // An entry that may be used by its name.
  struct Entry {
    IndexCursor position;
    uint64_t reference;
    std::vector<uint8_t> value;
    bool is_directory;
  };
  Entry FindEntry(std::u16string_view name);
  // One that may be changed: none of the system's own, hidden or not.
  Entry FindToChange(std::u16string_view name);
  NTFSFileObject ObjectOf(const Entry& entry);
  // The entry, its attribute, and the other of a pair of a long and a short name.
  void RemoveName(const Entry& entry);
  void MoveDirectory(const Entry& entry, BaseFileRecord& record, FolderIndex& target,
                     std::vector<uint8_t> value);
  // The entry's value under another name in another folder.
  static std::vector<uint8_t> Renamed(const Entry& entry, std::u16string_view name,
                                      BaseFileRecord& folder);

  NTFSDriver& driver_;
  FolderIndex entries_;
  NTFSFileObject object_;
};

}  // namespace ntfs
