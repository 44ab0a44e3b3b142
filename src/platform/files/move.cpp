/*
 * Gives an entry a name that must still be free, and copies a regular file when the new name lies
 * on another file system. MoveFileW tries the rename while a shared lock keeps out those who want
 * the file alone. Failing that, MoveByCopy fills a temporary file beside the target, flushes it,
 * renames it, flushes its folder and only then removes the source.
 */
#include <fcntl.h>
#include <sys/file.h>
#include <sys/stat.h>

#include <algorithm>
#include <cerrno>
#include <cstdlib>
#include <memory>

#include "platform/files/open_file.h"
#include "platform/files/rename.h"
#include "platform/files/sharing.h"
#include "platform/internal/failure.h"
#include "platform/last_error.h"
#include "platform/paths.h"

namespace platform {
namespace {

bool CopyRange(File& source, File& target, const FileRange& range) {
  constexpr uint64_t kPiece = 1 << 20;
  const auto buffer = std::make_unique_for_overwrite<char[]>(kPiece);
  source.position = target.position = range.offset;
  for (uint64_t left = range.length; left > 0;) {
    const uint64_t piece = std::min(left, kPiece);
    uint64_t done = 0;
    if (!ReadFile(source, buffer.get(), piece, done)) return false;
    if (done != piece) return Fail(ERROR_HANDLE_EOF);  // somebody cut the file meanwhile
    if (!WriteFile(target, buffer.get(), piece, done)) return false;
    left -= piece;
  }
  return true;
}

bool CopyData(File& source, File& target, uint64_t size) {
  std::vector<FileRange> ranges;
  if (!QueryAllocatedRanges(source, 0, size, ranges)) return false;
  for (const FileRange& range : ranges) {
    if (!CopyRange(source, target, range)) return false;
  }
  // Only allocated ranges were written, so a file that ends in a hole is still too short here:
  // with 1 MiB of data at the start of a 10 MiB file, the last write ended at 1 MiB.
  target.position = size;
  return SetEndOfFile(target);
}

// As far as the target's file system and this user's rights go.
void CopyMetadata(const struct stat& source, File& target) {
  // The owner goes first, because changing it clears the set-ID bits. If it cannot be kept, those
  // bits are dropped, so that 04755 becomes 0755. The times follow the writes, which would change
  // them.
  const bool same_owner = fchown(target.fd(), source.st_uid, source.st_gid) == 0;
  fchmod(target.fd(), source.st_mode & (same_owner ? 07777 : 0777));
  const timespec times[] = {source.st_atim, source.st_mtim};
  futimens(target.fd(), times);
}

// Makes a new name durable, where the system lets this user do so.
bool FlushFolderOf(const std::string& path) {
  const std::string folder = path.substr(0, path.rfind('/') + 1);
  const Descriptor opened(
      open(folder.empty() ? "." : folder.c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC));
  // EINVAL comes from file systems that cannot flush a folder.
  return !opened || fsync(opened.get()) == 0 || errno == EINVAL || FailFromErrno();
}

// A network file system may repeat a removal that succeeded, and then finds nothing to remove.
bool RemoveMoved(const std::string& path) {
  return unlink(path.c_str()) == 0 || errno == ENOENT || FailFromErrno(path);
}

bool MoveByCopy(const std::string& from, const std::string& to) {
  struct stat info;
  if (lstat(to.c_str(), &info) == 0) return Fail(ERROR_ALREADY_EXISTS);
  File source(OpenToRemove(from));
  if (!source.descriptor) return false;
  if (fstat(source.fd(), &info) != 0) return FailFromErrno();

  // In the target's own folder, so that the final rename stays within one file system. mkostemp
  // writes the name it chose into this string.
  std::string temporary = to.substr(0, to.rfind('/') + 1) + ".moving-XXXXXX";
  File target(Descriptor(mkostemp(temporary.data(), O_CLOEXEC)));
  if (!target.descriptor) return FailFromErrno(to);
  flock(target.fd(), LOCK_EX | LOCK_NB);  // nobody uses it until the source is gone
  const bool copied = CopyData(source, target, static_cast<uint64_t>(info.st_size));
  if (copied) CopyMetadata(info, target);
  if (!copied || !FlushFileBuffers(target) ||
      !(RenameWithoutReplacing(temporary, to) || FailFromErrno(to))) {
    unlink(temporary.c_str());
    return false;
  }
  if (FlushFolderOf(to) && RemoveMoved(from)) return true;
  if (lstat(from.c_str(), &info) == 0) unlink(to.c_str());  // never the only copy
  return false;
}

}  // namespace

bool MoveFileW(std::u16string_view from, std::u16string_view to) {
  std::string old_name, new_name;
  struct stat info;
  if (!PathToLinux(from, old_name) || !PathToLinux(to, new_name)) return false;
  if (lstat(old_name.c_str(), &info) != 0) return FailFromErrno(old_name);
  Descriptor guard;
  // Other entries get no guard, which also keeps them from being copied below: a folder or link
  // fails with EXDEV.
  if (S_ISREG(info.st_mode)) {
    guard = OpenShared(old_name, O_RDONLY | O_NOFOLLOW, Sharing::kWithOthers);
    if (!guard) return false;
  }
  if (RenameWithoutReplacing(old_name, new_name)) return true;
  if (errno != EXDEV || !guard) return FailFromErrno(new_name);
  // The shared lock has to go first, or OpenToRemove would meet it when asking for an exclusive
  // one.
  guard = {};
  return MoveByCopy(old_name, new_name);
}

}  // namespace platform
