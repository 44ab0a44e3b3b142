// Directories of a ReFS volume, positions in them, and their files.
#pragma once

#include <memory>
#include <optional>
#include <string>

#include "fs_drivers/refs/refs_driver.h"
#include "kernel/bytes.h"

class ReFSDriver::ReFSDirectory final : public FileSystemDriver::DirectoryObject {
 public:
  ReFSDirectory(ReFSDriver& driver, uint64_t id);  // throws "not found"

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
  void CreateSymbolicLink(std::u16string_view name, std::u16string_view target) override;
  void SetAttributes(std::u16string_view name, uint32_t attributes) override;

  ReFSDriver& driver() { return driver_; }
  TableId table() const { return table_; }
  ReFSTreeCursor Records() const { return records_; }
  // The attributes of the directory itself.
  ReFSTreeCursor OwnAttributes();

 private:
  std::unique_ptr<ReFSIterator> Find(std::u16string_view name);

  ReFSDriver& driver_;
  const TableId table_;
  const ReFSTreeCursor records_;  // at the start
};

class ReFSDriver::ReFSIterator final : public FileSystemDriver::IteratorObject {
 public:
  ReFSIterator(std::shared_ptr<ReFSDirectory> directory, ReFSTreeCursor cursor)
      : directory_(std::move(directory)), cursor_(std::move(cursor)) {}

  bool Next() override;
  // Goes to the entry of this name, whatever its letter case.
  bool Seek(std::u16string_view name);

  std::unique_ptr<the_identifier> CreateReference() override;
  std::u16string_view GetName() override { return name_; }
  uint64_t GetSize() override;
  uint64_t GetAllocatedSize() override;
  object_kind GetKind() override;
  int64_t GetModificationTime() override { return facts_.modified; }
  int64_t GetChangeTime() override { return facts_.changed; }
  int64_t GetCreationTime() override { return facts_.created; }
  int64_t GetAccessTime() override { return facts_.accessed; }
  bool IsHidden() override { return (GetAttributes() & 0x02) != 0; }
  uint64_t GetFileId() override;
  uint64_t GetPhysicalLocation() override;
  uint32_t GetAttributes() override;
  std::u16string_view GetLinkTarget() override;

  const ReFSDirectory& directory() const { return *directory_; }
  uint64_t GetDirectoryId() const;             // throws "not found" when the entry is none
  std::shared_ptr<ReFSFile> OpenFile() const;  // throws "open failed" when the entry is none

 private:
  // What the volume keeps about an entry, wherever that lies for its kind.
  struct Facts {
    int64_t created = 0, modified = 0, changed = 0, accessed = 0;
    uint32_t attributes = 0;
    uint32_t reparse_tag = 0;
    uint64_t size = 0, allocated_size = 0;
    uint64_t id_low = 0, id_high = 0;  // of a directory: low only
  };

  void SetRecord(TableRecord record);
  void ReadFacts();
  void ReadTimes(ByteReader& reader);
  std::u16string ReadLinkTarget();

  const std::shared_ptr<ReFSDirectory> directory_;
  ReFSTreeCursor cursor_;
  TableRecord record_;
  bool is_directory_ = false;
  Facts facts_;
  std::u16string name_;
  std::optional<std::u16string> link_target_;
};

class ReFSDriver::ReFSFile final : public FileSystemDriver::FileObject {
 public:
  // Of the stream whose description and runs are in `stream`, in a directory's table.
  ReFSFile(ReFSDriver& driver, TableId table, const PageBytes& stream);

  uint64_t GetSize() override { return size_; }
  Extent GetExtent(uint64_t offset) override;
  uint64_t Read(void* buffer, uint64_t offset, uint64_t size) override;
  uint64_t Write(const void* buffer, uint64_t offset, uint64_t size) override;
  void SetSize(uint64_t size) override;
  void SetTimes(const FileTimes& times) override;
  void Flush() override {}

  // The first sector of the data; throws "not supported" when there is none.
  uint64_t GetPhysicalLocation();

 private:
  // Pages of the file that follow each other on the volume.
  struct Run {
    uint64_t first = 0;
    uint64_t count = 0;
    uint64_t place = 0;  // of the first one
    ByteSpan checksums;  // 8 bytes for each page, or none at all
    BlockRef memory;     // of the checksums

    bool Contains(uint64_t page) const { return page >= first && page - first < count; }
  };

  const Run& FindRun(uint64_t page);

  ReFSDriver& driver_;
  ReFSTreeCursor runs_;
  Run run_;
  uint64_t size_ = 0;
  uint64_t valid_size_ = 0;  // behind it are zeros
};
