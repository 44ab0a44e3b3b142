// Directories rewritten: without what is deleted or left out, and with files in new places.
#pragma once

#include <functional>
#include <span>
#include <vector>

#include "fs_processors/fat/fat_volume.h"

namespace resizer {

struct DirectoryRewriter {
  const FatVolume& source;
  FileSystemKind target_kind;
  const Bitmap& kept_files;  // clusters of `source`
  // Where the file that begins in this cluster of the source begins now, as the table counts. Not
  // asked for the root directory.
  std::function<uint32_t(uint32_t cluster)> new_first_cluster;

  // The entries that stay of a whole directory. Labels do not stay in the root.
  std::vector<uint8_t> Rewrite(std::span<const uint8_t> contents, bool is_root) const;

 private:
  void MoveEntry(uint8_t* entry) const;
};

// Appends the volume label, as written now, unless it is blank.
void AppendLabel(const fat::ShortName& label, std::vector<uint8_t>& entries);

}  // namespace resizer
