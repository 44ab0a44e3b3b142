// A folder of a driver's volume, for both families of paths.
//
// It holds a path and looks the folder up for each operation, so the folder need not exist until
// then. Names may be paths and lead to any folder of the volume; where a single name is needed, the
// comment says so.
#pragma once

#include <memory>
#include <optional>
#include <string>
#include <string_view>

#include "fs_drivers/driver_objects.h"

class FileSystemDriver::DirReference : public rio_dir, public nocache_dir {
 public:
  ri_file* open_file(entry_ref entry, bool share) override;
  o_file* open_for_write(entry_ref entry, bool share) override;
  rio_file* open_rw(entry_ref entry, bool share) override;
  rio_file* create_file(std::u16string_view name, bool share, security_source* security) override;

  rio_dir* open_dir(entry_ref entry) override;

  iterator* iterator_at(const file_identifier* entry) override;
  iterator* find(std::u16string_view name) override;  // a single name
  iterator* begin() override;
  iterator* self_iterator() override;

  relation compare(i_dir* other) override;
  int32_t compare_names(const file_identifier* a, const file_identifier* b) override;
  space free_space() override;
  std::u16string volume_label() override;  // on the root only

  void delete_file(std::u16string_view name) override;
  void move(std::u16string_view from, std::u16string_view to) override;
  void hard_link(std::u16string_view new_name, std::u16string_view existing) override;
  void create_junction(std::u16string_view name, std::u16string_view target) override;  // symbolic
  void create_dir(std::u16string_view name, security_source* security) override;
  void remove_dir(std::u16string_view name) override;
  void set_attributes(std::u16string_view name, uint32_t attributes) override;
  void set_mode(std::u16string_view name, uint32_t permissions) override;
  void set_owner(std::u16string_view name, uint32_t owner, uint32_t group) override;
  void create_node(std::u16string_view name, uint32_t kind, uint32_t permissions, uint32_t major,
                   uint32_t minor) override;

  rio_file* open_nocache(std::u16string_view name, mode how, bool share) override;  // a single name
  uint32_t sector_size() override { return driver_->SectorSize(); }

  void control(control_request& request) override;

 protected:
  // `path` is "/" or like "/a/b", whatever the family.
  DirReference(std::shared_ptr<FileSystemDriver> driver, std::u16string path)
      : driver_(std::move(driver)), path_(std::move(path)) {}

  // The '/' path that a name has when it starts from this folder; nothing for a bad name.
  virtual std::optional<std::u16string> Resolve(std::u16string_view name) const = 0;
  // A single name as it stands on the volume; nothing for a path or a bad name.
  virtual std::optional<std::u16string> SingleName(std::u16string_view name) const = 0;
  // What the family calls the root.
  virtual std::u16string_view RootName() const = 0;
  // A new object for another folder of the volume.
  virtual rio_dir* Open(std::u16string path) const = 0;

  // Opens the folder part of a name, its first `length` characters, and takes it off.
  rio_dir* OpenFolderPart(std::u16string_view& name, size_t length);

  const std::shared_ptr<FileSystemDriver>& driver() const { return driver_; }
  const std::u16string& driver_path() const { return path_; }
  bool IsRoot() const { return path_.size() == 1; }

 private:
  // An entry by the folder that holds it.
  struct Entry {
    std::shared_ptr<DirectoryObject> parent;
    std::u16string name;
  };

  // Runs a step of the driver; the recorded error becomes its outcome.
  template <typename Steps>
  auto Perform(Steps steps) -> decltype(steps());

  // Each throws `refusal` for a name that leads nowhere.
  std::u16string PathOf(std::u16string_view name, CodedMessage refusal) const;
  Entry EntryOf(std::u16string_view name, CodedMessage refusal) const;
  Entry OwnEntry() const;
  std::u16string Single(std::u16string_view name, CodedMessage refusal) const;
  the_identifier Identifier(const file_identifier* entry) const;
  IteratorObject& Position(iterator* entry) const;

  bool IsPathHere(std::u16string_view path) const;
  std::shared_ptr<DirectoryObject> Folder() const { return driver_->LookupDirectory(path_); }
  rio_file* Wrap(std::shared_ptr<FileObject> file, bool writable, bool share) const;
  iterator* Wrap(std::unique_ptr<IteratorObject> position) const;
  rio_file* Open(entry_ref entry, bool writable, bool share);
  rio_file* Open(const file_identifier* entry, bool writable, bool share);
  rio_file* Open(iterator* entry, bool writable, bool share);
  rio_file* Open(std::u16string_view name, bool writable, bool share);
  void Answer(control_request& request);

  const std::shared_ptr<FileSystemDriver> driver_;
  const std::u16string path_;
};
