// The folder interfaces. The letters before "_dir" match those of the streams (streams.h) that a
// folder opens: an ri_dir opens ri_files and further ri_dirs, a rio_dir rio_files and rio_dirs.
//
// Conventions of every folder:
// - A failed operation answers null (or the value that says "none") and records the reason on the
//   folder that was asked. A successful one may clear an older error.
// - Objects come back as plain pointers only because result types narrow from level to level; the
//   caller owns them and wraps them at once in a std::unique_ptr.
// - Which forms of names a folder takes (a plain name, a path, "..") its class tells.
// - `share` lets others read, write and delete the entry while it is open.
// - Times are milliseconds since 1970-01-01 UTC; 0 means that the entry has no such time.
#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <string_view>
#include <utility>
#include <variant>

#include "file_access/identifier.h"
#include "file_access/object_kind.h"
#include "file_access/streams.h"

// Supplies the security attributes of a new entry, for systems that have them. Whoever is given one
// releases what make() answered, unless that was null.
class security_source {
 public:
  virtual ~security_source() = default;
  virtual void* make() = 0;
  virtual uint32_t status(void* attributes) = 0;  // 0 when they are usable, else a Win32 error
  virtual void release(void* attributes) = 0;
};

// Stands on one entry at a time and answers for it. Past the last entry, and after any failure,
// an error is recorded ("end of file" at the end).
class folder_iterator : public virtual file_object {
 public:
  using iterator = folder_iterator;

  static constexpr uint32_t kNoValue = 0xffffffff;

  virtual void next() = 0;
  virtual file_identifier* identifier() = 0;  // owned by the caller
  // Texts stay valid until the iterator moves; one without data means that there is none.
  virtual std::u16string_view name() = 0;
  virtual std::u16string_view short_name() { return {}; }
  virtual std::u16string_view display_name() { return name(); }
  virtual uint64_t extra() { return 0; }
  virtual uint64_t size() = 0;
  virtual uint64_t allocated_size() { return size(); }
  virtual object_kind kind() = 0;
  virtual int64_t modified_time() { return 0; }
  virtual int64_t changed_time() { return 0; }
  virtual int64_t created_time() { return 0; }
  virtual int64_t accessed_time() { return 0; }
  virtual uint32_t attributes() { return kNoValue; }  // Windows attributes
  virtual uint32_t mode() { return kNoValue; }        // POSIX mode
  virtual bool is_hidden() { return false; }
  virtual uint32_t owner_id() { return kNoValue; }
  virtual uint32_t group_id() { return kNoValue; }
  virtual std::u16string_view owner_name() { return {}; }
  virtual uint32_t link_count() { return 1; }
  virtual uint32_t driver_value_a() { return 0; }  // of a device: its major number
  virtual uint32_t driver_value_b() { return 0; }  // of a device: its minor number
  virtual uint32_t level() { return 1; }           // 2 for drives, shares and what lies on them
  virtual uint64_t file_id() { return 0; }         // on its volume
  virtual std::u16string_view link_target() { return {}; }
};

// The entry that an operation is about: named by its identifier, by an iterator that stands on it,
// or by a name. Made from each of them by itself, and valid during the call only.
class entry_ref {
 public:
  entry_ref(const file_identifier* identifier) : value_(identifier) {}
  entry_ref(folder_iterator* position) : value_(position) {}
  entry_ref(std::u16string_view name) : value_(name) {}
  entry_ref(const std::u16string& name) : entry_ref(std::u16string_view(name)) {}
  entry_ref(const char16_t* name) : entry_ref(std::u16string_view(name)) {}

  const file_identifier* identifier() const {  // null when it is named otherwise
    const auto* identifier = std::get_if<const file_identifier*>(&value_);
    return identifier ? *identifier : nullptr;
  }
  // For folders whose identifiers are names. Empty for an entry of another kind of folder.
  std::u16string_view name() const;

  // Calls `visitor` with what it is: const file_identifier*, folder_iterator* or u16string_view.
  template <typename Visitor>
  decltype(auto) visit(Visitor&& visitor) const {
    return std::visit(std::forward<Visitor>(visitor), value_);
  }

 private:
  std::variant<const file_identifier*, folder_iterator*, std::u16string_view> value_;
};

class i_dir : public virtual file_object {
 public:
  using iterator = folder_iterator;

  // Learns that a folder changed. `changed` is valid during the call only.
  class notification {
   public:
    virtual ~notification() = default;
    virtual void notify(i_dir& changed) = 0;
  };

  enum class relation : uint32_t { same = 0, other_is_below = 1, unrelated = 2 };

  struct space {
    uint64_t total = 0;
    uint64_t free = 0;
    uint64_t available = 0;  // to this user
  };

  // The folder that holds an entry, and the entry's identity there.
  struct place {
    std::unique_ptr<i_dir> folder;
    std::unique_ptr<file_identifier> entry;
  };

