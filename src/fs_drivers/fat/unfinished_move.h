// What makes moves sound on a volume whose host is killed meanwhile. Nothing on FAT counts the
// names of a chain: who finds two of them cannot tell which one is to go, and who changes the file
// through one destroys what the other leads to.
//
// So before an entry gets its second name, a free entry of the root directory notes both places, in
// the form of a deleted part of a long name. The note goes when the old name has gone. Who mounts
// the volume with both names finds the old one deleted.
#pragma once

#include <cstdint>
#include <memory>

#include "fs_drivers/fat/directory_entries.h"
#include "fs_processors/block_remap_disk.h"

// An entry: the first cluster of its directory, 0 for the root, and where it is in there.
struct MovePlace {
  uint32_t directory;
  DirectoryEntries::Place entry;
};

// `to` is still free. Answers which entry of the root directory is the note. Throws "disk full"
// when there is no room for one: the move must not begin then.
uint32_t NoteMove(DirectoryEntries& root, const MovePlace& from, const MovePlace& to);
void RemoveNote(DirectoryEntries& root, uint32_t note);
bool MayHaveNote(DirectoryEntries& root);  // it has one, or cannot be read whole

struct FinishedMoves {
  // The volume as if its unfinished moves were complete; null when nothing of them is left.
  std::unique_ptr<resizer::BlockRemapDisk> volume;
  bool all_read = true;  // false: a note may be left whose directories could not be read
};
FinishedMoves FinishMoves(FATDriver& driver, const DriverVolume& volume);
