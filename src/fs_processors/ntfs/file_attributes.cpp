#include "fs_processors/ntfs/file_attributes.h"

#include <algorithm>
#include <cstring>

#include "fs_formats/ntfs/upcase.h"
#include "fs_processors/errors.h"
#include "kernel/rounding.h"

namespace resizer {

using ntfs::AttributeListEntry;
using ntfs::AttributeType;

namespace {

constexpr uint64_t kLargestList = uint64_t{1} << 31;
constexpr uint64_t kWriteBytes = 16 << 20;  // of a bitmap at once

}  // namespace

void CopyBitmapBytes(const Bitmap& bitmap, uint64_t first, uint8_t filler, std::span<uint8_t> to) {
  std::ranges::fill(to, filler);
  const uint64_t size = bitmap.byte_count();
  const uint64_t bytes = first < size ? std::min<uint64_t>(size - first, to.size()) : 0;
  std::copy_n(bitmap.bytes() + first, bytes, to.begin());
  if (bitmap.count() % 8 != 0 && bytes > 0 && first + bytes == size) {
    to[bytes - 1] |= filler & 0xff << bitmap.count() % 8;
  }
}

FileAttributes::FileAttributes(NtfsVolume& volume, FileRecordBuffer& base)
    : volume_(volume), base_(base) {
  if (!base_.is_base()) throw InvalidFileReference(Here());
  LoadList();
}

void FileAttributes::LoadList() {
  const std::optional<ntfs::Attribute> attribute =
      base_.record().Find(AttributeType::kAttributeList);
  if (!attribute) return;
  std::vector<uint8_t> value;
  uint32_t sectors = 0;
  if (attribute->resident()) {
    value.assign(attribute->value().begin(), attribute->value().end());
  } else {
    const std::optional<Data> data = LoadRuns(AttributeType::kAttributeList);
    if (!data || data->size == 0 || data->size > kLargestList) throw CorruptAttributeList(Here());
    sectors = DivideUp(data->size, volume_.sector_bytes());
    AlignedBuffer buffer(uint64_t{sectors} * volume_.sector_bytes());
    volume_.ReadRuns(data->runs, 0, sectors, buffer.data());
    value.assign(buffer.data(), buffer.data() + data->size);
  }
  std::optional<std::vector<AttributeListEntry>> list = ntfs::ParseAttributeList(value);
  if (!list || list->empty()) throw CorruptAttributeList(Here());
  list_ = std::move(*list);
  has_list_ = true;
  CheckList();
  const bool has_pieces =
      std::ranges::any_of(list_, [](const AttributeListEntry& entry) { return entry.first_vcn; });
  if (has_pieces) list_sectors_to_convert_ = sectors;
}

void FileAttributes::CheckList() const {
  for (const AttributeListEntry& entry : list_) {
    const uint64_t number = ntfs::RecordNumber(entry.reference);
    if (number >= volume_.record_count()) throw CorruptAttributeList(Here());
    if (number == base_.number()) base_.CheckReference(entry.reference);
  }
}

FileAttributes::Found FileAttributes::LoadEntry(const AttributeListEntry& entry) {
  FileRecordBuffer* holder = &base_;
  if (ntfs::RecordNumber(entry.reference) != base_.number()) {
    if (!extension_) extension_.emplace(volume_);
    extension_->Load(ntfs::RecordNumber(entry.reference));
    extension_->CheckReference(entry.reference);
    holder = &*extension_;
  }
  for (const ntfs::Attribute each : holder->record().attributes()) {
    if (each.type() == entry.type && each.id() == entry.id && each.first_vcn() == entry.first_vcn &&
        ntfs::NamesEqualIgnoringCase(each.name(), entry.name)) {
      return {each, holder};
    }
  }
  throw CorruptAttributeList(Here());
}

std::optional<FileAttributes::Found> FileAttributes::Find(AttributeType type,
                                                          std::u16string_view name,
                                                          uint64_t first_vcn) {
  if (!has_list_ || type == AttributeType::kAttributeList) {
    const std::optional<ntfs::Attribute> found = base_.record().Find(type, name, first_vcn);
    if (!found) return std::nullopt;
    return Found{*found, &base_};
  }
  for (const AttributeListEntry& entry : list_) {
    if (entry.type == type && entry.first_vcn == first_vcn &&
        ntfs::NamesEqualIgnoringCase(entry.name, name)) {
      return LoadEntry(entry);
    }
  }
  return std::nullopt;
}

std::optional<FileAttributes::Data> FileAttributes::LoadRuns(AttributeType type,
                                                             std::u16string_view name) {
  Data data;
  bool sound = true;
  const bool found = ForEachPiece(type, name, [&](const Found& piece) {
    if (piece.first_vcn() == 0) {
      sound = piece.flags() == 0;
      data.size = piece.data_size();
    }
    const std::optional<ntfs::RunList> runs = piece.ReadRuns(volume_.cluster_count());
    if (!runs) {
      sound = false;
      return;
    }
    for (const ntfs::Run& run : runs->runs()) {
      sound = sound && !run.is_hole();
      data.runs.Append(run.lcn, run.length);
    }
  });
  const uint64_t clusters = DivideUp(data.size, volume_.cluster_bytes());
  if (!found || !sound || clusters > data.runs.end_vcn()) return std::nullopt;
  return data;
}

std::optional<Bitmap> FileAttributes::LoadBitmap(uint64_t count, Residence residence,
                                                 AttributeType type, std::u16string_view name) {
  const uint64_t size = DivideUp(count, 8);
  // Whole bytes are taken over first; the bits behind the count are dropped then.
  Bitmap bitmap;
  if (residence == Residence::kAny) {
    const std::optional<Found> found = Find(type, name);
    if (found && found->resident()) {
      if (found->value().size() < size) return std::nullopt;
      bitmap.Init(size * 8);
      std::copy_n(found->value().begin(), size, bitmap.bytes());
      bitmap.Shrink(count);
      return bitmap;
    }
  }
  const std::optional<Data> data = LoadRuns(type, name);
  if (!data || data->size < size) return std::nullopt;
  bitmap.Init(size * 8);
  const uint64_t sector = volume_.sector_bytes();
  const uint64_t piece = std::min(kWriteBytes, DivideUp(size, sector) * sector);
  AlignedBuffer buffer(piece);
  for (uint64_t done = 0; done < size; done += piece) {
    const uint64_t bytes = std::min(piece, size - done);
    volume_.ReadRuns(data->runs, done / sector, DivideUp(bytes, sector), buffer.data());
    std::memcpy(bitmap.bytes() + done, buffer.data(), bytes);
  }
  bitmap.Shrink(count);
  return bitmap;
}

bool FileAttributes::StoreBitmap(const Bitmap& bitmap, uint8_t filler, AttributeType type,
                                 std::u16string_view name) {
  const uint64_t size = bitmap.byte_count();
  const std::optional<Found> found = Find(type, name);
  if (found && found->resident()) {
    if (found->value().size() < size) return false;
    CopyBitmapBytes(bitmap, 0, filler, found->value());
    found->holder->Save();
    return true;
  }
  const std::optional<Data> data = LoadRuns(type, name);
  if (!data || data->size < size) return false;
  const uint64_t total = data->runs.end_vcn() * volume_.cluster_bytes();
  AlignedBuffer buffer(std::min(total, kWriteBytes));
  for (uint64_t done = 0; done < total; done += buffer.size()) {
    const std::span<uint8_t> piece =
        std::span<uint8_t>(buffer).first(std::min<uint64_t>(buffer.size(), total - done));
    CopyBitmapBytes(bitmap, done, filler, piece);
    volume_.WriteRuns(data->runs, done / volume_.sector_bytes(),
                      piece.size() / volume_.sector_bytes(), piece.data());
  }
  return true;
}

std::vector<uint64_t> FileAttributes::RecordReferences() const {
  std::vector<uint64_t> references;
  for (const AttributeListEntry& entry : list_) {
    if (entry.reference != base_.reference()) references.push_back(entry.reference);
  }
  std::ranges::sort(references, {}, ntfs::RecordNumber);
  references.erase(std::ranges::unique(references).begin(), references.end());
  const bool disagree =
      std::ranges::adjacent_find(references, {}, ntfs::RecordNumber) != references.end();
  if (disagree) throw InvalidFileReference(Here());
  references.insert(references.begin(), base_.reference());
  return references;
}

}  // namespace resizer
