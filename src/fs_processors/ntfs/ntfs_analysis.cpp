/*
 * Finds which clusters and records of an NTFS volume are in use and how many clusters its data
 * would need at larger cluster sizes. RunQuickly relies on the cluster bitmap, Run scans the
 * records or takes over earlier figures, and RunInOrder scans records as their sectors are
 * delivered. A scan goes from ScanImage over ScanRecord to ScanFile, which counts, and
 * ClaimClusters, which collects clusters in `claimed_`; EndScan then compares these with the
 * bitmap and puts them in its place. Metadata that will be made anew is taken out afterwards. The
 * maps are moved out at the end, so an object is good for one run.
 */
#include "fs_processors/ntfs/ntfs_analysis.h"

#include <algorithm>
#include <bit>

#include "fs_formats/ntfs/attribute_values.h"
#include "fs_formats/ntfs/file_name.h"
#include "fs_processors/errors.h"
#include "fs_processors/ntfs/page_files.h"

namespace resizer {

using ntfs::AttributeType;
namespace file_name = ntfs::file_name;
namespace system_record = ntfs::system_record;

// `needed_` refers to the array in `figures`, so what ClaimClusters adds there shows up here as
// well.
NtfsAnalysis::NtfsAnalysis(NtfsVolume& volume, const Options& options, PartitionInfo& figures)
    : volume_(volume), options_(options), figures_(figures), needed_(figures.ntfs.needed_clusters) {
  figures_.analysis_flags = 0;
  figures_.ntfs.old_layout = false;
  figures_.bad_blocks = 0;
  needed_ = {};
}

NtfsMaps NtfsAnalysis::RunQuickly() {
  LoadClusterBitmap();
  // No run list has been read, so today's number of used clusters stands in for each cluster size.
  needed_.fill(volume_.cluster_count() - figures_.free_blocks);
  DropRemadeMetadata(true);
  DropPageFiles();
  return std::move(maps_);
}

NtfsMaps NtfsAnalysis::Run(const PartitionInfo* previous) {
  LoadClusterBitmap();
  maps_.used_records = LoadUsedRecords(volume_);
  // Earlier figures only do for a whole volume without lost clusters: the bitmap alone does not
  // tell which clusters are lost or belong to files that are left out.
  const bool scan = !previous || !KeepsAll(options_.kept_files) ||
                    (previous->analysis_flags & PartitionInfo::kLostClusters) != 0;
  if (scan) {
    ScanRecords(!previous);
  } else {
    TakeOver(*previous);
  }
  DropRemadeMetadata(false);
  if (!scan) {
    // Must come after DropRemadeMetadata. The earlier figures already lack that metadata, which
    // would otherwise be subtracted twice.
    needed_ = previous->ntfs.needed_clusters;
    figures_.ntfs.expansion_clusters = previous->ntfs.expansion_clusters;
  }
  // Indexes are only checked in a run without earlier figures, so this number has to be carried
  // over.
  if (previous) figures_.ntfs.index_sectors = previous->ntfs.index_sectors;
  // Two separate counts must agree: bits in the map, and clusters added up from run lists.
  // DropPageFiles has to wait until after this, as it clears bits but leaves `needed_` alone.
  if (maps_.used_clusters.CountSetBits() != needed_[0]) {
    ThrowInternalError(Here(), "Internal error: ReqBlocks miscalculated");
  }
  DropPageFiles();
  return std::move(maps_);
}

void NtfsAnalysis::LoadClusterBitmap() {
  FileRecordBuffer record(volume_);
  record.Load(system_record::kBitmap);
  std::optional<Bitmap> used =
      FileAttributes(volume_, record)
          .LoadBitmap(volume_.cluster_count(), FileAttributes::Residence::kOnDisk,
                      AttributeType::kData);
  if (!used) throw CorruptBlockBitmap(Here());
  maps_.used_clusters = std::move(*used);
  figures_.free_blocks = volume_.cluster_count() - maps_.used_clusters.CountSetBits();
}

void NtfsAnalysis::TakeOver(const PartitionInfo& previous) {
  figures_.directory_count = previous.directory_count;
  figures_.file_count = previous.file_count;
  figures_.extra_hard_links = previous.extra_hard_links;
  figures_.total_file_bytes = previous.total_file_bytes;
  figures_.free_records = previous.free_records;
  // The flag for lost clusters needs no copying, since Run scans when it is set.
  figures_.analysis_flags = previous.analysis_flags & PartitionInfo::kUnsupportedCompression;
  if (!previous.ntfs.old_layout) return;
  const uint64_t middle = volume_.cluster_count() / 2;
  if (!maps_.used_clusters.Test(middle)) {
    ThrowInternalError(Here(), "Internal error: backup boot sector is not marked as used");
  }
  // No file names the backup of the boot sector, so a scan would not have put it in the map
  // either.
  maps_.used_clusters.Clear(middle);
  figures_.ntfs.old_layout = true;
}

void NtfsAnalysis::BeginScan() {
  figures_.directory_count = 0;
  figures_.file_count = 0;
  figures_.extra_hard_links = 0;
  figures_.total_file_bytes = 0;
  figures_.free_records = 0;
  claimed_.Init(volume_.cluster_count());
  // ScanImage needs the marks as they were on the disk to tell a free record from one that has
  // been left out.
  marked_records_ = maps_.used_records;  // there, those of files that are left out are cleared
}

void NtfsAnalysis::EndScan() {
  CompareClusters();
  claimed_ = {};
  marked_records_ = {};
}

void NtfsAnalysis::ScanRecords(bool check_indexes) {
  BeginScan();
  // Whether this object exists decides in ScanFile between a full check of an index and a look at
  // its root alone.
  if (check_indexes) index_check_.emplace(volume_);
  FileRecordBuffer record(volume_);
  FileRecordReader(volume_).ForEach(
      BitRun{0, volume_.record_count()},
      [&](uint64_t number, std::span<uint8_t> image) { ScanImage(record, number, image); });
  if (index_check_) {
    index_check_->Finish();
    figures_.ntfs.index_sectors = index_check_->sectors();
  }
  EndScan();
}

void NtfsAnalysis::ScanImage(FileRecordBuffer& record, uint64_t number, std::span<uint8_t> image) {
  if (marked_records_.Test(number)) {
    record.LoadFrom(number, image);
    ScanRecord(record, number);
    return;
  }
  // A free record may hold anything, so its flags only count behind the right magic.
  const bool in_use =
      ntfs::file_record::kMagicField.Get(image.data()) == ntfs::file_record::kMagic &&
      ntfs::FileRecord(image).in_use();
  if (in_use) throw CorruptMFTBitmap(Here());
  ++figures_.free_records;
}

NtfsMaps NtfsAnalysis::RunInOrder(DeliveryOrder& order) {
  LoadClusterBitmap();
  maps_.used_records = LoadUsedRecords(volume_);
  BeginScan();
  // Starts with all records. ScanDelivered takes out those it has seen, and the rest are read
  // afterwards.
  Bitmap missing(volume_.record_count());
  missing.SetRange(0, missing.count(), true);
  ScanDelivered(order, missing);
  FileRecordBuffer record(volume_);
  FileRecordReader(volume_).ForEach(missing, [&](uint64_t number, std::span<uint8_t> image) {
    ScanImage(record, number, image);
  });
  EndScan();
  DropRemadeMetadata(false);
  return std::move(maps_);
}

void NtfsAnalysis::ScanDelivered(DeliveryOrder& order, Bitmap& missing) {
  const uint32_t cluster = volume_.cluster_sectors();
  // The smaller of cluster and record. With clusters of 8 sectors and records of 2 there are 4
  // units to a cluster, and a run at cluster 100 starts at unit 400.
  const uint32_t unit = std::min(cluster, volume_.record_sectors());
  std::vector<ntfs::Run> runs = volume_.mft_runs().runs();
  // Sorted by their place on the disk for the binary search below; the volume has them in the
  // order of the file.
  std::ranges::sort(runs, {}, &ntfs::Run::lcn);
  Bitmap units(volume_.cluster_count() * (cluster / unit));
  for (const ntfs::Run& run : runs) {
    units.SetRange(run.lcn * (cluster / unit), (run.lcn + run.length) * (cluster / unit), true);
  }
  order.Announce(units, unit);

  FileRecordBuffer record(volume_);
  AlignedBuffer image(volume_.record_bytes());
  for (uint64_t sector = order.NextSector(); sector != kNotFound; sector = order.NextSector()) {
    const uint64_t lcn = sector / cluster;
    // Finds the first run that starts behind the cluster. Only the one before it can contain the
    // cluster, and if it ends too early, the sector was not one of those announced.
    const auto next = std::ranges::upper_bound(runs, lcn, {}, &ntfs::Run::lcn);
    if (next == runs.begin() || lcn - std::prev(next)->lcn >= std::prev(next)->length) {
      throw SnapshotError(Here());
    }
    const uint64_t vcn = std::prev(next)->vcn + (lcn - std::prev(next)->lcn);
    // With 8 sectors to a cluster, 2 to a record and cluster 50 of the table at 100 on the disk,
    // sector 805 belongs to record (50 * 8 + 5) / 2 = 202.
    const uint64_t number = (vcn * cluster + sector % cluster) / volume_.record_sectors();
    // A record may be delivered in parts, and the last cluster may have room for more records.
    if (number >= missing.count() || !missing.Test(number)) continue;
    missing.Clear(number);
    // Reads the whole record through the volume, as the delivered sector may be just a part of it.
    volume_.ReadRecords(number, 1, image.data());
    ScanImage(record, number, image);
  }
}

void NtfsAnalysis::ScanRecord(FileRecordBuffer& record, uint64_t number) {
  const uint64_t base = record.base_number();
  // Must precede the lookups below, which use the number as an index.
  if (base >= volume_.record_count()) throw InvalidFileReference(Here());
  if (!IsKept(options_.kept_files, base)) {
    maps_.used_records.Clear(number);
    ++figures_.free_records;
    return;
  }
  if (record.is_base()) {
    ScanFile(record);
  } else if (!maps_.used_records.Test(base)) {
    throw InvalidFileReference(Here());
  }
  // Each record claims what it holds itself, so a file spread over several is covered without
  // being gathered.
  for (const ntfs::Attribute each : record.record().attributes()) {
    if (!each.resident()) ClaimClusters(each);
  }
}

void NtfsAnalysis::ScanFile(FileRecordBuffer& record) {
  const uint64_t number = record.number();
  const bool is_user_file = number >= system_record::kFirstUserFile;
  FileAttributes file(volume_, record);
  if (index_check_) index_check_->CountAttributeList(file.list_sectors_to_convert());

  uint64_t names = 0;
  file.ForEach(AttributeType::kFileName, [&](const ntfs::Attribute& attribute) {
    const uint8_t* name = CheckFileName(volume_, attribute);
    const uint64_t parent = ntfs::RecordNumber(file_name::kParent.Get(name));
    // A short DOS name is not a link of its own, and names in folders that are left out or belong
    // to the system do not count.
    if ((parent == system_record::kRoot || parent >= system_record::kFirstUserFile) &&
        IsKept(options_.kept_files, parent) && file_name::kNamespace.Get(name) != file_name::kDos) {
      ++names;
    }
  });
  if (record.record().is_directory()) {
    if (is_user_file || number == system_record::kRoot) ++figures_.directory_count;
  } else if (is_user_file && names > 0) {
    ++figures_.file_count;
    // A file with three names counts as one file and two extra links.
    figures_.extra_hard_links += names - 1;
    file.ForEach(AttributeType::kData, [&](const ntfs::Attribute& data) {
      if (data.resident()) {
        figures_.total_file_bytes += data.value().size();
      } else if (data.first_vcn() == 0) {
        figures_.total_file_bytes += data.data_size();
      }
    });
  }
  file.ForEach(AttributeType::kIndexRoot, [&](const ntfs::Attribute& root) {
    if (index_check_) {
      index_check_->Check(file, root);
    } else {
      CheckIndexRoot(volume_, root);
    }
  });
}

void NtfsAnalysis::ClaimClusters(const ntfs::Attribute& attribute) {
  if (attribute.first_vcn() == 0 &&
      ntfs::CompressionUnit(attribute, volume_.cluster_bytes()) == 0) {
    figures_.analysis_flags |= PartitionInfo::kUnsupportedCompression;
  }
  ntfs::RunDecoder runs(attribute.mapping_pairs(), attribute.first_vcn(), volume_.cluster_count());
  NeededClustersCounter counter(attribute, volume_.cluster_bytes());
  for (ntfs::Run run; runs.Next(run);) {
    if (!run.is_hole() && !claimed_.ClaimRange(run.lcn, run.lcn + run.length)) {
      throw CorruptRunList(Here());
    }
    counter.Add(run);
  }
  // The loop ends both at the end of the list and at an error. The runs must also reach exactly
  // the last cluster the attribute states.
  if (!runs.ok() || runs.vcn() != attribute.end_vcn()) throw CorruptRunList(Here());
  counter.AddTo(figures_.ntfs);
}

// Every cluster that a file names must be marked as used. Others may be: they are lost.
void NtfsAnalysis::CompareClusters() {
  const uint64_t middle = volume_.cluster_count() / 2;
  uint64_t lost = 0;
  const uint8_t* used = maps_.used_clusters.bytes();
  const uint8_t* claimed = claimed_.bytes();
  for (uint64_t i = 0; i < claimed_.byte_count(); ++i) {
    // With bits 0111 used and 0101 claimed all is well and one cluster is lost; the other way
    // round, a file would use a cluster that counts as free.
    if ((claimed[i] & ~used[i]) != 0) throw CorruptBlockBitmap(Here());
    lost += std::popcount<uint8_t>(used[i] & ~claimed[i]);
  }
  // If files are left out, their clusters are unclaimed too and say nothing about lost ones.
  if (KeepsAll(options_.kept_files) && lost > 0) {
    // Volumes of an old layout have a copy of the boot sector there.
    figures_.ntfs.old_layout = maps_.used_clusters.Test(middle) && !claimed_.Test(middle);
    // The old copy of the boot sector accounts for one unclaimed cluster; anything beyond that is
    // lost.
    if (lost > (figures_.ntfs.old_layout ? 1 : 0)) {
      figures_.analysis_flags |= PartitionInfo::kLostClusters;
    }
  }
  // From here on the map holds just what the scanned files claim, without lost clusters.
  maps_.used_clusters = std::move(claimed_);
  if (!KeepsAll(options_.kept_files)) {
    figures_.free_blocks = volume_.cluster_count() - maps_.used_clusters.CountSetBits();
  }
}

// Takes metadata that is made anew out of `needed_` and, unless `keep_clusters` is set, out of the
// map. The log also leaves the map when files are left out, and bad clusters leave it in any case.
void NtfsAnalysis::DropRemadeMetadata(bool keep_clusters) {
  FileRecordBuffer record(volume_);
  const auto release = [&](uint64_t number, bool keep, AttributeType type,
                           std::u16string_view name = {}) {
    record.Load(number);
    FileAttributes file(volume_, record);
    return Release(file, keep, type, name);
  };
  release(system_record::kMft, keep_clusters, AttributeType::kBitmap);
  figures_.journal_blocks =
      release(system_record::kLogFile, keep_clusters && KeepsAll(options_.kept_files),
              AttributeType::kData);
  release(system_record::kBitmap, keep_clusters, AttributeType::kData);
  figures_.bad_blocks =
      release(system_record::kBadClusters, false, AttributeType::kData, ntfs::kBadClusterData);
}

// Returns how many clusters the attribute has allocated, holes not included, which is where the
// sizes of the log and of the bad clusters come from.
uint64_t NtfsAnalysis::Release(FileAttributes& file, bool keep_clusters, AttributeType type,
                               std::u16string_view name) {
  uint64_t released = 0;
  file.ForEachPiece(type, name, [&](const ntfs::Attribute& piece) {
    const std::optional<ntfs::RunList> runs = piece.ReadRuns(volume_.cluster_count());
    if (!runs) throw CorruptRunList(Here());
    NeededClustersCounter counter(piece, volume_.cluster_bytes());
    for (const ntfs::Run& run : runs->runs()) {
      counter.Add(run);
      if (!keep_clusters && !run.is_hole()) {
        maps_.used_clusters.SetRange(run.lcn, run.lcn + run.length, false);
      }
    }
    released += counter.needed()[0];
    for (size_t k = 0; k < needed_.size(); ++k) {
      // Stops at 0, because Run gets here with an empty `needed_` when it has taken over earlier
      // figures.
      needed_[k] -= std::min(needed_[k], counter.needed()[k]);
    }
  });
  return released;
}

void NtfsAnalysis::DropPageFiles() {
  if (!options_.exclude_page_files) return;
  const NeededClusters needed = needed_;  // they keep their room in a target
  FileRecordBuffer record(volume_);
  for (const uint64_t reference : FindPageFiles(volume_)) {
    record.Load(ntfs::RecordNumber(reference));
    // The record may have been given to another file since the reference was made.
    record.CheckReference(reference);
    FileAttributes file(volume_, record);
    const auto data = file.Find(AttributeType::kData);
    // Only plain data in clusters is dropped; a compressed, sparse or encrypted file stays as it
    // is.
    if (data && !data->resident() && data->flags() == 0) Release(file, false, AttributeType::kData);
  }
  needed_ = needed;
}

}  // namespace resizer
