/*
 * Translates between Windows paths on drive C and the '/' paths of the driver. Each folder keeps
 * both forms: names are joined to the Windows one by JoinPath(), and DriverPath() turns the result
 * into the other.
 */
#include "fs_drivers/adapters/windows_dir_reference.h"

#include <algorithm>

#include "file_access/join_path.h"

using DirReference = FileSystemDriverWindows::DirReference;

std::unique_ptr<rio_dir> FileSystemDriverWindows::OpenRootDirectory() {
  return std::make_unique<DirReference>(shared_from_this(), u"/");
}

std::unique_ptr<rio_dir> FileSystemDriverWindows::OpenDirectory(std::u16string_view path) {
  std::optional<std::u16string> driver_path = DirReference::DriverPath(u"C:\\", path);
  if (!driver_path) return nullptr;
  return std::make_unique<DirReference>(shared_from_this(), std::move(*driver_path));
}

// "/a/b" becomes "C:\a\b\". The root is already "C:\" after the replacement and gets no second
// backslash. `path` has been moved from by then, hence driver_path().
DirReference::DirReference(std::shared_ptr<FileSystemDriver> driver, std::u16string path)
    : FileSystemDriver::DirReference(std::move(driver), std::move(path)),
      windows_path_(u"C:" + driver_path()) {
  std::ranges::replace(windows_path_, u'/', u'\\');
  if (!IsRoot()) windows_path_ += u'\\';
}

std::optional<std::u16string> DirReference::DriverPath(std::u16string_view base,
                                                       std::u16string_view name) {
  std::optional<std::u16string> path = JoinPath(base, name);
  if (!path) return std::nullopt;
  if (path->empty()) return u"/";  // ".." from the root
  if (!path->starts_with(u"C:\\")) return std::nullopt;
  // "C:\a\b\" loses the drive and the last backslash and becomes "/a/b"; "C:\" becomes "/".
  path->erase(0, 2);
  if (path->size() > 1) path->pop_back();
  std::ranges::replace(*path, u'\\', u'/');
  return path;
}

std::optional<std::u16string> DirReference::Resolve(std::u16string_view name) const {
  return DriverPath(windows_path_, name);
}

std::optional<std::u16string> DirReference::SingleName(std::u16string_view name) const {
  std::optional<std::u16string> path;
  if (IsValidName(name)) path = Resolve(name);
  // Only the last part is kept, in the form that joining gave it.
  if (path) path->erase(0, path->rfind(u'/') + 1);
  return path;
}

rio_dir* DirReference::open_parent(std::u16string_view& name) {
  // A colon ends a folder part too: "C:x" is split into "C:" and "x". Without a separator the
  // length is 0.
  return OpenFolderPart(name, name.find_last_of(u"\\/:") + 1);
}

rio_dir* DirReference::Open(std::u16string path) const {
  return new DirReference(driver(), std::move(path));
}
