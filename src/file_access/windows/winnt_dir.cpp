/*
 * Opens and compares folders by their full path in path_, where an empty path stands for the root
 * above all drives. Parent, temporary and shell folders and the computer are all opened through
 * open_dir(), which joins a name to path_ and makes a new object. The current folder is asked of
 * the system once and then kept for the whole process, under a lock.
 */
#include "file_access/windows/winnt_dir.h"

#include <mutex>

#include "file_access/join_path.h"
#include "file_access/open_folders.h"
#include "file_access/shell/win32_shell_dir.h"
#include "file_access/windows/win32_errors.h"
#include "platform/folders.h"
#include "platform/kept_path.h"
#include "platform/last_error.h"

namespace {

std::mutex current_folder_lock;
// constinit has it ready before any constructor of a global object runs, so even those may ask for
// the current folder.
constinit platform::KeptPath current_folder;

}  // namespace

std::unique_ptr<winnt_dir> winnt_dir::create_root() { return std::make_unique<winnt_dir>(u""); }

std::unique_ptr<rio_dir> OpenSystemRoot() { return winnt_dir::create_root(); }

std::unique_ptr<winnt_dir> OpenCurrentDirectory() {
  const std::lock_guard guard(current_folder_lock);
  std::u16string path(current_folder.Get());
  // Once a path is kept, a later change of the process's current folder does not show here.
  if (path.empty()) {
    path = JoinPath(u"", platform::GetCurrentDirectoryW()).value_or(u"");
    current_folder.Keep(path);
  }
  auto folder = std::make_unique<winnt_dir>(path);
  // A folder object comes back even then; its recorded error is the only sign of the failure.
  if (path.empty()) {
    folder->set_error(Win32ErrorToError(Here(), "GetCurrentDirectoryW", file_errors::kOpenFailed));
  }
  return folder;
}

std::u16string winnt_dir::EntryPath(std::u16string_view name, CodedMessage refusal,
                                    bool allow_stream) {
  std::u16string path = JoinPath(path_, name, allow_stream).value_or(u"");
  // A refused name gives an empty path, which the length test below leaves alone. Callers must
  // look for it before they use the path.
  if (path.empty()) Refuse(Here(), refusal);
  // Joined paths end in a backslash: "C:\a\" becomes "C:\a".
  if (path.size() > 3) path.pop_back();  // "C:\" keeps its backslash
  return path;
}

bool winnt_dir::Record(bool done, ErrorSiteId site, const char* function, std::u16string_view path,
                       CodedMessage otherwise) {
  // Success clears an older error. A failure is read from the thread's last error, so the system
  // call must be the last thing done before this one.
  set_error(done ? Common::Error() : Win32ErrorToErrorV(site, function, path, otherwise));
  return done;
}

rio_dir* winnt_dir::open_dir(entry_ref entry) {
  std::optional<std::u16string> path = JoinPath(path_, entry.name());
  if (!path) return Refuse(Here(), file_errors::kOpenFailed);
  set_error({});
  // The new folder belongs to the caller.
  return new winnt_dir(std::move(*path));
}

rio_dir* winnt_dir::open_parent(std::u16string_view& name) {
  // "sub\a.txt" gives 4: "sub\" is opened and "a.txt" remains. A name without a separator opens
  // this folder itself, as ".".
  const size_t folder_length = name.find_last_of(u"\\/:") + 1;  // 0 when there is none
  rio_dir* folder = open_dir(folder_length ? name.substr(0, folder_length) : u".");
  // Shortened only on success, so after a failure the caller still has the full name.
  if (folder) name.remove_prefix(folder_length);
  return folder;
}

rio_dir* winnt_dir::open_special(object_kind special) {
  switch (special) {
    case object_kind::computer:
      // A full path, so the answer does not depend on the folder asked.
      return open_dir(u"C:\\..");
    case object_kind::temporary:
      return open_dir(platform::GetTempPathW());
    case object_kind::common_application_data:
    case object_kind::roaming_application_data:
    case object_kind::local_application_data:
      return OpenShellFolder(special);
    default:
      return rio_dir::open_special(special);
  }
}

// Where the user's programs keep their data, the shell knows.
rio_dir* winnt_dir::OpenShellFolder(object_kind special) {
  const std::unique_ptr<win32_shell_dir> desktop = CreateShellRoot();
  const std::unique_ptr<i_dir> folder(desktop->open_special(special));
  // The shell's folder only supplies the path; the result is a folder of this class, and the shell
  // objects are released on return.
  if (folder) return open_dir(*folder->path());
  // The failure was recorded on the desktop object, while callers look for it here.
  set_error(desktop->take_error());
  return nullptr;
}

i_dir::relation winnt_dir::compare(i_dir* other) {
  if (!other) return relation::unrelated;
  if (other == this) return relation::same;
  if (!other->is_os_folder()) return relation::unrelated;  // another volume may have equal paths
  const std::u16string* other_path = other->path();
  if (!other_path) return path_.empty() ? relation::same : relation::unrelated;
  // The closing backslash makes comparing beginnings enough: "C:\a\" does not begin "C:\ab\". An
  // empty path_ begins every path, so all folders lie below the root. Asked from "C:\a\" about
  // "C:\", the answer is unrelated.
  if (!other_path->starts_with(path_)) return relation::unrelated;
  return other_path->size() > path_.size() ? relation::other_is_below : relation::same;
}

void winnt_dir::set_notification(std::shared_ptr<notification> receiver) {
  // The root is no folder on disk that could be watched. A null receiver is let through even
  // there.
  if (path_.empty() && receiver) return set_error(Common::Error(Here(), file_errors::kOpenFailed));
  // The path is captured by value, so the function can still make a folder after this object is
  // gone.
  set_error(watch_.Set(path_, std::move(receiver), [path = path_](FolderWatch watch) {
    return std::make_unique<winnt_dir>(path, std::move(watch));
  }));
}
