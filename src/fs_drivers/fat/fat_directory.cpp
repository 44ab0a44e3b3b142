/*
 * Finds, opens, creates, renames and deletes what is in one directory, by way of the indexes that
 * DirectoryEntries gives out. Open files are known by their entry's index, so whoever moves an
 * entry within the directory must call MoveOpenFile as well. Changes of several steps run inside
 * driver_.Change, where KeepOrder puts what others rely on ahead of them. A rename is first tried
 * where the entry stands; otherwise MoveEntry writes a second entry and deletes the first, with a
 * note in the root for the time between if they do not share a sector.
 */
#include "fs_drivers/fat/fat_directory.h"

#include <algorithm>
#include <utility>

#include "fs_drivers/failure.h"
#include "fs_drivers/fat/fat_file.h"
#include "fs_drivers/fat/unfinished_move.h"

namespace entry = fat::entry;

namespace {

fat::ShortName ShortNameOf(const the_identifier& identifier) {
  fat::ShortName name;
  // The identifier must hold a short name just as it is on the disk. The copy below has no bound
  // but the blob's own size.
  if (identifier.blob().size() != name.size()) {
    Fail(Here(), file_errors::kOpenFailed);
  }
  std::ranges::copy(identifier.blob(), name.begin());
  return name;
}

uint32_t FoundOrThrow(DirectoryEntries::OptionalIndex index) {
  if (!index) Fail(Here(), file_errors::kNotFound);
  return *index;
}

}  // namespace

FATDriver::FATDirectory::FATDirectory(FATDriver& driver, uint32_t id)
    : DirectoryObject(id), driver_(driver), entries_(driver, id) {
  // Neither the root nor a directory without clusters has the entries for itself and its parent
  // that are checked below.
  if (id == 0 || id == kNoClusters) return;
  if (!driver.table().IsCluster(id)) Fail(Here(), file_errors::kOpenFailed);
  // The check needs entries 0 and 1. If they could not be read they look deleted, and a directory
  // that is merely damaged would be refused.
  if (!entries_.IsWholeUpTo(2)) return;  // nobody can tell
  const auto is = [&](uint32_t index, const fat::ShortName& name) {
    return fat::GetName(entries_[index]) == name && IsDirectory(index);
  };
  // One of the two is enough: a damaged one keeps nobody from the files.
  if (entries_.GetFirstCluster(0) != id || !(is(0, fat::kSelfName) || is(1, fat::kParentName))) {
    Fail(Here(), file_errors::kFileCorrupted);
  }
}

uint32_t FATDriver::FATDirectory::Find(std::u16string_view name) {
  return FoundOrThrow(entries_.Find(name));
}

uint32_t FATDriver::FATDirectory::Find(const the_identifier& identifier) {
  return FoundOrThrow(entries_.Find(ShortNameOf(identifier)));
}

std::unique_ptr<FileSystemDriver::IteratorObject> FATDriver::FATDirectory::CreateIterator() {
  // Gives missing sectors another chance before the listing starts. If nothing is visible and some
  // are still missing, NextVisible throws, so null means a directory that is really empty.
  entries_.ReadMissing();
  const auto first = entries_.NextVisible(0);
  return first ? std::make_unique<FATIterator>(Self(), *first) : nullptr;
}

std::unique_ptr<FileSystemDriver::IteratorObject> FATDriver::FATDirectory::CreateIteratorAt(
    const the_identifier& identifier) {
  return std::make_unique<FATIterator>(Self(), Find(identifier));
}

std::unique_ptr<FileSystemDriver::IteratorObject> FATDriver::FATDirectory::CreateIteratorAtName(
    std::u16string_view name) {
  return std::make_unique<FATIterator>(Self(), Find(name));
}

uint64_t FATDriver::FATDirectory::LookupSubdirectory(std::u16string_view name) {
  return GetSubdirectory(Find(name));
}

uint32_t FATDriver::FATDirectory::GetSubdirectory(uint32_t index) {
  if (!IsDirectory(index)) Fail(Here(), file_errors::kOpenFailed);
  const uint32_t id = entries_.GetFirstCluster(index);
  // Id 0 is taken by the root, so a directory without clusters gets an id of its own. An entry
  // that has that very number stored is refused below.
  if (id == 0) return kNoClusters;
  // An entry that leads back to the root would make the volume's tree endless.
  if (id == kNoClusters || id == driver_.layout().root_cluster) {
    Fail(Here(), file_errors::kFileCorrupted);
  }
  return id;
}

