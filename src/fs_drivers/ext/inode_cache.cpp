#include "fs_drivers/ext/inode_cache.h"

#include "fs_drivers/ext/ext_driver.h"
#include "fs_drivers/ext/inode.h"
#include "fs_drivers/failure.h"

namespace extfs {

namespace {

constexpr size_t kMostKept = 32;  // more only when they are in use

}  // namespace

// An inode may have been made by a change that was undone.
void ExtfsInodeCache::Update() {
  if (undone_ == driver_.undone()) return;
  undone_ = driver_.undone();
  std::erase_if(inodes_, [](const auto& known) { return known.second.inode.use_count() == 1; });
}

InodeRef ExtfsInodeCache::Get(uint32_t index) {
  Update();
  auto found = inodes_.find(index);
  if (found == inodes_.end()) {
    MakeRoom();
    auto inode = std::make_shared<ExtfsInode>(driver_, index);
    found = inodes_.emplace(index, Known{std::move(inode)}).first;
  }
  found->second.last_use = ++uses_;
  return found->second.inode;
}

InodeRef ExtfsInodeCache::Create(uint32_t index, const NewInode& wanted) {
  Update();
  RequireSound(!inodes_.contains(index), Here());
  auto inode = std::make_shared<ExtfsInode>(driver_, index, wanted);
  inodes_[index] = {inode, ++uses_};
  return inode;
}

bool ExtfsInodeCache::IsShared(const InodeRef& inode) {
  return inode.use_count() > 2;  // the cache's and the caller's
}

void ExtfsInodeCache::MakeRoom() {
  while (inodes_.size() >= kMostKept) {
    auto oldest = inodes_.end();
    for (auto i = inodes_.begin(); i != inodes_.end(); ++i) {
      const bool is_idle = i->second.inode.use_count() == 1;
      if (is_idle && (oldest == inodes_.end() || i->second.last_use < oldest->second.last_use)) {
        oldest = i;
      }
    }
    if (oldest == inodes_.end()) return;
    inodes_.erase(oldest);
  }
}

}  // namespace extfs
