// Rewrites the file records of a volume for its copy. A first pass over the source finds out what
// will change and whether everything fits; the second, when all data is in its place, changes the
// records in the target, which still are those of the source.
#pragma once

#include "fs_processors/ntfs/ntfs_maps.h"
#include "fs_processors/ntfs/resize/file_layout.h"

namespace resizer {

class RecordPass {
 public:
  // `used_records` are those that the target will have; it loses and gains some.
  RecordPass(NtfsVolume& source, const ntfs::BootSector& target,
             const AttributeConverter& converter, const ClusterMap& map,
             ClusterPlacement& placement, Bitmap& used_records);

  // FullCopyingRequired: something has no room.
  void Prepare();
  uint64_t records_to_write() const { return to_convert_.CountSetBits() + pending_.records.size(); }
  uint64_t clusters_to_write() const;  // of attribute lists

  void Write(NtfsVolume& target);

  // Files with an index that has to be converted or cleaned in the target.
  const Bitmap& indexes_to_change() const { return indexes_to_change_; }
  const NtfsSystemFiles& special() const { return special_; }

 private:
  enum class Outcome { kUnchanged, kChanged, kNoRoom };
  Outcome Convert(FileRecordBuffer& record) const;
  Outcome ConvertList(const ntfs::Attribute& list) const;
  void NoteIndexes(const FileRecordBuffer& record);
  bool IsLeftOut(const FileRecordBuffer& record) const;

  NtfsVolume& source_;
  const AttributeConverter& converter_;
  const Bitmap old_records_;  // in use in the source
  PendingFiles pending_;
  FileLayout layout_;
  Bitmap to_convert_;
  Bitmap indexes_to_change_;
  NtfsSystemFiles special_;
};

}  // namespace resizer
