// The attributes of one file, in whichever of its file records they lie.
//
// The file's base record stays loaded in its buffer meanwhile. Other records are loaded when an
// attribute in them is asked for, one at a time: a found attribute is valid until the next one is.
#pragma once

#include <cstdint>
#include <optional>
#include <string_view>
#include <vector>

#include "fs_formats/ntfs/attribute_list.h"
#include "fs_processors/ntfs/file_record_buffer.h"

namespace resizer {

// Part of a bitmap as it is stored, from its byte `first` on. What lies behind its last bit takes
// the bits of `filler`.
void CopyBitmapBytes(const Bitmap& bitmap, uint64_t first, uint8_t filler, std::span<uint8_t> to);

class FileAttributes {
 public:
  struct Found : ntfs::Attribute {
    FileRecordBuffer* holder;  // of the record that it lies in
  };

  // Reads the attribute list, if there is one. `base` holds the first record of a file.
  FileAttributes(NtfsVolume& volume, FileRecordBuffer& base);

  // The piece that begins at `first_vcn`. Names match whatever their case.
  std::optional<Found> Find(ntfs::AttributeType type, std::u16string_view name = {},
                            uint64_t first_vcn = 0);

  // Calls `visit` with each attribute record of a type.
  template <typename Visitor>
  void ForEach(ntfs::AttributeType type, Visitor visit);

  // Calls `visit` with the pieces of an attribute that is not resident, in their order. False when
  // there is none, or a piece is resident.
  template <typename Visitor>
  bool ForEachPiece(ntfs::AttributeType type, std::u16string_view name, Visitor visit);

  // Where the value of a plain attribute lies. Nothing when there is none, when it is resident,
  // compressed, encrypted or sparse, and when its runs do not hold its data.
  struct Data {
    ntfs::RunList runs;
    uint64_t size = 0;  // bytes
  };
  std::optional<Data> LoadRuns(ntfs::AttributeType type, std::u16string_view name = {});
  // A bitmap that is the value of an attribute; nothing when that is too short, too.
  enum class Residence { kOnDisk, kAny };
  std::optional<Bitmap> LoadBitmap(uint64_t count, Residence residence, ntfs::AttributeType type,
                                   std::u16string_view name = {});
  // The reverse. Bits behind the last one, and whatever else the attribute has room for, take those
  // of `filler`. False, and nothing is written, when it has no room for the bitmap.
  [[nodiscard]] bool StoreBitmap(const Bitmap& bitmap, uint8_t filler, ntfs::AttributeType type,
                                 std::u16string_view name = {});

  NtfsVolume& volume() { return volume_; }
  FileRecordBuffer& base() const { return base_; }
  bool has_list() const { return has_list_; }
  const std::vector<ntfs::AttributeListEntry>& list() const { return list_; }
  // Sectors of a list that lies outside the record and must change with the size of clusters.
  uint32_t list_sectors_to_convert() const { return list_sectors_to_convert_; }
  // The file's records, the base first, the others by their numbers. InvalidFileReference when two
  // entries disagree about one.
  std::vector<uint64_t> RecordReferences() const;

 private:
  void LoadList();
  void CheckList() const;
  Found LoadEntry(const ntfs::AttributeListEntry& entry);

  NtfsVolume& volume_;
  FileRecordBuffer& base_;
  std::optional<FileRecordBuffer> extension_;
  bool has_list_ = false;
  std::vector<ntfs::AttributeListEntry> list_;
  uint32_t list_sectors_to_convert_ = 0;
};

template <typename Visitor>
void FileAttributes::ForEach(ntfs::AttributeType type, Visitor visit) {
  if (has_list_ && type != ntfs::AttributeType::kAttributeList) {
    for (const ntfs::AttributeListEntry& entry : list_) {
      if (entry.type == type) visit(LoadEntry(entry));
    }
    return;
  }
  for (const ntfs::Attribute each : base_.record().attributes()) {
    if (each.type() == type) visit(Found{each, &base_});
  }
}

template <typename Visitor>
bool FileAttributes::ForEachPiece(ntfs::AttributeType type, std::u16string_view name,
                                  Visitor visit) {
  std::optional<Found> piece = Find(type, name);
  if (!piece) return false;
  while (piece) {
    if (piece->resident()) return false;
    const uint64_t next = piece->end_vcn();
    const bool is_empty = next <= piece->first_vcn();
    visit(*piece);
    if (is_empty) break;
    piece = Find(type, name, next);
  }
  return true;
}

}  // namespace resizer
