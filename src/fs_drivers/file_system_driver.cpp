/*
 * Turns '/' paths into directory objects and lets these objects do what a path asks for: moving,
 * linking and removing. The operations split a path into parent and name, have LookupDirectory
 * find the parent and hand it the name. path_map_ keeps the ids of paths walked before,
 * directories_ the objects, and writers_ the files that may still have changes to store. An
 * operation that may change what a path means has to clear path_map_. Closed files are stored
 * before a lookup and with Flush().
 */
#include "fs_drivers/file_system_driver.h"

#include <algorithm>
#include <optional>
#include <utility>

#include "fs_drivers/driver_objects.h"
#include "fs_drivers/failure.h"
#include "platform/last_error.h"

namespace {

constexpr size_t kMaxPaths = 256;

struct SplitPath {
  std::u16string_view parent;  // "/" for what lies in the root
  std::u16string_view name;
};

// The parts of a path like "/a/b"; throws `refusal` for the root.
SplitPath Split(std::u16string_view path, const Common::Error& refusal) {
  if (path.size() < 2) throw refusal;
  const size_t separator = path.rfind(u'/');
  // "/a" has its separator at 0, so the max makes the parent "/" and the name is "a"; "/a/b" has
  // it at 2 and gives "/a" and "b". Both are views into the caller's path.
  return {path.substr(0, std::max<size_t>(separator, 1)), path.substr(separator + 1)};
}

// That a folder of a path is missing differs from a missing file by its status.
uint64_t FindOnTheWay(FileSystemDriver::DirectoryObject& parent, std::u16string_view name) {
  try {
    return parent.LookupSubdirectory(name);
  } catch (const Common::Error& cause) {
    if (!cause.Is(file_errors::kNotFound)) throw;
    Common::Error error(Here(), file_errors::kNotFound);
    error.AddWin32Status(platform::ERROR_PATH_NOT_FOUND);
    throw error;
  }
}

}  // namespace

FileSystemDriver::FileSystemDriver(const DriverVolume& volume, uint32_t block_extra_bytes)
    : CachedVolume(volume.device, volume.first_sector, volume.sector_count, block_extra_bytes) {}

FileSystemDriver::~FileSystemDriver() = default;

// Flush() is virtual and reaches the derived driver only while that one is whole, so a call from
// the base destructor would be too late. Files and directories are let go even when storing
// failed.
void FileSystemDriver::Close() noexcept {
  try {
    Flush();
  } catch (...) {
  }
  writers_.clear();
  directories_.ForgetAll();
}

void FileSystemDriver::Flush() {
  // Closed files that fail here stay in writers_; the loop below flushes them again and then
  // reports the error.
  StoreClosedFiles();
  Attempts attempts;
  for (const auto& file : writers_) attempts.Try([&] { file->Flush(); });
  // After the files, since flushing them may still change cached blocks.
  attempts.Try([&] { FlushCache(); });
  attempts.ThrowFailure();
}

void FileSystemDriver::Control(control_request& request) {
  if (request.As<DismountRequest>()) {
    Flush();
  } else if (auto* system = request.As<SystemPathRequest>()) {
    system->path.clear();  // the system knows nothing of this volume
  } else if (auto* file_system = request.As<FileSystemNameRequest>()) {
    const std::string_view name = GetName();
    file_system->name.assign(name.begin(), name.end());
  } else {
    Fail(Here(), file_errors::kNotSupported);
  }
}

std::shared_ptr<FileSystemDriver::DirectoryObject> FileSystemDriver::GetDirectoryObject(
    uint64_t id) {
  return directories_.Get(id, [&] { return OpenObject(id); });
}

