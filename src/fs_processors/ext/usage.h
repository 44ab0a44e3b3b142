// What an analysis of an ext file system finds: what is in use, and the figures.
#pragma once

#include <cstdint>
#include <vector>

#include "fs_formats/bitmap.h"
#include "fs_processors/ext/block_walk.h"
#include "fs_processors/ext/sparse_counter.h"

namespace resizer {

struct ExtUsage {
  Bitmap inodes;            // in use, or kept when only some are
  bool is_partial = false;  // only some are kept
  // Structures of the file system, contents of files, extended attributes.
  Bitmap blocks;
  // Blocks that name other blocks (these are in this map only) or inodes (directories; in both).
  Bitmap references;
  Bitmap AllBlocks() const {  // of both
    Bitmap all = blocks;
    all.Add(references);
    return all;
  }
  // Where files may have extents: mapping blocks of those that have none. Empty without any.
  Bitmap indirect_blocks;

  // Unfinished business of a file system that was not unmounted: files that shall become shorter.
  std::vector<uint32_t> files_to_truncate;

  // With only some files kept: how many of an inode's links, and of the inodes that name a block of
  // extended attributes, were left out.
  SparseCounter missing_links;
  SparseCounter missing_attribute_users;

  struct Figures : FileCounts {
    uint64_t bad_blocks = 0;
    // All but the file system's own structures, bad blocks, and room for descriptors to come.
    uint64_t used_data_blocks = 0;
    uint64_t highest_block = 0;  // one past the last in use
    uint64_t journal_blocks = 0;
    uint64_t journal_blocks_with_indirect = 0;
    bool has_large_files = false;
    bool has_huge_files = false;

    bool has_lost_blocks = false;     // used, as bitmaps say, but by nothing
    bool has_irregular_link = false;  // a symbolic link whose target does not end with its size

    // Counts one that is in use, and was checked.
    void AddInode(const ExtVolume& volume, uint32_t inode, const uint8_t* record,
                  const BlockWalker::Totals& blocks);
  } figures;
};

}  // namespace resizer
