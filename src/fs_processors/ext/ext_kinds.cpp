/*
 * Finds the kind of an ext file system from the three feature words of its superblock, and
 * translates features to and from the flags that PartitionInfo holds. The search takes the first
 * row that knows every feature, so the order of the rows decides the answer. Both translations run
 * over one table, which keeps them in step with each other.
 */
#include "fs_processors/ext/ext_kinds.h"

#include <algorithm>
#include <iterator>
#include <utility>

namespace resizer {

namespace {

// The masks of each row contain those of the row before, and this order has to stay. Incompatible
// features 0x06 leave 0x04 over for kExt2 but nothing for kExt3, so the search ends there.
constexpr ExtKind kKinds[] = {
    {FileSystemKind::kExt2, 0x39, 0x12, 0x03, 8 << 10, 65528},
    {FileSystemKind::kExt3, 0x3d, 0x16, 0x03, 8 << 10, 65528},
    {FileSystemKind::kExt4, 0x3d, 0x3d6, 0x7b, 64 << 10, 524280},
};

struct FeatureFlag {
  ext::Feature feature;
  uint32_t flag;
};

constexpr FeatureFlag kFeatureFlags[] = {
    {ext::kSparseCopies, ext_features::kSparseCopies},
    {ext::kFileTypes, ext_features::kFileTypes},
    {ext::kLargeFiles, ext_features::kLargeFiles},
    {ext::kExtendedAttributes, ext_features::kExtendedAttributes},
    {ext::kDirectoryPreallocation, ext_features::kDirectoryPreallocation},
    {ext::kDirectoryIndex, ext_features::kDirectoryIndex},
    {ext::kMetaGroups, ext_features::kMetaGroups},
    {ext::kResizeInode, ext_features::kResizeInode},
    {ext::kHugeFiles, ext_features::kHugeFiles},
    {ext::kDescriptorChecksums, ext_features::kDescriptorChecksums},
    {ext::kManySubdirectories, ext_features::kManySubdirectories},
    {ext::kExtents, ext_features::kExtents},
    {ext::k64Bit, ext_features::k64Bit},
    {ext::kFlexibleGroups, ext_features::kFlexibleGroups},
};

}  // namespace

// No kind has the features that mke2fs calls metadata_csum, bigalloc, project, quota, verity,
// casefold, encrypt, ea_inode, inline_data and large_dir.
const ExtKind* FindExtKind(const ext::Superblock& superblock) {
  const auto knows_all = [&](const ExtKind& kind) {
    return (superblock.Get(ext::superblock::kCompatibleFeatures) & ~kind.compatible) == 0 &&
           (superblock.Get(ext::superblock::kIncompatibleFeatures) & ~kind.incompatible) == 0 &&
           (superblock.Get(ext::superblock::kReadOnlyFeatures) & ~kind.read_only) == 0;
  };
  const auto found = std::ranges::find_if(kKinds, knows_all);
  return found == std::end(kKinds) ? nullptr : found;
}

const ExtKind* FindReadableExtKind(ext::Superblock superblock) {
  // The last row knows the most. Unknown bits of these two words are dropped, but the incompatible
  // ones stay, so an unknown one among them still gives null. The superblock is the function's own
  // copy.
  const ExtKind& last = std::end(kKinds)[-1];
  for (const auto& [word, known] :
       {std::pair{ext::superblock::kCompatibleFeatures, last.compatible},
        std::pair{ext::superblock::kReadOnlyFeatures, last.read_only}}) {
    superblock.Set(word, superblock.Get(word) & known);
  }
  superblock.Set(ext::kChecksumSeed, false);
  return FindExtKind(superblock);
}

uint32_t GetExtFeatureFlags(const ext::Superblock& superblock) {
  uint32_t flags = 0;
  for (const FeatureFlag& each : kFeatureFlags) {
    if (superblock.Has(each.feature)) flags |= each.flag;
  }
  return flags;
}

void SetExtFeatures(uint32_t flags, ext::Superblock& superblock) {
  // Features in the table are switched off when their flag is missing. Those without a row, such
  // as kJournal, keep their state.
  for (const FeatureFlag& each : kFeatureFlags) {
    superblock.Set(each.feature, (flags & each.flag) != 0);
  }
}

}  // namespace resizer