std::shared_ptr<FileSystemDriver::DirectoryObject> FileSystemDriver::LookupDirectory(
    std::u16string_view path) {
  StoreClosedFiles();  // else they would count as open
  const std::u16string_view whole = path.substr(std::min<size_t>(path.size(), 1));

  // Start from the deepest directory on the way that is known.
  uint64_t id = 0;
  size_t done = 0;  // start of the next component
  // Tries the whole path and then cuts it at each '/' from the end: "a/b/c", "a/b", "a". If "a/b"
  // is known, `done` becomes 4 and only "c" is looked up. For "/" the loop does not run and id 0,
  // the root, stays.
  for (size_t end = whole.size(); !whole.empty() && end != whole.npos;
       end = end == 0 ? whole.npos : whole.rfind(u'/', end - 1)) {
    const auto known = path_map_.find(whole.substr(0, end));
    if (known == path_map_.end()) continue;
    id = known->second;
    done = end + 1;
    break;
  }

  std::shared_ptr<DirectoryObject> directory = GetDirectoryObject(id);
  while (done < whole.size()) {
    const size_t end = std::min(whole.find(u'/', done), whole.size());
    id = FindOnTheWay(*directory, whole.substr(done, end - done));
    path_map_.insert_or_assign(std::u16string(whole.substr(0, end)), id);
    directory = GetDirectoryObject(id);
    done = end + 1;
  }

  if (path_map_.size() > kMaxPaths) path_map_.clear();
  return directory;
}

bool FileSystemDriver::IsDirectory(DirectoryObject& parent, std::u16string_view name,
                                   uint64_t& id) {
  try {
    id = parent.LookupSubdirectory(name);
    return true;
  } catch (const Common::Error& error) {
    // This error is taken to mean an entry that is no directory; others, such as a missing name,
    // go to the caller.
    if (!error.Is(file_errors::kOpenFailed)) throw;
    return false;
  }
}

void FileSystemDriver::MoveEntry(std::u16string_view from, std::u16string_view to) {
  const Common::Error refusal(Here(), file_errors::kRenameFailed);
  const SplitPath source = Split(from, refusal), target = Split(to, refusal);
  const auto source_parent = LookupDirectory(source.parent);
  const auto target_parent = LookupDirectory(target.parent);

  uint64_t moved = 0;
  // Pointers can be compared because a directory has one object. Within the same parent nothing
  // can get below itself.
  if (source_parent != target_parent && IsDirectory(*source_parent, source.name, moved)) {
    // A directory cannot move below itself.
    for (std::u16string_view path = target.parent; path.size() > 1;
         path = Split(path, refusal).parent) {
      // Moving "/a" to "/a/b/c" tests "/a/b" and then "/a", whose id is the moved one.
      if (LookupDirectory(path)->Id() == moved) throw refusal;
    }
  }
  source_parent->Rename(source.name, *target_parent, target.name);
  // Paths through a moved directory would otherwise still lead to the old ids.
  ClearPathMap();
}

void FileSystemDriver::MakeHardLink(std::u16string_view new_path, std::u16string_view existing) {
  const Common::Error refusal(Here(), file_errors::kCreateFailed);
  const SplitPath link = Split(new_path, refusal), source = Split(existing, refusal);
  const auto source_parent = LookupDirectory(source.parent);
  LookupDirectory(link.parent)->CreateHardLink(link.name, *source_parent, source.name);
}

void FileSystemDriver::MakeSymbolicLink(std::u16string_view path, std::u16string_view target) {
  const SplitPath link = Split(path, Common::Error(Here(), file_errors::kCreateFailed));
  LookupDirectory(link.parent)->CreateSymbolicLink(link.name, target);
}

void FileSystemDriver::RemoveDirectory(std::u16string_view path) {
  const Common::Error refusal(Here(), file_errors::kDeleteFailed);
  const SplitPath entry = Split(path, refusal);
  const auto parent = LookupDirectory(entry.parent);
  {
    const auto directory = LookupDirectory(path);
    const bool in_use = directory.use_count() > 2;  // besides directories_ and this function
    if (in_use || directory->CreateIterator()) throw refusal;
    // With the end of this scope, this gives up both references counted above before the parent
    // deletes the entry.
    directories_.Forget(directory->Id());
  }
  ClearPathMap();
  parent->DeleteDirectory(entry.name);
}

void FileSystemDriver::AddWriter(std::shared_ptr<FileObject> file) {
  // Keeps a file from standing in the list twice. The parameter holds its own reference, so the
  // file outlives the removal.
  writers_.remove(file);
  writers_.push_front(std::move(file));
}

void FileSystemDriver::StoreClosedFiles() noexcept {
  std::erase_if(writers_, [](const std::shared_ptr<FileObject>& file) {
    if (file->users.writers > 0) return false;
    try {
      file->Flush();
      return true;
    } catch (const Common::Error& error) {
      return error.Is(file_errors::kReadOnly);  // then nothing has changed
    } catch (...) {
      // Kept for the next attempt.
      return false;
    }
  });
}
