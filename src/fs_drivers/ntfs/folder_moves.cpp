#include "fs_drivers/ntfs/folder_moves.h"

#include <algorithm>
#include <optional>
#include <utility>

#include "fs_drivers/failure.h"
#include "fs_drivers/ntfs/folder_index.h"
#include "fs_drivers/ntfs/ntfs_driver.h"
#include "fs_formats/ntfs/file_name.h"

namespace ntfs {

namespace {

using FileName = BaseFileRecord::FileName;

bool IsMarked(std::span<const uint8_t> name) {
  return file_name::kAttributes.Get(name.data()) & file_name::kMoving;
}

// Where a name is: stays the same as long as it does.
std::pair<uint64_t, std::u16string> PlaceOf(std::span<const uint8_t> name) {
  return {file_name::kParent.Get(name.data()), NameOf(name.data())};
}

// A short name belongs to the long one beside it.
bool AreOneName(std::span<const uint8_t> counting, std::span<const uint8_t> other) {
  if (!IsShortName(other)) return PlaceOf(counting) == PlaceOf(other);
  return file_name::kParent.Get(counting.data()) == file_name::kParent.Get(other.data()) &&
         file_name::kNamespace.Get(counting.data()) == file_name::kWin32;
}

bool HasEntry(NTFSDriver& driver, const FileName& name, uint64_t folder) {
  try {
    FolderIndex parent(driver, driver.GetFileRecord(file_name::kParent.Get(name.data())));
    parent.Find(NameOf(name.data()), folder);
    return true;
  } catch (const Common::Error& error) {
    if (!error.Is(file_errors::kNotFound) && !error.Is(file_errors::kFileCorrupted)) throw;
    return false;
  }
}

// Whether somebody who begins at the root finds the folder by this name. One in a folder that has
// been lost must not hide another.
bool LeadsFromRoot(NTFSDriver& driver, FileName name, uint64_t folder) {
  constexpr int kDeepest = 1000;  // names may lead in a circle
  for (int depth = 0; depth < kDeepest && HasEntry(driver, name, folder); ++depth) {
    folder = file_name::kParent.Get(name.data());
    if (RecordNumber(folder) == system_record::kRoot) return true;
    for (const FileName& each : driver.GetFileRecord(folder)->FileNames()) {
      if (!IsShortName(each) && HasEntry(driver, each, folder)) name = each;
    }
  }
  return false;
}

// Nothing for a folder that has only one, or none that leads to it.
std::optional<FileName> FindCountingName(NTFSDriver& driver, BaseFileRecord& folder,
                                         std::vector<FileName> names) {
  std::erase_if(names, IsShortName);
  if (names.size() < 2) return std::nullopt;
  std::ranges::sort(names, {},
                    [](const FileName& name) { return std::pair(IsMarked(name), PlaceOf(name)); });
  const auto found = std::ranges::find_if(
      names, [&](const FileName& name) { return LeadsFromRoot(driver, name, folder.reference()); });
  return found == names.end() ? std::nullopt : std::optional(*found);
}

}  // namespace

bool IsLeftOver(NTFSDriver& driver, const IndexCursor& entry) {
  if (!IsMarked(entry.key())) return false;
  try {
    const auto folder = driver.GetFileRecord(entry.reference());
    const std::vector<FileName> names = folder->FileNames();
    const auto counting = FindCountingName(driver, *folder, names);
    return counting && !AreOneName(*counting, entry.key()) &&
           std::ranges::count(names, PlaceOf(entry.key()), PlaceOf) > 0;
  } catch (const Common::Error&) {
    return false;
  }
}

void FinishMove(NTFSDriver& driver, BaseFileRecord& folder) {
  const std::vector<FileName> names = folder.FileNames();
  const auto counting = FindCountingName(driver, folder, names);
  if (!counting) return;
  for (const FileName& name : names) {
    if (AreOneName(*counting, name)) continue;
    if (HasEntry(driver, name, folder.reference())) {
      FolderIndex parent(driver, driver.GetFileRecord(file_name::kParent.Get(name.data())));
      parent.Remove(name, folder.reference());
      driver.KeepOrder();
    }
    folder.RemoveFileName(name);
  }
}

}  // namespace ntfs
