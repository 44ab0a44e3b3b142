#include "platform/ownership.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <sys/xattr.h>
#include <unistd.h>

#include <cerrno>
#include <string>

#include "platform/files/open_file.h"
#include "platform/internal/failure.h"
#include "platform/paths.h"

namespace platform {

namespace {

constexpr mode_t kPermissions = 07777;

Ownership OwnershipOf(const struct stat& info) {
  return {.user = info.st_uid, .group = info.st_gid, .mode = info.st_mode & kPermissions};
}

bool ChangeMode(int file, mode_t mode) {
  if (fchmod(file, mode) == 0) return true;
  if (errno != EBADF) return FailFromErrno();
  // It was opened for questions alone.
  return chmod(("/proc/self/fd/" + std::to_string(file)).c_str(), mode) == 0 || FailFromErrno();
}

// Its owner is changed by the rules for files, and nobody else sees it.
Descriptor OpenPipe() {
  int ends[2];
  if (pipe2(ends, O_CLOEXEC) != 0) return {};
  close(ends[1]);
  return Descriptor(ends[0]);
}

}  // namespace

bool GetOwnership(std::u16string_view path, bool follow_links, Ownership& ownership) {
  std::string name;
  struct stat info;
  if (!PathToLinux(path, name)) return false;
  if ((follow_links ? stat : lstat)(name.c_str(), &info) != 0) return FailFromErrno(name);
  ownership = OwnershipOf(info);
  return true;
}

bool GetOwnership(File& file, Ownership& ownership) {
  struct stat info;
  if (fstat(file.fd(), &info) != 0) return FailFromErrno();
  ownership = OwnershipOf(info);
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

bool SetOwnership(File& file, const Ownership& ownership) {
  struct stat info;
  if (fstat(file.fd(), &info) != 0) return FailFromErrno();
  // The owner first: a change of it takes away the right to run as the owner.
  const bool same_owner = info.st_uid == ownership.user && info.st_gid == ownership.group;
  if (!same_owner && fchownat(file.fd(), "", ownership.user, ownership.group, AT_EMPTY_PATH) != 0) {
    return FailFromErrno();
  }
  if (S_ISLNK(info.st_mode)) return true;
  if (same_owner && (info.st_mode & kPermissions) == (ownership.mode & kPermissions)) return true;
  return ChangeMode(file.fd(), ownership.mode & kPermissions);
}

bool MaySetOwnership(File& file, const Ownership& wanted) {
  struct stat info;
  if (fstat(file.fd(), &info) != 0) return FailFromErrno();
  const mode_t mode = info.st_mode & kPermissions;
  const bool same_user = info.st_uid == wanted.user;
  if (same_user && info.st_gid == wanted.group) {
    // The right to run as the owner goes with the content, and has to be given again.
    const bool is_program = mode & S_ISUID || (mode & S_ISGID && mode & S_IXGRP);
    return (mode == (wanted.mode & kPermissions) && !is_program) || ChangeMode(file.fd(), mode);
  }
  // Told by a pipe that gets the same owner first. Only who may change the user can give it any
  // group.
  constexpr auto kKeep = static_cast<gid_t>(-1);
  File trial(OpenPipe());
  if (!trial.descriptor) return FailFromErrno();
  if (fchown(trial.fd(), info.st_uid, same_user ? kKeep : info.st_gid) == 0 &&
      fchown(trial.fd(), wanted.user, wanted.group) == 0) {
    return ChangeMode(trial.fd(), wanted.mode & kPermissions);
  }
  // The file system has the last word: one that keeps no owners takes any from anybody.
  return fchownat(file.fd(), "", wanted.user, wanted.group, AT_EMPTY_PATH) == 0 || FailFromErrno();
}

bool MayGiveAway(std::u16string_view path, const Ownership& to) {
  std::string name;
  struct stat own, folder, present;
  if (!PathToLinux(path, name)) return false;
  const std::string folder_name = name.substr(0, name.rfind('/') + 1) + ".";
  const Descriptor trial = OpenPipe();
  if (!trial || fstat(trial.get(), &own) != 0 || stat(folder_name.c_str(), &folder) != 0 ||
      lstat(name.c_str(), &present) != 0) {
    return FailFromErrno();
  }
  const gid_t new_group = folder.st_mode & S_ISGID ? folder.st_gid : own.st_gid;
  // Some mounts hand a folder's group on without its saying so; the old entry shows that.
  const bool has_group = to.group == new_group || to.group == present.st_gid;
  if (own.st_uid == to.user && has_group) return true;
  return fchown(trial.get(), to.user, to.group) == 0 ||
         lchown(name.c_str(), to.user, to.group) == 0 || FailFromErrno();  // as above
}

}  // namespace platform
