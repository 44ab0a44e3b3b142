// Where an archive's files lie: a folder, and the names that they have in it.
//
// A name never decides alone. A file is taken for a volume, replaced or deleted only when its
// header says that it is the one that is meant. A union of folders can hold several files of one
// name; all of them are looked at.
//
// Names are given as numbers, which ArchiveNameGenerator turns into names. Failures are thrown.
#pragma once

#include <array>
#include <memory>
#include <optional>
#include <string_view>

#include "archive_media/volume_header.h"
#include "archive_media/volume_names.h"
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
};

// Stands behind the header of a volume that is still growing. A volume without a table is one that
// an interrupted change left only when it has this mark; otherwise it belongs to an archive whose
// last volumes are elsewhere, and is never replaced.
inline constexpr std::array<uint8_t, 8> kGrowingMark = {'g', 'r', 'o', 'w', 'i', 'n', 'g', '!'};

class VolumePlace {
 public:
  // The folder that a path leads to from `root`, with the path's last part as base name.
  VolumePlace(rio_dir& root, std::u16string_view path);

  const ArchiveNameGenerator& names() const { return names_; }
  rio_dir& folder() { return *folder_; }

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

  // The highest number of the archive's volumes here; 0 when there is none.
  uint32_t FindNewest(uint64_t archive_id);
  // The same, when the base name is so far the name of the volume with this header. Takes the
  // volume's number off it where the other volumes' names show that it is not part of the name.
  uint32_t SettleBaseName(const VolumeHeader& named);

  // Lets a new file have a name. What an unfinished change of this archive left there goes; for
  // anything else "already exists" is thrown.
  void MakeRoom(uint32_t name, const WantedVolume& own);

  // Deletes the wanted file wherever it lies, or only where new files are made: a union makes them
  // in its first folder, and the others are not to change.
  enum class Reach { kEverywhere, kNewFiles };
  void Delete(uint32_t name, const WantedVolume& wanted, Reach reach);

 private:
  struct Look {
    std::optional<VolumeFile> found;
    Common::Error damage;  // of a file of that name whose header cannot be read
  };

  Look LookFor(uint32_t name, const WantedVolume& wanted);
  bool ThrowUnlessNoFile(uint32_t name);
  std::optional<VolumeFile> Examine(std::unique_ptr<ri_file> file, const WantedVolume& wanted,
                                    Common::Error& damage) const;
  bool IsLeftover(i_dir::iterator& entry, const WantedVolume& own);
  std::unique_ptr<ri_file> OpenEntry(i_dir::iterator& entry);

  template <typename Visit>
  void ForEachEntry(Visit visit);
  template <typename Visit>
  void ForEachFile(uint32_t name, Visit visit);

  std::unique_ptr<rio_dir> folder_;
  ArchiveNameGenerator names_;
  bool removable_;
};

}  // namespace backupmedia
