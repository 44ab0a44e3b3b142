// How a folder of the operating system finds its entries and follows links.
#include "file_access/host_path.h"
#include "file_access/join_path.h"
#include "file_access/windows/drive_iterators.h"
#include "file_access/windows/entry_iterator.h"
#include "file_access/windows/winnt_dir.h"
#include "kernel/text/letter_case.h"

namespace {

// A folder's path, taken apart: that of its parent, and its name there. "C:\" lies in the root
// above all drives.
struct SplitPath {
  explicit SplitPath(std::u16string_view path) {
    path.remove_suffix(1);
    const size_t name_start = path.rfind(u'\\') + 1;  // 0 when there is none
    parent = path.substr(0, name_start);
    name = path.substr(name_start);
  }

  std::u16string parent;
  std::u16string name;
};

// Where a link leads; empty when `path` is none. A relative target starts from the folder that
// holds the link.
std::u16string FollowLink(std::u16string_view path) {
  if (path.size() <= 3) return {};  // a drive, or the root above them
  const std::u16string parent = SplitPath(path).parent;
  path.remove_suffix(1);
  platform::LinkTarget target;
  if (!platform::ReadLink(path, target)) return {};
  return JoinPath(u"", StayBelowRoot((target.relative ? parent : u"") + target.text)).value_or(u"");
}

}  // namespace

i_dir::iterator* winnt_dir::StandOn(std::u16string_view path) {
  if (path.empty()) {
    set_error({});
    return new root_iterator;
  }
  if (path.size() == 3) {
    auto drive = std::make_unique<letter_iterator>();
    drive->Select(path[0]);
    set_error(drive->take_error());
    return has_error() ? nullptr : drive.release();
  }
  const std::u16string parent = SplitPath(path).parent;
  path.remove_suffix(1);
  platform::DirectoryEntry entry;
  const bool found = platform::QueryEntry(path, entry);
  Record(found, Here(), "NtQueryDirectoryFile", path, file_errors::kReadFailed);
  return found ? new entry_iterator(parent, std::move(entry)) : nullptr;
}

i_dir::iterator* winnt_dir::iterator_at(const file_identifier* entry) {
  const std::optional<std::u16string> path = JoinPath(path_, entry_ref(entry).name());
  if (path) return StandOn(*path);
  return Refuse(Here(), file_errors::kOpenFailed);
}

i_dir::iterator* winnt_dir::find(std::u16string_view name) {
  const bool is_entry = path_.empty() ? IsDriveName(name) : IsValidName(name);
  const the_identifier entry(is_entry ? name : u"");
  return iterator_at(&entry);
}

i_dir::iterator* winnt_dir::self_iterator() { return StandOn(path_); }

i_dir::iterator* winnt_dir::begin() {
  if (path_.empty()) {
    auto drives = std::make_unique<letter_iterator>();
    drives->next();
    return HandOut(std::move(drives));
  }
  auto entries = platform::OpenDirectory(path_);
  if (!Record(entries != nullptr, Here(), "NtOpenFile", path_, file_errors::kReadFailed)) {
    return nullptr;
  }
  return HandOut(std::make_unique<entry_iterator>(path_, std::move(entries)));
}

i_dir::place winnt_dir::resolve(const file_identifier* entry, uint32_t flags) {
  const std::u16string entry_path = JoinPath(path_, entry_ref(entry).name()).value_or(u"");
  if (const std::u16string target = FollowLink(entry_path); !target.empty()) {
    set_error({});
    SplitPath parts(target);
    return {std::make_unique<winnt_dir>(std::move(parts.parent)),
            std::make_unique<the_identifier>(parts.name)};
  }
  if (std::u16string target = FollowLink(path_); !target.empty()) {
    set_error({});
    return {std::make_unique<winnt_dir>(std::move(target)),
            std::unique_ptr<file_identifier>(entry ? entry->clone() : nullptr)};
  }
  return rio_dir::resolve(entry, flags);
}

int32_t winnt_dir::compare_names(const file_identifier* a, const file_identifier* b) {
  const std::u16string_view names[] = {entry_ref(a).name(), entry_ref(b).name()};
  const int order = ToUpper(names[0]).compare(ToUpper(names[1]));
  return order ? order : names[0].compare(names[1]);
}
