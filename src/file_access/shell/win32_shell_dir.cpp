#include "file_access/shell/win32_shell_dir.h"

#include <algorithm>

#include "file_access/control_requests.h"
#include "file_access/shell/shell_iterators.h"
#include "file_access/windows/win32_errors.h"
#include "file_access/windows/winnt_dir.h"

using platform::ItemIdList;

namespace {

// The item in an identifier of a shell folder; an empty list, which leads nowhere, in any other.
ItemIdList ItemOf(const file_identifier* entry) {
  const auto* identifier = dynamic_cast<const the_identifier*>(entry);
  return identifier && platform::IsItemIdList(identifier->blob()) ? identifier->blob()
                                                                  : ItemIdList();
}

}  // namespace

std::unique_ptr<win32_shell_dir> CreateShellRoot() {
  return std::make_unique<win32_shell_dir>(platform::SHGetDesktopFolder(),
                                           platform::EmptyItemIdList());
}

win32_shell_dir::win32_shell_dir(std::shared_ptr<platform::IShellFolder> folder, ItemIdList list,
                                 FolderWatch watch)
    : folder_(std::move(folder)), list_(std::move(list)), watch_(std::move(watch)) {
  platform::SHGetPathFromIDListW(list_, path_);
}

std::nullptr_t win32_shell_dir::Fail(ErrorSiteId site, const char* function,
                                     std::u16string_view name) {
  set_error(Win32ErrorToErrorV(site, function, name, file_errors::kOpenFailed));
  return nullptr;
}

// --- Opening -------------------------------------------------------------------------------------

i_file* win32_shell_dir::open_file(entry_ref, bool) {
  return Refuse(Here(), file_errors::kNotSupported);
}

win32_shell_dir* win32_shell_dir::OpenChild(const ItemIdList& item) {
  if (item.empty()) return Refuse(Here(), file_errors::kOpenFailed);
  auto folder = folder_->BindToObject(item);
  if (!folder) return Fail(Here(), "BindToObject");
  set_error({});
  return new win32_shell_dir(std::move(folder), platform::JoinItemIdLists(list_, item));
}

win32_shell_dir* win32_shell_dir::OpenList(const ItemIdList& list) {
  auto folder = platform::SHGetDesktopFolder()->BindToObject(list);
  if (!folder) return Fail(Here(), "BindToObject");
  set_error({});
  return new win32_shell_dir(std::move(folder), list);
}

win32_shell_dir* win32_shell_dir::Parse(std::u16string_view name) {
  ItemIdList list;
  if (!platform::SHGetDesktopFolder()->ParseDisplayName(name, list)) {
    return Fail(Here(), "ParseDisplayName", name);
  }
  return OpenList(list);
}

i_dir* win32_shell_dir::open_dir(entry_ref entry) {
  return entry.visit([&](auto named) { return Open(named); });
}

i_dir* win32_shell_dir::Open(const file_identifier* entry) { return OpenChild(ItemOf(entry)); }

i_dir* win32_shell_dir::Open(iterator* entry) {
  const auto* own = dynamic_cast<shell_iterator*>(entry);
  return OpenChild(failed(own) ? ItemIdList() : own->entry());
}

i_dir* win32_shell_dir::Open(std::u16string_view name) {
  if (name == u".") return OpenList(list_);
  if (name == u"..") return OpenList(platform::SplitLastItem(list_).parent);
  if (path_.empty()) return Parse(name);
  // Names lead from here as they do on disk.
  winnt_dir on_disk(path_);
  const std::unique_ptr<i_dir> target(on_disk.open_dir(name));
  set_error(on_disk.take_error());
  if (!target) return nullptr;
  if (on_disk.compare(target.get()) != relation::other_is_below) return Parse(*target->path());
  ItemIdList list;
  const std::u16string below = target->path()->substr(path_.size());
  if (!folder_->ParseDisplayName(below, list)) return Fail(Here(), "ParseDisplayName", below);
  return OpenChild(list);
}

i_dir* win32_shell_dir::open_parent(std::u16string_view& name) {
  const size_t folder_length = name.find_last_of(u"\\/:") + 1;  // 0 when there is none
  i_dir* folder = open_dir(folder_length ? name.substr(0, folder_length) : u".");
  if (folder) name.remove_prefix(folder_length);
  return folder;
}

i_dir* win32_shell_dir::reopen() {
  if (path_.empty()) return Refuse(Here(), file_errors::kOpenFailed);
  set_error({});
  return new winnt_dir(path_);
}

i_dir* win32_shell_dir::open_special(object_kind special) {
  const auto open = [this](platform::KnownFolder folder) -> i_dir* {
    std::u16string folder_path;
    if (!platform::SHGetFolderPathW(folder, folder_path)) return Fail(Here(), "SHGetFolderPathW");
    return Parse(folder_path);
  };
  switch (special) {
    case object_kind::computer:
      return Parse(platform::kComputerName);
    case object_kind::network:
      return Parse(platform::kNetworkName);
    case object_kind::documents:
      return Parse(platform::kDocumentsName);
    case object_kind::common_application_data:
      return open(platform::KnownFolder::kCommonData);
    case object_kind::roaming_application_data:
      return open(platform::KnownFolder::kRoamingData);
    case object_kind::local_application_data:
      return open(platform::KnownFolder::kLocalData);
    case object_kind::desktop:
      return open(platform::KnownFolder::kDesktop);
    default:
      return i_dir::open_special(special);
  }
}

// --- Entries -------------------------------------------------------------------------------------

