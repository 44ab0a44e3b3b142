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

// "Already exists" and "lock failed" with the system's own status, which is what a host gets.
[[noreturn]] void ThrowAlreadyExists();
[[noreturn]] void ThrowInUse();

// Whether the volume is what an unfinished change left: it may go.
bool IsUnfinished(VolumeFile& volume);

// Makes `name` free where new files are made, for a file of this archive. What an unfinished change
// of the archive left there goes; anything else throws "already exists". In the other folders all
// files stay, and only volumes with which this archive may have gone on throw the same.
//
// `volumes` are those that the archive had when it was read. A volume that goes on from there has
// come since then: somebody else is changing the archive, which throws "lock failed".
void MakeRoom(VolumePlace& place, uint32_t name, uint64_t archive_id,
              std::span<const VolumeEntry> volumes);

// The same for a name that files have until they are complete. Such a file may also be torn.
void MakeRoomForTemporary(VolumePlace& place, uint32_t name, uint64_t archive_id);

// Deletes the wanted file wherever it lies, or only where new files are made.
enum class Reach { kEverywhere, kNewFiles };
void DeleteVolume(VolumePlace& place, uint32_t name, const WantedVolume& wanted, Reach reach);

}  // namespace backupmedia
