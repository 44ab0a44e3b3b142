// The walk through all directories of a FAT volume. It checks every chain against the table and
// finds what the volume holds.
#pragma once

#include <vector>

#include "encryption/md5.h"
#include "fs_processors/fat/fat_volume.h"
#include "fs_processors/file_filter.h"

namespace resizer {

struct FatWalkOptions {
  // Only the root directory; whatever else the table holds counts as one file for each chain.
  bool quick = false;
  bool compare_copies = false;  // of the table
  bool find_page_files = false;
  // Clusters. Entries that begin in another one are passed over.
  const Bitmap& kept_files = kAllFiles;

  FileFilter* filter = nullptr;
  uint64_t entry_number = 0;  // that each entry tells the filter

  bool digests = false;
  std::vector<uint64_t> without_digest{};  // positions of entries, sorted
};

// Chains are named by the rank of their first cluster.
struct FatContents {
  struct File {
    uint32_t first = 0;
    uint32_t sectors = 0;  // with data
  };
  struct Directory {
    uint32_t first = 0;    // or FatVolume::kFixedRoot
    uint32_t entries = 0;  // in use, with room for a label in the root
  };
  struct Digest {
    uint32_t cluster = 0;
    Md5::Digest value{};
  };

  std::vector<File> files;  // with data
  std::vector<Directory> directories;
  std::vector<uint32_t> page_files;
  std::vector<Digest> digests;
  std::vector<uint64_t> passed_over;  // positions of entries that are not kept, and of their names
  fat::ShortName label = fat::kBlankName;
  // Clusters of files that hold a copy of the boot sector, or kNoCluster.
  std::vector<uint32_t> boot_sector_copies;
};

// Reads the table anew and walks. The partition's figures are brought up to date. In the table,
// chains end where their files do, and clusters that belong to nothing have an invalid link.
FatContents WalkFat(FatVolume& volume, const FatWalkOptions& options);

}  // namespace resizer
