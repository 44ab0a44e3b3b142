// What changes in the contents of a file system when some of its files are left out, or when inodes
// get other numbers.
#pragma once

#include <functional>
#include <span>
#include <vector>

#include "fs_processors/ext/ext_volume.h"
#include "fs_processors/ext/usage.h"

namespace resizer {

// The inode's new number; kNone when it is left out.
using RenumberInode = std::function<uint32_t(uint32_t inode)>;

// Gives the entries of a directory's block their new inodes; those of left-out files become free
// room. Answers whether anything changed.
bool UpdateDirectory(std::span<uint8_t> block, const RenumberInode& renumber);

// Takes back the links of an inode that nothing names any more, and a deletion time, which no inode
// in use may have.
void UpdateLinks(const ExtUsage& usage, uint32_t inode, uint8_t* record);

// The same for a block of extended attributes, if `block` is one.
bool UpdateAttributeBlock(const ExtUsage& usage, uint64_t block, std::span<uint8_t> contents);

// The files that shall become shorter stay chained, so that the next mount finishes them.
class OrphanChain {
 public:
  OrphanChain(const ExtUsage& usage, const RenumberInode& renumber);

  void WriteTo(ext::Superblock& superblock) const;
  // `inode` has its new number.
  void Update(uint32_t inode, uint8_t* record) const;

 private:
  std::vector<uint32_t> inodes_;  // sorted; each leads to the next
};

}  // namespace resizer
