// A position in the listing of a directory.
#pragma once

#include <optional>
#include <string>

#include "fs_drivers/driver_objects.h"
#include "fs_drivers/ext/directory_entries.h"

namespace extfs {

// What an identifier says of an entry: its name as it is stored, and where it was. Names that are
// not UTF-8 are found again by it.
struct EntryReference {
  std::string name;
  uint64_t near = 0;

  static EntryReference Read(const the_identifier& identifier);
  std::unique_ptr<the_identifier> Make() const;
};

class ExtfsIterator final : public FileSystemDriver::IteratorObject {
 public:
  // Without an entry it stands before the first one, until Next(). Its directory cannot be deleted
  // meanwhile; the entries can.
  ExtfsIterator(const DirectoryEntries& directory, std::optional<Entry> entry);

  const InodeRef& directory() const { return directory_.inode(); }

  bool Next() override;  // never shows "." and ".."
  std::unique_ptr<the_identifier> CreateReference() override;
  std::u16string_view GetName() override { return name_; }
  uint64_t GetSize() override { return details().size; }
  uint64_t GetAllocatedSize() override;
  object_kind GetKind() override;
  int64_t GetModificationTime() override { return details().times.modified; }
  int64_t GetCreationTime() override { return details().times.created; }
  int64_t GetAccessTime() override { return details().times.accessed; }
  int64_t GetChangeTime() override { return details().changed; }
  bool IsHidden() override { return entry_.name.starts_with('.'); }
  uint64_t GetFileId() override { return entry_.inode; }
  uint64_t GetPhysicalLocation() override { return details().first_sector; }
  uint32_t GetMode() override { return details().mode; }
  uint32_t GetOwner() override { return details().owner; }
  uint32_t GetGroup() override { return details().group; }
  uint32_t GetLinkCount() override;
  uint32_t GetDeviceMajor() override { return details().device.major; }
  uint32_t GetDeviceMinor() override { return details().device.minor; }
  std::u16string_view GetLinkTarget() override;

 private:
  // What the entry does not tell, from its inode. What damage of the file's content may keep from
  // being told is asked apart.
  struct Details {
    object_kind kind;
    uint64_t size;
    FileTimes times;
    int64_t changed;
    uint64_t first_sector;
    uint32_t mode;
    uint32_t owner;
    uint32_t group;
    ext::DeviceNumber device;
  };

  InodeRef OpenInode() const;
  const Details& details();
  void Take(Entry entry);

  const DirectoryEntries directory_;
  Entry entry_;
  std::u16string name_;
  std::optional<Details> details_;
  std::optional<std::u16string> link_target_;
  Common::Error damage_;  // that the listing has passed by
};

}  // namespace extfs
