#include "platform/ownership.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <sys/xattr.h>
#include <unistd.h>

#include <string>

#include "platform/internal/failure.h"
#include "platform/paths.h"

namespace platform {

namespace {

constexpr mode_t kPermissions = 07777;

}  // namespace

bool GetOwnership(std::u16string_view path, bool follow_links, Ownership& ownership) {
  std::string name;
  struct stat info;
  if (!PathToLinux(path, name)) return false;
  if ((follow_links ? stat : lstat)(name.c_str(), &info) != 0) return FailFromErrno(name);
  ownership = {.user = info.st_uid, .group = info.st_gid, .mode = info.st_mode & kPermissions};
  return true;
}

std::vector<uint8_t> GetAccessList(std::u16string_view path, bool follow_links) {
  constexpr size_t kMostBytes = 65536;  // of an extended attribute
  std::string name;
  if (!PathToLinux(path, name)) return {};
  std::vector<uint8_t> list(kMostBytes);
  const ssize_t size = (follow_links ? getxattr : lgetxattr)(
      name.c_str(), "system.posix_acl_access", list.data(), list.size());
  list.resize(size > 0 ? static_cast<size_t>(size) : 0);
  return list;
}

bool SetOwnership(std::u16string_view path, const Ownership& ownership) {
  std::string name;
  struct stat info;
  if (!PathToLinux(path, name)) return false;
  if (lstat(name.c_str(), &info) != 0) return FailFromErrno(name);
  // The owner first: a change of it takes away the right to run as the owner.
  const bool same_owner = info.st_uid == ownership.user && info.st_gid == ownership.group;
  if (!same_owner && lchown(name.c_str(), ownership.user, ownership.group) != 0) {
    return FailFromErrno(name);
  }
  if (S_ISLNK(info.st_mode)) return true;
  if (same_owner && (info.st_mode & kPermissions) == (ownership.mode & kPermissions)) return true;
  return fchmodat(AT_FDCWD, name.c_str(), ownership.mode & kPermissions, AT_SYMLINK_NOFOLLOW) ==
             0 ||
         FailFromErrno(name);
}

}  // namespace platform
