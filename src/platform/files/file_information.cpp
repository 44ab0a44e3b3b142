/*
 * Sets the times of an open file and reports its identity, size and attributes, by its descriptor
 * and not by its path, so a rename in the meantime does no harm.
 */
#include <fcntl.h>
#include <sys/stat.h>

#include "platform/files/open_file.h"
#include "platform/internal/attributes.h"
#include "platform/internal/failure.h"
#include "platform/internal/file_times.h"

namespace platform {

bool SetFileTime(File& file, int64_t, int64_t accessed, int64_t modified) {
  // Zero becomes UTIME_OMIT, with which the system leaves that time as it is and ignores the
  // seconds.
  const auto convert = [](int64_t time) {
    return time == 0 ? timespec{.tv_sec = 0, .tv_nsec = UTIME_OMIT} : ToTimespec(time);
  };
  const timespec times[] = {convert(accessed), convert(modified)};
  // With AT_EMPTY_PATH, the empty name stands for the descriptor's own file.
  return utimensat(file.fd(), "", times, AT_EMPTY_PATH) == 0 || FailFromErrno();
}

bool GetFileInformationByHandle(File& file, FileInformation& information) {
  struct stat info;
  if (fstat(file.fd(), &info) != 0) return FailFromErrno();
  const bool leads_to_folder = S_ISDIR(info.st_mode);
  // A size is given for regular files only; others report 0.
  information = {.link_count = static_cast<uint32_t>(info.st_nlink),
                 .file_id = info.st_ino,
                 .volume_id = info.st_dev,
                 .attributes = AttributesOf(info.st_mode, leads_to_folder),
                 .size = S_ISREG(info.st_mode) ? static_cast<uint64_t>(info.st_size) : 0,
                 .modified = ToFileTime(info.st_mtim.tv_sec, info.st_mtim.tv_nsec)};
  return true;
}

}  // namespace platform
