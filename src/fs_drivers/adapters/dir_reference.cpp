#include "fs_drivers/adapters/dir_reference.h"

#include <algorithm>

#include "fs_drivers/adapters/backup_streams.h"
#include "fs_drivers/adapters/file_reference.h"
#include "fs_drivers/adapters/iterator_reference.h"
#include "fs_drivers/adapters/record_outcome.h"
#include "fs_drivers/failure.h"

using DirReference = FileSystemDriver::DirReference;

template <typename Steps>
auto DirReference::Perform(Steps steps) -> decltype(steps()) {
  set_error({});
  return CallDriver(*this, *driver_, steps);
}

// --- Names --------------------------------------------------------------------------------------

std::u16string DirReference::PathOf(std::u16string_view name, CodedMessage refusal) const {
  std::optional<std::u16string> path;
  if (!name.empty()) path = Resolve(name);
  if (!path) Fail(Here(), refusal);
  return std::move(*path);
}

DirReference::Entry DirReference::EntryOf(std::u16string_view name, CodedMessage refusal) const {
  const std::u16string path = PathOf(name, refusal);
  if (path.size() == 1) Fail(Here(), refusal);  // the root is nobody's entry
  const size_t separator = path.rfind(u'/');
  return {driver_->LookupDirectory(path.substr(0, std::max<size_t>(separator, 1))),
          path.substr(separator + 1)};
}

DirReference::Entry DirReference::OwnEntry() const {
  const size_t separator = path_.rfind(u'/');
  return {driver_->LookupDirectory(path_.substr(0, std::max<size_t>(separator, 1))),
          path_.substr(separator + 1)};
}

std::u16string DirReference::Single(std::u16string_view name, CodedMessage refusal) const {
  std::optional<std::u16string> single = SingleName(name);
  if (!single) Fail(Here(), refusal);
  return std::move(*single);
}

the_identifier DirReference::Identifier(const file_identifier* entry) const {
  const auto* identifier = dynamic_cast<const the_identifier*>(entry);
  if (!identifier) Fail(Here(), file_errors::kOpenFailed);
  return the_identifier(driver_->OwnName(identifier->name()), identifier->blob());
}

FileSystemDriver::IteratorObject& DirReference::Position(iterator* entry) const {
  auto* reference = dynamic_cast<IteratorReference*>(entry);
  if (!reference || &reference->driver() != driver_.get()) {
    Fail(Here(), file_errors::kOpenFailed);
  }
  return reference->GetObject();
}

// --- Files --------------------------------------------------------------------------------------

rio_file* DirReference::Wrap(std::shared_ptr<FileObject> file, bool writable, bool share) const {
  return new FileReference(driver_, std::move(file), writable, share);
}

rio_file* DirReference::Open(const file_identifier* entry, bool writable, bool share) {
  return Perform([&] { return Wrap(Folder()->OpenFile(Identifier(entry)), writable, share); });
}

rio_file* DirReference::Open(iterator* entry, bool writable, bool share) {
  return Perform([&] { return Wrap(Folder()->OpenFileAt(Position(entry)), writable, share); });
}

rio_file* DirReference::Open(std::u16string_view name, bool writable, bool share) {
  return Perform([&] {
    const Entry entry = EntryOf(name, file_errors::kOpenFailed);
    return Wrap(entry.parent->OpenFileByName(entry.name), writable, share);
  });
}

rio_file* DirReference::Open(entry_ref entry, bool writable, bool share) {
  return entry.visit([&](auto named) { return Open(named, writable, share); });
}

ri_file* DirReference::open_file(entry_ref entry, bool share) { return Open(entry, false, share); }
o_file* DirReference::open_for_write(entry_ref entry, bool share) {
  return Open(entry, true, share);
}
rio_file* DirReference::open_rw(entry_ref entry, bool share) { return Open(entry, true, share); }

rio_file* DirReference::create_file(std::u16string_view name, bool share, security_source*) {
  return Perform([&] {
    const Entry entry = EntryOf(name, file_errors::kCreateFailed);
    auto file =
        std::make_unique<FileReference>(driver_, entry.parent->CreateFile(entry.name), true, share);
    file->object().SetSize(0);
    return file.release();
  });
}