// --- Files --------------------------------------------------------------------------------------

std::shared_ptr<FATDriver::FATFile> FATDriver::FATDirectory::OpenEntry(uint32_t index) {
  // Only a weak pointer is kept, so this map keeps no file alive. As long as somebody holds the
  // file, opening it again yields the same object.
  std::weak_ptr<FATFile>& known = open_files_[index];
  std::shared_ptr<FATFile> file = known.lock();
  if (!file) {
    if (IsDirectory(index)) {
      // The lookup above has just made an empty slot. Left there, it would make Rename take this
      // directory for an open file.
      open_files_.erase(index);
      Fail(Here(), file_errors::kOpenFailed);
    }
    file = std::make_shared<FATFile>(Self(), index);
    known = file;
  }
  return file;
}

// Does nothing when no file is known at `from`. Otherwise the same weak pointer gets the new key,
// and a file that is still alive learns its new index.
void FATDriver::FATDirectory::MoveOpenFile(uint32_t from, uint32_t to) {
  auto node = open_files_.extract(from);
  if (!node) return;
  node.key() = to;
  if (const auto file = node.mapped().lock()) file->EntryMoved(to);
  open_files_.insert(std::move(node));
}

std::shared_ptr<FileSystemDriver::FileObject> FATDriver::FATDirectory::OpenFile(
    const the_identifier& identifier) {
  return OpenEntry(Find(identifier));
}

std::shared_ptr<FileSystemDriver::FileObject> FATDriver::FATDirectory::OpenFileAt(
    IteratorObject& position) {
  auto* iterator = dynamic_cast<FATIterator*>(&position);
  // An index means nothing in another directory, so the iterator must come from this very object.
  if (!iterator || &iterator->directory() != this) {
    Fail(Here(), file_errors::kOpenFailed);
  }
  if (!iterator->IsThere()) Fail(Here(), file_errors::kNotFound);
  return OpenEntry(iterator->index());
}

std::shared_ptr<FileSystemDriver::FileObject> FATDriver::FATDirectory::OpenFileByName(
    std::u16string_view name) {
  return OpenEntry(Find(name));
}

// --- Changes ------------------------------------------------------------------------------------

std::shared_ptr<FileSystemDriver::FileObject> FATDriver::FATDirectory::CreateFile(
    std::u16string_view name) {
  // A file that exists is opened as it is, with its contents. If the name is a directory's,
  // OpenEntry fails.
  const auto existing = entries_.Find(name);
  return OpenEntry(existing ? *existing : driver_.Change([&] { return entries_.Add(name); }));
}

void FATDriver::FATDirectory::CreateDirectory(std::u16string_view name) {
  if (entries_.Find(name)) Fail(Here(), file_errors::kAlreadyExists);
  driver_.Change([&] {
    const std::optional<uint32_t> cluster = driver_.FindFreeCluster();
    if (!cluster) Fail(Here(), file_errors::kDiskFull);
    {
      const BlockRef block = driver_.GetEmptyCluster(*cluster);
      uint8_t* self = block.bytes().data();
      uint8_t* parent = self + fat::kEntrySize;
      fat::SetName(self, fat::kSelfName);
      fat::SetName(parent, fat::kParentName);
      entry::kAttributes.Set(self, fat::kDirectory);
      entry::kAttributes.Set(parent, fat::kDirectory);
      driver_.SetFirstCluster(self, *cluster);
      // In the root, Id() is 0, and that is what belongs here even on FAT32, where the root has a
      // cluster of its own.
      driver_.SetFirstCluster(parent, static_cast<uint32_t>(Id()));
    }
    driver_.TakeCluster(*cluster);
    driver_.KeepOrder();  // before anything leads there
    const uint32_t index = entries_.Add(name);
    // Add leaves all attributes 0, which would make this a file. It has also begun the change of
    // this page, so none is begun here.
    entry::kAttributes.Set(entries_[index], fat::kDirectory);
    driver_.SetFirstCluster(entries_[index], *cluster);
  });
}

void FATDriver::FATDirectory::DeleteFile(std::u16string_view name) {
  const uint32_t index = Find(name);
  // An open file works with its entry by index, so it must not lose it.
  if (IsDirectory(index) || open_files_.contains(index)) {
    Fail(Here(), file_errors::kDeleteFailed);
  }
  DeleteEntry(index);
}

