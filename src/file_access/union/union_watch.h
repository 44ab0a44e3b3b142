// Watches the members of a union folder and reports their changes as changes of the union.
//
// It opens the members anew, so that unions which share members do not share their watches.
#pragma once

#include <memory>

#include "file_access/union/union_member.h"
#include "kernel/sync/critical_section.h"

class union_dir_notification : public i_dir::notification,
                               public std::enable_shared_from_this<union_dir_notification> {
 public:
  // Watches every member, or none when one of them fails.
  Common::Error Start(const dir_list& members, std::shared_ptr<notification> receiver);
  // Null ends the watch. Answers whether it goes on.
  bool SetReceiver(std::shared_ptr<notification> receiver);
  void Rearm();

  void notify(i_dir& member) override;

 private:
  CriticalSection lock_;  // not held while a receiver is called
  std::shared_ptr<notification> receiver_;
  dir_list folders_;
};
