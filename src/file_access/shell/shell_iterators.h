// Entries of a win32_shell_dir, described the way a user sees them.
#pragma once

#include <memory>
#include <optional>
#include <string>

#include "file_access/folders.h"
#include "platform/shell.h"

// Stands on one entry of `folder`.
class shell_iterator : public i_dir::iterator {
 public:
  shell_iterator(std::shared_ptr<platform::IShellFolder> folder, platform::ItemIdList entry);

  void next() override;
  file_identifier* identifier() override;
  std::u16string_view name() override;
  std::u16string_view display_name() override;
  uint64_t size() override;
  object_kind kind() override;
  int64_t modified_time() override;
  int64_t created_time() override;
  int64_t accessed_time() override;
  uint32_t attributes() override;
  bool is_hidden() override;
  uint32_t level() override;  // 2 when there are folders in it

  const platform::ItemIdList& entry() const { return entry_; }

 protected:
  using Folder = std::shared_ptr<platform::IShellFolder>;

  explicit shell_iterator(Folder folder) : folder_(std::move(folder)) {}
  void StandOn(platform::ItemIdList entry);
  const Folder& folder() const { return folder_; }

 private:
  bool Has(uint32_t attribute);
  std::u16string_view Name(platform::IShellFolder::NameForm form, std::u16string& name);
  const platform::DirectoryEntry& Details();

  const Folder folder_;
  platform::ItemIdList entry_ = platform::EmptyItemIdList();
  std::u16string name_;
  std::u16string display_name_;
  std::optional<platform::DirectoryEntry> details_;
};

// Goes through all entries, starting on the first.
class shell_listing : public shell_iterator {
 public:
  explicit shell_listing(std::shared_ptr<platform::IShellFolder> folder);
  void next() override;

 private:
  std::unique_ptr<platform::IEnumIDList> entries_;
};
