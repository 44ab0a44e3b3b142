#include "fs_processors/reiserfs/reiserfs_processor.h"

#include <algorithm>
#include <string_view>

#include "fs_processors/errors.h"
#include "kernel/aligned_buffer.h"

namespace resizer {

namespace {

constexpr uint64_t kSuperblock = 65536;  // byte
constexpr uint64_t kMagic = 52;          // within the superblock
constexpr std::string_view kMagics[] = {"ReIsErFs", "ReIsEr2Fs", "ReIsEr3Fs"};

}  // namespace

void ReiserFSProcessor::Load() {
  const uint64_t sector = kSuperblock / info_.sector_size;
  const uint64_t count = (kMagic + 9) / info_.sector_size + 1;
  if (kSuperblock % info_.sector_size != 0 || info_.file_system_sectors < sector + count) {
    throw InvalidFileSystem(Here());
  }
  AlignedBuffer superblock(count * info_.sector_size);
  ReadSectors(sector, count, superblock.data());
  const std::string_view magic(reinterpret_cast<const char*>(superblock.data()) + kMagic, 9);
  if (std::ranges::any_of(kMagics, [&](auto known) { return magic.starts_with(known); })) {
    throw UnsupportedFS(Here());
  }
  throw InvalidFileSystem(Here());
}

}  // namespace resizer
