// One file of an archive, opened and told apart from others by its header, never by its name alone.
//
// Failures are thrown.
#pragma once

#include <memory>
#include <optional>
#include <string>

#include "archive_media/volume_header.h"
#include "file_access/folders.h"

namespace backupmedia {

// What a volume's header must say. What is not set does not matter.
struct WantedVolume {
  uint64_t archive_id = 0;
  std::optional<uint32_t> number;
  std::optional<uint32_t> tag;

  bool Matches(const VolumeHeader& header) const;
};

struct VolumeFile {
  VolumeHeader header = {};
  std::unique_ptr<ri_file> file = nullptr;
  rio_file* writable = nullptr;  // `file`, when it was opened for writing
  bool removable = false;        // its medium may be changed for another one
  uint32_t last_read = 0;        // which of its reader's transfers that was
};

// The file of that name in `folder`, which is no union. Null when there is none or when a folder
// has the name: volumes of an archive without an extension are easily called like one.
std::unique_ptr<ri_file> OpenFileIn(rio_dir& folder, const std::u16string& name);
std::unique_ptr<rio_file> OpenFileForWritingIn(rio_dir& folder, const std::u16string& name);

// Whether what was read is at fault, and not the reading.
bool IsDamage(const Common::Error& error);

// None for another volume, and for a file that is none; when it has been one, `damage` tells.
std::optional<VolumeFile> Examine(std::unique_ptr<ri_file> file, const WantedVolume& wanted,
                                  Common::Error& damage);

}  // namespace backupmedia