  virtual i_file* open_file(entry_ref entry, bool share) = 0;
  virtual i_dir* open_dir(entry_ref entry) = 0;
  // Opens the folder part of a name and leaves the rest in `name`; on failure `name` stays.
  virtual i_dir* open_parent(std::u16string_view& name) = 0;
  virtual i_dir* reopen() { return nullptr; }  // a new object for this folder
  virtual i_dir* open_special(object_kind place);

  virtual iterator* iterator_at(const file_identifier* entry) = 0;
  virtual iterator* find(std::u16string_view name) = 0;
  virtual iterator* begin() = 0;
  virtual iterator* self_iterator() = 0;  // stands on this folder, as an entry of its parent

  virtual const std::u16string* path() { return nullptr; }  // null when it has none
  virtual relation compare(i_dir* other) = 0;
  // Order of two names: negative, 0 or positive.
  virtual int32_t compare_names(const file_identifier* a, const file_identifier* b) = 0;
  virtual object_kind kind() { return object_kind::other_drive; }
  virtual space free_space();
  virtual std::u16string volume_label();
  virtual bool is_separator(char16_t c) { return c == u'/' || c == u'\\'; }
  virtual char16_t separator() { return u'\\'; }
  virtual bool is_os_folder() { return false; }

  // Watches the folder; null ends it. Each change is reported once, until rearm().
  virtual void set_notification(std::shared_ptr<notification> receiver);
  virtual void rearm() {}

  // Where the target of a link lies; for anything else, the entry itself. Without an entry, this
  // folder is meant.
  virtual place resolve(const file_identifier* entry, uint32_t flags);

  void control(control_request& request) override;

 protected:
  // Records the reason why there is no object to answer.
  std::nullptr_t Refuse(ErrorSiteId site, CodedMessage reason) {
    set_error(Common::Error(site, reason));
    return nullptr;
  }

  // What begin() answers for a new iterator. That of an empty folder stands at its end; any other
  // failure is the folder's.
  iterator* HandOut(std::unique_ptr<iterator> listing);
};

class si_dir : public virtual i_dir {
 public:
  si_file* open_file(entry_ref entry, bool share) override = 0;
  si_dir* open_dir(entry_ref entry) override = 0;
  si_dir* open_parent(std::u16string_view& name) override = 0;
  si_dir* reopen() override { return nullptr; }
  si_dir* open_special(object_kind place) override;
};

class ri_dir : public virtual si_dir {
 public:
  ri_file* open_file(entry_ref entry, bool share) override = 0;
  ri_dir* open_dir(entry_ref entry) override = 0;
  ri_dir* open_parent(std::u16string_view& name) override = 0;
  ri_dir* reopen() override { return nullptr; }
  ri_dir* open_special(object_kind place) override;
};

class o_dir : public virtual file_object {
 public:
  virtual o_file* open_for_write(entry_ref entry, bool share) = 0;
  virtual void delete_file(std::u16string_view name) = 0;
  virtual void move(std::u16string_view from, std::u16string_view to) = 0;  // never replaces
  virtual void hard_link(std::u16string_view new_name, std::u16string_view existing);
  virtual void create_junction(std::u16string_view name, std::u16string_view target);
  virtual void create_dir(std::u16string_view name, security_source* security) = 0;
  virtual void remove_dir(std::u16string_view name) = 0;
  virtual void set_security(std::u16string_view name, security_source* security);
  virtual void set_attributes(std::u16string_view name, uint32_t attributes);
  virtual void set_mode(std::u16string_view name, uint32_t mode);
  virtual void set_owner(std::u16string_view name, uint32_t owner_id, uint32_t group_id);
  virtual void create_node(std::u16string_view name, uint32_t kind, uint32_t mode, uint32_t major,
                           uint32_t minor);
  virtual o_file* create_file(std::u16string_view name, bool share, security_source* security) = 0;
  virtual o_dir* open_dir(entry_ref entry) = 0;
  virtual o_dir* open_parent(std::u16string_view& name) = 0;

  void control(control_request& request) override;
};

class rio_dir : public virtual ri_dir, public virtual o_dir {
 public:
  rio_dir* open_dir(entry_ref entry) override = 0;
  rio_dir* open_parent(std::u16string_view& name) override = 0;
  rio_dir* reopen() override { return open_dir(u"."); }
  rio_dir* open_special(object_kind place) override;

  virtual rio_file* open_rw(entry_ref entry, bool share) = 0;
  // An existing file of that name is replaced.
  rio_file* create_file(std::u16string_view name, bool share,
                        security_source* security) override = 0;

  void control(control_request& request) override;
};

// Whether an operation failed because a file, or the folder that would hold it, does not exist.
bool IsMissing(const Common::Error& error);

// Opens files without the system's cache. A folder hands it out on request (NocacheRequest).
class nocache_dir : public virtual file_object {
 public:
  enum class mode : uint32_t { create = 0, open_existing = 1, open_or_create = 2 };

  virtual rio_file* open_nocache(std::u16string_view name, mode how, bool share) = 0;
  virtual uint32_t sector_size() = 0;  // of the folder's volume
};
