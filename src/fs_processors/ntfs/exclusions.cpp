#include "fs_processors/ntfs/exclusions.h"

#include <algorithm>

#include "fs_formats/ntfs/attribute_values.h"
#include "fs_processors/errors.h"
#include "fs_processors/ntfs/index_reader.h"
#include "fs_processors/ntfs/index_rebuild.h"
#include "fs_processors/ntfs/lost_names.h"

namespace resizer {

using ntfs::AttributeType;
namespace file_record = ntfs::file_record;
namespace system_record = ntfs::system_record;

namespace {

constexpr uint32_t kBatchBytes = 16 << 20;

class Exclusions {
 public:
  Exclusions(NtfsVolume& volume, const Bitmap& kept_files)
      : volume_(volume),
        kept_files_(kept_files),
        used_(LoadUsedRecords(volume)),
        kept_records_(volume.record_count()),
        kept_clusters_(volume.cluster_count()),
        to_rebuild_(volume.record_count()),
        to_rename_(volume.record_count()),
        record_(volume),
        reader_(volume, kBatchBytes) {}

  void Plan(bool old_layout) {
    if (old_layout) kept_clusters_.Set(volume_.cluster_count() / 2);
    reader_.ForEach(used_, [&](uint64_t number, std::span<uint8_t> image) {
      record_.LoadFrom(number, image);
      PlanRecord(number);
    });
  }

  void Write() {
    WipeLogFile();
    reader_.Change(used_, [&](uint64_t number, std::span<uint8_t> image) {
      record_.LoadFrom(number, image);
      return ChangeRecord(number);
    });
    for (const uint64_t number : to_rename_.Positions()) {
      record_.Load(number);
      FileAttributes file(volume_, record_);
      RemoveLostNames(file, kept_files_, kept_records_);
    }
    StoreBitmaps();
    for (const uint64_t number : to_rebuild_.Positions()) {
      record_.Load(number);
      FileAttributes file(volume_, record_);
      RemoveFromIndexes(file, kept_files_, special_);
    }
  }

 private:
  void PlanRecord(uint64_t number);
  void KeepClusters(const ntfs::Attribute& attribute);
  bool ChangeRecord(uint64_t number);
  bool ChangeRoot(const ntfs::FileRecord& record);
  void WipeLogFile();
  void StoreBitmaps();

  NtfsVolume& volume_;
  const Bitmap& kept_files_;
  const Bitmap used_;
  Bitmap kept_records_;
  Bitmap kept_clusters_;
  Bitmap to_rebuild_;
  Bitmap to_rename_;  // files with several records that have names in left-out folders
  NtfsSystemFiles special_;
  FileRecordBuffer record_;
  FileRecordReader reader_;
};

void Exclusions::PlanRecord(uint64_t number) {
  const uint64_t base = record_.base_number();
  if (base >= used_.count() || !used_.Test(base)) throw InvalidFileReference(Here());
  if (!IsKept(kept_files_, base)) return;
  kept_records_.Set(number);
  for (const ntfs::Attribute each : record_.record().attributes()) {
    if (!each.resident()) KeepClusters(each);
    if (each.type() == AttributeType::kFileName && each.unnamed()) {
      special_.Note(CheckFileName(volume_, each), base);
    }
  }
  const bool is_whole =
      record_.is_base() && !record_.record().Find(AttributeType::kAttributeList).has_value();
  if (!is_whole && FindLostName(record_.record(), kept_files_)) to_rename_.Set(base);
  if (special_.object_ids == base || special_.reparse_points == base) to_rebuild_.Set(base);
}

void Exclusions::KeepClusters(const ntfs::Attribute& attribute) {
  const std::optional<ntfs::RunList> runs = attribute.ReadRuns(volume_.cluster_count());
  if (!runs) throw CorruptRunList(Here());
  for (const ntfs::Run& run : runs->runs()) {
    if (!run.is_hole() && !kept_clusters_.ClaimRange(run.lcn, run.lcn + run.length)) {
      throw CorruptRunList(Here());
    }
  }
}

bool Exclusions::ChangeRecord(uint64_t number) {
  const ntfs::FileRecord record = record_.record();
  if (!kept_records_.Test(number)) {
    FreeRecord(record);
    record_.Seal();
    return true;
  }
  const bool is_renamed =
      !to_rename_.Test(record_.base_number()) && RemoveLostNames(record, kept_files_);
  if (!ChangeRoot(record) && !is_renamed) return false;
  record_.Seal();
  return true;
}

bool Exclusions::ChangeRoot(const ntfs::FileRecord& record) {
  const auto root = record.Find(AttributeType::kIndexRoot, ntfs::kFolderIndex);
  if (!root) return false;
  if (CheckIndexRoot(volume_, *root).children > 0) {
    to_rebuild_.Set(record_.base_number());
    return false;
  }
  const std::optional<std::vector<uint8_t>> value = RemoveFromRoot(volume_, *root, kept_files_);
  if (!value) return false;
  if (!record.SetValue(*root, *value)) throw CorruptIndex(Here());
  return true;
}

void Exclusions::WipeLogFile() {
  record_.Load(system_record::kLogFile);
  const auto log = FileAttributes(volume_, record_).LoadRuns(AttributeType::kData);
  if (!log) throw CorruptRunList(Here());
  const uint64_t total = log->runs.end_vcn() * volume_.cluster_bytes();
  AlignedBuffer filler(std::min<uint64_t>(total, kBatchBytes));
  std::ranges::fill(std::span<uint8_t>(filler), 0xff);
  for (uint64_t done = 0; done < total; done += filler.size()) {
    volume_.WriteRuns(log->runs, done / volume_.sector_bytes(),
                      std::min<uint64_t>(total - done, filler.size()) / volume_.sector_bytes(),
                      filler.data());
  }
}

void Exclusions::StoreBitmaps() {
  record_.Load(system_record::kMft);
  if (!FileAttributes(volume_, record_).StoreBitmap(kept_records_, 0, AttributeType::kBitmap)) {
    throw CorruptMFTBitmap(Here());
  }
  record_.Load(system_record::kBitmap);
  if (!FileAttributes(volume_, record_).StoreBitmap(kept_clusters_, 0xff, AttributeType::kData)) {
    throw CorruptBlockBitmap(Here());
  }
}

}  // namespace

void FreeRecord(const ntfs::FileRecord& record) {
  file_record::kSequence.Set(record.bytes().data(), ntfs::NextSequence(record.sequence()));
  file_record::kFlags.Set(record.bytes().data(), record.flags() & ~file_record::kInUse);
}

void CheckSelection(const Bitmap& kept_files) {
  for (uint64_t number = 0; number < system_record::kFirstUserFile; ++number) {
    if (!IsKept(kept_files, number)) throw CorruptMFTBitmap(Here());
  }
}

void KeepOnlyFiles(NtfsVolume& volume, const Bitmap& kept_files, bool old_layout) {
  CheckSelection(kept_files);
  Exclusions exclusions(volume, kept_files);
  exclusions.Plan(old_layout);
  exclusions.Write();
}

}  // namespace resizer
