#include "file_access/union/list_union_dir.h"

#include <algorithm>

namespace {

i_dir::iterator* InUnion(const UnionMember& member, i_dir::iterator* found) {
  std::unique_ptr<i_dir::iterator> entry(found);
  return entry ? new list_union_dir_iter(member, std::move(entry)) : nullptr;
}

}  // namespace

list_union_dir::list_union_dir(std::shared_ptr<const dir_list> members,
                               security_source* file_security, security_source* folder_security)
    : members_(std::move(members)),
      file_security_(file_security),
      folder_security_(folder_security) {}

list_union_dir::list_union_dir(std::shared_ptr<const dir_list> members,
                               std::shared_ptr<union_dir_notification> watch)
    : list_union_dir(std::move(members)) {
  watch_ = std::move(watch);
}

list_union_dir::~list_union_dir() {
  if (owns_watch_) watch_->SetReceiver(nullptr);
}

// --- Changes -------------------------------------------------------------------------------------

void list_union_dir::set_notification(std::shared_ptr<notification> receiver) {
  set_error({});
  if (watch_ && watch_->SetReceiver(receiver)) return;
  watch_.reset();
  owns_watch_ = false;
  if (!receiver) return;
  auto watch = std::make_shared<union_dir_notification>();
  set_error(watch->Start(*members_, std::move(receiver)));
  if (has_error()) return;
  watch_ = std::move(watch);
  owns_watch_ = true;
}

void list_union_dir::rearm() {
  if (watch_) watch_->Rearm();
}

// --- Asking the members --------------------------------------------------------------------------

bool list_union_dir::Settles(const UnionMember& member) {
  Common::Error error = member->take_error();
  const bool missing = IsMissing(error);
  set_error(std::move(error));
  return !missing;
}

template <typename Request>
auto list_union_dir::AskInOrder(Request request) {
  for (UnionMember member = first();; member = member.Next()) {
    auto* result = request(member);
    if (Settles(member) || member.Next().IsPastEnd()) return result;
  }
}

template <typename Change>
void list_union_dir::ChangeInOrder(Change change) {
  for (UnionMember member = first(); !member.IsPastEnd(); member = member.Next()) {
    change(member);
    if (Settles(member)) return;
  }
}

template <typename Request>
auto list_union_dir::AskHolder(entry_ref entry, Request request) {
  using Result = decltype(request(first(), entry));
  return entry.visit([&](auto named) -> Result {
    if constexpr (std::is_same_v<decltype(named), const file_identifier*>) {
      if (const auto* own = dynamic_cast<const list_union_dir_id*>(named)) {
        return Ask(own->member(), own->entry(), request);
      }
    } else if constexpr (std::is_same_v<decltype(named), iterator*>) {
      if (auto* own = dynamic_cast<list_union_dir_iter*>(named)) {
        if (!own->has_error() && own->entry()) return Ask(own->member(), own->entry(), request);
        return Refuse(Here(), file_errors::kOpenFailed);
      }
    }
    return AskInOrder([&](const UnionMember& member) { return request(member, entry); });
  });
}

template <typename Request>
auto list_union_dir::Ask(const UnionMember& member, entry_ref entry, Request request) {
  auto* result = request(member, entry);
  Settles(member);
  return result;
}

template <typename Request>
rio_dir* list_union_dir::OpenExisting(Request request) {
  return AsUnion(AskInOrder([&](const UnionMember& member) -> rio_dir* {
    std::unique_ptr<rio_dir> folder(request(member));
    if (!folder) return nullptr;
    const std::unique_ptr<iterator> entries(folder->begin());
    if (entries) return folder.release();
    member->set_error(folder->take_error());
    return nullptr;
  }));
}

rio_dir* list_union_dir::AsUnion(rio_dir* found) {
  std::unique_ptr<rio_dir> folder(found);
  if (!folder) return nullptr;
  const bool is_member = std::ranges::any_of(*members_, [&](const auto& member) {
    return member->compare(folder.get()) == relation::same;
  });
  return is_member ? new list_union_dir(members_) : folder.release();
}

// --- Opening -------------------------------------------------------------------------------------

ri_file* list_union_dir::open_file(entry_ref entry, bool share) {
  return AskHolder(
      entry, [&](const auto& member, entry_ref held) { return member->open_file(held, share); });
}

o_file* list_union_dir::open_for_write(entry_ref entry, bool share) {
  return AskHolder(entry, [&](const auto& member, entry_ref held) {
    return member->open_for_write(held, share);
  });
}

rio_file* list_union_dir::open_rw(entry_ref entry, bool share) {
  return AskHolder(
      entry, [&](const auto& member, entry_ref held) { return member->open_rw(held, share); });
}

rio_dir* list_union_dir::open_dir(entry_ref entry) {
  return entry.visit([&](auto named) {
    if constexpr (std::is_same_v<decltype(named), std::u16string_view>) {
      return OpenExisting([&](const auto& member) { return member->open_dir(named); });
    } else {
      return AsUnion(AskHolder(
          named, [](const auto& member, entry_ref held) { return member->open_dir(held); }));
    }
  });
}

rio_dir* list_union_dir::open_parent(std::u16string_view& name) {
  std::u16string_view rest;
  rio_dir* parent = OpenExisting([&](const auto& member) {
    rest = name;
    return member->open_parent(rest);
  });
  if (parent) name = rest;
  return parent;
}

