/*
 * Watches folders through one inotify descriptor, with an eventfd beside it to interrupt the
 * waiting. Add and Remove count the users of each watch, and Wait sleeps on both descriptors, then
 * empties them and sorts the events into changed and gone folders.
 */
#include "platform/folder_changes.h"

#include <poll.h>
#include <sys/eventfd.h>
#include <sys/inotify.h>

#include <cerrno>
#include <cstdint>
#include <cstring>
#include <string>

#include "platform/internal/failure.h"
#include "platform/last_error.h"
#include "platform/paths.h"

namespace platform {

std::unique_ptr<FolderChanges> FolderChanges::Create() {
  Descriptor events(inotify_init1(IN_CLOEXEC | IN_NONBLOCK));
  // Skipped when inotify failed, so that errno still tells of the first failure. Both descriptors
  // are non-blocking because Wait reads until nothing is left.
  Descriptor wake(events ? eventfd(0, EFD_CLOEXEC | EFD_NONBLOCK) : -1);
  if (wake)
    return std::unique_ptr<FolderChanges>(new FolderChanges(std::move(events), std::move(wake)));
  FailFromErrno();
  return nullptr;
}

FolderChanges::Id FolderChanges::Add(std::u16string_view path) {
  constexpr uint32_t kChanges =
      IN_CREATE | IN_DELETE | IN_MOVE | IN_MODIFY | IN_ATTRIB | IN_DELETE_SELF | IN_ONLYDIR;
  std::string name;
  if (!PathToLinux(path, name)) return kNone;
  const Id folder = inotify_add_watch(events_.get(), name.c_str(), kChanges);
  if (folder < 0) {
    if (errno == ENOSPC) {
      Fail(ERROR_TOO_MANY_OPEN_FILES);  // the disk has nothing to do with it
    } else {
      FailFromErrno(name);
    }
    return kNone;
  }
  ++users_[folder];
  return folder;
}

void FolderChanges::Remove(Id folder) {
  const auto found = users_.find(folder);
  // After two additions the first removal leaves a count of 1 and keeps the watch; the second ends
  // it. Unknown ids are ignored.
  if (found == users_.end() || --found->second > 0) return;
  users_.erase(found);
  inotify_rm_watch(events_.get(), folder);  // fails for a folder that is gone
}

void FolderChanges::Wait(std::vector<Id>& changed, std::vector<Id>& gone) {
  changed.clear();
  gone.clear();
  pollfd sources[] = {{events_.get(), POLLIN, 0}, {wake_.get(), POLLIN, 0}};
  poll(sources, 2, -1);

  uint64_t calls;
  // One read resets the counter, so several Wake calls end a single Wait. A Wake that comes before
  // Wait is kept and ends it at once.
  [[maybe_unused]] const ssize_t woken = read(wake_.get(), &calls, sizeof(calls));

  alignas(inotify_event) char buffer[16384];
  ssize_t size;
  while ((size = read(events_.get(), buffer, sizeof(buffer))) > 0) {
    for (const char* next = buffer; next < buffer + size;) {
      inotify_event event;
      std::memcpy(&event, next, sizeof(event));
      // The length includes the padding after the name.
      next += sizeof(event) + event.len;
      const bool of_itself = event.len == 0;  // the folder's own attributes are no change in it
      // Overflow and IN_IGNORED events carry no name, so they must be tested before nameless
      // events are dropped.
      if (event.mask & IN_Q_OVERFLOW) {
        changed.push_back(kAll);
      } else if (event.mask & IN_IGNORED) {
        gone.push_back(event.wd);
      } else if (!of_itself || event.mask & IN_DELETE_SELF) {
        changed.push_back(event.wd);
      }
    }
  }
}

void FolderChanges::Wake() {
  const uint64_t one = 1;
  [[maybe_unused]] const ssize_t written = write(wake_.get(), &one, sizeof(one));
}

}  // namespace platform
