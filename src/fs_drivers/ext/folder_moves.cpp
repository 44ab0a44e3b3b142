/*
 * Moves a folder's name between directories so that a move cut short can be completed later.
 * Begin() notes the move and End() takes away the old name, turns ".." to the new parent and
 * settles the links. After an unclean stop, FindUnfinished() looks for a folder that has both
 * names; IsHidden() then conceals the old one until FinishMove() runs End().
 */
#include "fs_drivers/ext/folder_moves.h"

#include <utility>

#include "fs_drivers/ext/ext_driver.h"
#include "fs_drivers/failure.h"

namespace extfs {

namespace {

// A device that died may have left an older one than the folder's own.
Entry ParentEntryOf(const DirectoryEntries& folder) {
  auto parent = folder.Find("..");
  RequireSound(parent.has_value(), Here());
  return std::move(*parent);
}

std::optional<Entry> FindNameOf(uint32_t inode, const DirectoryEntries& directory,
                                uint64_t position = 0) {
  Common::Error damage;
  while (auto entry = directory.FindNext(position, damage)) {
    // A directory's own "." leads to its inode too, but is not the name looked for.
    if (entry->inode == inode && !entry->IsDot()) return entry;
    position = entry->next;
  }
  if (damage) throw damage;
  return std::nullopt;
}

}  // namespace

DirectoryEntries FolderMoves::Open(uint32_t number) const {
  // Inode numbers count from 1, Get() and Entry::inode from 0: number 12 is 11 there.
  return DirectoryEntries(driver_.inodes().Get(number - 1));
}

void FolderMoves::Begin(const Entry& old_name, const DirectoryEntries& from,
                        const DirectoryEntries& to) {
  // Only a check, before anything changes: End() cannot do without the "..".
  ParentEntryOf(Open(old_name.inode + 1));
  if (from.inode() != to.inode()) to.inode()->AddLink();
  driver_.NoteMove({old_name.inode + 1, from.inode()->number(), to.inode()->number()});
}

void FolderMoves::End(const Entry& old_name, DirectoryEntries& from, const DirectoryEntries& to) {
  DirectoryEntries folder = Open(old_name.inode + 1);
  from.Remove(old_name);
  folder.Redirect(ParentEntryOf(folder), to.inode()->number());
  driver_.KeepOrder();
  if (from.inode() != to.inode()) from.inode()->DropLink();
}

void FolderMoves::FindUnfinished() {
  const ext::FolderMove note = driver_.superblock().GetLastMove();
  if (note.folder == 0 || driver_.superblock().IsClean()) return;
  try {
    const uint32_t folder = note.folder - 1;
    const auto old_name = FindNameOf(folder, Open(note.from));
    if (!old_name) return;
    // Within one directory the search goes on behind the first name, or it would find that one
    // again.
    if (!FindNameOf(folder, Open(note.to), note.from == note.to ? old_name->next : 0)) return;
    ParentEntryOf(Open(note.folder));
    unfinished_ = {*old_name, note.from, note.to};
  } catch (const Common::Error& error) {
    if (error.Is(file_errors::kReadFailed)) throw;
    // Else the note is older than the folders.
  }
}

bool FolderMoves::IsHidden(const ExtfsInode& directory, uint64_t position) const {
  return unfinished_ && unfinished_->from == directory.number() &&
         unfinished_->old_name.position == position;
}

void FolderMoves::FinishMove() {
  if (!unfinished_) return;
  // Emptied before End() works, so that IsHidden() no longer conceals the name being removed. A
  // failure puts it back for another try.
  const Unfinished move = *std::exchange(unfinished_, std::nullopt);
  try {
    driver_.Change([&] {
      DirectoryEntries from = Open(move.from);
      End(move.old_name, from, Open(move.to));
      driver_.StoreSteps();
    });
  } catch (...) {
    unfinished_ = move;
    throw;
  }
}

}  // namespace extfs
