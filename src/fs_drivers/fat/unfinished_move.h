// What makes moves sound on a volume whose host is killed meanwhile. Nothing on FAT counts the names
// of a chain: who finds two of them cannot tell which one is to go, and who changes the file through
// one destroys what the other leads to.
//
// So before an entry gets its second name, a free entry of the root directory notes both places, in
// the form of a deleted part of a long name. Who mounts the volume with both names finds the old
// one deleted. A note stays behind after its move and then says nothing.
#pragma once

#include <cstdint>
#include <memory>
#include <vector>

#include "fs_drivers/fat/directory_entries.h"
#include "fs_processors/block_remap_disk.h"

// An entry: the first cluster of its directory, 0 for the root, and where it is in there.
struct MovePlace {
  uint32_t directory;
  DirectoryEntries::Place entry;
};

// `to` is still free. When nothing else is in the root directory, the move goes on without a note.
void NoteMove(DirectoryEntries& root, const MovePlace& from, const MovePlace& to);

// The volume as if its unfinished moves were complete; null when there are none.
std::unique_ptr<resizer::BlockRemapDisk> FinishMoves(FATDriver& driver, const DriverVolume& volume);