void FATDriver::FATDirectory::DeleteDirectory(std::u16string_view name) {
  const uint32_t index = Find(name);
  GetSubdirectory(index);  // or it is none
  DeleteEntry(index);
}

void FATDriver::FATDirectory::DeleteEntry(uint32_t index) {
  driver_.Change([&] {
    // The number is read while the entry is in use, and the chain is freed after the entry is
    // gone: at no step here does an entry lead to clusters that are free already.
    const uint32_t cluster = entries_.GetFirstCluster(index);
    entries_.Delete(index);
    driver_.FreeChain(cluster);
  });
}

void FATDriver::FATDirectory::Rename(std::u16string_view name, DirectoryObject& target_directory,
                                     std::u16string_view new_name) {
  auto& target = static_cast<FATDirectory&>(target_directory);
  const uint32_t index = Find(name);
  const bool stays = &target == this;
  // MoveOpenFile works within one directory only, so an open file cannot go to another.
  if (!stays && open_files_.contains(index)) {
    Fail(Here(), file_errors::kRenameFailed);
  }
  const auto existing = target.entries_.Find(new_name);
  // Finding the entry itself is no conflict: a new name may differ from the old one in letter case
  // alone.
  if (existing && !(stays && existing == index)) {
    Fail(Here(), file_errors::kAlreadyExists);
  }
  if (stays && entries_.RenameInPlace(index, new_name)) return;
  try {
    MoveEntry(index, target, new_name);
  } catch (const Common::Error& error) {
    constexpr auto kPage = DirectoryEntries::Most::kPage;
    // The last resort when there is no room for a second entry: the names change where they stand,
    // as long as one write of the page stores them all. Otherwise the first error goes on to the
    // caller.
    if (!stays || !IsFull(error) || !entries_.RenameInPlace(index, new_name, kPage)) throw;
  }
}

bool FATDriver::FATDirectory::IsFull(const Common::Error& error) {
  // The second error is what AddPage throws when the directory may not grow, as in a fixed root.
  return error.Is(file_errors::kDiskFull) || error.Is(file_errors::kCreateFailed);
}

uint32_t FATDriver::FATDirectory::MoveEntry(uint32_t index, FATDirectory& target,
                                            std::u16string_view new_name,
                                            const DirectoryEntries::OptionalShortName& short_name) {
  const bool stays = &target == this;
  std::shared_ptr<DirectoryObject> moved;
  // A directory that goes elsewhere needs a new parent in its own entry 1. It is opened before the
  // change begins, so that a failure here leaves everything as it was. Without clusters it has no
  // such entry.
  if (!stays && IsDirectory(index) && entries_.GetFirstCluster(index) != 0) {
    moved = driver_.GetDirectoryObject(GetSubdirectory(index));
  }

  const uint32_t new_index = driver_.Change([&] {
    const auto root = std::static_pointer_cast<FATDirectory>(driver_.GetDirectoryObject(0));
    std::optional<uint32_t> note;  // none when it all happens in one sector
    // Within one directory the old entry is about to go, so the new one may have its short name.
    const auto replaced = stays ? DirectoryEntries::OptionalIndex(index) : std::nullopt;
    const uint32_t added =
        target.entries_.Add(new_name, replaced, short_name, [&](const auto& place) {
          const DirectoryEntries::Place present = entries_.PlaceOf(index);
          // In one sector, a single write stores the new entry and removes the old one, so there
          // is no state between them to note.
          if (stays && entries_.AreTogether(present, place)) return;
          try {
            note = NoteMove(root->entries_, {static_cast<uint32_t>(Id()), present},
                            {static_cast<uint32_t>(target.Id()), place});
          } catch (const Common::Error& error) {
            // A full root keeps nobody from renaming elsewhere. There, one write has to be enough.
            const bool is_elsewhere = stays && this != root.get();
            if (is_elsewhere && IsFull(error) && entries_.AreInOnePage(present, place)) return;
            throw;
          }
          driver_.StoreSteps();  // also the folders on the way to the new name
        });
    // Fetched only now: Add may have read or added pages, and earlier pointers are not valid after
    // that.
    const uint8_t* from = entries_[index];
    uint8_t* to = target.entries_[added];
    entry::kAttributes.Set(to, entry::kAttributes.Get(from));
    // Starts behind the name, the attributes and the letter case, which belonged to the old short
    // name. The present time that Add has set is overwritten by the old times.
    std::copy(from + entry::kCreationHundredths.offset, from + fat::kEntrySize,
              to + entry::kCreationHundredths.offset);  // times, cluster and size
    if (moved) {
      DirectoryEntries& entries = static_cast<FATDirectory&>(*moved).entries_;
      entries.BeginChange(1);
      driver_.SetFirstCluster(entries[1], static_cast<uint32_t>(target.Id()));
    }
    // The new entry is stored before the old one is deleted; the other way round, a break between
    // them could leave neither.
    if (note) driver_.KeepOrder();
    entries_.Delete(index);
    if (note) {
      // The note goes only when the deletion is stored, since until then both entries may be on
      // the device.
      driver_.KeepOrder();
      RemoveNote(root->entries_, *note);
      driver_.StoreSteps();  // before others take the places that it names
    }
    return added;
  });
  // Done when the change has succeeded, so that an open file keeps its old index if it fails.
  if (stays) MoveOpenFile(index, new_index);
  return new_index;
}

