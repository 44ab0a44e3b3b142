// A directory as its users see it, and what they do to its children.
#pragma once

#include "fs_drivers/driver_objects.h"
#include "fs_drivers/ext/directory_entries.h"

namespace extfs {

// The driver's OpenObject() makes a new one at each call without looking for an earlier one of the
// same id, so two of them may stand for one directory and neither should be taken for its only
// state. Regular files differ: ExtfsDriver::OpenFile() looks them up by inode index first.
class ExtfsDirectory final : public FileSystemDriver::DirectoryObject {
 public:
  using IteratorObject = FileSystemDriver::IteratorObject;
  using FileObject = FileSystemDriver::FileObject;

  // Ids are indexes of inodes; 0 is the root. The driver outlives the directory.
  ExtfsDirectory(ExtfsDriver& driver, uint64_t id);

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
  // The roles are the reverse of those in Rename(): here this directory receives the new name and
  // the other one holds the existing child, while there this directory holds the old name and the
  // other one receives the new.
  void CreateHardLink(std::u16string_view new_name, DirectoryObject& source,
                      std::u16string_view name) override;
  void CreateSymbolicLink(std::u16string_view name, std::u16string_view target) override;
  void CreateNode(std::u16string_view name, object_kind kind, uint16_t mode, int32_t major,
                  int32_t minor) override;
  void SetMode(std::u16string_view name, uint32_t mode) override;
  void SetOwner(std::u16string_view name, uint32_t owner, uint32_t group) override;
  void SetTimes(std::u16string_view name, const FileTimes& times) override;

  std::unique_ptr<FileSystemDriver::BackupObject> CreateBackupObject(IteratorObject* child,
                                                                     uint32_t flags) override;

 private:
  // Returns a plain Entry, so a missing name cannot come back as an empty result, as it can from
  // Find().
  Entry Require(std::u16string_view name) const;  // "not found"
  std::optional<Entry> Find(const the_identifier& entry) const;
  std::optional<Entry> Find(IteratorObject& position) const;  // refuses those of other directories
  InodeRef OpenChild(std::u16string_view name) const;
  // Takes what either Find() returns, so the empty result has to be dealt with here and not by
  // each caller.
  std::shared_ptr<FileObject> OpenFile(const std::optional<Entry>& entry) const;
  // The target has a default because only some kinds of children have one.
  InodeRef CreateChild(std::u16string_view name, NewInode wanted, const std::string& target = {});
  void Remove(std::u16string_view name, bool is_directory);

  ExtfsDriver& driver_;
  DirectoryEntries entries_;
};

}  // namespace extfs
