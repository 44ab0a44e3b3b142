// What a file-system driver is.
//
// A driver gives access to the files of one volume. It derives from FileSystemDriverWindows or
// FileSystemDriverPosix, depending on the paths that its users know, and supplies the objects of
// driver_objects.h. The rest of the library sees none of this but the root folder, an ordinary
// rio_dir. To write a driver:
//
//   - a constructor that takes a DriverVolume and throws when the volume holds something else;
//   - the pure operations below, an OpenObject and its directories, iterators and files;
//   - a destructor that begins with Close();
//   - a line in open_driver.cpp.
//
// Everything throws Common::Error. Every call on a driver and its objects, their destruction
// included, happens under the driver's object lock, taken by the adapters; drivers take no lock.
#pragma once

#include <cstdint>
#include <functional>
#include <list>
#include <map>
#include <memory>
#include <span>
#include <string>
#include <string_view>

#include "file_access/control_requests.h"
#include "file_access/folders.h"
#include "file_access/identifier.h"
#include "fs_drivers/cached_volume.h"
#include "fs_drivers/known_objects.h"
#include "kernel/sync/critical_section.h"

// Which objects of a volume may be seen: bit n of the bytes, counted from the lowest bit of byte 0,
// stands for the driver's n-th object. Without bits, all of them.
struct ObjectFilterBitmap {
  std::span<const uint8_t> bytes;
  uint64_t bit_count = 0;
};

// Where a volume lies, as every driver's constructor takes it.
struct DriverVolume {
  Fdisk::SimpleDisk& device;  // outlives the driver
  uint64_t first_sector = 0;
  uint64_t sector_count = 0;
  std::span<const uint8_t> boot_sector;  // the volume's first sector; valid during construction
  ObjectFilterBitmap filter;             // likewise; a driver copies what it keeps
};

class FileSystemDriver : public CachedVolume,
                         public std::enable_shared_from_this<FileSystemDriver> {
 public:
  class FileObject;
  class DirectoryObject;
  class IteratorObject;
  class BackupObject;
  class RestoreObject;

  // The objects of the file layer that stand for them, in adapters/.
  class FileReference;
  class IteratorReference;
  class DirReference;

  // A folder of the root; it keeps the driver alive. Does not touch the volume.
  virtual std::unique_ptr<rio_dir> OpenRootDirectory() = 0;
  // The same for a folder named by a path of the driver's family; null when that is none.
  virtual std::unique_ptr<rio_dir> OpenDirectory(std::u16string_view path) = 0;

  virtual i_dir::space GetSpaceInfo() = 0;
  virtual std::u16string GetVolumeLabel() = 0;
  virtual std::string_view GetName() const = 0;  // of the file system, such as "NTFS"
  virtual uint64_t GetRootId() = 0;              // of the root, as iterators answer GetFileId()

  // Order of two entries by name: negative, 0 or positive.
  virtual int32_t CompareNames(const the_identifier& a, const the_identifier& b) = 0;
  // Makes names (or paths) equal that mean the same entry.
  virtual void NormalizeName(std::u16string&) {}
  // A single name as folders show it to the rest of the library, and as the volume has it.
  virtual std::u16string ShownName(std::u16string_view own) const { return std::u16string(own); }
  virtual std::u16string OwnName(std::u16string_view shown) const { return std::u16string(shown); }

  // Writes everything out that was changed. A driver that collects changes of its own stores them
  // into blocks first and then calls this one.
  virtual void Flush();

  // Answers the requests that every driver knows and refuses the rest ("not supported").
  virtual void Control(control_request& request);

  virtual bool CanBackup() const { return false; }
  virtual bool CanRestore() const { return false; }

  // --- For adapters and drivers ---

  CriticalSection& ObjectLock() { return object_lock_; }

  // Paths are '/' paths from the root: "/" or "/a/b".
  std::shared_ptr<DirectoryObject> LookupDirectory(std::u16string_view path);
  // The one object of a directory; 0 is the root.
  std::shared_ptr<DirectoryObject> GetDirectoryObject(uint64_t id);

  void MoveEntry(std::u16string_view from, std::u16string_view to);
  void MakeHardLink(std::u16string_view new_path, std::u16string_view existing);
  void MakeSymbolicLink(std::u16string_view path, std::u16string_view target);
  void RemoveDirectory(std::u16string_view path);  // an empty one that nobody uses

  // To be called when paths may have come to mean other directories.
  void ClearPathMap() { path_map_.clear(); }

  // To be called when a file gets its first writer. Flush() flushes it from then on.
  void AddWriter(std::shared_ptr<FileObject> file);
  // To be called when one has lost its last writer. What cannot be stored now is tried again when
  // the volume is next used, and told by Flush() if it still fails.
  void StoreClosedFiles() noexcept;

 protected:
  explicit FileSystemDriver(const DriverVolume& volume, uint32_t block_extra_bytes = 0);
  ~FileSystemDriver() override;

  // Makes the object of a directory; 0 is the root, other ids are what LookupSubdirectory answers.
  // Asked once for a directory while its object lives.
  virtual std::shared_ptr<DirectoryObject> OpenObject(uint64_t id) = 0;

  // Flushes and lets the directory objects go, while the driver is still whole. Failures are
  // dropped: who must know calls Flush() before.
  void Close() noexcept;

 private:
  bool IsDirectory(DirectoryObject& parent, std::u16string_view name, uint64_t& id);

  CriticalSection object_lock_;
  // "a/b" to its id, as it was spelled: folders may differ in letter case alone.
  std::map<std::u16string, uint64_t, std::less<>> path_map_;
  RecentObjects<DirectoryObject> directories_{8};
  // Open for writing, or not stored since; newest first.
  std::list<std::shared_ptr<FileObject>> writers_;
};

// FAT, NTFS and ReFS: the volume is drive "C:\".
class FileSystemDriverWindows : public FileSystemDriver {
 public:
  class DirReference;

  std::unique_ptr<rio_dir> OpenRootDirectory() override;
  std::unique_ptr<rio_dir> OpenDirectory(std::u16string_view path) override;

 protected:
  using FileSystemDriver::FileSystemDriver;
};

// ext and HFS+: '/' paths, and names that differ in letter case differ. Folders show characters
// that Windows names cannot hold as platform/paths.h tells, and take them in either form.
class FileSystemDriverPosix : public FileSystemDriver {
 public:
  class DirReference;

  std::unique_ptr<rio_dir> OpenRootDirectory() override;
  std::unique_ptr<rio_dir> OpenDirectory(std::u16string_view path) override;
  int32_t CompareNames(const the_identifier& a, const the_identifier& b) override;
  std::u16string ShownName(std::u16string_view own) const override;
  std::u16string OwnName(std::u16string_view shown) const override;

 protected:
  using FileSystemDriver::FileSystemDriver;
};
