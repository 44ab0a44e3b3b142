#include "file_access/union/union_entries.h"

list_union_dir_id* list_union_dir_id::clone() const {
  return new list_union_dir_id(member_, std::unique_ptr<file_identifier>(entry_->clone()));
}

list_union_dir_iter::list_union_dir_iter(UnionMember member, std::unique_ptr<i_dir::iterator> entry)
    : member_(std::move(member)), entry_(std::move(entry)), lists_members_(false) {}

list_union_dir_iter::list_union_dir_iter(UnionMember first)
    : member_(std::move(first)), lists_members_(true) {
  BeginMembers();
}

void list_union_dir_iter::next() {
  if (entry_) {
    entry_->next();
    Common::Error error = entry_->take_error();
    const bool ended = error.Is(file_errors::kEndOfFile);
    set_error(std::move(error));
    if (!ended) return;
    entry_.reset();
    member_ = member_.Next();
  }
  if (lists_members_) {
    BeginMembers();
  } else {
    set_error(Common::Error(Here(), file_errors::kEndOfFile));
  }
}

// Goes to the first entry of this member or of the next one that has any.
void list_union_dir_iter::BeginMembers() {
  for (; !member_.IsPastEnd(); member_ = member_.Next()) {
    entry_.reset(member_->begin());
    Common::Error error = entry_ ? entry_->take_error() : member_->take_error();
    const bool empty = error.Is(file_errors::kEndOfFile) || IsMissing(error);
    set_error(std::move(error));
    if (entry_ && !has_error()) return;
    entry_.reset();
    if (empty) continue;
    member_ = member_.Next();
    return;
  }
  if (!has_error()) set_error(Common::Error(Here(), file_errors::kEndOfFile));
}

file_identifier* list_union_dir_iter::identifier() {
  std::unique_ptr<file_identifier> entry(entry_ ? entry_->identifier() : nullptr);
  return entry ? new list_union_dir_id(member_, std::move(entry)) : nullptr;
}

void list_union_dir_iter::control(control_request& request) {
  if (!entry_) return iterator::control(request);
  entry_->control(request);
  set_error(entry_->take_error());
}
