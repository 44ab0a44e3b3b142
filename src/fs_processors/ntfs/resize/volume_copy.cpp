/*
 * Plans and carries out the copying of an NTFS volume into a target that may overlap it. Plan
 * works out what the files need, tries ways of placing clusters until one fits, and leaves behind
 * the objects that do the work. Write then runs these in a fixed order: data, compressed units,
 * file records, indexes, mirror, bitmaps and log file. Later steps read from the target what
 * earlier ones wrote, so the order matters, and Plan must have succeeded before Write or the
 * figures are asked for.
 */
#include "fs_processors/ntfs/resize/volume_copy.h"

#include <algorithm>

#include "fs_formats/ntfs/attribute_values.h"
#include "fs_formats/ntfs/upcase.h"
#include "fs_formats/ntfs/update_sequence.h"
#include "fs_processors/errors.h"
#include "fs_processors/ntfs/exclusions.h"
#include "fs_processors/ntfs/index_reader.h"
#include "fs_processors/ntfs/index_rebuild.h"
#include "fs_processors/ntfs/new_volume.h"
#include "fs_processors/ntfs/resize/unit_expansion.h"
#include "fs_processors/ntfs/volume_layout.h"

namespace resizer {

using ntfs::AttributeType;
namespace index_record = ntfs::index_record;

namespace {

constexpr uint64_t kBatchBytes = 4 << 20;

ntfs::BootSector MakeBoot(const ntfs::BootSector& source, const PartitionInfo& target) {
  ntfs::BootSector boot = source;
  boot.cluster_size = target.block_size;
  // Whole clusters only, without the sectors left over behind the last one. The places of the MFT
  // and its mirror are still the source's until PlanClusters sets them.
  boot.total_sectors = target.block_count * target.block_size;
  boot.serial_number = LoadLe<uint64_t>(target.volume_identifier.data());
  return boot;
}

}  // namespace

VolumeCopy::VolumeCopy(const Source& source, FSProcessor& target, bool may_align)
    : source_(source.volume),
      maps_(source.maps),
      kept_files_(source.kept_files),
      target_(target),
      may_align_(may_align),
      ratio_(source.volume.cluster_sectors(), target.info().block_size),
      target_volume_(target) {}

void VolumeCopy::Plan() {
  CheckSelection(kept_files_);
  demand_ = std::make_unique<ClusterDemand>(source_, maps_, kept_files_, ratio_);
  using Way = ClusterPlacement::Way;
  // Without an overlap no write can hit data that is still to be read, so neither the order nor
  // the target's start needs care.
  if (!source_.partition().Overlaps(target_)) return PlanClusters(Way::kInOrder);
  // AlignTarget changes the start and the sizes. If the plan fails after that, the other ways must
  // begin with the figures as they were.
  const PartitionInfo before = target_.info();
  try {
    AlignTarget();
    return PlanClusters(Way::kKeepInPlace);
  } catch (const FullCopyingRequired&) {
    target_.info() = before;
  }
  try {
    return PlanClusters(Way::kInOrder);
  } catch (const FullCopyingRequired&) {
    if (ratio_.target == 1) throw;  // all keeps its order then, and is not in its own way
  }
  // The last resort: what this throws goes to the caller.
  PlanClusters(Way::kWhereRead);
}

// By how much the target's start would have to move so that data can stay where it is, and how many
// sectors that are. With larger clusters each file may have a wish of its own.
std::map<uint64_t, uint64_t> VolumeCopy::FindShifts() const {
  const PartitionInfo& source = source_.partition().info();
  const PartitionInfo& target = target_.info();
  const uint64_t end = target.start_sector + target.sector_count;
  std::map<uint64_t, uint64_t> shifts;
  for (const ClusterBlock& block : demand_->blocks()) {
    uint64_t data = 0;
    std::optional<uint64_t> first;  // where the block would begin
    bool is_together = true;
    for (size_t i = block.first_run; i < block.first_run + block.run_count; ++i) {
      const UnitRun& run = demand_->runs()[i];
      // Further runs have no data in the source, so they have no wish where to be.
      if (demand_->IsFurther(run.source)) continue;
      // The sector where the block must begin for this run to stay. With the source at sector
      // 2048, units of 8 sectors and a run from unit 100 that lies 4 units into its block, that is
      // 2048 + 96 * 8 = 2816. Runs that disagree cannot all stay, and then the block does not
      // count.
      const uint64_t begin =
          source.start_sector + (run.source - run.target) * uint64_t{ratio_.unit_sectors};
      is_together = is_together && first.value_or(begin) == begin;
      first = begin;
      data += run.length * ratio_.unit_sectors;
    }
    if (!first || !is_together || *first < target.start_sector || *first >= end) continue;
    // Blocks that need the same shift add up. For a target at 2050 with clusters of 8 sectors, a
    // block beginning at 2816 is 766 sectors in and asks for a shift of 6. Data behind the
    // target's end is not counted.
    shifts[(*first - target.start_sector) % target.block_size] += std::min(data, end - *first);
  }
  return shifts;
}

// Moves the target's start to where the most data can stay.
void VolumeCopy::AlignTarget() {
  if (!may_align_) return;
  PartitionInfo& target = target_.info();
  const uint64_t cluster = target.block_size;
  // One sector is held back behind the clusters. Of 801 sectors with clusters of 8, a shift of 0
  // leaves 100 clusters and one of 3 leaves 99. The count never grows over what was calculated
  // before.
  const auto clusters_after = [&](uint64_t shift) {
    return std::min(target.block_count, (target.sector_count - shift - 1) / cluster);
  };
  uint64_t shift = 0;
  uint64_t most = 0;
  for (const auto& [each, sectors] : FindShifts()) {
    // A shift must save more than the best so far, so the smaller one wins a tie. It must leave
    // room for a cluster, which also keeps clusters_after from going below zero, and the clusters
    // it costs must be free ones.
    if (sectors <= most || target.sector_count <= each + cluster ||
        target.block_count - clusters_after(each) > target.free_blocks) {
      continue;
    }
    shift = each;
    most = sectors;
  }
  const uint64_t clusters = clusters_after(shift);
  const uint64_t lost = target.block_count - clusters;
  target.start_sector += shift;
  target.sector_count -= shift;
  target.file_system_sectors = target.sector_count;
  target.block_count = clusters;
  target.free_blocks -= lost;
}

// Makes the whole plan for one way of placing. It may run several times; each run replaces what
// the last one left. The boot sector comes first because the sizes of the bitmaps depend on its
// clusters, and the map must be there before the converter and the record pass that use it.
void VolumeCopy::PlanClusters(ClusterPlacement::Way way) {
  boot_ = MakeBoot(source_.boot(), target_.info());
  const uint64_t cluster_bytes = boot_.ClusterBytes();
  remade_.record_count = target_.info().record_count;
  const uint64_t record_bitmap = BitmapClusters(remade_.record_count, cluster_bytes);
  const uint64_t log_file = target_.info().journal_blocks;
  const uint64_t cluster_bitmap = BitmapClusters(boot_.ClusterCount(), cluster_bytes);
  // The placement learns the sum of the remade files at once, and the three calls below then take
  // their shares of it.
  placement_ = std::make_unique<ClusterPlacement>(*demand_, source_.partition(), target_, way,
                                                  record_bitmap + log_file + cluster_bitmap);
  remade_.record_bitmap = placement_->Allocate(record_bitmap);
  remade_.log_file = placement_->Allocate(log_file);
  remade_.cluster_bitmap = placement_->Allocate(cluster_bitmap);

  const ClusterMap& map = placement_->map();
  const auto place_of = [&](uint64_t cluster) {
    const std::optional<UnitRun> found = map.Find(cluster * ratio_.source);
    // The map counts units, but the boot sector needs a whole cluster. With two units to a target
    // cluster, unit 6 is cluster 3, while unit 7 begins none.
    if (!found || found->target % ratio_.target != 0) throw FullCopyingRequired(Here());
    return found->target / ratio_.target;
  };
  // NTFS has its boot sector at the very start of the volume, so cluster 0 must not move.
  if (place_of(0) != 0) throw FullCopyingRequired(Here());
  boot_.mft_cluster = place_of(source_.boot().mft_cluster);
  boot_.mirror_cluster = place_of(source_.boot().mirror_cluster);

  // Each attempt starts from the source's own bitmap, whatever an earlier one did to this copy.
  used_records_ = maps_.used_records;
  converter_ =
      std::make_unique<AttributeConverter>(source_, boot_, map, *demand_, remade_, kept_files_);
  records_ =
      std::make_unique<RecordPass>(source_, boot_, *converter_, map, *placement_, used_records_);
  records_->Prepare();
  mover_ =
      std::make_unique<DataMover>(source_.partition(), target_, ratio_, placement_->TakeMoves());
  target_volume_.SetGeometry(boot_);
  // No mirror records for now: WriteMirror sets their number once it has written them.
  target_volume_.SetMft(map.Convert(source_.mft_runs()), remade_.record_count, 0);
}

uint64_t VolumeCopy::planned_sectors() const {
  const uint64_t remade = remade_.record_bitmap.end_vcn() + remade_.log_file.end_vcn() +
                          remade_.cluster_bitmap.end_vcn();
  // The mirrored records count twice, in the MFT and in the mirror. Remade files and the clusters
  // of the record pass are counted in whole clusters.
  return mover_->sectors_to_write() +
         (records_->records_to_write() + source_.mirror_records() + further_records()) *
             boot_.record_sectors +
         (remade + records_->clusters_to_write()) * boot_.cluster_size;
}

template <typename Action>
void VolumeCopy::Unplanned(Action action) {
  // The difference in the target's own counter is what the action wrote, so whatever it writes
  // through target_ or target_volume_ needs no counting of its own.
  const uint64_t before = target_.written_sectors();
  action();
  unplanned_sectors_ += target_.written_sectors() - before;
}

void VolumeCopy::Write() {
  // The data must move first: the steps below write to places where, with an overlap, unread data
  // of the source could still lie.
  mover_->Run();
  Unplanned([&] { ExpandUnits(*demand_, placement_->map(), target_); });
  records_->Write(target_volume_);
  WriteFurtherRecords();
  // Needs the records written just before, since it loads them from the target. It may change
  // records again, so the mirror is made afterwards.
  Unplanned([&] { ConvertIndexes(); });
  WriteMirror();
  // Bits behind the last record are clear. Those behind the last cluster are set, so that clusters
  // which do not exist never look free. A log file full of 0xff counts as empty to NTFS.
  WriteContents(remade_.record_bitmap, &used_records_, 0);
  WriteContents(remade_.log_file, nullptr, 0xff);
  WriteContents(remade_.cluster_bitmap, &placement_->used(), 0xff);
}

uint64_t VolumeCopy::free_clusters() const {
  return boot_.ClusterCount() - placement_->used().CountSetBits();
}

uint64_t VolumeCopy::free_records() const {
  return remade_.record_count - used_records_.CountSetBits();
}

std::optional<uint64_t> VolumeCopy::FindNewPlace(uint64_t sector) const {
  const uint64_t start = source_.partition().info().start_sector;
  // Sectors inside a cluster have no answer, even if their cluster was copied. With the source at
  // 2048 and units of 8 sectors, sector 2128 is unit 10; if that went to unit 3 of a target at
  // 4096, the answer is 4120.
  if (sector < start || (sector - start) % source_.cluster_sectors() != 0) return std::nullopt;
  const auto found = placement_->map().Find((sector - start) / ratio_.unit_sectors);
  if (!found) return std::nullopt;
  return target_.info().start_sector + found->target * ratio_.unit_sectors;
}

void VolumeCopy::ConvertIndexes() {
  FileRecordBuffer record(target_volume_);
  for (const uint64_t number : records_->indexes_to_change().Positions()) {
    record.Load(number);
    FileAttributes file(target_volume_, record);
    if (converter_->changes_cluster_size()) {
      // The roots are copied out, so the conversion can use `file` again after the walk over its
      // attributes has ended.
      std::vector<std::vector<uint8_t>> roots;
      file.ForEach(AttributeType::kIndexRoot, [&](const ntfs::Attribute& root) {
        roots.emplace_back(root.record().begin(), root.record().end());
      });
      for (std::vector<uint8_t>& root : roots) {
        ConvertIndexRecords(file, ntfs::Attribute(root.data()));
      }
    }
    // Done after the renumbering, because it works on the target volume and needs numbers that fit
    // the target's clusters.
    if (!KeepsAll(kept_files_)) RemoveFromIndexes(file, kept_files_, records_->special());
  }
}

// The root was converted with its file record. The others still have the numbers of the source.
void VolumeCopy::ConvertIndexRecords(FileAttributes& file, const ntfs::Attribute& root) {
  const IndexShape shape = CheckIndexRoot(target_volume_, root);
  // How many VCNs one index record took in the source. A record of 4096 bytes takes 1 with
  // clusters of 4096 bytes and 4 with clusters of 1024, so record 3 goes from VCN 3 to VCN 12.
  const uint32_t old_vcns = ntfs::RecordVcns(shape.record_bytes, source_.cluster_bytes());
  const bool names_expanded = demand_->expanded_files().count() != 0 &&
                              ntfs::NamesEqualIgnoringCase(root.name(), ntfs::kFolderIndex);
  const bool renumber = old_vcns != shape.record_vcns;
  if (shape.children == 0 || (!renumber && !names_expanded)) return;
  const IndexRecords records = LoadIndexRecords(file, root.name(), shape);
  const uint64_t sectors = shape.record_bytes / boot_.sector_size;
  ForEachIndexRecord(target_volume_, records, shape, [&](uint64_t i, std::span<uint8_t> bytes) {
    // Checked against the old numbers, so this must come before they are changed.
    const uint32_t children = CheckIndexRecord(bytes, i * old_vcns, old_vcns);
    uint8_t* node = bytes.data() + index_record::kNode;
    // Record 0 has VCN 0 in either count, so without children there is nothing to renumber in it.
    const bool has_numbers = renumber && (i != 0 || children > 0);
    if (has_numbers) {
      index_record::kVcn.Set(bytes.data(), i * shape.record_vcns);
      ConvertChildren(node, old_vcns, shape.record_vcns);
    }
    const bool follows = names_expanded && FollowExpansion(node, demand_->expanded_files());
    // Unchanged records are not written, which also keeps them out of unplanned_sectors.
    if (!has_numbers && !follows) return;
    ntfs::AddUpdateSequence(bytes);
    target_volume_.WriteRuns(records.runs, i * sectors, sectors, bytes.data());
  });
}

// Free ones, behind those of the source.
void VolumeCopy::WriteFurtherRecords() {
  AlignedBuffer buffer(boot_.RecordBytes());
  for (uint64_t number = source_.record_count(); number < remade_.record_count; ++number) {
    FillUnnamedRecord(ntfs::FileRecord::Format(buffer, number, 1), number);
    ntfs::AddUpdateSequence(buffer);
    target_volume_.WriteRecords(number, 1, buffer.data());
  }
}

void VolumeCopy::WriteMirror() {
  const uint64_t records = source_.mirror_records();
  AlignedBuffer buffer(records * boot_.RecordBytes());
  // Reads the records back from the target, so the mirror gets them as they finally are, with the
  // changes made by ConvertIndexes.
  target_volume_.ReadRecords(0, records, buffer.data());
  target_.WriteSectors(boot_.mirror_cluster * boot_.cluster_size, records * boot_.record_sectors,
                       buffer.data());
  target_volume_.SetMft(target_volume_.mft_runs(), remade_.record_count, records);
}

// A bitmap, which may be null, and then `filler`, up to the end of the runs.
void VolumeCopy::WriteContents(const ntfs::RunList& runs, const Bitmap* bitmap, uint8_t filler) {
  const uint64_t total = runs.end_vcn() * boot_.ClusterBytes();
  // Holds at least one cluster, even if that is larger than a batch, but no more than the total.
  // 10 MiB go in pieces of 4, 4 and 2 MiB. Without runs the loop below does nothing.
  AlignedBuffer buffer(std::min(total, std::max<uint64_t>(kBatchBytes, boot_.ClusterBytes())));
  for (uint64_t done = 0; done < total; done += buffer.size()) {
    const uint64_t size = std::min<uint64_t>(buffer.size(), total - done);
    const auto piece = std::span<uint8_t>(buffer).first(size);
    if (bitmap) {
      CopyBitmapBytes(*bitmap, done, filler, piece);
    } else {
      std::ranges::fill(piece, filler);
    }
    target_volume_.WriteRuns(runs, done / boot_.sector_size, size / boot_.sector_size,
                             buffer.data());
    target_.UpdateProgress();
  }
}

}  // namespace resizer
