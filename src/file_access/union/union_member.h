// One folder of those that a union shows, which it keeps alive.
#pragma once

#include "file_access/open_folders.h"

class UnionMember {
 public:
  UnionMember(std::shared_ptr<const dir_list> list, size_t index)
      : list_(std::move(list)), index_(index) {}

  rio_dir& operator*() const { return *(*list_)[index_]; }
  rio_dir* operator->() const { return &**this; }
  size_t index() const { return index_; }
  UnionMember Next() const { return {list_, index_ + 1}; }
  bool IsPastEnd() const { return index_ == list_->size(); }

 private:
  std::shared_ptr<const dir_list> list_;
  size_t index_;
};
