/*
 * Replaces the volume label in the root directory and in the boot sector, or only marks the volume
 * dirty. Both new images are completed in memory, so a root directory without room is noticed
 * before the first write.
 */
#include "fs_formats/fat/boot_sector.h"
#include "fs_processors/errors.h"
#include "fs_processors/fat/fat_directory_writer.h"
#include "fs_processors/fat/fat_processor.h"

namespace resizer {

void FATProcessor::SetVolumeLabel(const ResizeParameters& parameters) {
  if (parameters.set_label) {
    Walk({.quick = true, .kept_files = kept_files_});
    // Walk takes the label that it finds on the volume, so the new one has to be set after it.
    TakeLabel(parameters.label);
    WriteLabel(parameters.mark_dirty);
  } else if (parameters.mark_dirty) {
    AlignedBuffer sector(info_.sector_size);
    ReadSectors(0, 1, sector.data());
    fat::MarkDirty(GetKind(), sector.data());
    ResetCancelFlag();
    volume_.WriteBootSector(sector.data());
  }
}

// The label is an entry of the root directory; the boot sector has a copy.
void FATProcessor::WriteLabel(bool mark_dirty) {
  const DirectoryPlace place = volume_.PlaceOfDirectory(volume_.Root());
  AlignedBuffer root = volume_.ReadDirectory(place);
  AlignedBuffer sector(info_.sector_size);
  ReadSectors(0, 1, sector.data());

  const DirectoryRewriter rewriter{
      .source = volume_,
      .target_kind = GetKind(),
      .kept_files = kept_files_,
      .new_first_cluster = [](uint32_t cluster) { return cluster + 2; }};
  // This drops the old label, so its slot can serve the new one. Files keep their clusters; the
  // table counts cluster 0 as 2.
  std::vector<uint8_t> entries = rewriter.Rewrite(root, true);
  AppendLabel(label_, entries);
  if (entries.size() > root.size()) throw ResizeRequired(Here());
  // The added zeros end the directory, as a zero first byte does in FAT.
  entries.resize(root.size());
  std::ranges::copy(entries, root.data());
  fat::SetLabel(GetKind(), label_, sector.data());
  if (mark_dirty) fat::MarkDirty(GetKind(), sector.data());

  ResetCancelFlag();  // half a root directory would be of no use
  volume_.WriteDirectory(place, root);
  volume_.WriteBootSector(sector.data());
}

}  // namespace resizer
