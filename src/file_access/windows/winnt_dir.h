// A folder of the operating system, and the root above its drives.
//
// It holds a path and nothing else: the folder need not exist until an operation touches the disk.
// Names are taken as JoinPath takes them, so they may lead to any other folder. What a host names
// must have come through HostPath.
//
// Linux knows no security attributes, short names, alternate streams, system encryption or actions
// at the next start: whatever needs one of them answers "not supported".
#pragma once

#include "file_access/control_requests.h"
#include "file_access/folders.h"
#include "file_access/watch/folder_watch.h"
#include "platform/files.h"

class win32_file;

class winnt_dir : public rio_dir, public nocache_dir {
 public:
  // `path` has the form that JoinPath answers; the empty one is the root above all drives.
  explicit winnt_dir(std::u16string path, FolderWatch watch = {})
      : path_(std::move(path)), watch_(std::move(watch)) {}

  static std::unique_ptr<winnt_dir> create_root();

  ri_file* open_file(entry_ref entry, bool share) override;
  o_file* open_for_write(entry_ref entry, bool share) override;
  rio_file* open_rw(entry_ref entry, bool share) override;
  rio_file* create_file(std::u16string_view name, bool share, security_source* security) override;

  rio_dir* open_dir(entry_ref entry) override;
  rio_dir* open_parent(std::u16string_view& name) override;
  // The computer, or a folder for temporary files or the data of programs.
  rio_dir* open_special(object_kind place) override;

  iterator* iterator_at(const file_identifier* entry) override;
  iterator* find(std::u16string_view name) override;  // the name of one entry, not a path
  iterator* begin() override;
  iterator* self_iterator() override;
  place resolve(const file_identifier* entry, uint32_t flags) override;

  const std::u16string* path() override { return &path_; }
  relation compare(i_dir* other) override;  // by their paths alone
  // Letter case decides only between names that are equal without it.
  int32_t compare_names(const file_identifier* a, const file_identifier* b) override;
  object_kind kind() override;  // of the drive that holds the folder
  space free_space() override;
  std::u16string volume_label() override;
  bool is_os_folder() override { return true; }
  void set_notification(std::shared_ptr<notification> receiver) override;
  void rearm() override { watch_.Rearm(); }

  void delete_file(std::u16string_view name) override;  // refused while the file is open
  void move(std::u16string_view from, std::u16string_view to) override;
  void hard_link(std::u16string_view new_name, std::u16string_view existing) override;
  // Makes a link to a folder. An empty folder or another such link of that name becomes the link.
  void create_junction(std::u16string_view name, std::u16string_view target) override;
  void create_dir(std::u16string_view name, security_source* security) override;
  void remove_dir(std::u16string_view name) override;
  void set_attributes(std::u16string_view name, uint32_t attributes) override;

  // Refuses until sector_size() has been asked.
  rio_file* open_nocache(std::u16string_view name, mode how, bool share) override;
  uint32_t sector_size() override;

  // Answers SystemPathRequest, NocacheRequest, CredentialsRequest, FileSystemNameRequest,
  // CompressRequest, SetEntryTimesRequest, SetEntrySecurityRequest, ChangeJournalRequest,
  // FileRecordRequest, BackupRequest and RestoreRequest.
  void control(control_request& request) override;

 private:
  // The path of an entry for a call of the system. Records `refusal` and answers an empty path for
  // a name that JoinPath refuses, and for the root above all drives, which no call knows.
  std::u16string EntryPath(std::u16string_view name, CodedMessage refusal,
                           bool allow_stream = false);

  // Records the outcome of a call of the system; answers `done`.
  bool Record(bool done, ErrorSiteId site, const char* function, std::u16string_view path,
              CodedMessage otherwise);

  platform::FileHandle Open(std::u16string_view name, uint32_t access, bool share,
                            platform::Disposition disposition, uint32_t flags);
  win32_file* OpenFile(std::u16string_view name, uint32_t access, bool share,
                       platform::Disposition disposition);

  rio_dir* OpenShellFolder(object_kind special);
  iterator* StandOn(std::u16string_view path);

  void GetFileSystemName(FileSystemNameRequest& request);
  void SetEntryTimes(const SetEntryTimesRequest& request);
  void Compress(const CompressRequest& request);
  void SetEntrySecurity(const SetEntrySecurityRequest& request);
  void Connect(const CredentialsRequest& request);
  template <typename Object>
  void OpenOnVolume(std::unique_ptr<Object>& object);
  void Backup(const BackupRequest& request);
  void Restore(const RestoreRequest& request);

  std::u16string path_;
  uint32_t sector_size_ = 0;  // 0 until asked for
  FolderWatch watch_;
};

// The folder in which the process was when this was first asked with success. While it cannot be
// told, the error is recorded on the folder and only absolute names lead anywhere.
std::unique_ptr<winnt_dir> OpenCurrentDirectory();
