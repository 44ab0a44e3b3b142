// Letting a new file have a name, without harm to what already has it.
//
// A file goes only when its header says that it may. Failures are thrown.
#pragma once

#include <array>

#include "archive_media/multi_file/volume_place.h"

namespace backupmedia {

// Stands behind the header of a volume that is still growing. A volume without a table is one that
// an interrupted change left only when it has this mark; otherwise it belongs to an archive whose
// last volumes are elsewhere, and is never replaced.
inline constexpr std::array<uint8_t, 8> kGrowingMark = {'g', 'r', 'o', 'w', 'i', 'n', 'g', '!'};

// With the system's own status for it, which is what a host gets.
[[noreturn]] void ThrowAlreadyExists();

// Makes `name` free where new files are made, for a file of this archive. What an unfinished change
// of the archive left there goes; anything else throws "already exists". In the other folders only
// volumes of this archive count, which the new file would hide: they stay, and throw the same.
void MakeRoom(VolumePlace& place, uint32_t name, uint64_t archive_id);

// The same for a name that files have until they are complete. Such a file may also be torn.
void MakeRoomForTemporary(VolumePlace& place, uint32_t name, uint64_t archive_id);

// Deletes the wanted file wherever it lies, or only where new files are made.
enum class Reach { kEverywhere, kNewFiles };
void DeleteVolume(VolumePlace& place, uint32_t name, const WantedVolume& wanted, Reach reach);

}  // namespace backupmedia
