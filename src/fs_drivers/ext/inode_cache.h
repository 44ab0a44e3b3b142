// The inodes that are in use, and some that were.
#pragma once

#include <cstdint>
#include <memory>

#include "file_access/object_kind.h"
#include "fs_drivers/known_objects.h"
#include "fs_formats/ext/device_number.h"

namespace extfs {

class ExtfsDriver;
class ExtfsInode;

// As long as somebody has one, its inode is in use and cannot be deleted.
using InodeRef = std::shared_ptr<ExtfsInode>;

// What a new inode is to be.
struct NewInode {
  static constexpr uint16_t kUsualMode = 0xf000;  // the permissions that its kind usually has

  object_kind kind = object_kind::file;
  uint32_t parent_flags = 0;  // of which it inherits some
  uint16_t mode = kUsualMode;
  ext::DeviceNumber device{};
};

class ExtfsInodeCache {
 public:
  explicit ExtfsInodeCache(ExtfsDriver& driver) : driver_(driver) {}

  // Throws "open failed" for an inode that nothing links to.
  InodeRef Get(uint32_t index);
  // An inode that was just allocated. Nothing links to it yet.
  InodeRef Create(uint32_t index, const NewInode& wanted);
  // Whether somebody besides the caller uses the inode.
  static bool IsShared(const InodeRef& inode);
  // For an inode that is no more.
  void Forget(uint32_t index) { inodes_.Forget(index); }

 private:
  void Update();

  ExtfsDriver& driver_;
  RecentObjects<ExtfsInode> inodes_{32};
  uint64_t undone_ = 0;  // changes of the volume, when this was last looked at
};

}  // namespace extfs
