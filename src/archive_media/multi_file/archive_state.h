// Finds an archive's newest state in the files that lie in its folder. Changes none of them.
#pragma once

#include "archive_media/multi_file/reserved_data.h"
#include "archive_media/multi_file/volume_layout.h"

namespace backupmedia {

struct ArchiveState {
  VolumePlace place;
  uint64_t archive_id;
  VolumeLayout volumes;
  std::unique_ptr<ReservedData> reserved;  // belongs behind the volumes' data
  bool has_outdated_reserved_data;         // in a file that a finished change left behind
  int64_t modified_time = 0;               // of archives of kind 1; else 0
};

// `name` names one of the archive's volumes, by a path from `root`. The newest state is the one
// with the last volume table, unless reserved data was written after it. Whatever keeps the newest
// volumes from being read is thrown: an older state never stands in for them. "Already exists" when
// files in a union's other folders continue a state that the archive has left.
ArchiveState LoadArchive(rio_dir& root, std::u16string_view name);

}  // namespace backupmedia
