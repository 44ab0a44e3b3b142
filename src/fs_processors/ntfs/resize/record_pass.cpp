/*
 * Decides for each used file record whether it is freed, converted where it is or laid out anew,
 * and later carries this out in the target. Prepare tries the conversion on images from the source
 * and notes the outcome in `to_convert_` or, through FileLayout, in `pending_`. Write repeats the
 * conversion on the target's records, then stores the pending records and attribute lists. Prepare
 * has to come first, and the records must not change in between, as Write expects the same
 * outcome.
 */
#include "fs_processors/ntfs/resize/record_pass.h"

#include <algorithm>
#include <cstring>

#include "fs_formats/ntfs/index.h"
#include "fs_formats/ntfs/update_sequence.h"
#include "fs_processors/errors.h"
#include "fs_processors/ntfs/exclusions.h"
#include "fs_processors/ntfs/index_reader.h"
#include "fs_processors/ntfs/lost_names.h"
#include "fs_processors/ntfs/resize/cluster_demand.h"

namespace resizer {

using ntfs::AttributeType;

// `layout_` keeps a reference to `pending_`, which is therefore declared before it.
RecordPass::RecordPass(NtfsVolume& source, const ntfs::BootSector& target,
                       const AttributeConverter& converter, const ClusterMap& map,
                       ClusterPlacement& placement, Bitmap& used_records)
    : source_(source),
      converter_(converter),
      old_records_(LoadUsedRecords(source)),
      layout_(source, target, converter, map, placement, used_records, pending_),
      to_convert_(source.record_count()),
      indexes_to_change_(source.record_count()) {}

// Goes by the base record, so that the further records of a file share its fate.
bool RecordPass::IsLeftOut(const FileRecordBuffer& record) const {
  return !IsKept(converter_.kept_files(), record.base_number());
}

void RecordPass::Prepare() {
  FileRecordBuffer record(source_);
  FileRecordReader(source_).ForEach(old_records_, [&](uint64_t number, std::span<uint8_t> image) {
    record.LoadFrom(number, image);
    if (IsLeftOut(record)) {
      to_convert_.Set(number);
      return;
    }
    NoteIndexes(record);
    // An earlier record of the same file may have caused the whole file to be laid out, this
    // record included.
    if (pending_.records.contains(number)) return;
    const uint64_t base = record.base_number();
    const Outcome outcome = Convert(record);
    if (outcome == Outcome::kChanged) to_convert_.Set(number);
    if (outcome != Outcome::kNoRoom) return;
    layout_.LayOut(base);
    // LayOut handles the records that the base file knows of. One that names this base but is not
    // among them has no new image.
    if (!pending_.records.contains(number)) throw CorruptAttributeList(Here());
  });
  // A record may have been marked before a later one of its file had no room. Left in both sets,
  // it would be converted and then written again from `pending_`.
  for (const auto& [number, image] : pending_.records) to_convert_.Clear(number);
}

void RecordPass::NoteIndexes(const FileRecordBuffer& record) {
  for (const ntfs::Attribute each : record.record().attributes()) {
    if (each.type() == AttributeType::kFileName && !KeepsAll(converter_.kept_files())) {
      special_.Note(CheckFileName(source_, each), record.base_number());
    }
    if (each.type() != AttributeType::kIndexRoot) continue;
    const IndexShape shape = CheckIndexRoot(source_, each);
    const bool is_large = shape.children > 0;
    if (is_large && (converter_.changes_cluster_size() || !KeepsAll(converter_.kept_files()))) {
      indexes_to_change_.Set(record.base_number());
    }
  }
  // Comes after the loop, which may just have noted this very file as one of the two.
  for (const uint64_t number : {special_.object_ids, special_.reparse_points}) {
    if (number == record.base_number()) indexes_to_change_.Set(number);
  }
}

// Changes the record in the buffer, for Prepare as a trial and for Write in earnest. After kNoRoom
// the buffer may be half changed and must not be written; LayOut starts again from the source.
RecordPass::Outcome RecordPass::Convert(FileRecordBuffer& buffer) const {
  const ntfs::FileRecord record = buffer.record();
  const uint64_t file = buffer.base_number();
  const bool larger = converter_.ratio().target > 1;
  if (larger && !buffer.is_base()) return Outcome::kNoRoom;  // its pieces have to be put together
  const bool in_pieces = !buffer.is_base() || record.Find(AttributeType::kAttributeList);
  // Dropping a name would also change the attribute list, which may lie in another record.
  if (in_pieces && FindLostName(record, converter_.kept_files())) return Outcome::kNoRoom;
  bool changed = RemoveLostNames(record, converter_.kept_files());
  for (const ntfs::Attribute each : record.attributes()) {
    if (each.type() == AttributeType::kAttributeList && converter_.changes_cluster_size()) {
      const Outcome outcome = ConvertList(each);
      if (outcome == Outcome::kNoRoom) return outcome;
      changed = true;
      continue;
    }
    if (in_pieces && converter_.IsExpanded(each)) return Outcome::kNoRoom;
    ntfs::RunList runs;
    if (!each.resident()) {
      // What is made anew needs the whole run list, but a later piece holds just a part of it.
      if (IsRemade(file, each) && each.first_vcn() != 0) return Outcome::kNoRoom;
      std::optional<ntfs::RunList> read = each.ReadRuns(source_.cluster_count());
      if (!read) throw CorruptRunList(Here());
      runs = std::move(*read);
    }
    const auto [converted, is_changed] = converter_.Convert(file, each, runs);
    if (!is_changed) continue;
    // The converted attribute brings its own header, so the old id is kept and put back after the
    // copy; attribute lists refer to it.
    const uint16_t id = each.id();
    if (!record.Resize(each, converted.size())) return Outcome::kNoRoom;
    std::ranges::copy(converted, each.bytes());
    ntfs::attribute::kId.Set(each.bytes(), id);
    changed = true;
  }
  const auto information = record.Find(AttributeType::kStandardInformation);
  const auto data = record.Find(AttributeType::kData);
  if (changed && information && data) FollowCompression(*information, *data);
  return changed ? Outcome::kChanged : Outcome::kUnchanged;
}

// Smaller clusters only change the numbers in a list.
RecordPass::Outcome RecordPass::ConvertList(const ntfs::Attribute& list) const {
  if (converter_.ratio().target > 1 || !list.resident()) return Outcome::kNoRoom;
  std::optional<std::vector<ntfs::AttributeListEntry>> entries =
      ntfs::ParseAttributeList(list.value());
  if (!entries) throw CorruptAttributeList(Here());
  // With 8 clusters of the target to one of the source, VCN 10 becomes 80.
  for (ntfs::AttributeListEntry& entry : *entries) entry.first_vcn *= converter_.ratio().source;
  const std::vector<uint8_t> value = ntfs::MakeAttributeList(*entries);
  // The value is overwritten in its place, which requires the same length.
  if (value.size() != list.value().size()) return Outcome::kNoRoom;
  std::ranges::copy(value, list.value().begin());
  return Outcome::kChanged;
}

uint64_t RecordPass::clusters_to_write() const {
  uint64_t clusters = 0;
  for (const PendingFiles::Contents& list : pending_.attribute_lists) {
    clusters += list.runs.end_vcn();
  }
  return clusters;
}

void RecordPass::Write(NtfsVolume& target) {
  FileRecordBuffer record(target);
  FileRecordReader(target).Change(to_convert_, [&](uint64_t number, std::span<uint8_t> image) {
    record.LoadFrom(number, image);
    if (IsLeftOut(record)) {
      FreeRecord(record.record());
    } else if (Convert(record) != Outcome::kChanged) {
      // Prepare marked this record because the same conversion changed it, so another outcome
      // means that the record is no longer the same.
      ThrowInternalError(Here(), "Internal error: file record changed meanwhile");
    }
    record.Seal();
    return true;
  });

  AlignedBuffer buffer(target.record_bytes());
  // These records were taken out of `to_convert_`, so the pass above has not touched them. The
  // images get their update sequences in the buffer, and those in `pending_` stay as they are.
  for (const auto& [number, image] : pending_.records) {
    std::ranges::copy(image, buffer.data());
    ntfs::AddUpdateSequence(buffer);
    target.WriteRecords(number, 1, buffer.data());
  }
  for (const PendingFiles::Contents& list : pending_.attribute_lists) {
    // Whole clusters are written, counted in sectors: a list of 5000 bytes in 2 clusters of 4096
    // makes 8192 bytes, or 16 sectors of 512.
    AlignedBuffer contents(list.runs.end_vcn() * target.cluster_bytes());
    std::ranges::copy(list.bytes, contents.data());
    target.WriteRuns(list.runs, 0, contents.size() / target.sector_bytes(), contents.data());
  }
}

}  // namespace resizer
