// What a driver hands out: directories, positions in their listings, and files. The rules of
// file_system_driver.h hold for all of them.
//
// Names are single components. Times are milliseconds since 1970-01-01 UTC, negative ones included.
// Operations that not every file system has refuse by default ("not supported").
#pragma once

#include <cstdint>
#include <memory>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "file_access/backup_records.h"
#include "file_access/control_requests.h"
#include "file_access/object_kind.h"
#include "fs_drivers/file_system_driver.h"

struct FileTimes {
  int64_t modified = 0;
  int64_t created = 0;
  int64_t accessed = 0;
};

// An open file. A driver answers the same object to everybody who opens the same file (it keeps
// weak pointers to its open files); the object dies with its last user.
class FileSystemDriver::FileObject {
 public:
  // Sectors of the volume that hold a run of a file. In a hole, `first` is kHole.
  struct Extent {
    static constexpr uint64_t kHole = ~uint64_t{0};
    uint64_t first = 0;
    uint64_t count = 0;
  };

  virtual ~FileObject() = default;

  virtual uint64_t GetSize() = 0;

  // Where the file goes on at `offset`, up to the end of the contiguous run. The offset is below
  // the size and a multiple of the sector size, else "end of file".
  virtual Extent GetExtent(uint64_t offset) = 0;

  // Each answers how many bytes were moved: fewer than asked only at the end of the file, or when
  // the volume is full.
  virtual uint64_t Read(void* buffer, uint64_t offset, uint64_t size) = 0;
  virtual uint64_t Write(const void* buffer, uint64_t offset, uint64_t size) = 0;

  virtual void SetSize(uint64_t size) = 0;
  virtual void SetTimes(const FileTimes& times) = 0;

  // Stores what the object still holds back (its directory entry, its record) into blocks.
  virtual void Flush() = 0;

  // Answers AllocatedRangesRequest and SetFileTimesRequest through the operations here.
  virtual void Control(control_request& request);
  virtual std::vector<AllocatedRange> GetAllocationMap(uint64_t offset, uint64_t length);

  virtual std::unique_ptr<BackupObject> CreateBackupObject(uint32_t flags);
  virtual std::unique_ptr<RestoreObject> CreateRestoreObject(uint32_t flags);

  // Who has it open, kept by the file adapter.
  struct Users {
    uint32_t all = 0;
    uint32_t writers = 0;
    uint32_t exclusive = 0;
  } users;
};

// One directory. Lives while somebody holds it, and a little longer for the next lookup; an
// iterator or a file that needs its directory holds it through shared_from_this().
class FileSystemDriver::DirectoryObject : public std::enable_shared_from_this<DirectoryObject> {
 public:
  explicit DirectoryObject(uint64_t id) : id_(id) {}
  virtual ~DirectoryObject() = default;

  uint64_t Id() const { return id_; }  // 0 is the root

  virtual std::unique_ptr<IteratorObject> CreateIterator() = 0;  // null when it is empty
  // At an entry that an iterator identified, or that has a name.
  virtual std::unique_ptr<IteratorObject> CreateIteratorAt(const the_identifier& entry) = 0;
  virtual std::unique_ptr<IteratorObject> CreateIteratorAtName(std::u16string_view name) = 0;

  // The id of a child directory. "Open failed" means that the child is something else.
  virtual uint64_t LookupSubdirectory(std::u16string_view name) = 0;

  virtual std::shared_ptr<FileObject> OpenFile(const the_identifier& entry) = 0;
  virtual std::shared_ptr<FileObject> OpenFileAt(IteratorObject& entry) = 0;
  virtual std::shared_ptr<FileObject> OpenFileByName(std::u16string_view name) = 0;

  // An existing file of that name is opened as it is.
  virtual std::shared_ptr<FileObject> CreateFile(std::u16string_view name) = 0;
  virtual void CreateDirectory(std::u16string_view name) = 0;
  virtual void DeleteFile(std::u16string_view name) = 0;
  virtual void DeleteDirectory(std::u16string_view name) = 0;  // known to be empty and unused
  // `target` may be this directory. Never replaces an entry. After a failure the entry has its old
  // name alone. A device that dies meanwhile may keep both names; then either can be deleted and
  // the other one stays whole.
  virtual void Rename(std::u16string_view name, DirectoryObject& target,
                      std::u16string_view new_name) = 0;

