// One inode: what is known of a file besides its names, and where its content lies.
//
// Its record is the one in the cached block of the inode table, which it keeps in memory: whatever
// changes is a change of the volume, and undone with it. Members are the driver's own business;
// users see them through files and iterators.
#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <span>
#include <string>
#include <vector>

#include "fs_drivers/driver_objects.h"
#include "fs_drivers/ext/inode_cache.h"
#include "fs_drivers/ext/location.h"
#include "fs_formats/ext/inode.h"
#include "fs_formats/ext/inode_time.h"

namespace extfs {

// What a kind of object is in an inode's mode, and in the type of a directory entry. "Other drive"
// stands for what an entry does not tell.
object_kind KindOfEntryType(uint8_t type);
uint16_t ModeOfKind(object_kind kind);  // "not supported" for kinds that no inode can have

class ExtfsInode {
 public:
  ExtfsInode(ExtfsDriver& driver, uint32_t index);
  ExtfsInode(ExtfsDriver& driver, uint32_t index, const NewInode& wanted);
  // Whether somebody lives there, whatever the bitmap says.
  static bool IsInUse(ExtfsDriver& driver, uint32_t index);
  // For one that was passed over: its record may hold anything until then.
  static void Clear(ExtfsDriver& driver, uint32_t index);
  ExtfsInode(const ExtfsInode&) = delete;
  ExtfsInode& operator=(const ExtfsInode&) = delete;

  uint32_t index() const { return index_; }
  uint32_t number() const { return index_ + 1; }  // as directory entries have it
  ExtfsDriver& driver() const { return driver_; }

  template <typename Field>
  auto Get(Field field) const {
    return field.Get(record_.data());
  }
  template <typename Field, typename Value>
  void Set(Field field, Value value) {
    field.Set(ForChange().data(), value);
  }
  std::span<const uint8_t> record() const { return record_; }
  // To be filled at once. Throws "read-only" where nothing can be changed.
  std::span<uint8_t> ForChange();
  std::span<uint8_t> ChangeBlockMap();

  uint16_t GetType() const { return Get(ext::inode::kMode) & ext::inode::kTypeMask; }
  bool IsDirectory() const { return GetType() == ext::inode::kDirectory; }
  object_kind GetKind() const;
  void SetMode(uint32_t mode);  // the permissions
  void SetOwner(uint32_t user, uint32_t group);
  ext::DeviceNumber GetDevice() const { return ext::DeviceNumber::Read(record_.data()); }

  int64_t GetTime(ext::TimeField field) const { return ext::GetTime(record_, field); }
  void SetTime(ext::TimeField field, int64_t milliseconds);
  FileTimes GetTimes() const;
  void SetTimes(const FileTimes& times);                     // 0 leaves one as it is
  void Touch(std::initializer_list<ext::TimeField> fields);  // now

  // --- Names ---

  uint32_t GetLinkCount() const;  // 0xffff when a directory has more than can be counted
  void AddLink();
  void DropLink();
  // While it has two names, of which one will go: it never has more names than links.
  void ChangeLinkCount(int32_t difference) {
    Set(ext::inode::kLinkCount, static_cast<uint16_t>(Get(ext::inode::kLinkCount) + difference));
  }
  // One name is gone, and with the last one the inode. Nobody else uses it.
  void Unlink();
  // Frees the inode and its content.
  void Discard();

  // --- Content ---

  uint64_t GetSize() const;
  void SetSize(uint64_t size);  // the number alone
  // Cuts the content, or lets it go on with zeros.
  void Resize(uint64_t size);
  // Makes what lies between the end and `end` read as zeros, so that the file can grow.
  void ClearBehindEnd(uint64_t end);

  uint64_t GetBlockCount() const;  // all blocks that it takes
  void ChangeBlockCount(int64_t difference);
  uint64_t GetAttributeBlock() const;  // 0: none
  // Where attributes may lie in the inode itself.
  std::span<const uint8_t> GetExtraArea() const;

  // Whether the block map tells of blocks, and not of a device or a short link.
  bool HasBlockMap() const;
  BlockRun MapBlock(uint64_t logical);
  // The first that the inode itself names, be it of the content or of what maps it. 0: none. Enough
  // to tell which of two files lies before the other, whatever is damaged.
  uint64_t GetFirstBlock() const;
  InodeLocationProcessor& location();

  // Bytes, not text; of a symbolic link.
  std::string GetLinkTarget();
  void SetLinkTarget(const std::string& target);

 private:
  struct TablePlace;
  static TablePlace PlaceOf(ExtfsDriver& driver, uint32_t index);
  ExtfsInode(ExtfsDriver& driver, uint32_t index, TablePlace place);

  uint64_t SizeInBlocks(uint64_t bytes) const;
  void ZeroWithin(uint64_t from, uint64_t to);
  void FreeContent();
  void FreeAttributeBlock();

  ExtfsDriver& driver_;
  const uint32_t index_;
  const BlockRef block_;
  const std::span<uint8_t> record_;
  std::unique_ptr<InodeLocationProcessor> location_;
  uint64_t undone_;  // changes of the volume, when the block map was last looked at
};

}  // namespace extfs
