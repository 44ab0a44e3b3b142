/*
 * Connects a FAT volume with the general processor: it loads and walks the volume, converts labels
 * and exchanges figures with partition records. Both kinds of analysis go through Walk, which
 * replaces the stored contents and label. SetPartitionInfo fills the layout from a record after
 * checking it; GetInfo passes the layout back out.
 */
#include "fs_processors/fat/fat_processor.h"

#include <algorithm>
#include <bit>

#include "fs_processors/errors.h"
#include "kernel/text/code_page.h"

namespace resizer {

namespace {

constexpr std::string_view kNotInLabels = "*?.,;:/\\|+=<>[]\"";
constexpr uint32_t kMostRootEntries = 0xffff;  // of FAT12 and FAT16

}  // namespace

FATProcessor::FATProcessor(FileSystemKind kind) : volume_(*this) {
  volume_.layout.kind = kind;
  info_.fat.needed_clusters.fill(1);
  // A FAT serial number has only four bytes, so the rest of the identifier is cleared.
  std::fill(info_.volume_identifier.begin() + 4, info_.volume_identifier.end(), 0);
}

void FATProcessor::Load() {
  volume_.Load(GetKind());
  AlignedBuffer sector(info_.sector_size);
  ReadSectors(0, 1, sector.data());
  boot_code_ = fat::DetectBootCode(GetKind(), sector.data());
}

void FATProcessor::Analyze(const AnalysisOptions& options) {
  Walk({.quick = options.quick,
        .compare_copies = !options.quick && !options.trust_copies && !options.previous,
        .find_page_files = exclude_page_files_,
        .kept_files = kept_files_});
}

// The volume learns of everything that a backup will read.
void FATProcessor::AnalyzeWithSnapshot() {
  const fat::Layout& layout = volume_.layout;
  // The snapshot is asked in the volume's own clusters, so its first block has to begin at the
  // data area.
  QuerySnapshot({.first_sector = static_cast<uint32_t>(layout.DataStart()),
                 .block_size = layout.cluster_size,
                 .block_count = layout.cluster_count},
                true);
  Walk({.find_page_files = exclude_page_files_, .kept_files = kept_files_});

  const uint64_t table = layout.FatStart(layout.active_fat);
  const uint64_t behind_entries = table + layout.SectorsOfEntries();
  ReadSectors(0, table, nullptr);
  // The entries of the active table are left out of these two reads. This one covers what follows
  // them up to the data: the table's slack, later copies and a fixed root directory.
  ReadSectors(behind_entries, layout.DataStart() - behind_entries, nullptr);
  const Bitmap& used = volume_.table.used_clusters();
  for (const BitRun run : used.Runs()) {
    ReadSectors(volume_.SectorOf(run.from), run.length() * layout.cluster_size, nullptr);
  }
}

void FATProcessor::Walk(const FatWalkOptions& options) {
  // Cleared first, so that a walk that throws does not leave older contents marked as valid. A
  // quick walk leaves it cleared, too.
  has_contents_ = false;
  contents_ = WalkFat(volume_, options);
  has_contents_ = !options.quick;
  has_digests_ = options.digests;
  TakeLabel(contents_.label);
}

void FATProcessor::TakeLabel(const fat::ShortName& label) {
  label_ = label;
  std::ranges::replace(label_, 0, ' ');
  const std::string_view text(reinterpret_cast<const char*>(label_.data()), label_.size());
  // Trailing blanks are padding. For a label of blanks alone the search gives npos, and npos + 1
  // is 0, so the text is empty.
  info_.label = OemToWide(text.substr(0, text.find_last_not_of(' ') + 1));
}

void FATProcessor::TakeLabel(std::u16string_view text) {
  // For text of blanks alone the search gives npos; the minimum then removes just the whole text.
  text.remove_prefix(std::min(text.find_first_not_of(u' '), text.size()));
  std::string bytes = WideToOem(text.substr(0, label_.size()));
  // Other systems would take the whole label away.
  const auto is_forbidden = [](char c) {
    // Without the cast, bytes from 0x80 up would be negative where char is signed and would count
    // as control characters. "A:B" becomes "A_B".
    return static_cast<uint8_t>(c) < ' ' || kNotInLabels.find(c) != kNotInLabels.npos;
  };
  std::ranges::replace_if(bytes, is_forbidden, '_');
  // A name that begins with this byte counts as deleted.
  if (!bytes.empty() && static_cast<uint8_t>(bytes[0]) == fat::entry::kDeleted) bytes[0] = 'x';
  fat::ShortName label = fat::kBlankName;
  std::ranges::copy(bytes, label.begin());
  TakeLabel(label);
}

PartitionInfo FATProcessor::GetInfo() const {
  const fat::Layout& layout = volume_.layout;
  PartitionInfo info = FSProcessor::GetInfo();
  if (volume_.recorded_sectors != 0) info.total_sectors = volume_.recorded_sectors;
  // FAT12 shares its kind with FAT16, so only this flag tells them apart.
  if (layout.EntryBits() == 12) info.feature_flags |= PartitionInfo::kFat12;
  info.fat.reserved_sectors = layout.reserved_sectors;
  info.fat.sectors_per_fat = layout.sectors_per_fat;
  info.fat.fat_count = layout.fat_count;
  info.fat.active_fat = layout.active_fat;
  info.fat.root_directory_sectors = layout.root_directory_sectors;
  return info;
}

void FATProcessor::SetPartitionInfo(const PartitionInfo& info) {
  FSProcessor::SetPartitionInfo(info);
  // Zero has no single bit set, so it is refused here as well, before the sizes are used in
  // divisions.
  if (!std::has_single_bit(info.sector_size) || info.sector_size < 512 || info.sector_size > 4096) {
    ThrowInternalError(Here(), "Internal error: invalid FAT sector size");
  }
  if (!std::has_single_bit(info.block_size) || info.block_size > fat::kLargestCluster) {
    ThrowInternalError(Here(), "Internal error: invalid FAT cluster size");
  }
  fat::Layout& layout = volume_.layout;
  layout.sector_size = info.sector_size;
  layout.reserved_sectors = info.fat.reserved_sectors;
  layout.sectors_per_fat = info.fat.sectors_per_fat;
  layout.fat_count = info.fat.fat_count;
  layout.active_fat = info.fat.active_fat;
  // For FAT32 the record's figure is ignored and the layout keeps its own.
  if (GetKind() == FileSystemKind::kFat16) {
    layout.root_directory_sectors = info.fat.root_directory_sectors;
  }
  layout.cluster_size = info.block_size;
  layout.cluster_count = info.block_count;
  const uint32_t entries_per_sector = layout.sector_size / fat::kEntrySize;
  bool possible = layout.reserved_sectors != 0 && layout.sectors_per_fat != 0 &&
                  layout.fat_count != 0 && layout.fat_count <= fat::kMostTables &&
                  layout.DataStart() < info.sector_count;
  // A root directory that is full counts one entry more: a label's, though it has none.
  const uint64_t most_records = uint64_t{layout.root_directory_sectors} * entries_per_sector + 1;
  // Without a drive these figures are all there is; else the boot sector is read before any is
  // used.
  if (possible && !info_.drive) {
    // Each cluster must have its entry in the table, and the areas must add up to exactly the
    // recorded size. With sectors of 512 bytes, 16 entries fit in one, so a FAT16 root may take at
    // most 0xffff / 16 = 4095 sectors.
    possible = layout.active_fat < layout.fat_count &&
               layout.cluster_count <= info.file_system_sectors &&
               layout.SectorsOfEntries() <= layout.sectors_per_fat &&
               layout.SectorCount() == info.file_system_sectors &&
               (GetKind() != FileSystemKind::kFat16 ||
                (layout.root_directory_sectors <= kMostRootEntries / entries_per_sector &&
                 info.record_count <= most_records));
  }
  if (!possible) ThrowInternalError(Here(), "Internal error: invalid FAT partition information");
}

NumberArray FATProcessor::GetRegionBoundaries() {
  const fat::Layout& layout = volume_.layout;
  // Where needed and unneeded parts begin in turn. An empty part joins its neighbours.
  std::vector<uint64_t> boundaries = {0, layout.reserved_sectors};
  for (const uint64_t next :
       {layout.FatStart(layout.active_fat), layout.FatStart(layout.active_fat + 1),
        layout.FatStart(layout.fat_count)}) {
    // Equal boundaries enclose an empty part. Removing the earlier one as well keeps needed and
    // unneeded parts alternating. With 32 reserved sectors and two tables of 100, the first one
    // active, 32 disappears and 0, 132, 232 remain: only 132 to 231 is unneeded.
    if (next == boundaries.back()) {
      boundaries.pop_back();
    } else {
      boundaries.push_back(next);
    }
  }
  // The list ends where the data begins; a fixed root directory before that is needed.
  if (layout.DataStart() != boundaries.back()) boundaries.push_back(layout.DataStart());

  NumberArray result;
  result.Init(boundaries.size(), boundaries.back());
  for (size_t i = 0; i < boundaries.size(); ++i) result.Set(i, boundaries[i]);
  return result;
}

}  // namespace resizer
