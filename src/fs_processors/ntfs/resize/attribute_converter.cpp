#include "fs_processors/ntfs/resize/attribute_converter.h"

#include <algorithm>
#include <bit>

#include "fs_formats/ntfs/attribute_values.h"
#include "fs_formats/ntfs/file_name.h"
#include "fs_formats/ntfs/index.h"
#include "fs_formats/ntfs/upcase.h"
#include "fs_processors/errors.h"
#include "fs_processors/ntfs/index_reader.h"
#include "fs_processors/ntfs/index_rebuild.h"
#include "fs_processors/ntfs/resize/cluster_demand.h"

namespace resizer {

using ntfs::AttributeType;
namespace attribute_field = ntfs::attribute;
namespace system_record = ntfs::system_record;

namespace {

constexpr uint64_t BitmapBytes(uint64_t count) { return (count + 63) / 64 * 8; }

// Of a name whose file was compressed. Answers whether it said so.
bool ForgetCompression(uint8_t* name) {
  const auto& field = ntfs::file_name::kAttributes;
  const uint32_t flags = field.Get(name);
  if ((flags & ntfs::file_name::kCompressed) == 0) return false;
  field.Set(name, (flags & ~ntfs::file_name::kCompressed) | ntfs::file_name::kSparse);
  return true;
}

}  // namespace

AttributeConverter::Converted AttributeConverter::Convert(uint64_t file,
                                                          const ntfs::Attribute& attribute,
                                                          const ntfs::RunList& runs) const {
  if (attribute.resident()) {
    std::optional<Bytes> changed;
    if (attribute.type() == AttributeType::kFileName) changed = ConvertFileName(file, attribute);
    if (attribute.type() == AttributeType::kIndexRoot) changed = ConvertIndexRoot(attribute);
    if (changed) return {std::move(*changed)};
    return {Bytes(attribute.record().begin(), attribute.record().end()), false};
  }
  if (IsRemade(file, attribute)) return {Remake(file, attribute)};
  const ntfs::RunList converted =
      map_.Convert(IsExpanded(attribute) ? demand_.Expand(attribute, runs) : runs);
  Bytes record = ntfs::MakeNonResidentAttribute(attribute.type(), attribute.name(), converted,
                                                attribute.bytes());
  if (changes_cluster_size() && converted.first_vcn() == 0) ConvertSizes(record, converted);
  const bool is_mft = file == system_record::kMft && attribute.type() == AttributeType::kData;
  if (is_mft && converted.first_vcn() == 0) {
    const uint64_t size = remade_.record_count * target_.RecordBytes();
    attribute_field::kDataSize.Set(record.data(), size);
    attribute_field::kInitializedSize.Set(record.data(), size);
  }
  return {std::move(record), is_mft || changes_cluster_size() || converted.runs() != runs.runs()};
}

// The sizes of the first piece. In bytes they change with larger clusters and expanded data.
void AttributeConverter::ConvertSizes(Bytes& record, const ntfs::RunList& runs) const {
  using namespace attribute_field;
  uint8_t* bytes = record.data();
  const uint16_t flags = kFlags.Get(bytes);
  const bool was_compressed = flags & kCompressionMask;
  kCompressionUnit.Set(bytes, 0);
  // What were holes stays so.
  if (was_compressed) kFlags.Set(bytes, (flags & ~kCompressionMask) | kSparse);
  if (ratio_.target == 1 && !was_compressed) return;
  kAllocatedSize.Set(bytes, runs.end_vcn() * target_.ClusterBytes());
  if (flags & kHasHoles) {
    kCompressedSize.Set(bytes, runs.AllocatedClusters() * target_.ClusterBytes());
  }
}

std::vector<uint8_t> AttributeConverter::Remake(uint64_t file,
                                                const ntfs::Attribute& attribute) const {
  using namespace attribute_field;
  ntfs::RunList runs;
  uint64_t size = 0;
  uint64_t initialized = 0;
  if (file == system_record::kBadClusters) {
    runs.Append(ntfs::kHole, target_.ClusterCount());
    size = target_.ClusterCount() * target_.ClusterBytes();
  } else if (file == system_record::kMft) {
    runs = remade_.record_bitmap;
    initialized = size = BitmapBytes(remade_.record_count);
  } else if (file == system_record::kBitmap) {
    runs = remade_.cluster_bitmap;
    initialized = size = BitmapBytes(target_.ClusterCount());
  } else {
    runs = remade_.log_file;
    initialized = size = runs.end_vcn() * target_.ClusterBytes();
  }
  Bytes record = ntfs::MakeNonResidentAttribute(attribute.type(), attribute.name(), runs);
  kAllocatedSize.Set(record.data(), runs.end_vcn() * target_.ClusterBytes());
  kDataSize.Set(record.data(), size);
  kInitializedSize.Set(record.data(), initialized);
  return record;
}

// The names of the new files tell their sizes, and those of others whether they are compressed.
std::optional<std::vector<uint8_t>> AttributeConverter::ConvertFileName(
    uint64_t file, const ntfs::Attribute& attribute) const {
  const ntfs::RunList* runs = file == system_record::kLogFile  ? &remade_.log_file
                              : file == system_record::kBitmap ? &remade_.cluster_bitmap
                                                               : nullptr;
  const bool is_expanded = demand_.expanded_files().Contains(file);
  if (!runs && !is_expanded) return std::nullopt;
  if (attribute.value().size() < ntfs::file_name::kName) throw CorruptFileRecord(Here());
  Bytes record(attribute.record().begin(), attribute.record().end());
  uint8_t* value = ntfs::Attribute(record.data()).value().data();
  if (!runs) return ForgetCompression(value) ? std::optional(std::move(record)) : std::nullopt;
  const uint64_t allocated = runs->end_vcn() * target_.ClusterBytes();
  ntfs::file_name::kAllocatedSize.Set(value, allocated);
  ntfs::file_name::kDataSize.Set(
      value, file == system_record::kLogFile ? allocated : BitmapBytes(target_.ClusterCount()));
  return record;
}

std::optional<std::vector<uint8_t>> AttributeConverter::ConvertIndexRoot(
    const ntfs::Attribute& attribute) const {
  const IndexShape shape = CheckIndexRoot(source_, attribute);
  std::optional<Bytes> record;
  const bool is_folder = ntfs::NamesEqualIgnoringCase(attribute.name(), ntfs::kFolderIndex);
  if (!KeepsAll(kept_files_) && shape.children == 0 && is_folder) {
    if (const auto value = RemoveFromRoot(source_, attribute, kept_files_)) {
      record = ntfs::MakeResidentAttribute(attribute.type(), attribute.name(), *value);
    }
  }
  if (is_folder && demand_.expanded_files().count() != 0) {
    Bytes followed = record ? *record : Bytes(attribute.record().begin(), attribute.record().end());
    if (FollowExpansion(NodeOfRoot(ntfs::Attribute(followed.data())), demand_.expanded_files())) {
      record = std::move(followed);
    }
  }
  const uint32_t vcns = ntfs::RecordVcns(shape.record_bytes, target_.ClusterBytes());
  if (vcns == shape.record_vcns) return record;
  if (!record) record.emplace(attribute.record().begin(), attribute.record().end());
  const ntfs::Attribute root(record->data());
  ntfs::index_root::kRecordVcns.Set(root.value().data(), vcns);
  if (shape.children > 0) {
    ConvertChildren(NodeOfRoot(root), shape.record_vcns, vcns);
  }
  return record;
}

void FollowCompression(const ntfs::Attribute& information, const ntfs::Attribute& data) {
  const auto& field = ntfs::standard_information::kAttributes;
  if (information.value().size() < ntfs::standard_information::kShortSize) return;
  uint8_t* value = information.value().data();
  const uint32_t flags = field.Get(value);
  const bool is_compressed = data.flags() & attribute_field::kCompressionMask;
  if ((flags & ntfs::file_name::kCompressed) == 0 || data.resident() || is_compressed) return;
  const uint32_t sparse = data.flags() & attribute_field::kSparse ? ntfs::file_name::kSparse : 0;
  field.Set(value, (flags & ~ntfs::file_name::kCompressed) | sparse);
}

bool FollowExpansion(uint8_t* node, const Bitmap& expanded) {
  bool changed = false;
  for (ntfs::IndexEntry entry = ntfs::FirstEntry(node); !entry.is_last(); entry = entry.next()) {
    if (!expanded.Contains(ntfs::RecordNumber(entry.reference())) ||
        !ntfs::IsSoundFileName(entry.key())) {
      continue;
    }
    changed |= ForgetCompression(entry.bytes() + ntfs::index_entry::kKey);
  }
  return changed;
}

}  // namespace resizer
