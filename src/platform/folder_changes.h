// Waits for changes in many folders at once. Conventions as in files.h.
//
// A change is a new, removed, renamed or written entry of the folder, not of folders below it.
// One thread calls Wait; others may call the rest meanwhile, one at a time.
#pragma once

#include <map>
#include <memory>
#include <string_view>
#include <vector>

#include "platform/descriptor.h"

namespace platform {

class FolderChanges {
 public:
  using Id = int;
  static constexpr Id kAll = -1;  // too much happened to tell: any folder may have changed
  static constexpr Id kNone = -2;

  static std::unique_ptr<FolderChanges> Create();

  // Two additions of one folder answer the same id, which each of them gives back. kNone: failed.
  Id Add(std::u16string_view path);
  void Remove(Id folder);

  // Blocks until something changed or Wake() was called. A folder that was deleted is told once
  // more and then never again: `gone` lists those.
  void Wait(std::vector<Id>& changed, std::vector<Id>& gone);
  void Wake();

 private:
  FolderChanges(Descriptor events, Descriptor wake)
      : events_(std::move(events)), wake_(std::move(wake)) {}

  Descriptor events_;
  Descriptor wake_;
  std::map<Id, int> users_;
};

}  // namespace platform
