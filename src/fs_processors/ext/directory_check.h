// Checks the directories of a file system against its inodes: every name leads to an inode, every
// link of an inode has its name, and from each directory a way leads up to the root.
#pragma once

#include <cstdint>
#include <span>
#include <vector>

#include "fs_formats/bitmap.h"
#include "fs_formats/ext/directory_entry.h"
#include "fs_formats/number_array.h"
#include "fs_processors/ext/ext_volume.h"
#include "fs_processors/ext/index_check.h"
#include "fs_processors/ext/sparse_counter.h"

namespace resizer {

class DirectoryCheck {
 public:
  // `inodes` are those in use; both outlive the check. With `partly`, some files were left out:
  // names may lead to nothing, and links may lack their names.
  DirectoryCheck(const ExtVolume& volume, const Bitmap& inodes, bool partly)
      : volume_(volume),
        inodes_(inodes),
        partly_(partly),
        links_(inodes.count()),
        named_(inodes.count()) {
    types_.Init(inodes.count(), ext::DirectoryEntry::kLastType);
  }

  // Once for each inode in use, in their order.
  void AddInode(uint32_t inode, const uint8_t* record);
  // Once for each block of a directory. CorruptDirectory when its entries cannot be right.
  void AddBlock(uint32_t directory, const uint8_t* record, uint64_t logical,
                std::span<const uint8_t> block);

  // When everything was added. CorruptDirectory, InconsistentLinkCount. Answers how many of an
  // inode's links lack their name.
  SparseCounter Finish();

 private:
  struct Place {
    uint32_t inode;
    uint32_t parent;
  };

  void CheckDot(const ext::DirectoryEntry& entry, std::string_view name) const;
  void FinishDirectory();
  void AddEntry(uint32_t directory, uint32_t inode, uint8_t type);
  void AddName(const Place& name, uint64_t type);
  void CheckWaysToRoot();

  const ExtVolume& volume_;
  const Bitmap& inodes_;
  const bool partly_;

  SparseCounter links_;  // 1 when an inode has as many links as names
  Bitmap named_;
  std::vector<uint32_t> uncounted_;
  std::vector<Place> directories_;          // by inode
  uint32_t directory_ = ext_inodes::kNone;  // being looked at
  std::vector<uint64_t> names_;  // of a block, which has each only once: a number for each
  bool is_indexed_ = false;
  HashIndexCheck index_{volume_.superblock()};

  NumberArray types_;  // of inodes, as names tell them
  // Those from before the file system had kFileTypes do not, and count as their inode's.
  std::vector<Place> names_without_type_;

  // Sums over numbers that stand for an inode and its type, and for a directory and its parent:
  // once as the inodes have it, once as the names do. They are equal when all of these are.
  uint64_t types_of_inodes_ = 0;
  uint64_t types_of_names_ = 0;
  uint64_t parents_of_directories_ = 0;
  uint64_t parents_of_names_ = 0;
};

}  // namespace resizer
