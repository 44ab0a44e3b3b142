/*
 * Turns names with '/' into paths on the volume and opens folders by them. DriverPath() does the
 * work for OpenDirectory() and Resolve(); a path is only text here, and looking it up is left to
 * the folder object's operations.
 */
#include "fs_drivers/adapters/posix_dir_reference.h"

#include <algorithm>

#include "platform/paths.h"

using DirReference = FileSystemDriverPosix::DirReference;

std::unique_ptr<rio_dir> FileSystemDriverPosix::OpenRootDirectory() { return OpenDirectory(u"/"); }

std::unique_ptr<rio_dir> FileSystemDriverPosix::OpenDirectory(std::u16string_view path) {
  return std::make_unique<DirReference>(shared_from_this(), DirReference::DriverPath(u"/", path));
}

int32_t FileSystemDriverPosix::CompareNames(const the_identifier& a, const the_identifier& b) {
  const int order = a.name().compare(b.name());
  return (order > 0) - (order < 0);
}

std::u16string FileSystemDriverPosix::ShownName(std::u16string_view own) const {
  return platform::VeilName(own);
}

std::u16string FileSystemDriverPosix::OwnName(std::u16string_view shown) const {
  return platform::UnveilName(shown);
}

// Starts from `base`, or from the root if the name begins with '/', and adds part by part: "/a/b"
// with "../c//d" gives "/a/c/d". An empty name gives `base` itself.
std::u16string DirReference::DriverPath(std::u16string_view base, std::u16string_view name) {
  std::u16string path(name.starts_with(u'/') ? u"/" : base);
  while (!name.empty()) {
    const std::u16string_view part = name.substr(0, name.find(u'/'));
    name.remove_prefix(std::min(part.size() + 1, name.size()));
    if (part.empty() || part == u".") continue;
    if (part == u"..") {
      // At least the first '/' is kept, so ".." from the root stays there.
      path.resize(std::max<size_t>(path.rfind(u'/'), 1));
    } else {
      if (path.size() > 1) path += u'/';
      // Unveiled after the split, so that the tests above see the part as it was given.
      path += platform::UnveilName(part);
    }
  }
  return path;
}

std::optional<std::u16string> DirReference::Resolve(std::u16string_view name) const {
  return DriverPath(driver_path(), name);
}

std::optional<std::u16string> DirReference::SingleName(std::u16string_view name) const {
  if (name.empty() || name == u"." || name == u".." || name.find(u'/') != name.npos) {
    return std::nullopt;
  }
  return platform::UnveilName(name);
}

rio_dir* DirReference::open_parent(std::u16string_view& name) {
  // Without a '/', npos + 1 is 0 and the folder part is empty.
  return OpenFolderPart(name, name.rfind(u'/') + 1);
}

rio_dir* DirReference::Open(std::u16string path) const {
  return new DirReference(driver(), std::move(path));
}
