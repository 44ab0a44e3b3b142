#include "fs_drivers/ext/inode_cache.h"

#include "fs_drivers/ext/ext_driver.h"
#include "fs_drivers/ext/inode.h"
#include "fs_drivers/failure.h"

namespace extfs {

// An inode may have been made by a change that was undone.
void ExtfsInodeCache::Update() {
  if (undone_ == driver_.undone()) return;
  undone_ = driver_.undone();
  inodes_.ForgetIdle();
}

InodeRef ExtfsInodeCache::Get(uint32_t index) {
  Update();
  return inodes_.Get(index, [&] { return std::make_shared<ExtfsInode>(driver_, index); });
}

InodeRef ExtfsInodeCache::Create(uint32_t index, const NewInode& wanted) {
  Update();
  RequireSound(!inodes_.Contains(index), Here());
  return inodes_.Get(index, [&] { return std::make_shared<ExtfsInode>(driver_, index, wanted); });
}

bool ExtfsInodeCache::IsShared(const InodeRef& inode) {
  return inode.use_count() > 2;  // the cache's and the caller's
}

}  // namespace extfs
