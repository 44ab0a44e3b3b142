// Where an archive's files lie: a folder, and the names that they have in it.
//
// A name never decides alone: a file is taken for a volume only when its header says that it is the
// one that is meant. A union of folders can hold several files of one name; all of them are looked
// at.
//
// Names are given as numbers, which ArchiveNameGenerator turns into names. Failures are thrown.
#pragma once

#include <span>
#include <string_view>
#include <vector>

#include "archive_media/multi_file/volume_file.h"
#include "archive_media/volume_names.h"

namespace backupmedia {

class VolumePlace {
 public:
  // The folder that a path leads to from `root`, with the path's last part as base name. `stays`:
  // no new files will be made there.
  VolumePlace(rio_dir& root, std::u16string_view path, bool stays = false);

  const ArchiveNameGenerator& names() const { return names_; }
  rio_dir& folder() { return *folder_; }

  // The folders that the place is made of. New files are made in the first; the others are not to
  // change.
  std::span<rio_dir* const> folders() const { return folders_; }
  rio_dir& new_files() { return *folders_.front(); }

  // Opens the volume by the name of its number or by the base name, which any volume may have.
  // None when it is not here.
  std::optional<VolumeFile> Open(const WantedVolume& wanted);
  std::optional<VolumeFile> OpenForWriting(const WantedVolume& wanted);

  // Look at one name only. The first throws when the file of that name is damaged, for the second
  // it is no volume then.
  std::optional<VolumeFile> OpenNamed(uint32_t name, const WantedVolume& wanted);
  std::optional<VolumeFile> FindNamed(uint32_t name, const WantedVolume& wanted);

  // Whatever volume has this name; in a union that of the last folder, where archives lie before
  // they grow.
  std::optional<VolumeFile> OpenAny(uint32_t name);

  // The highest number of the archive's volumes here, one of which is `named`; 0 when there is
  // none. A folder that cannot list all its files must know their names, and gets no new ones.
  uint32_t FindNewest(const VolumeHeader& named);
  // The same, when the base name is so far the name of the volume with this header. Takes the
  // volume's number off it where the other volumes' names show that it is not part of the name.
  uint32_t SettleBaseName(const VolumeHeader& named);

 private:
  std::optional<VolumeFile> LookFor(uint32_t name, const WantedVolume& wanted,
                                    Common::Error& damage);

  std::unique_ptr<rio_dir> folder_;
  ArchiveNameGenerator names_;
  std::vector<rio_dir*> folders_;
  bool stays_;
  bool removable_;
};

}  // namespace backupmedia
