// Reads the indexes of a file: the names in a folder, and the two that find files by their object
// identifier and their reparse tag. A damaged index is a CorruptIndex.
#pragma once

#include <cstdint>
#include <string_view>

#include "fs_formats/ntfs/index.h"
#include "fs_processors/ntfs/file_attributes.h"

namespace resizer {

// The figures in an index's root, which were checked.
struct IndexShape {
  uint32_t record_bytes = 0;
  uint32_t record_vcns = 0;  // record i has the number i * record_vcns
  uint32_t children = 0;     // of the root; 0: the index has no records
};
IndexShape CheckIndexRoot(const NtfsVolume& volume, const ntfs::Attribute& root);

inline uint8_t* NodeOfRoot(const ntfs::Attribute& root) {
  return root.value().data() + ntfs::index_root::kNode;
}

// Renumbers the children that a node names, when clusters get another size.
void ConvertChildren(uint8_t* node, uint32_t old_record_vcns, uint32_t new_record_vcns);

// Removes the update sequence of a record that was read, and checks it; how many children it has.
uint32_t CheckIndexRecord(std::span<uint8_t> record, uint64_t vcn, uint32_t record_vcns);

// Where the records of an index lie and which are in use, at least one.
struct IndexRecords {
  ntfs::RunList runs;
  Bitmap in_use;  // one bit for each record there is room for

  uint64_t count() const { return in_use.count(); }
};
IndexRecords LoadIndexRecords(FileAttributes& file, std::u16string_view name,
                              const IndexShape& shape);

// Reads many records at once: calls `visit` with each one in use and its position, in their order.
template <typename Visitor>
void ForEachIndexRecord(NtfsVolume& volume, const IndexRecords& records, const IndexShape& shape,
                        Visitor visit) {
  constexpr uint64_t kBatchBytes = 256 << 10;
  const uint64_t sectors = shape.record_bytes / volume.sector_bytes();
  const uint64_t batch = std::max<uint64_t>(1, kBatchBytes / shape.record_bytes);
  AlignedBuffer buffer(std::min(batch, records.in_use.CountSetBits()) * shape.record_bytes);
  for (uint64_t position = 0;;) {
    const BitRun found = records.in_use.FindSetRun(position);
    if (found.length() == 0) return;
    const BitRun run{found.from, std::min(found.to, found.from + batch)};
    volume.ReadRuns(records.runs, run.from * sectors, run.length() * sectors, buffer.data());
    for (uint64_t i = run.from; i < run.to; ++i) {
      visit(i, std::span<uint8_t>(buffer).subspan((i - run.from) * shape.record_bytes,
                                                  shape.record_bytes));
    }
    position = run.to;
  }
}

// What a traversal hands its entries to.
class IndexVisitor {
 public:
  virtual ~IndexVisitor() = default;
  // Every entry as it is stored, those without a key too; valid during the call.
  virtual void Visit(ntfs::IndexEntry entry) = 0;
};

// For visitors of a folder's names: CorruptIndex when the entry's key is no name or the file cannot
// be; InvalidFileReference when the name belongs to another folder than `folder`.
void CheckFolderEntry(const NtfsVolume& volume, const FileRecordBuffer& folder,
                      ntfs::IndexEntry entry);

// The root's entries come first. An index that the file does not have is a CorruptIndex.
void TraverseIndex(FileAttributes& file, std::u16string_view name, IndexVisitor& visitor);

}  // namespace resizer
