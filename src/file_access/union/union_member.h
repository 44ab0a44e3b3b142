// The folders that a union shows as one, in order; at least one, none of them null.
#pragma once

#include <memory>
#include <vector>

#include "file_access/folders.h"

using dir_list = std::vector<std::unique_ptr<rio_dir>>;

// One folder of a list, which it keeps alive.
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

// Whether an operation failed because a file, or the folder that would hold it, does not exist:
// only then the next member is asked.
bool IsMissing(const Common::Error& error);
