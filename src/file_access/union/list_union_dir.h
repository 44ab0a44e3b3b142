// Several folders shown as one.
//
// An entry of an earlier member hides one of the same name in a later member. The next member is
// asked only when an entry does not exist in this one; any other failure is the answer, so that an
// older copy never stands in for a file that cannot be read. New files and folders are made in the
// first member, and hide what has their name in others. Nothing moves from one member to another.
#pragma once

#include <memory>

#include "file_access/union/union_entries.h"
#include "file_access/union/union_member.h"
#include "file_access/union/union_watch.h"

class list_union_dir : public rio_dir {
 public:
  // The securities, when given, serve new files and folders for which the caller brings none. They
  // outlive the union.
  explicit list_union_dir(std::shared_ptr<const dir_list> members,
                          security_source* file_security = nullptr,
                          security_source* folder_security = nullptr);
  // What a receiver is given of a watched union: it shares the watch.
  list_union_dir(std::shared_ptr<const dir_list> members,
                 std::shared_ptr<union_dir_notification> watch);
  ~list_union_dir() override;

  ri_file* open_file(entry_ref entry, bool share) override;
  o_file* open_for_write(entry_ref entry, bool share) override;
  rio_file* open_rw(entry_ref entry, bool share) override;

  rio_file* create_file(std::u16string_view name, bool share, security_source* security) override;

  // A folder that is a member comes back as a union of all members.
  rio_dir* open_dir(entry_ref entry) override;
  rio_dir* open_parent(std::u16string_view& name) override;
  rio_dir* open_special(object_kind place) override;

  iterator* iterator_at(const file_identifier* entry) override;
  iterator* find(std::u16string_view name) override;
  iterator* begin() override;
  iterator* self_iterator() override;

  // Of the first member.
  const std::u16string* path() override { return first()->path(); }
  object_kind kind() override { return first()->kind(); }
  space free_space() override;
  std::u16string volume_label() override;
  bool is_separator(char16_t c) override { return first()->is_separator(c); }
  char16_t separator() override { return first()->separator(); }
  void control(control_request& request) override;

  // A change in any member is one of the union.
  void set_notification(std::shared_ptr<notification> receiver) override;
  void rearm() override;

  // Two unions are the same when their members are, in the same order.
  relation compare(i_dir* other) override;
  int32_t compare_names(const file_identifier* a, const file_identifier* b) override;

  void delete_file(std::u16string_view name) override;  // from every member
  void move(std::u16string_view from, std::u16string_view to) override;
  void hard_link(std::u16string_view new_name, std::u16string_view existing) override;
  void create_junction(std::u16string_view name, std::u16string_view target) override;
  void create_dir(std::u16string_view name, security_source* security) override;
  void remove_dir(std::u16string_view name) override;
  void set_security(std::u16string_view name, security_source* security) override;
  void set_attributes(std::u16string_view name, uint32_t attributes) override;

  const dir_list& members() const { return *members_; }

 private:
  UnionMember first() const { return {members_, 0}; }

  // Moves the error of a member that was asked to the union. False: the next one is to be asked.
  bool Settles(const UnionMember& member);
  // Asks the members in order until one settles the request.
  template <typename Request>
  auto AskInOrder(Request request);
  template <typename Change>
  void ChangeInOrder(Change change);
  // Asks the member that holds the entry; all in order when the entry does not tell.
  template <typename Request>
  auto AskHolder(entry_ref entry, Request request);
  template <typename Request>
  auto Ask(const UnionMember& member, entry_ref entry, Request request);
  // Members open folders without looking whether they exist; this one looks.
  template <typename Request>
  rio_dir* OpenExisting(Request request);

  rio_dir* AsUnion(rio_dir* found);

  const std::shared_ptr<const dir_list> members_;
  security_source* const file_security_;
  security_source* const folder_security_;
  std::shared_ptr<union_dir_notification> watch_;
  bool owns_watch_ = false;
};
