#include "fs_processors/ntfs/index_reader.h"

#include "fs_formats/ntfs/file_name.h"
#include "fs_processors/errors.h"

namespace resizer {

using ntfs::AttributeType;

IndexShape CheckIndexRoot(const NtfsVolume& volume, const ntfs::Attribute& root) {
  namespace index_root = ntfs::index_root;
  if (root.type() != AttributeType::kIndexRoot) {
    ThrowInternalError(Here(), "Internal error: not index root");
  }
  if (!root.resident() || root.value().size() < 32) throw CorruptIndex(Here());
  IndexShape shape;
  shape.record_bytes = index_root::kRecordSize.Get(root.value().data());
  shape.record_vcns = index_root::kRecordVcns.Get(root.value().data());
  if (shape.record_bytes % volume.sector_bytes() != 0 ||
      !ntfs::IsValidClusterFactor(shape.record_bytes / volume.sector_bytes()) ||
      shape.record_vcns != ntfs::RecordVcns(shape.record_bytes, volume.cluster_bytes())) {
    throw CorruptIndex(Here());
  }
  const std::optional<uint32_t> children =
      ntfs::CountChildren(root.value().subspan(index_root::kNode), shape.record_vcns);
  if (!children) throw CorruptIndex(Here());
  shape.children = *children;
  return shape;
}

void ConvertChildren(uint8_t* node, uint32_t old_record_vcns, uint32_t new_record_vcns) {
  for (ntfs::IndexEntry entry = ntfs::FirstEntry(node);; entry = entry.next()) {
    if (entry.has_child()) entry.set_child(entry.child() / old_record_vcns * new_record_vcns);
    if (entry.is_last()) return;
  }
}

uint32_t CheckIndexRecord(std::span<uint8_t> record, uint64_t vcn, uint32_t record_vcns) {
  if (!ntfs::UnprotectIndexRecord(record, vcn)) throw CorruptIndex(Here());
  const std::optional<uint32_t> children =
      ntfs::CountChildren(record.subspan(ntfs::index_record::kNode), record_vcns);
  if (!children) throw CorruptIndex(Here());
  return *children;
}

IndexRecords LoadIndexRecords(FileAttributes& file, std::u16string_view name,
                              const IndexShape& shape) {
  std::optional<FileAttributes::Data> data = file.LoadRuns(AttributeType::kIndexAllocation, name);
  if (!data || data->size == 0 || data->size % shape.record_bytes != 0) throw CorruptIndex(Here());
  std::optional<Bitmap> in_use =
      file.LoadBitmap(data->size / shape.record_bytes, FileAttributes::Residence::kAny,
                      AttributeType::kBitmap, name);
  if (!in_use || in_use->CountSetBits() == 0) throw CorruptIndex(Here());
  return {std::move(data->runs), std::move(*in_use)};
}

namespace {

void VisitNode(IndexVisitor& visitor, uint8_t* node) {
  for (ntfs::IndexEntry entry = ntfs::FirstEntry(node);; entry = entry.next()) {
    visitor.Visit(entry);
    if (entry.is_last()) return;
  }
}

}  // namespace

void CheckFolderEntry(const NtfsVolume& volume, const FileRecordBuffer& folder,
                      ntfs::IndexEntry entry) {
  if (!ntfs::IsSoundFileName(entry.key()) ||
      ntfs::RecordNumber(entry.reference()) >= volume.record_count()) {
    throw CorruptIndex(Here());
  }
  folder.CheckReference(ntfs::file_name::kParent.Get(entry.key().data()));
}

void TraverseIndex(FileAttributes& file, std::u16string_view name, IndexVisitor& visitor) {
  const std::optional<FileAttributes::Found> root = file.Find(AttributeType::kIndexRoot, name);
  if (!root) throw CorruptIndex(Here());
  const IndexShape shape = CheckIndexRoot(file.volume(), *root);
  VisitNode(visitor, NodeOfRoot(*root));
  if (shape.children == 0) return;

  const IndexRecords records = LoadIndexRecords(file, name, shape);
  ForEachIndexRecord(file.volume(), records, shape, [&](uint64_t i, std::span<uint8_t> record) {
    CheckIndexRecord(record, i * shape.record_vcns, shape.record_vcns);
    VisitNode(visitor, record.data() + ntfs::index_record::kNode);
  });
}

}  // namespace resizer
