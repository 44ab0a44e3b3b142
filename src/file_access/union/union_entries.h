// Entries of a union folder. They remember the member that holds them, so the union opens them
// there, and stay usable when the union is gone.
#pragma once

#include <type_traits>

#include "file_access/union/union_member.h"

class list_union_dir_id : public file_identifier {
 public:
  list_union_dir_id(UnionMember member, std::unique_ptr<file_identifier> entry)
      : member_(std::move(member)), entry_(std::move(entry)) {}

  list_union_dir_id* clone() const override;

  const UnionMember& member() const { return member_; }
  const file_identifier* entry() const { return entry_.get(); }  // as the member knows it

 private:
  const UnionMember member_;
  const std::unique_ptr<file_identifier> entry_;
};

class list_union_dir_iter : public i_dir::iterator {
 public:
  // Stands on one entry of one member.
  list_union_dir_iter(UnionMember member, std::unique_ptr<i_dir::iterator> entry);

  // Lists this member and those after it, one after the other: a name that several of them have
  // comes once from each. Starts on the first entry.
  explicit list_union_dir_iter(UnionMember first);

  const UnionMember& member() const { return member_; }
  i_dir::iterator* entry() const { return entry_.get(); }  // null before and after the entries

  void next() override;
  file_identifier* identifier() override;
  std::u16string_view name() override { return Ask(&iterator::name); }
  std::u16string_view short_name() override { return Ask(&iterator::short_name); }
  std::u16string_view display_name() override { return Ask(&iterator::display_name); }
  uint64_t extra() override { return Ask(&iterator::extra); }
  uint64_t size() override { return Ask(&iterator::size); }
  uint64_t allocated_size() override { return Ask(&iterator::allocated_size); }
  object_kind kind() override { return Ask(&iterator::kind); }
  int64_t modified_time() override { return Ask(&iterator::modified_time); }
  int64_t changed_time() override { return Ask(&iterator::changed_time); }
  int64_t created_time() override { return Ask(&iterator::created_time); }
  int64_t accessed_time() override { return Ask(&iterator::accessed_time); }
  uint32_t attributes() override { return Ask(&iterator::attributes, kNoValue); }
  uint32_t mode() override { return Ask(&iterator::mode, kNoValue); }
  bool is_hidden() override { return Ask(&iterator::is_hidden); }
  uint32_t owner_id() override { return Ask(&iterator::owner_id, kNoValue); }
  uint32_t group_id() override { return Ask(&iterator::group_id, kNoValue); }
  std::u16string_view owner_name() override { return Ask(&iterator::owner_name); }
  uint32_t link_count() override { return Ask(&iterator::link_count, 1); }
  uint32_t driver_value_a() override { return Ask(&iterator::driver_value_a); }
  uint32_t driver_value_b() override { return Ask(&iterator::driver_value_b); }
  uint32_t level() override { return Ask(&iterator::level); }
  uint64_t file_id() override { return Ask(&iterator::file_id); }
  std::u16string_view link_target() override { return Ask(&iterator::link_target); }
  void control(control_request& request) override;

 private:
  template <typename Result>
  Result Ask(Result (iterator::*query)(), std::type_identity_t<Result> otherwise = {}) {
    return entry_ ? (entry_.get()->*query)() : otherwise;
  }

  void BeginMembers();

  UnionMember member_;
  std::unique_ptr<i_dir::iterator> entry_;  // the member's own iterator
  const bool lists_members_;
};
