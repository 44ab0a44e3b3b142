// A directory of a FAT volume, and positions in its listing.
#pragma once

#include <map>
#include <memory>
#include <span>
#include <string>
#include <string_view>

#include "fs_drivers/fat/directory_entries.h"

class FATDriver::FATDirectory final : public FileSystemDriver::DirectoryObject {
 public:
  // The id of every folder without clusters, as repairs of a volume leave them. Each is empty, and
  // nothing can be made in it.
  static constexpr uint32_t kNoClusters = 1;

  FATDirectory(FATDriver& driver, uint32_t id);

  std::unique_ptr<IteratorObject> CreateIterator() override;
  std::unique_ptr<IteratorObject> CreateIteratorAt(const the_identifier& entry) override;
  std::unique_ptr<IteratorObject> CreateIteratorAtName(std::u16string_view name) override;
  uint64_t LookupSubdirectory(std::u16string_view name) override;

  std::shared_ptr<FileObject> OpenFile(const the_identifier& entry) override;
  std::shared_ptr<FileObject> OpenFileAt(IteratorObject& entry) override;
  std::shared_ptr<FileObject> OpenFileByName(std::u16string_view name) override;

  std::shared_ptr<FileObject> CreateFile(std::u16string_view name) override;
  void CreateDirectory(std::u16string_view name) override;
  void DeleteFile(std::u16string_view name) override;  // one that nobody has open
  void DeleteDirectory(std::u16string_view name) override;
  void Rename(std::u16string_view name, DirectoryObject& target,
              std::u16string_view new_name) override;
  void SetAttributes(std::u16string_view name, uint32_t attributes) override;
  void SetShortName(std::u16string_view name, std::u16string_view short_name) override;

  // Moves one or two files to the first entries, where old system loaders look for them. They lose
  // their long names, and nobody may have them open. `second` may be empty.
  void MakeFirstFiles(std::u16string_view first, std::u16string_view second);

  FATDriver& driver() { return driver_; }
  DirectoryEntries& entries() { return entries_; }
  void ForgetFile(uint32_t index) { open_files_.erase(index); }

 private:
  std::shared_ptr<FATDirectory> Self() {
    return std::static_pointer_cast<FATDirectory>(shared_from_this());
  }

  uint32_t Find(std::u16string_view name);  // throws "not found"
  uint32_t Find(const the_identifier& entry);
  bool IsDirectory(uint32_t index) {
    return (fat::entry::kAttributes.Get(entries_[index]) & fat::kDirectory) != 0;
  }
  uint32_t GetSubdirectory(uint32_t index);  // its id
  void DeleteEntry(uint32_t index);          // with its clusters
  // There is no room for a second name, or for the note that a file has two.
  static bool IsFull(const Common::Error& error);
  // To another place, here or in `target`. Answers where it is then.
  uint32_t MoveEntry(uint32_t index, FATDirectory& target, std::u16string_view new_name,
                     const DirectoryEntries::OptionalShortName& short_name = {});
  uint32_t GiveShortName(uint32_t index, const fat::ShortName& name);  // likewise
  // To the directory's first sector. An entry that has to move there loses its long name. Answers
  // where it is then.
  uint32_t MoveToFirstSector(uint32_t index, std::span<const uint32_t> staying);
  std::shared_ptr<FATFile> OpenEntry(uint32_t index);
  void MoveOpenFile(uint32_t from, uint32_t to);

  FATDriver& driver_;
  DirectoryEntries entries_;
  std::map<uint32_t, std::weak_ptr<FATFile>> open_files_;  // by entry
};

class FATDriver::FATIterator final : public FileSystemDriver::IteratorObject {
 public:
  FATIterator(std::shared_ptr<FATDirectory> directory, uint32_t index);

  const FATDirectory& directory() const { return *directory_; }
  uint32_t index() const { return index_; }
  // Whether the entry is still there. It may have been deleted since, and others have its place.
  bool IsThere();

  bool Next() override;
  std::unique_ptr<the_identifier> CreateReference() override;
  std::u16string_view GetName() override;
  uint64_t GetSize() override;
  uint64_t GetAllocatedSize() override;
  object_kind GetKind() override;
  int64_t GetModificationTime() override;
  int64_t GetCreationTime() override;
  int64_t GetAccessTime() override;
  bool IsHidden() override;
  uint64_t GetFileId() override;  // where the entry lies on the volume, in bytes
  uint64_t GetPhysicalLocation() override;
  std::u16string_view GetShortName() override;
  uint32_t GetAttributes() override;

 private:
  const uint8_t* Entry() { return directory_->entries()[index_]; }
  void ReadNames();

  const std::shared_ptr<FATDirectory> directory_;
  uint32_t index_;
  fat::ShortName entry_name_;  // when it came there
  Common::Error missed_;  // why entries before it are not listed, though they may be read by now
  std::u16string short_name_;  // both are empty until somebody asks
  std::u16string long_name_;
};