void FATDriver::FATDirectory::SetAttributes(std::u16string_view name, uint32_t attributes) {
  constexpr uint32_t kChangeable = fat::kReadOnly | fat::kHidden | fat::kSystem | fat::kArchive;
  const uint32_t index = Find(name);
  const uint32_t present = entry::kAttributes.Get(entries_[index]);
  // Bits such as the directory's stay as they are: a hidden directory that is asked to be
  // read-only becomes a directory that is read-only and no longer hidden.
  const uint32_t wanted = (present & ~kChangeable) | (attributes & kChangeable);
  if (wanted == present) return;
  entries_.BeginChange(index);
  entry::kAttributes.Set(entries_[index], static_cast<uint8_t>(wanted));
}

void FATDriver::FATDirectory::SetShortName(std::u16string_view name,
                                           std::u16string_view short_name) {
  const uint32_t index = Find(name);
  const auto wanted = ToShortName(short_name);
  if (wanted && *wanted == fat::GetName(entries_[index])) return;
  const std::u16string long_name = entries_.GetLongName(index);
  // A name of the 8.3 form has no other one beside it.
  if (!wanted || long_name.empty() || MakeShortNameBasis(long_name).lossless) {
    Fail(Here(), file_errors::kRenameFailed);
  }
  // If another entry has the wanted short name, it gets a new one made from its long name,
  // provided that it has one that is not of the 8.3 form itself.
  const auto holder = entries_.Find(*wanted);
  if (!holder) {
    GiveShortName(index, *wanted);
    return;
  }
  const std::u16string its_name = entries_.GetLongName(*holder);
  const ShortNameBasis basis = MakeShortNameBasis(its_name);
  if (its_name.empty() || basis.lossless) Fail(Here(), file_errors::kAlreadyExists);
  // Where the holder's entry is at present. If the second step fails after the first has moved it,
  // its open file has to be led back from there. As long as nothing has moved, that changes
  // nothing.
  uint32_t moved = *holder;
  try {
    driver_.Change([&] {
      moved = GiveShortName(*holder, entries_.MakeShortName(basis, index));
      driver_.KeepOrder();  // no two entries have it on the device
      GiveShortName(index, *wanted);
    });
  } catch (...) {
    MoveOpenFile(moved, *holder);  // its entry is back there
    throw;
  }
}

// A long name counts only with the short one that it was made for, so both change in one sector.
uint32_t FATDriver::FATDirectory::GiveShortName(uint32_t index, const fat::ShortName& name) {
  const DirectoryEntries::Place place = entries_.PlaceOf(index);
  try {
    // A long name that crosses a sector's border is written anew in another place, with the given
    // short name, and the answer is its new index. Entries at 15 to 17 are such a case at 16 a
    // sector.
    if (!entries_.AreTogether(place, place)) {
      return MoveEntry(index, *this, entries_.GetLongName(index), name);
    }
  } catch (const Common::Error& error) {
    // With no room for a second entry, the names are changed where they stand, and the index
    // stays.
    if (!IsFull(error)) throw;
  }
  entries_.SetShortName(index, name);
  return index;
}
