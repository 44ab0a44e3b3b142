#include "file_access/union/union_watch.h"

#include <utility>

#include "file_access/union/list_union_dir.h"

Common::Error union_dir_notification::Start(const dir_list& members,
                                            std::shared_ptr<notification> receiver) {
  dir_list folders;
  for (const auto& member : members) {
    folders.emplace_back(member->reopen());
    if (!folders.back()) return member->take_error();
  }
  CriticalSectionGuard guard(lock_);
  receiver_ = std::move(receiver);
  folders_ = std::move(folders);
  for (const auto& folder : folders_) {
    folder->set_notification(shared_from_this());
    if (!folder->has_error()) continue;
    Common::Error error = folder->take_error();
    SetReceiver(nullptr);
    return error;
  }
  return {};
}

bool union_dir_notification::SetReceiver(std::shared_ptr<notification> receiver) {
  dir_list unwatched;  // goes after the lock, as the replaced receiver does
  CriticalSectionGuard guard(lock_);
  if (!receiver_) return false;
  receiver_.swap(receiver);
  if (!receiver_) unwatched.swap(folders_);
  return receiver_ != nullptr;
}

void union_dir_notification::Rearm() {
  CriticalSectionGuard guard(lock_);
  for (const auto& folder : folders_) folder->rearm();
}

void union_dir_notification::notify(i_dir&) {
  auto members = std::make_shared<dir_list>();
  std::shared_ptr<notification> receiver;
  {
    CriticalSectionGuard guard(lock_);
    receiver = receiver_;
    for (const auto& folder : folders_) {
      members->emplace_back(folder->reopen());
      if (!members->back()) return;
    }
  }
  if (!receiver) return;
  list_union_dir changed(std::move(members), shared_from_this());
  receiver->notify(changed);
}
