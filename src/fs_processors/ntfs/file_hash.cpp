#include "fs_processors/ntfs/file_hash.h"

#include <algorithm>

#include "fs_formats/ntfs/attribute_values.h"
#include "fs_formats/ntfs/file_name.h"
#include "fs_formats/ntfs/update_sequence.h"
#include "fs_processors/errors.h"
#include "fs_processors/ntfs/page_files.h"

namespace resizer {

using ntfs::Attribute;
using ntfs::AttributeType;
namespace system_record = ntfs::system_record;

namespace {

// Adds the records of one file, the first one first.
class RecordDigest {
 public:
  explicit RecordDigest(const NtfsVolume& volume) : volume_(volume) {}

  // The record is of no further use.
  void Add(FileRecordBuffer& buffer) {
    const ntfs::FileRecord record = buffer.record();
    const std::span<uint8_t> bytes = record.bytes();
    std::ranges::fill(bytes.subspan(ntfs::update_sequence::kOffset.Get(bytes.data()),
                                    2 * ntfs::update_sequence::kCount.Get(bytes.data())),
                      0);
    for (const Attribute each : record.attributes()) {
      if (each.resident()) {
        ForgetReading(each);
      } else if (each.type() == AttributeType::kData) {
        TakeRuns(each);
      }
    }
    hash_.Update(bytes);
    buffer.Invalidate();
  }

  Md5::Digest Finish() { return hash_.Finish(); }
  const std::vector<ntfs::Run>& data() const { return data_; }  // without holes

 private:
  static void ForgetReading(const Attribute& attribute) {
    namespace standard_information = ntfs::standard_information;
    const std::span<uint8_t> value = attribute.value();
    if (attribute.type() == AttributeType::kStandardInformation && attribute.unnamed() &&
        value.size() >= standard_information::kShortSize) {
      standard_information::kAccessTime.Set(value.data(), 0);
    } else if (attribute.type() == AttributeType::kFileName &&
               value.size() >= ntfs::file_name::kName) {
      ntfs::file_name::kAccessTime.Set(value.data(), 0);
    }
  }

  void TakeRuns(const Attribute& attribute) {
    const auto runs = attribute.ReadRuns(volume_.cluster_count());
    if (!runs) throw CorruptRunList(Here());
    std::ranges::copy_if(runs->runs(), std::back_inserter(data_),
                         [](const ntfs::Run& run) { return !run.is_hole(); });
  }

