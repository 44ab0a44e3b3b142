// What makes moves of folders sound on a volume whose host is killed meanwhile. A file with two
// names has two links, but nothing counts the names of a folder: who deletes one of two leaves the
// other, which soon leads to something else.
//
// So before a folder gets its second name, the superblock notes the move. Who mounts the volume
// with both names sees only the new one, and the old one goes before anything else changes. A note
// stays behind after its move and then says nothing.
#pragma once

#include <cstdint>
#include <optional>

#include "fs_drivers/ext/directory_entries.h"

namespace extfs {

class FolderMoves {
 public:
  // The driver outlives it.
  explicit FolderMoves(ExtfsDriver& driver) : driver_(driver) {}

  // A move takes one change: Begin(), the new name, End().
  void Begin(const Entry& old_name, const DirectoryEntries& from, const DirectoryEntries& to);
  void End(const Entry& old_name, DirectoryEntries& from, const DirectoryEntries& to);

  // To be called when the volume was just mounted: finds what a killed host has left. Throws "read
  // failed" when it cannot tell; then nothing may be changed.
  void FindUnfinished();
  // Whether that is an old name which nobody shall see.
  bool IsHidden(const ExtfsInode& directory, uint64_t position) const;
  // To be called before each change of the volume.
  void FinishMove();

 private:
  struct Unfinished {
    Entry old_name;
    uint32_t from;  // numbers of inodes
    uint32_t to;
  };

  DirectoryEntries Open(uint32_t number) const;

  ExtfsDriver& driver_;
  std::optional<Unfinished> unfinished_;
};

}  // namespace extfs