rio_file* DirReference::open_nocache(std::u16string_view name, mode how, bool share) {
  return Perform([&] {
    const bool creates = how != mode::open_existing;
    const std::u16string single =
        Single(name, creates ? file_errors::kCreateFailed : file_errors::kOpenFailed);
    const auto folder = Folder();
    auto file = std::make_unique<FileReference>(
        driver_, creates ? folder->CreateFile(single) : folder->OpenFileByName(single), true,
        share);
    if (how == mode::create) file->object().SetSize(0);
    return file.release();
  });
}

// --- Folders and listings -----------------------------------------------------------------------

rio_dir* DirReference::open_dir(entry_ref entry) {
  return Perform([&] { return Open(PathOf(entry.name(), file_errors::kOpenFailed)); });
}

rio_dir* DirReference::OpenFolderPart(std::u16string_view& name, size_t length) {
  rio_dir* folder = open_dir(length ? name.substr(0, length) : u".");
  if (folder) name.remove_prefix(length);
  return folder;
}

i_dir::iterator* DirReference::Wrap(std::unique_ptr<IteratorObject> position) const {
  return new IteratorReference(driver_, std::move(position));
}

i_dir::iterator* DirReference::iterator_at(const file_identifier* entry) {
  return Perform([&] { return Wrap(Folder()->CreateIteratorAt(Identifier(entry))); });
}

i_dir::iterator* DirReference::find(std::u16string_view name) {
  return Perform([&] {
    const std::u16string single = Single(name, file_errors::kOpenFailed);
    return Wrap(Folder()->CreateIteratorAtName(single));
  });
}

i_dir::iterator* DirReference::begin() {
  return Perform([&] { return Wrap(Folder()->CreateIterator()); });
}

i_dir::iterator* DirReference::self_iterator() {
  return Perform([&]() -> iterator* {
    if (IsRoot()) return new RootSelfIterator(driver_->GetRootId(), RootName());
    const Entry self = OwnEntry();
    return Wrap(self.parent->CreateIteratorAtName(self.name));
  });
}

// Whether a path means this folder, too. A folder may hold two names that fold to the same one.
bool DirReference::IsPathHere(std::u16string_view path) const {
  if (path == path_) return true;
  std::u16string here = path_, there(path);
  driver_->NormalizeName(here);
  driver_->NormalizeName(there);
  if (here != there) return false;
  try {
    const CriticalSectionGuard guard(driver_->ObjectLock());
    return driver_->LookupDirectory(path) == driver_->LookupDirectory(path_);
  } catch (const Common::Error&) {
    return true;  // there is no such folder to tell from another one
  }
}

i_dir::relation DirReference::compare(i_dir* other) {
  const auto* folder = dynamic_cast<DirReference*>(other);
  if (!folder || folder->driver_ != driver_) return relation::unrelated;
  const std::u16string_view path = folder->path_;
  const size_t length = path_.size();
  const bool is_below = path.size() > length && (IsRoot() || path[length] == u'/');
  if (!IsPathHere(is_below ? path.substr(0, length) : path)) return relation::unrelated;
  return is_below ? relation::other_is_below : relation::same;
}

int32_t DirReference::compare_names(const file_identifier* a, const file_identifier* b) {
  const auto* first = dynamic_cast<const the_identifier*>(a);
  const auto* second = dynamic_cast<const the_identifier*>(b);
  if (!first || !second) return (first != nullptr) - (second != nullptr);
  return driver_->CompareNames(*first, *second);
}

i_dir::space DirReference::free_space() {
  return Perform([&] { return driver_->GetSpaceInfo(); });
}

std::u16string DirReference::volume_label() {
  return Perform([&] {
    if (!IsRoot()) Fail(Here(), file_errors::kNotSupported);
    return driver_->GetVolumeLabel();
  });
}

// --- Changes ------------------------------------------------------------------------------------

void DirReference::delete_file(std::u16string_view name) {
  Perform([&] {
    const Entry entry = EntryOf(name, file_errors::kDeleteFailed);
    entry.parent->DeleteFile(entry.name);
  });
}

void DirReference::move(std::u16string_view from, std::u16string_view to) {
  Perform([&] {
    driver_->MoveEntry(PathOf(from, file_errors::kRenameFailed),
                       PathOf(to, file_errors::kRenameFailed));
  });
}

