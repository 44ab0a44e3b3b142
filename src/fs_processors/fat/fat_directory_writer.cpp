/*
 * Prepares the contents of directories for a new FAT file system. Rewrite copies the entries that
 * are to be kept, and MoveEntry then points each copy to the new first cluster, leaving the source
 * untouched. Rewrite drops the label from the root directory; AppendLabel can add one to the
 * finished entries.
 */
#include "fs_processors/fat/fat_directory_writer.h"

#include <ctime>

#include "fs_formats/fat/time.h"
#include "fs_processors/errors.h"
#include "fs_processors/file_filter.h"

namespace resizer {

std::vector<uint8_t> DirectoryRewriter::Rewrite(std::span<const uint8_t> contents,
                                                bool is_root) const {
  if (!is_root && !fat::BeginsWithDots(contents)) {
    ThrowInternalError(Here(), "Internal error: attempt to copy non-directory as directory");
  }
  std::vector<uint8_t> entries;
  fat::DirectoryReader reader(contents);
  while (const std::optional<fat::Entry> entry = reader.Next()) {
    const uint8_t attributes = fat::entry::kAttributes.Get(entry->data);
    const bool is_label = (attributes & fat::kLabel) != 0;
    if (is_label && is_root) continue;
    const bool has_clusters =
        (attributes & fat::kDirectory) != 0 || fat::entry::kSize.Get(entry->data) != 0;
    // Empty files have no cluster to look up and are always copied, as are the entries for the
    // directory itself and its parent.
    const bool is_left_out = has_clusters && !is_label && entry->data[0] != '.' &&
                             !IsKept(kept_files, source.FirstClusterOf(entry->data));
    if (is_left_out) continue;
    // Starts at the beginning of the entry, which may lie before its data, so that a long name is
    // copied along. The last 32 bytes are the part that MoveEntry changes.
    entries.insert(entries.end(), entry->begin(), entry->data + fat::kEntrySize);
    if (!is_label) MoveEntry(&entries[entries.size() - fat::kEntrySize]);
  }
  return entries;
}

void DirectoryRewriter::MoveEntry(uint8_t* entry) const {
  const uint32_t first = source.FirstClusterOf(entry);
  const bool has_clusters = (fat::entry::kAttributes.Get(entry) & fat::kDirectory) != 0 ||
                            fat::entry::kSize.Get(entry) != 0;
  // Empty files and links to the root directory get 0, which is how FAT records both.
  const uint32_t moved = has_clusters && first != source.Root() ? new_first_cluster(first) : 0;
  // Cluster 0x12345 is split into 0x2345 here and 1 in the high half.
  fat::entry::kClusterLow.Set(entry, moved & 0xffff);
  // Old systems keep something else here.
  if (source.IsFat32() || target_kind == FileSystemKind::kFat32) {
    fat::entry::kClusterHigh.Set(entry, moved >> 16);
  }
}

void AppendLabel(const fat::ShortName& label, std::vector<uint8_t>& entries) {
  if (label == fat::kBlankName) return;
  const fat::Timestamp now = fat::Timestamp::FromUnixTime(int64_t{std::time(nullptr)} * 1000);
  // The new bytes are zeros, so size and cluster stay 0. The pointer is taken afterwards because
  // growing may move the entries.
  entries.resize(entries.size() + fat::kEntrySize);
  uint8_t* entry = &entries[entries.size() - fat::kEntrySize];
  fat::SetName(entry, label);
  fat::entry::kAttributes.Set(entry, fat::kLabel);
  fat::entry::kCreationTime.Set(entry, now.time);
  fat::entry::kCreationDate.Set(entry, now.date);
  fat::entry::kAccessDate.Set(entry, now.date);
  fat::entry::kWriteTime.Set(entry, now.time);
  fat::entry::kWriteDate.Set(entry, now.date);
}

}  // namespace resizer
