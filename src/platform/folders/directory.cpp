// What a folder holds.

#include <dirent.h>
#include <fcntl.h>
#include <sys/stat.h>

#include <cerrno>
#include <filesystem>

#include "platform/descriptor.h"
#include "platform/files.h"
#include "platform/folders.h"
#include "platform/internal/attributes.h"
#include "platform/internal/failure.h"
#include "platform/internal/file_times.h"
#include "platform/last_error.h"
#include "platform/paths.h"

namespace platform {
namespace {

int64_t FileTimeOf(const statx_timestamp& time) { return ToFileTime(time.tv_sec, time.tv_nsec); }

// Both fields are set on every call, so an entry object that is used again keeps no reparse tag
// from the one before.
void SetMode(DirectoryEntry& entry, mode_t mode, bool leads_to_folder) {
  entry.attributes = AttributesOf(mode, leads_to_folder);
  entry.reparse_tag = S_ISLNK(mode) ? IO_REPARSE_TAG_SYMLINK : 0;
}

// Fills everything but the name, from one look at `path` below the open folder `folder`; false with
// errno set.
bool Describe(int folder, const char* path, DirectoryEntry& entry) {
  struct statx info;
  constexpr int kFlags = AT_SYMLINK_NOFOLLOW | AT_NO_AUTOMOUNT;
  if (statx(folder, path, kFlags, STATX_BASIC_STATS | STATX_BTIME, &info) != 0) return false;
  const mode_t mode = info.stx_mode;
  // Only a link costs the additional look at its target.
  SetMode(entry, mode, S_ISDIR(mode) || (S_ISLNK(mode) && LeadsToFolder(folder, path)));
  if (info.stx_attributes & STATX_ATTR_COMPRESSED) {
    // FILE_ATTRIBUTE_NORMAL is valid only when no other attribute is set, so it has to give way.
    entry.attributes = (entry.attributes & ~FILE_ATTRIBUTE_NORMAL) | FILE_ATTRIBUTE_COMPRESSED;
  }
  entry.size = S_ISREG(mode) ? info.stx_size : 0;
  // statx counts in units of 512 bytes whatever the file system's block size: 8 blocks are 4096
  // bytes. A sparse file may therefore have less allocated than its size.
  entry.allocated_size = S_ISREG(mode) ? info.stx_blocks * 512 : 0;
  entry.file_id = info.stx_ino;
  // Not every file system records a creation time; the mask tells whether this one did, and 0
  // stands for unknown.
  entry.created = info.stx_mask & STATX_BTIME ? FileTimeOf(info.stx_btime) : 0;
  entry.accessed = FileTimeOf(info.stx_atime);
  entry.modified = FileTimeOf(info.stx_mtime);
  entry.changed = FileTimeOf(info.stx_ctime);
  return true;
}

struct CloseDirectory {
  void operator()(DIR* directory) const { closedir(directory); }
};
using Directory = std::unique_ptr<DIR, CloseDirectory>;

// What is known of an entry that answers no question.
void Describe(const dirent& found, DirectoryEntry& entry) {
  // Clears what an earlier entry or a failed look left behind, so sizes and times read as 0. The
  // permission bits are made up, as readdir tells only the type, and a link counts as not leading
  // to a folder.
  entry = {};
  SetMode(entry, DTTOIF(found.d_type) | 0666, found.d_type == DT_DIR);
  entry.file_id = found.d_ino;
}

class LinuxDirectoryReader : public DirectoryReader {
 public:
  explicit LinuxDirectoryReader(Directory directory) : directory_(std::move(directory)) {}

  bool Next(DirectoryEntry& entry) override {
    for (;;) {
      // readdir answers null both at the end and on failure, and leaves errno alone at the end.
      // Without this reset an old error would pass for a new one.
      errno = 0;
      const dirent* found = readdir(directory_.get());
      if (!found) return errno == 0 ? Fail(ERROR_NO_MORE_FILES) : FailFromErrno();
      const std::string_view name = found->d_name;
      if (name == "." || name == "..") continue;
      // Looked up relative to the open folder, so the listing goes on even if the folder is
      // renamed meanwhile.
      if (!Describe(dirfd(directory_.get()), found->d_name, entry)) {
        // The entry was removed between readdir and this look.
        if (errno == ENOENT || errno == ESTALE) continue;
        // A folder that may be listed but not searched refuses them all. Otherwise it is this entry
        // alone, damaged or another user's mount point, and its siblings still count.
        if (errno == EACCES && found->d_type != DT_DIR) return FailFromErrno();
        Describe(*found, entry);
      }
      entry.name = NameFromLinux(name);
      return true;
    }
  }

 private:
  Directory directory_;
};

}  // namespace

std::unique_ptr<DirectoryReader> OpenDirectory(std::u16string_view path) {
  std::string name;
  if (!PathToLinux(path, name)) return nullptr;
  Directory directory(opendir(name.c_str()));
  if (!directory) {
    FailFromErrno(name);
    return nullptr;
  }
  return std::make_unique<LinuxDirectoryReader>(std::move(directory));
}

bool QueryEntry(std::u16string_view path, DirectoryEntry& entry) {
  std::string name;
  if (!PathToLinux(path, name)) return false;
  if (!Describe(AT_FDCWD, name.c_str(), entry)) return FailFromErrno(name);
  // Without a slash, rfind gives npos and npos + 1 wraps to 0, so the whole name is taken: "/a/b"
  // and "b" both give "b".
  entry.name = NameFromLinux(std::string_view(name).substr(name.rfind('/') + 1));
  return true;
}

bool ReadLink(std::u16string_view path, LinkTarget& target) {
  std::string name;
  if (!PathToLinux(path, name)) return false;
  std::error_code error;
  const std::string text = std::filesystem::read_symlink(name, error).native();
  if (error) {
    // The library reports through its error code, while FailFromErrno reads errno.
    errno = error.value();
    return FailFromErrno(name);
  }
  // Judged by the Linux text, before conversion: "../a" is relative, "/usr" is not.
  target = {.text = PathFromLinux(text), .relative = !text.starts_with('/')};
  return true;
}

bool GetOwner(std::u16string_view path, std::u16string& owner) {
  std::string name;
  struct stat info;
  if (!PathToLinux(path, name)) return false;
  // A link answers with its own owner, not its target's. User 1000 becomes "S-1-22-1-1000".
  if (lstat(name.c_str(), &info) != 0) return FailFromErrno(name);
  const std::string number = std::to_string(info.st_uid);
  owner = u"S-1-22-1-";  // the branch that stands for Unix users
  owner.append(number.begin(), number.end());
  return true;
}

}  // namespace platform
