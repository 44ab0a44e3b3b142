// Rewrites what names blocks and inodes in a copied file system: directories, inodes, and the
// blocks that map files.
#pragma once

#include <vector>

#include "fs_formats/number_array.h"
#include "fs_processors/ext/block_moves.h"
#include "fs_processors/ext/ext_volume.h"
#include "fs_processors/ext/inode_numbers.h"
#include "fs_processors/ext/inode_update.h"
#include "fs_processors/ext/usage.h"

namespace resizer {

class ContentUpdate {
 public:
  // Everything outlives the update.
  ContentUpdate(ExtVolume& source, ExtVolume& target, const ExtUsage& usage,
                const BlockMoves& moves, const InodeNumbers& numbers);

  // Whether blocks that keep their places have to be rewritten too.
  bool ChangesDirectories() const;
  bool ChangesMaps() const { return !moves_.KeepsNumbers(); }

  // Both may run on several threads at once.
  // A block of the source that is neither part of an inode table nor of other structures.
  void UpdateBlock(uint64_t block, std::span<uint8_t> contents) const;
  // `inode` is the number in the source; the record is not its.
  void UpdateInode(uint32_t inode, uint8_t* record);

  // Files whose maps would outgrow their blocks: their inodes and maps are copied as they are, and
  // made anew afterwards. Inodes are those of the source, in their order; of their maps each block
  // is to be marked.
  struct Fragmented {
    std::vector<uint32_t> inodes;
    Bitmap maps;
  };
  Fragmented& fragmented() { return fragmented_; }

  // Of an extent tree's node. False, and nothing changes, when it has not enough room.
  [[nodiscard]] bool UpdateNode(std::span<uint8_t> node) const;

  // By group of the target.
  const std::vector<uint32_t>& directories() const { return directories_; }
  void WriteOrphans() { chain_.WriteTo(target_.superblock()); }

 private:
  void FindTypes();
  void UpdateMap(uint32_t inode, uint8_t* record) const;
  void UpdatePointers(std::span<uint8_t> pointers) const;
  void UpdateTypes(std::span<uint8_t> directory) const;

  ExtVolume& source_;
  ExtVolume& target_;
  const ExtUsage& usage_;
  const BlockMoves& moves_;
  const InodeNumbers& numbers_;
  const RenumberInode renumber_;
  const OrphanChain chain_;
  Fragmented fragmented_;
  std::vector<uint32_t> directories_;
  NumberArray types_;  // of inodes as directories tell them, when they did not so far
};

}  // namespace resizer