i_dir::iterator* win32_shell_dir::iterator_at(const file_identifier* entry) {
  ItemIdList item = ItemOf(entry);
  uint32_t attributes = 0;
  if (item.empty()) return Refuse(Here(), file_errors::kOpenFailed);
  if (!folder_->GetAttributesOf(item, 0, attributes)) return Fail(Here(), "GetAttributesOf");
  set_error({});
  return new shell_iterator(folder_, std::move(item));
}

i_dir::iterator* win32_shell_dir::find(std::u16string_view name) {
  ItemIdList item;
  if (!folder_->ParseDisplayName(name, item)) return Fail(Here(), "ParseDisplayName", name);
  set_error({});
  return new shell_iterator(folder_, std::move(item));
}

i_dir::iterator* win32_shell_dir::begin() {
  return HandOut(std::make_unique<shell_listing>(folder_));
}

i_dir::iterator* win32_shell_dir::self_iterator() {
  platform::SplitItemIdList parts = platform::SplitLastItem(list_);
  auto parent = platform::SHGetDesktopFolder()->BindToObject(parts.parent);
  if (!parent) return Fail(Here(), "BindToObject");
  set_error({});
  return new shell_iterator(std::move(parent), std::move(parts.item));
}

i_dir::relation win32_shell_dir::compare(i_dir* other) {
  const auto* folder = dynamic_cast<win32_shell_dir*>(other);
  if (!folder) return relation::unrelated;
  if (folder->list_ == list_) return relation::same;
  // This folder's items, without the end of the list.
  const std::span items = std::span(list_).first(list_.size() - platform::EmptyItemIdList().size());
  const bool is_below = folder->list_.size() > list_.size() &&
                        std::equal(items.begin(), items.end(), folder->list_.begin());
  return is_below ? relation::other_is_below : relation::unrelated;
}

int32_t win32_shell_dir::compare_names(const file_identifier* a, const file_identifier* b) {
  const auto name_of = [this](const file_identifier* entry) {
    std::u16string name;
    const ItemIdList item = ItemOf(entry);
    if (!item.empty()) {
      folder_->GetDisplayNameOf(item, platform::IShellFolder::NameForm::kInFolderForParsing, name);
    }
    return the_identifier(name);
  };
  const the_identifier names[] = {name_of(a), name_of(b)};
  return winnt_dir(path_).compare_names(&names[0], &names[1]);
}

object_kind win32_shell_dir::kind() {
  return path_.empty() ? object_kind::other_drive : winnt_dir(path_).kind();
}

i_dir::space win32_shell_dir::free_space() {
  winnt_dir on_disk(path_);
  const space result = on_disk.free_space();
  set_error(on_disk.take_error());
  return result;
}

void win32_shell_dir::set_notification(std::shared_ptr<notification> receiver) {
  if (path_.empty() && receiver) return set_error(Common::Error(Here(), file_errors::kOpenFailed));
  set_error(
      watch_.Set(path_, std::move(receiver), [folder = folder_, list = list_](FolderWatch watch) {
        return std::make_unique<win32_shell_dir>(folder, list, std::move(watch));
      }));
}

ItemIdList win32_shell_dir::item_id_list(const file_identifier* entry) const {
  const ItemIdList item = ItemOf(entry);
  return item.empty() ? item : platform::JoinItemIdLists(list_, item);
}

i_dir::place win32_shell_dir::parse_display_name(const ItemIdList& list) {
  if (!platform::IsItemIdList(list)) {
    Refuse(Here(), file_errors::kOpenFailed);
    return {};
  }
  platform::SplitItemIdList parts = platform::SplitLastItem(list);
  place result;
  result.folder.reset(OpenList(parts.parent));
  if (!result.folder) return {};
  result.entry = std::make_unique<the_identifier>(u"", std::move(parts.item));
  return result;
}

std::unique_ptr<the_identifier> win32_shell_dir::make_identifier(const ItemIdList& list,
                                                                 bool absolute) {
  if (!platform::IsItemIdList(list)) return Refuse(Here(), file_errors::kOpenFailed);
  return std::make_unique<the_identifier>(u"",
                                          absolute ? list : platform::JoinItemIdLists(list_, list));
}

// A link leads to the place of its target; the target of a broken one is the link itself.
i_dir::place win32_shell_dir::resolve(const file_identifier* entry, uint32_t flags) {
  const ItemIdList item = ItemOf(entry);
  uint32_t attributes = 0;
  std::u16string name;
  const bool is_link =
      !item.empty() && folder_->GetAttributesOf(item, platform::SFGAO_LINK, attributes) &&
      attributes != 0 &&
      folder_->GetDisplayNameOf(item, platform::IShellFolder::NameForm::kInFolderForParsing, name);
  if (is_link) {
    const the_identifier link(name);
    const place target = winnt_dir(path_).resolve(&link, flags);
    const auto* target_name = dynamic_cast<const the_identifier*>(target.entry.get());
    ItemIdList list;
    if (target_name && platform::SHGetDesktopFolder()->ParseDisplayName(
                           *target.folder->path() + target_name->name(), list)) {
      return parse_display_name(list);
    }
  }
  return i_dir::resolve(entry, flags);
}

void win32_shell_dir::control(control_request& request) {
  if (auto* self = request.As<SystemPathRequest>()) {
    self->path = path_;
    set_error({});
  } else if (request.As<CredentialsRequest>()) {
    winnt_dir on_disk(path_);
    on_disk.control(request);
    set_error(on_disk.take_error());
  } else {
    i_dir::control(request);
  }
}
