/*
 * Strips names whose folder is not kept from a file that is, and lowers its link count by as many.
 * Both ways share IsLostName as their test: a file of one record is edited in memory only, while
 * one with an attribute list is edited across its records and saved here. In that second case the
 * records that held names are saved first, then the shorter list is stored, and the base record
 * with its new count comes last.
 */
#include "fs_processors/ntfs/lost_names.h"

#include <algorithm>

#include "fs_formats/ntfs/file_name.h"
#include "fs_processors/errors.h"
#include "fs_processors/file_filter.h"
#include "fs_processors/ntfs/exclusions.h"
#include "kernel/rounding.h"

namespace resizer {

using ntfs::AttributeListEntry;
using ntfs::AttributeType;

namespace {

// A list outside the record keeps its clusters and only its sizes shrink. They change in the base
// record's memory, so the caller must save that record afterwards.
void StoreShorterList(FileAttributes& file, const std::vector<AttributeListEntry>& list) {
  const std::vector<uint8_t> value = ntfs::MakeAttributeList(list);
  const ntfs::FileRecord base = file.base().record();
  const ntfs::Attribute attribute = *base.Find(AttributeType::kAttributeList);
  if (attribute.resident()) {
    if (!base.SetValue(attribute, value)) throw CorruptAttributeList(Here());
    return;
  }
  NtfsVolume& volume = file.volume();
  const auto old_list = file.LoadRuns(AttributeType::kAttributeList);
  if (!old_list || value.size() > old_list->size) throw CorruptAttributeList(Here());
  const uint64_t sectors = DivideUp(value.size(), volume.sector_bytes());
  AlignedBuffer buffer(sectors * volume.sector_bytes());
  std::ranges::copy(value, buffer.data());
  volume.WriteRuns(old_list->runs, 0, sectors, buffer.data());
  ntfs::attribute::kDataSize.Set(attribute.bytes(), value.size());
  ntfs::attribute::kInitializedSize.Set(attribute.bytes(), value.size());
}

}  // namespace

bool IsLostName(const ntfs::Attribute& attribute, const Bitmap& kept_files) {
  // The order matters: the parent may only be read from a value that is resident and sound.
  if (attribute.type() != AttributeType::kFileName || !attribute.resident() ||
      !ntfs::IsSoundFileName(attribute.value())) {
    return false;
  }
  const uint64_t parent = ntfs::file_name::kParent.Get(attribute.value().data());
  return !IsKept(kept_files, ntfs::RecordNumber(parent));
}

std::optional<ntfs::Attribute> FindLostName(const ntfs::FileRecord& record,
                                            const Bitmap& kept_files) {
  for (const ntfs::Attribute each : record.attributes()) {
    if (IsLostName(each, kept_files)) return each;
  }
  return std::nullopt;
}

void TakeBackLinks(const ntfs::FileRecord& base, size_t count) {
  const auto& field = ntfs::file_record::kLinkCount;
  const uint16_t links = field.Get(base.bytes().data());
  // Taking at most what is there keeps the count from wrapping: 2 links less 3 names give 0, not
  // 65535.
  field.Set(base.bytes().data(), links - std::min<size_t>(links, count));
}

bool RemoveLostNames(const ntfs::FileRecord& record, const Bitmap& kept_files) {
  size_t count = 0;
  // Each removal changes the record under the iteration, so the search starts over until nothing
  // is found.
  for (; const auto name = FindLostName(record, kept_files); ++count) record.Remove(*name);
  TakeBackLinks(record, count);
  return count > 0;
}

void RemoveLostNames(FileAttributes& file, const Bitmap& kept_files, Bitmap& used_records) {
  std::vector<AttributeListEntry> lost;
  file.ForEach(AttributeType::kFileName, [&](const FileAttributes::Found& name) {
    if (!IsLostName(name, kept_files)) return;
    FileRecordBuffer& holder = *name.holder;
    // Noted before the removal, which changes the bytes that `name` is read from.
    lost.push_back({name.type(), name.name(), 0, holder.reference(), name.id()});
    const ntfs::FileRecord record = holder.record();
    record.Remove(name);
    // With the end mark as first attribute the record is empty. It is freed before the save below,
    // so that its new state reaches the disk.
    if ((*record.attributes().begin()).type() == AttributeType::kEnd) {
      FreeRecord(record);
      used_records.Clear(holder.number());
    }
    holder.Save();
  });
  std::vector<AttributeListEntry> left = file.list();
  std::erase_if(left, [&](const AttributeListEntry& entry) {
    return std::ranges::find(lost, entry) != lost.end();
  });
  StoreShorterList(file, left);
  TakeBackLinks(file.base().record(), lost.size());
  file.base().Save();
}

}  // namespace resizer
