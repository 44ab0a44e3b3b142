// One folder of the tree that a user sees (platform/shell.h), to be read only.
//
// Places without files of their own, such as the computer, are folders here like any other. Where a
// place is a folder on disk, what needs its files is done by the winnt_dir of the same path, which
// reopen() answers.
//
// Its identifiers carry the item of an entry and no name.
#pragma once

#include <memory>
#include <string>

#include "file_access/folders.h"
#include "file_access/watch/folder_watch.h"
#include "platform/shell.h"

class win32_shell_dir : public i_dir {
 public:
  // `list` leads from the desktop to the folder.
  win32_shell_dir(std::shared_ptr<platform::IShellFolder> folder, platform::ItemIdList list,
                  FolderWatch watch = {});

  // Files are opened through reopen().
  i_file* open_file(entry_ref entry, bool share) override;

  i_dir* open_dir(entry_ref entry) override;
  i_dir* open_parent(std::u16string_view& name) override;
  i_dir* reopen() override;  // null for a place that is no folder on disk
  i_dir* open_special(object_kind special) override;

  iterator* iterator_at(const file_identifier* entry) override;
  iterator* find(std::u16string_view name) override;
  iterator* begin() override;
  iterator* self_iterator() override;

  const std::u16string* path() override { return &path_; }  // empty when it is no folder on disk
  relation compare(i_dir* other) override;
  int32_t compare_names(const file_identifier* a, const file_identifier* b) override;
  object_kind kind() override;
  space free_space() override;
  bool is_os_folder() override { return true; }

  // Only what lies on disk can change.
  void set_notification(std::shared_ptr<notification> receiver) override;
  void rearm() override { watch_.Rearm(); }

  place resolve(const file_identifier* entry, uint32_t flags) override;
  void control(control_request& request) override;

  // Lists that lead from the desktop to this folder, and to one of its entries (without any item
  // and end for an identifier of another kind of folder).
  const platform::ItemIdList& item_id_list() const { return list_; }
  platform::ItemIdList item_id_list(const file_identifier* entry) const;
  // The place that such a list leads to: the folder that holds it, and its identity there.
  place parse_display_name(const platform::ItemIdList& list);
  // The shell's own object for this folder.
  const std::shared_ptr<platform::IShellFolder>& shell_folder() const { return folder_; }
  // An identifier for the desktop, of what a list leads to: from there when it is `absolute`, else
  // from this folder. Null for a damaged list.
  std::unique_ptr<the_identifier> make_identifier(const platform::ItemIdList& list, bool absolute);

 private:
  // Records the failure of a call about `name`; answers null.
  std::nullptr_t Fail(ErrorSiteId site, const char* function, std::u16string_view name = {});

  i_dir* Open(const file_identifier* entry);
  i_dir* Open(iterator* entry);
  i_dir* Open(std::u16string_view name);
  win32_shell_dir* OpenChild(const platform::ItemIdList& item);
  win32_shell_dir* OpenList(const platform::ItemIdList& list);
  win32_shell_dir* Parse(std::u16string_view name);  // in the desktop

  std::shared_ptr<platform::IShellFolder> folder_;
  const platform::ItemIdList list_;
  std::u16string path_;
  FolderWatch watch_;
};

// The desktop.
std::unique_ptr<win32_shell_dir> CreateShellRoot();
