// Removing, making and marking entries by name.

#include <fcntl.h>
#include <sys/stat.h>

#include <array>
#include <cstdio>

#include "platform/files.h"
#include "platform/files/sharing.h"
#include "platform/folders.h"
#include "platform/internal/attributes.h"
#include "platform/internal/failure.h"
#include "platform/last_error.h"
#include "platform/paths.h"
#include "platform/random.h"

namespace platform {
namespace {

// Expects the result of lstat, since stat would have followed the link already. The target is
// looked up only when the entry is a link.
bool IsLinkToFolder(const std::string& path, const struct stat& info) {
  return S_ISLNK(info.st_mode) && LeadsToFolder(AT_FDCWD, path.c_str());
}

}  // namespace

// Removes the name itself, so a link goes and its target stays. A link to a folder is refused as a
// folder would be; RemoveDirectoryW takes those.
bool DeleteFileW(std::u16string_view path) {
  std::string name;
  struct stat info;
  if (!PathToLinux(path, name)) return false;
  if (lstat(name.c_str(), &info) != 0) return FailFromErrno(name);
  const bool is_file = S_ISREG(info.st_mode) || S_ISLNK(info.st_mode);
  if (!is_file || IsLinkToFolder(name, info) || !(info.st_mode & 0222)) {
    return Fail(ERROR_ACCESS_DENIED);
  }
  // Lives until unlink has returned, because its destructor unlocks and closes the file. Links are
  // removed without one.
  Descriptor guard;
  if (S_ISREG(info.st_mode)) {
    guard = OpenToRemove(name);
    if (!guard) return false;
  }
  return unlink(name.c_str()) == 0 || FailFromErrno(name);
}

bool CreateHardLinkW(std::u16string_view new_link, std::u16string_view existing) {
  std::string link_name, existing_name;
  struct stat info;
  if (!PathToLinux(new_link, link_name) || !PathToLinux(existing, existing_name)) return false;
  // Looked up first so that a missing source fails under its own name; what link itself reports is
  // put down to the new name.
  if (lstat(existing_name.c_str(), &info) != 0) return FailFromErrno(existing_name);
  return link(existing_name.c_str(), link_name.c_str()) == 0 || FailFromErrno(link_name);
}

bool CreateSymbolicLinkW(std::u16string_view link, std::u16string_view target) {
  std::string link_name, target_name;
  if (!PathToLinux(link, link_name) || !PathToLinux(target, target_name)) return false;
  return symlink(target_name.c_str(), link_name.c_str()) == 0 || FailFromErrno(link_name);
}

bool ReplaceSymbolicLinkW(std::u16string_view link, std::u16string_view target) {
  std::string link_name, target_name;
  if (!PathToLinux(link, link_name) || !PathToLinux(target, target_name)) return false;
  std::array<uint8_t, 8> random{};
  if (!CryptGenRandom(random)) return false;
  // The temporary link lies in the same folder because rename replaces an entry in one step only
  // within a file system. For /a/b it is /a/.linking- followed by eight letters; a random byte of
  // 27 gives the letter b.
  std::string temporary = link_name.substr(0, link_name.rfind('/') + 1) + ".linking-";
  for (const uint8_t byte : random) temporary += static_cast<char>('a' + byte % 26);
  if (symlink(target_name.c_str(), temporary.c_str()) != 0) return FailFromErrno(temporary);
  if (rename(temporary.c_str(), link_name.c_str()) == 0) return true;
  // Comes before unlink, which could overwrite errno.
  FailFromErrno(link_name);
  unlink(temporary.c_str());
  return false;
}

bool SetFileAttributesW(std::u16string_view path, uint32_t attributes) {
  std::string name;
  struct stat info;
  if (!PathToLinux(path, name)) return false;
  if (lstat(name.c_str(), &info) != 0) return FailFromErrno(name);
  if (S_ISDIR(info.st_mode)) return true;  // the mark protects nothing in a Windows folder
  if (S_ISLNK(info.st_mode)) return Fail(ERROR_INVALID_FUNCTION);
  // Read-only turns 0664 into 0444. Taking it away turns 0444 into 0644: only the owner may write
  // again, as the mode no longer tells who else could. A mode with some write bit left is not
  // widened.
  mode_t mode = info.st_mode & 07777;
  if (attributes & FILE_ATTRIBUTE_READONLY) {
    mode &= ~0222;
  } else if (!(mode & 0222)) {
    mode |= 0200;
  }
  // Some file systems refuse every change of a mode, also to what it is.
  const bool is_set = mode == (info.st_mode & 07777);
  return is_set || chmod(name.c_str(), mode) == 0 || FailFromErrno(name);
}

bool CreateDirectoryW(std::u16string_view path) {
  std::string name;
  if (!PathToLinux(path, name)) return false;
  return mkdir(name.c_str(), 0777) == 0 || FailFromErrno(name);
}

bool RemoveDirectoryW(std::u16string_view path) {
  std::string name;
  struct stat info;
  if (!PathToLinux(path, name)) return false;
  if (lstat(name.c_str(), &info) != 0) return FailFromErrno(name);
  // rmdir does not accept a link, even one to a folder, so the link is unlinked and the folder
  // behind it stays. Everything else goes to rmdir, which refuses files and folders that are not
  // empty.
  const int result = IsLinkToFolder(name, info) ? unlink(name.c_str()) : rmdir(name.c_str());
  return result == 0 || FailFromErrno(name);
}

}  // namespace platform
