// Stands on entries of a folder on disk.
//
// What the system tells when it lists an entry is at hand. Owner, link count and link target cost a
// further look at the entry, taken at the first question.
#pragma once

#include <optional>

#include "file_access/folders.h"
#include "platform/folders.h"

class entry_iterator : public i_dir::iterator {
 public:
  // `folder` is the path of the folder, with a backslash at its end. The first form stands on that
  // one entry; the second goes through `entries`, the first of them at once.
  entry_iterator(std::u16string folder, platform::DirectoryEntry entry);
  entry_iterator(std::u16string folder, std::unique_ptr<platform::DirectoryReader> entries);

  void next() override;
  file_identifier* identifier() override;
  std::u16string_view name() override;
  uint64_t size() override;
  uint64_t allocated_size() override;
  object_kind kind() override;
  int64_t modified_time() override;
  int64_t changed_time() override;
  int64_t created_time() override;
  int64_t accessed_time() override;
  uint32_t attributes() override;
  bool is_hidden() override;
  std::u16string_view owner_name() override;
  uint32_t link_count() override;
  uint64_t file_id() override;
  std::u16string_view link_target() override;

  // Answers EntrySecurityRequest.
  void control(control_request& request) override;

 private:
  struct Details {
    std::optional<std::u16string> owner;
    std::optional<uint32_t> link_count;
    std::optional<std::u16string> link_target;  // empty: no link
  };

  bool IsUsable() const { return stands_ && !has_error(); }
  bool IsLink() const;
  int64_t TimeOf(int64_t file_time) const;
  std::u16string EntryPath() const { return folder_ + entry_.name; }
  std::u16string ReadOwner();
  uint32_t ReadLinkCount();
  std::u16string ReadLinkTarget();

  std::u16string folder_;
  std::unique_ptr<platform::DirectoryReader> entries_;
  platform::DirectoryEntry entry_;
  bool stands_ = false;  // on entry_
  Details details_;
};