  // A second name, here, for the file `name` of `source`.
  virtual void CreateHardLink(std::u16string_view new_name, DirectoryObject& source,
                              std::u16string_view name);
  virtual void CreateSymbolicLink(std::u16string_view name, std::u16string_view target);
  virtual void CreateNode(std::u16string_view name, object_kind kind, uint16_t mode, int32_t major,
                          int32_t minor);
  virtual void SetSecurity(std::u16string_view name, std::span<const uint8_t> security);
  virtual void SetAttributes(std::u16string_view name, uint32_t attributes);  // of Windows
  virtual void SetMode(std::u16string_view name, uint32_t mode);
  virtual void SetOwner(std::u16string_view name, uint32_t owner, uint32_t group);
  virtual void SetTimes(std::u16string_view name, const FileTimes& times);
  virtual void SetShortName(std::u16string_view name, std::u16string_view short_name);

  // Of a child that is no regular file, or of this directory when `child` is null.
  virtual std::unique_ptr<BackupObject> CreateBackupObject(IteratorObject* child, uint32_t flags);
  virtual std::unique_ptr<RestoreObject> CreateRestoreObject(uint32_t flags);

 private:
  const uint64_t id_;
};

// A position in the listing of a directory. It always stands on an entry, until Next() answers
// false; it is not used after that.
class FileSystemDriver::IteratorObject {
 public:
  virtual ~IteratorObject() = default;

  virtual bool Next() = 0;

  virtual std::unique_ptr<the_identifier> CreateReference() = 0;
  virtual std::u16string_view GetName() = 0;  // texts are valid until Next()
  virtual uint64_t GetSize() = 0;
  virtual uint64_t GetAllocatedSize() = 0;
  virtual object_kind GetKind() = 0;
  virtual int64_t GetModificationTime() = 0;
  virtual int64_t GetCreationTime() = 0;
  virtual int64_t GetAccessTime() = 0;
  virtual bool IsHidden() = 0;
  virtual uint64_t GetFileId() = 0;
  virtual uint64_t GetPhysicalLocation() = 0;  // the first sector of its data, 0 when it has none

  virtual int64_t GetChangeTime() { return 0; }
  virtual std::u16string_view GetShortName() { return {}; }
  virtual uint32_t GetAttributes() { return i_dir::iterator::kNoValue; }
  virtual uint32_t GetMode() { return i_dir::iterator::kNoValue; }
  virtual uint32_t GetOwner() { return i_dir::iterator::kNoValue; }
  virtual uint32_t GetGroup() { return i_dir::iterator::kNoValue; }
  virtual std::vector<uint8_t> GetSecurity() { return {}; }
  virtual uint32_t GetLinkCount() { return 1; }
  virtual uint32_t GetDeviceMajor() { return 0; }
  virtual uint32_t GetDeviceMinor() { return 0; }
  virtual std::u16string_view GetLinkTarget() { return {}; }
};

// Produces the backup records of one file or directory, piece by piece.
class FileSystemDriver::BackupObject {
 public:
  virtual ~BackupObject() = default;

  // What the next Fetch() will bring, and how large a buffer it needs. `none`: all is said.
  backup_record_kind record() const { return record_; }
  uint64_t piece_size() const { return piece_size_; }

  // Fills in the next piece of the record and answers its length. 0 means: ask again, for what
  // record() and piece_size() tell now.
  virtual uint64_t Fetch(std::span<uint8_t> buffer) = 0;

 protected:
  backup_record_kind record_ = backup_record_kind::none;
  uint64_t piece_size_ = 0;
};

// Takes the backup records of one file or directory, all but the one of its Unix side.
class FileSystemDriver::RestoreObject {
 public:
  virtual ~RestoreObject() = default;

  // The next piece of a record, all of it; pieces of one record follow each other. An empty record
  // comes as one empty piece.
  virtual void Write(backup_record_kind record, std::span<const uint8_t> piece) = 0;
  // The last piece of a record has come. Throws "file corrupted" when something in it is not whole.
  virtual void EndRecord() {}
};
