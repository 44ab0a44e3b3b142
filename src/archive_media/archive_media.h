// Opening archives: one stream over the numbered volume files of an archive, or over its one
// container file.
//
// A name may hold a path, absolute or from the given folder on. Nothing here throws. After a
// failure `archive` is null. The streams keep folders of their own; the given one may go.
#pragma once

#include <cstdint>
#include <memory>
#include <string_view>

#include "archive_media/archive_callback.h"
#include "file_access/folders.h"

struct ArchiveSummary {
  enum class Status : uint32_t {
    kInnerVolume = 0,
    kLastVolume = 1,  // it ends with the table of all volumes
    kContainer = 2,   // the one file of a container archive
  };

  uint32_t kind = 0;  // of the volume header: 3 at present; 1 and 2 are older
  uint32_t volume_number = 0;
  uint64_t archive_id = 0;
  uint32_t tag = 0;
  Status status = Status::kInnerVolume;
  int64_t modified_time = 0;  // milliseconds since 1970-01-01 UTC; 0 when the folder cannot tell
};

// Tells what an archive file is. `summary` changes only on success.
Common::Error OpenArchiveVolume(ri_dir& folder, std::u16string_view name, ArchiveSummary& summary);

// Opens a container archive for reading. `exclusive` keeps writers of the file out; without it,
// readers and one writer share the file.
Common::Error CreateContainerArchive(ri_dir& folder, std::u16string_view name,
                                     std::unique_ptr<ArchiveCallback> callback, bool exclusive,
                                     std::unique_ptr<ri_file>& archive);

// Opens an archive of volume files for reading at any position and for writing behind what it
// holds. `name` names one of its volumes. No volume file grows beyond `volume_size_limit` bytes;
// new data starts a new one, or, with `reopen_last_append`, goes on in the volumes that were added
// last. What an interrupted change kept beside the volumes is taken up at once.
Common::Error CreateArchiveWriter(rio_dir& folder, std::u16string_view name,
                                  std::unique_ptr<ArchiveCallback> callback,
                                  int64_t volume_size_limit, bool reopen_last_append,
                                  std::unique_ptr<rio_file>& archive);