  const NtfsVolume& volume_;
  Md5 hash_;
  std::vector<ntfs::Run> data_;
};

bool HasClusters(const FileAttributes& file) {
  for (const Attribute each : file.base().record().attributes()) {
    if (each.type() == AttributeType::kData && !each.resident()) return true;
  }
  // With a list, its data may lie in other records.
  return file.has_list() && !file.base().record().Find(AttributeType::kData);
}

// The first record, then those others that hold the file's information, names and data.
void AddFile(FileAttributes& file, FileRecordBuffer& extension, RecordDigest& digest) {
  const uint64_t base = file.base().reference();
  std::vector<uint64_t> references;
  for (const ntfs::AttributeListEntry& entry : file.list()) {
    const bool counts = entry.type == AttributeType::kStandardInformation ||
                        entry.type == AttributeType::kFileName ||
                        entry.type == AttributeType::kData;
    if (counts && entry.reference != base) references.push_back(entry.reference);
  }
  std::ranges::sort(references, {}, ntfs::RecordNumber);
  references.erase(std::ranges::unique(references).begin(), references.end());
  digest.Add(file.base());
  for (const uint64_t reference : references) {
    extension.Load(ntfs::RecordNumber(reference));
    extension.CheckReference(reference);
    if (extension.record().base_reference() != base) throw InvalidFileReference(Here());
    digest.Add(extension);
  }
}

}  // namespace

FileHash::FileHash(NtfsVolume& volume, Options options, PartitionInfo& figures)
    : volume_(volume),
      options_(std::move(options)),
      figures_(figures),
      used_records_(LoadUsedRecords(volume)),
      used_clusters_(volume.cluster_count()) {
  if (options_.exclude_page_files) {
    const std::vector<uint64_t> page_files = FindPageFiles(volume);
    options_.unhashed.insert(options_.unhashed.end(), page_files.begin(), page_files.end());
  }
  std::ranges::sort(options_.unhashed);
  bitmaps_.metadata.Init(volume.cluster_count());
  bitmaps_.metadata.Set(0);
  if (options_.chunk_clusters >= 2) bitmaps_.chunk_starts.Init(volume.cluster_count());
  result_.previous_hashed.Init(volume.record_count());
  result_.unchanged_blocks.Init(volume.cluster_count());
  figures_.file_count = 0;
  figures_.directory_count = 0;
  figures_.total_file_bytes = 0;
  figures_.bad_blocks = 0;
  figures_.journal_blocks = 0;
  figures_.free_blocks = volume.cluster_count();
  figures_.free_records = volume.record_count();
  figures_.ntfs.needed_clusters = {};
  figures_.ntfs.expansion_clusters = 0;
}

void FileHash::Run(IncrementalHash& hash) {
  for (const BitRun run : options_.kept_files.Runs(system_record::kFirstUserFile)) {
    if (run.to > used_records_.count() ||
        used_records_.CountSetBits(run.from, run.to) != run.length()) {
      throw CorruptMFTBitmap(Here());
    }
  }
  const PreviousDigests previous(hash);
  FileRecordBuffer record(volume_);
  FileRecordReader(volume_).ForEach(used_records_, [&](uint64_t number, std::span<uint8_t> image) {
    record.LoadFrom(number, image);
    TakeRecord(record, previous);
  });
  hash = std::move(result_);
}

void FileHash::TakeRecord(FileRecordBuffer& record, const PreviousDigests& previous) {
  const uint64_t base = record.base_number();
  if (!used_records_.Contains(base)) throw InvalidFileReference(Here());
  if (!KeepsAll(options_.kept_files)) {
    // Files are kept by their first records.
    if (!record.is_base() && record.number() >= system_record::kFirstUserFile &&
        IsKept(options_.kept_files, record.number())) {
      throw InvalidFileReference(Here());
    }
    if (!IsKept(options_.kept_files, base)) return;
  }
  --figures_.free_records;
  Account(record);
  if (!record.is_base()) return;
  const uint64_t number = record.number();
  const bool is_user_file = number >= system_record::kFirstUserFile;
  if (record.record().is_directory()) {
    if (is_user_file || number == system_record::kRoot) ++figures_.directory_count;
    return;
  }
  if (!is_user_file) return;
  ++figures_.file_count;
  if (std::ranges::binary_search(options_.unhashed, record.reference())) return;

  FileAttributes file(volume_, record);
  if (!HasClusters(file)) return;
  RecordDigest digest(volume_);
  FileRecordBuffer extension(volume_);
  AddFile(file, extension, digest);
  if (digest.data().empty()) return;
  const Md5::Digest bytes = digest.Finish();
  result_.digests.insert(result_.digests.end(), bytes.begin(), bytes.end());
  result_.previous_hashed.Set(number);
  if (!previous.Has(number, bytes)) return;
  for (const ntfs::Run& run : digest.data()) {
    if (!result_.unchanged_blocks.ClaimRange(run.lcn, run.lcn + run.length)) {
      throw CorruptRunList(Here());
    }
  }
}

void FileHash::Account(const FileRecordBuffer& record) {
  const uint64_t file = record.base_number();
  for (const Attribute each : record.record().attributes()) {
    if (each.type() == AttributeType::kData && file >= system_record::kFirstUserFile) {
      if (each.resident()) {
        figures_.total_file_bytes += each.value().size();
      } else if (each.first_vcn() == 0) {
        figures_.total_file_bytes += each.data_size();
      }
    }
    if (!each.resident()) AccountClusters(file, each);
  }
}

namespace {

enum class Purpose { kContents, kStructure, kLogFile, kBitmap, kBadClusters };

Purpose PurposeOf(uint64_t file, const Attribute& attribute) {
  const AttributeType type = attribute.type();
  const bool is_data = type == AttributeType::kData;
  const bool is_main_data = is_data && attribute.unnamed();
  if (file == system_record::kLogFile && is_main_data) return Purpose::kLogFile;
  if ((file == system_record::kBitmap && is_main_data) ||
      (file == system_record::kMft && type == AttributeType::kBitmap && attribute.unnamed())) {
    return Purpose::kBitmap;
  }
  if (file == system_record::kBadClusters && is_data && attribute.IsNamed(ntfs::kBadClusterData)) {
    return Purpose::kBadClusters;
  }
  const bool is_index = type == AttributeType::kIndexAllocation;
  const bool is_structure =
      (type == AttributeType::kAttributeList && attribute.unnamed()) ||
      (file == system_record::kSecure && (is_data || is_index || type == AttributeType::kBitmap)) ||
      (is_main_data && (file == system_record::kMft || file == system_record::kUpcase ||
                        file == system_record::kAttributeDefinitions)) ||
      (is_index && attribute.IsNamed(ntfs::kFolderIndex));
  return is_structure ? Purpose::kStructure : Purpose::kContents;
}

}  // namespace

void FileHash::AccountClusters(uint64_t file, const Attribute& attribute) {
  const Purpose purpose = PurposeOf(file, attribute);
  ntfs::RunDecoder runs(attribute.mapping_pairs(), attribute.first_vcn(), volume_.cluster_count());
  NeededClustersCounter counter(attribute, volume_.cluster_bytes());
  for (ntfs::Run run; runs.Next(run);) {
    if (run.is_hole()) continue;
    counter.Add(run);
    figures_.free_blocks -= std::min(figures_.free_blocks, run.length);
    if (used_clusters_.CountSetBits(run.lcn, run.lcn + run.length) != 0) {
      throw CorruptRunList(Here());
    }
    if (purpose == Purpose::kBadClusters) {
      figures_.bad_blocks += run.length;
      continue;
    }
    if (purpose == Purpose::kLogFile) {
      figures_.journal_blocks += run.length;
      if (!KeepsAll(options_.kept_files)) continue;  // it will be wiped
    }
    used_clusters_.SetRange(run.lcn, run.lcn + run.length, true);
    if (purpose == Purpose::kStructure) {
      bitmaps_.metadata.SetRange(run.lcn, run.lcn + run.length, true);
    }
    if (options_.chunk_clusters >= 2) MarkChunks(run);
  }
  if (!runs.ok() || runs.vcn() != attribute.end_vcn()) throw CorruptFileRecord(Here());
  if (purpose != Purpose::kContents && purpose != Purpose::kStructure) return;
  counter.AddTo(figures_.ntfs);
}

// A run begins a chunk, and where the file's next chunk begins inside it, that too.
void FileHash::MarkChunks(const ntfs::Run& run) {
  const uint64_t chunk = options_.chunk_clusters;
  bitmaps_.chunk_starts.Set(run.lcn);
  const uint64_t rest = chunk - run.vcn % chunk;
  if (rest < chunk && rest < run.length) bitmaps_.chunk_starts.Set(run.lcn + rest);
}

}  // namespace resizer
