// The volume file that continues an archive.
#pragma once

#include "archive_media/multi_file/archive_state.h"

namespace backupmedia {

// Its sealed header, and all that stands in front of its data. The padding keeps archive positions
// and file positions equal modulo 512, so that sectors stay aligned.
VolumeHeader MakeNextHeader(uint64_t archive_id, const VolumeLayout& volumes);
std::vector<uint8_t> VolumeStart(const VolumeHeader& header);

// Removes what an unfinished change left behind the place of this volume, the last one first: with
// a gap before it, a volume keeps the archive from being opened. So would a damaged file that may
// be the volume behind this one; it is thrown. `volumes` as for MakeRoom.
void MakeRoomBehind(VolumePlace& place, const VolumeHeader& header,
                    std::span<const VolumeEntry> volumes);

// Puts reserved data that was found into a volume of its own, which ends with a volume table, and
// deletes the side file where new files are made. Volumes that exist stay as they are; so does the
// side file in a folder that is not to change, where the table shows it to be out of date.
// Throws.
void TakeUpReservedData(ArchiveState& state, uint64_t volume_size_limit);

}  // namespace backupmedia
