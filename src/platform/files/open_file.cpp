/*
 * Opens files, folders and devices by a Windows path and wraps the descriptor in a File.
 * CreateFileW sends requests for data to OpenData, which checks the kind of entry, opens it under
 * a sharing lock and truncates it last. Requests without data access go to OpenEntry, whose
 * descriptor serves only for questions about the entry.
 */
#include "platform/files/open_file.h"

#include <fcntl.h>
#include <sys/stat.h>

#include <cerrno>

#include "platform/files/sharing.h"
#include "platform/internal/failure.h"
#include "platform/last_error.h"
#include "platform/paths.h"

namespace platform {
namespace {

int OpenFlags(uint32_t access, Disposition disposition) {
  const bool reads = access & GENERIC_READ;
  const bool writes = access & GENERIC_WRITE;
  // Truncation is left out of the flags on purpose: O_TRUNC would empty the file before OpenShared
  // knows whether somebody else holds it.
  const int flags = reads && writes ? O_RDWR : writes ? O_WRONLY : O_RDONLY;
  switch (disposition) {
    case Disposition::kCreateNew:
      return flags | O_CREAT | O_EXCL;
    case Disposition::kCreateAlways:
    case Disposition::kOpenAlways:
      return flags | O_CREAT;
    default:
      return flags;
  }
}

// Whether an existing entry may be opened for its data. Others would block (a pipe without a
// partner), or Linux would let an administrator write where Windows does not.
bool AcceptsOpening(const struct stat& info, uint32_t access, uint32_t flags) {
  switch (info.st_mode & S_IFMT) {
    case S_IFREG:
      // One write bit of any class is enough: 0644 passes, 0444 is refused even to an
      // administrator.
      return !(access & GENERIC_WRITE) || (info.st_mode & 0222);
    case S_IFDIR:
      return flags & FILE_FLAG_BACKUP_SEMANTICS;
    case S_IFBLK:
    case S_IFCHR:
      return true;
    default:
      return false;
  }
}

// Opens the entry itself, whatever it is, for questions about it.
Descriptor OpenEntry(const std::string& path, uint32_t flags) {
  const int follow = flags & FILE_FLAG_OPEN_REPARSE_POINT ? O_NOFOLLOW : 0;
  // O_PATH needs no right to read the entry and does not wait for a pipe's partner. With
  // O_NOFOLLOW it yields the link itself.
  Descriptor entry(open(path.c_str(), O_PATH | O_CLOEXEC | follow));
  if (!entry) FailFromErrno(path);
  return entry;
}

bool Truncate(const Descriptor& file) {
  struct stat info;
  if (fstat(file.get(), &info) != 0) return FailFromErrno();
  // ftruncate works on regular files only, so a device opened with kCreateAlways is left as it is.
  if (!S_ISREG(info.st_mode)) return true;
  return TEMP_FAILURE_RETRY(ftruncate(file.get(), 0)) == 0 || FailFromErrno();
}

Descriptor OpenData(const std::string& path, uint32_t access, uint32_t share,
                    Disposition disposition, uint32_t flags) {
  struct stat info;
  const bool itself = flags & FILE_FLAG_OPEN_REPARSE_POINT;
  const bool exists = (itself ? lstat : stat)(path.c_str(), &info) == 0;
  // For kCreateNew an existing entry is not examined, since O_EXCL makes the open itself fail.
  if (exists && disposition != Disposition::kCreateNew) {
    if (S_ISLNK(info.st_mode)) return OpenEntry(path, flags);
    if (!AcceptsOpening(info, access, flags)) {
      Fail(ERROR_ACCESS_DENIED);
      return {};
    }
    // Linux refuses to open a folder for writing or with O_CREAT, so both wishes are dropped. The
    // new disposition also skips the truncation below.
    if (S_ISDIR(info.st_mode)) {
      access = GENERIC_READ;
      disposition = Disposition::kOpenExisting;
    }
  }

  Descriptor file = OpenShared(path, OpenFlags(access, disposition),
                               share == 0 ? Sharing::kAlone : Sharing::kWithOthers,
                               flags & FILE_FLAG_PRIVATE ? 0600 : kNewFileMode);
  const bool truncates =
      disposition == Disposition::kCreateAlways || disposition == Disposition::kTruncateExisting;
  if (file && truncates && !Truncate(file)) return {};
  return file;
}

}  // namespace

FileHandle CreateFileW(std::u16string_view path, uint32_t access, uint32_t share,
                       Disposition disposition, uint32_t flags) {
  std::string linux_path;
  if (!PathToLinux(path, linux_path)) return nullptr;
  const bool wants_data = access & (GENERIC_READ | GENERIC_WRITE);
  // An O_PATH descriptor can neither create nor truncate.
  if (!wants_data && disposition != Disposition::kOpenExisting) {
    Fail(ERROR_INVALID_PARAMETER);
    return nullptr;
  }
  Descriptor opened = wants_data ? OpenData(linux_path, access, share, disposition, flags)
                                 : OpenEntry(linux_path, flags);
  if (!opened) return nullptr;
  if (flags & FILE_FLAG_NO_BUFFERING) {
    // Where the file system refuses it, the cache stays in between.
    fcntl(opened.get(), F_SETFL, fcntl(opened.get(), F_GETFL) | O_DIRECT);
  }
  return FileHandle(new File(std::move(opened)));
}

void CloseFile::operator()(File* file) const { delete file; }

}  // namespace platform
