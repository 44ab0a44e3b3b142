#include "fs_processors/ext/ext_kinds.h"

#include <algorithm>
#include <iterator>

namespace resizer {

namespace {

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
    {ext::kSparseCopies, 0x2},
    {ext::kFileTypes, 0x4},
    {ext::kLargeFiles, 0x8},
    {ext::kExtendedAttributes, 0x10},
    {ext::kDirectoryPreallocation, 0x20},
    {ext::kDirectoryIndex, 0x40},
    {ext::kMetaGroups, 0x80},
    {ext::kResizeInode, 0x100},
    {ext::kHugeFiles, 0x800},
    {ext::kDescriptorChecksums, 0x1000},
    {ext::kManySubdirectories, 0x2000},
    {ext::kExtents, 0x4000},
    {ext::k64Bit, 0x8000},
    {ext::kFlexibleGroups, 0x10000},
};

}  // namespace

const ExtKind* FindExtKind(const ext::Superblock& superblock) {
  const auto knows_all = [&](const ExtKind& kind) {
    return (superblock.Get(ext::superblock::kCompatibleFeatures) & ~kind.compatible) == 0 &&
           (superblock.Get(ext::superblock::kIncompatibleFeatures) & ~kind.incompatible) == 0 &&
           (superblock.Get(ext::superblock::kReadOnlyFeatures) & ~kind.read_only) == 0;
  };
  const auto found = std::ranges::find_if(kKinds, knows_all);
  return found == std::end(kKinds) ? nullptr : found;
}

uint32_t GetExtFeatureFlags(const ext::Superblock& superblock) {
  uint32_t flags = 0;
  for (const FeatureFlag& each : kFeatureFlags) {
    if (superblock.Has(each.feature)) flags |= each.flag;
  }
  return flags;
}

}  // namespace resizer