void DirReference::hard_link(std::u16string_view new_name, std::u16string_view existing) {
  Perform([&] {
    driver_->MakeHardLink(PathOf(new_name, file_errors::kCreateFailed),
                          PathOf(existing, file_errors::kCreateFailed));
  });
}

void DirReference::create_junction(std::u16string_view name, std::u16string_view target) {
  Perform([&] {
    if (target.empty()) Fail(Here(), file_errors::kCreateFailed);
    driver_->MakeSymbolicLink(PathOf(name, file_errors::kCreateFailed), target);
  });
}

void DirReference::create_dir(std::u16string_view name, security_source*) {
  Perform([&] {
    const Entry entry = EntryOf(name, file_errors::kCreateFailed);
    entry.parent->CreateDirectory(entry.name);
  });
}

void DirReference::remove_dir(std::u16string_view name) {
  Perform([&] { driver_->RemoveDirectory(PathOf(name, file_errors::kDeleteFailed)); });
}

void DirReference::set_attributes(std::u16string_view name, uint32_t attributes) {
  Perform([&] {
    const Entry entry = EntryOf(name, file_errors::kOpenFailed);
    entry.parent->SetAttributes(entry.name, attributes);
  });
}

void DirReference::set_mode(std::u16string_view name, uint32_t permissions) {
  Perform([&] {
    const Entry entry = EntryOf(name, file_errors::kOpenFailed);
    entry.parent->SetMode(entry.name, permissions);
  });
}

void DirReference::set_owner(std::u16string_view name, uint32_t owner, uint32_t group) {
  Perform([&] {
    const Entry entry = EntryOf(name, file_errors::kOpenFailed);
    entry.parent->SetOwner(entry.name, owner, group);
  });
}

void DirReference::create_node(std::u16string_view name, uint32_t kind, uint32_t permissions,
                               uint32_t major, uint32_t minor) {
  Perform([&] {
    const Entry entry = EntryOf(name, file_errors::kOpenFailed);
    entry.parent->CreateNode(entry.name, object_kind{kind}, static_cast<uint16_t>(permissions),
                             static_cast<int32_t>(major), static_cast<int32_t>(minor));
  });
}

// --- Requests -----------------------------------------------------------------------------------

void DirReference::control(control_request& request) {
  Perform([&] { Answer(request); });
}

void DirReference::Answer(control_request& request) {
  if (auto* times = request.As<SetEntryTimesRequest>()) {
    const Entry entry = EntryOf(times->name, file_errors::kOpenFailed);
    entry.parent->SetTimes(entry.name, {times->modified, times->created, times->accessed});
  } else if (auto* security = request.As<SetEntrySecurityRequest>()) {
    const Entry entry = EntryOf(security->name, file_errors::kOpenFailed);
    entry.parent->SetSecurity(entry.name, security->security);
  } else if (auto* names = request.As<SetShortNameRequest>()) {
    Folder()->SetShortName(Single(names->name, file_errors::kRenameFailed),
                           Single(names->short_name, file_errors::kRenameFailed));
    driver_->ClearPathMap();  // paths may have used the old short name
  } else if (auto* nocache = request.As<NocacheRequest>()) {
    nocache->folder = this;
  } else if (auto* location = request.As<PhysicalLocationRequest>()) {
    location->sector = Position(location->entry).GetPhysicalLocation();
  } else if (auto* backup = request.As<BackupRequest>()) {
    if (backup->entry) {
      const auto folder = Folder();
      BackupToStream(driver_, folder, folder->CreateIteratorAt(Identifier(backup->entry)), *backup);
    } else if (IsRoot()) {
      BackupToStream(driver_, Folder(), nullptr, *backup);
    } else {
      const Entry self = OwnEntry();
      BackupToStream(driver_, self.parent, self.parent->CreateIteratorAtName(self.name), *backup);
    }
  } else if (auto* restore = request.As<RestoreRequest>()) {
    RestoreFromStream(driver_, Folder(), Single(restore->name, file_errors::kNotFound), *restore);
  } else if (request.As<MakeFirstFilesRequest>() && !IsRoot()) {
    Fail(Here(), file_errors::kNotSupported);
  } else {
    driver_->Control(request);
  }
}