rio_dir* list_union_dir::open_special(object_kind where) {
  return AsUnion(AskInOrder([&](const auto& member) { return member->open_special(where); }));
}

// --- Listing -------------------------------------------------------------------------------------

i_dir::iterator* list_union_dir::iterator_at(const file_identifier* entry) {
  return AskHolder(entry, [](const auto& member, entry_ref held) {
    return InUnion(member, member->iterator_at(held.identifier()));
  });
}

i_dir::iterator* list_union_dir::find(std::u16string_view name) {
  return AskInOrder([&](const auto& member) { return InUnion(member, member->find(name)); });
}

i_dir::iterator* list_union_dir::begin() {
  return HandOut(std::make_unique<list_union_dir_iter>(first()));
}

i_dir::iterator* list_union_dir::self_iterator() {
  return AskInOrder([](const auto& member) { return InUnion(member, member->self_iterator()); });
}

// --- About the union -----------------------------------------------------------------------------

i_dir::space list_union_dir::free_space() {
  const space result = first()->free_space();
  set_error(first()->take_error());
  return result;
}

std::u16string list_union_dir::volume_label() {
  std::u16string label = first()->volume_label();
  set_error(first()->take_error());
  return label;
}

void list_union_dir::control(control_request& request) {
  first()->control(request);
  set_error(first()->take_error());
}

i_dir::relation list_union_dir::compare(i_dir* other) {
  if (const auto* other_union = dynamic_cast<list_union_dir*>(other)) {
    const bool same = std::ranges::equal(
        *members_, *other_union->members_,
        [](const auto& a, const auto& b) { return a->compare(b.get()) == relation::same; });
    return same ? relation::same : relation::unrelated;
  }
  const bool is_below = std::ranges::any_of(*members_, [&](const auto& member) {
    return member->compare(other) == relation::other_is_below;
  });
  return is_below ? relation::other_is_below : relation::unrelated;
}

int32_t list_union_dir::compare_names(const file_identifier* a, const file_identifier* b) {
  const auto* first_id = dynamic_cast<const list_union_dir_id*>(a);
  const auto* second_id = dynamic_cast<const list_union_dir_id*>(b);
  if (!first_id || !second_id) return (first_id ? 1 : 0) - (second_id ? 1 : 0);
  const size_t i = first_id->member().index();
  const size_t j = second_id->member().index();
  if (i != j) return i < j ? -1 : 1;
  return first_id->member()->compare_names(first_id->entry(), second_id->entry());
}

// --- Changing ------------------------------------------------------------------------------------

rio_file* list_union_dir::create_file(std::u16string_view name, bool share,
                                      security_source* security) {
  rio_file* file = first()->create_file(name, share, security ? security : file_security_);
  set_error(first()->take_error());
  return file;
}

void list_union_dir::delete_file(std::u16string_view name) {
  std::u16string_view entry = name;
  const bool is_path = std::ranges::any_of(name, [&](char16_t c) { return is_separator(c); });
  if (is_path) {
    const std::unique_ptr<rio_dir> parent(open_parent(entry));
    if (!parent) return;
    // A path that leads to a member means the file of that name in all of them.
    if (compare(parent.get()) != relation::same) entry = name;
  }

  bool deleted = false;
  Common::Error refusal;
  for (const auto& member : *members_) {
    member->delete_file(entry);
    Common::Error error = member->take_error();
    deleted = deleted || !error;
    if (error && !refusal && !IsMissing(error)) refusal = std::move(error);
  }
  if (!refusal && !deleted) refusal = Common::Error(Here(), file_errors::kNotFound);
  set_error(std::move(refusal));
}

void list_union_dir::move(std::u16string_view from, std::u16string_view to) {
  ChangeInOrder([&](const auto& member) { member->move(from, to); });
}

void list_union_dir::hard_link(std::u16string_view new_name, std::u16string_view existing) {
  ChangeInOrder([&](const auto& member) { member->hard_link(new_name, existing); });
}

void list_union_dir::create_junction(std::u16string_view name, std::u16string_view target) {
  ChangeInOrder([&](const auto& member) { member->create_junction(name, target); });
}

void list_union_dir::create_dir(std::u16string_view name, security_source* security) {
  first()->create_dir(name, security ? security : folder_security_);
  set_error(first()->take_error());
}

void list_union_dir::remove_dir(std::u16string_view name) {
  ChangeInOrder([&](const auto& member) { member->remove_dir(name); });
}

void list_union_dir::set_security(std::u16string_view name, security_source* security) {
  ChangeInOrder([&](const auto& member) { member->set_security(name, security); });
}

void list_union_dir::set_attributes(std::u16string_view name, uint32_t attributes) {
  ChangeInOrder([&](const auto& member) { member->set_attributes(name, attributes); });
}

std::unique_ptr<rio_dir> UniteFolders(dir_list folders) {
  return std::make_unique<list_union_dir>(std::make_shared<const dir_list>(std::move(folders)));
}

std::vector<rio_dir*> FoldersBehind(rio_dir& folder) {
  const auto* const shown_as_one = dynamic_cast<list_union_dir*>(&folder);
  if (!shown_as_one) return {&folder};
  std::vector<rio_dir*> folders;
  for (const auto& member : shown_as_one->members()) folders.push_back(member.get());
  return folders;
}
