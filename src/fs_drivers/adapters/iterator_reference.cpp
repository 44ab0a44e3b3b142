/*
 * Presents a driver's directory position as a folder iterator. The constructor takes over the
 * position; next() moves it on or gives it up at the end, and the getters ask it for values under
 * the driver's object lock. Reaching the end is a recorded error, and while an error is recorded
 * the methods answer empty values without asking the driver.
 */
#include "fs_drivers/adapters/iterator_reference.h"

#include "fs_drivers/adapters/record_outcome.h"
#include "fs_drivers/failure.h"

using IteratorObject = FileSystemDriver::IteratorObject;
using IteratorReference = FileSystemDriver::IteratorReference;

IteratorReference::IteratorReference(std::shared_ptr<FileSystemDriver> driver,
                                     std::unique_ptr<IteratorObject> position)
    : driver_(std::move(driver)), position_(std::move(position)) {
  if (!position_) set_error(Common::Error(Here(), file_errors::kEndOfFile));
}

IteratorReference::~IteratorReference() {
  CriticalSectionGuard guard(driver_->ObjectLock());
  // Destroyed under the lock, not after the guard with the other members.
  position_ = nullptr;
}

IteratorObject& IteratorReference::GetObject() {
  if (!position_) Fail(Here(), file_errors::kEndOfFile);
  return *position_;
}

void IteratorReference::next() {
  if (has_error()) return;
  // Views that name() gave out end here.
  name_.clear();
  CallDriver(*this, *driver_, [&] {
    std::unique_ptr<IteratorObject> position = std::move(position_);  // gone unless it moves on
    // When Next() answers false or throws, the local owner destroys the position, still under the
    // lock, and position_ stays null.
    if (!position || !position->Next()) Fail(Here(), file_errors::kEndOfFile);
    position_ = std::move(position);
  });
}

// Calls one getter through a member pointer. An absent position ends in the same way as a failing
// getter: the error is recorded and the answer is the type's null value.
template <typename Result>
Result IteratorReference::Ask(Result (IteratorObject::*getter)()) {
  if (has_error()) return {};
  return CallDriver(*this, *driver_, [&] { return (GetObject().*getter)(); });
}

file_identifier* IteratorReference::identifier() {
  if (has_error()) return nullptr;
  return CallDriver(*this, *driver_, [&] {
    // The position's reference has the name as the volume has it; the caller gets a new one with
    // the shown name and the same blob.
    const std::unique_ptr<the_identifier> own = GetObject().CreateReference();
    return new the_identifier(driver_->ShownName(own->name()), own->blob());
  });
}

std::u16string_view IteratorReference::name() {
  if (has_error()) return {};
  if (!name_.empty()) return name_;
  // The return type is spelled out so that the lambda hands on a view of name_; deduced, it would
  // be a copied string that dies at once.
  return CallDriver(*this, *driver_, [&]() -> std::u16string_view {
    return name_ = driver_->ShownName(GetObject().GetName());
  });
}

std::u16string_view IteratorReference::short_name() { return Ask(&IteratorObject::GetShortName); }
uint64_t IteratorReference::size() { return Ask(&IteratorObject::GetSize); }
uint64_t IteratorReference::allocated_size() { return Ask(&IteratorObject::GetAllocatedSize); }
object_kind IteratorReference::kind() { return Ask(&IteratorObject::GetKind); }
int64_t IteratorReference::modified_time() { return Ask(&IteratorObject::GetModificationTime); }
int64_t IteratorReference::changed_time() { return Ask(&IteratorObject::GetChangeTime); }
int64_t IteratorReference::created_time() { return Ask(&IteratorObject::GetCreationTime); }
int64_t IteratorReference::accessed_time() { return Ask(&IteratorObject::GetAccessTime); }
uint32_t IteratorReference::attributes() { return Ask(&IteratorObject::GetAttributes); }
uint32_t IteratorReference::mode() { return Ask(&IteratorObject::GetMode); }
bool IteratorReference::is_hidden() { return Ask(&IteratorObject::IsHidden); }
uint32_t IteratorReference::owner_id() { return Ask(&IteratorObject::GetOwner); }
uint32_t IteratorReference::group_id() { return Ask(&IteratorObject::GetGroup); }
uint32_t IteratorReference::link_count() { return Ask(&IteratorObject::GetLinkCount); }
uint32_t IteratorReference::driver_value_a() { return Ask(&IteratorObject::GetDeviceMajor); }
uint32_t IteratorReference::driver_value_b() { return Ask(&IteratorObject::GetDeviceMinor); }
uint64_t IteratorReference::file_id() { return Ask(&IteratorObject::GetFileId); }
std::u16string_view IteratorReference::link_target() { return Ask(&IteratorObject::GetLinkTarget); }

void IteratorReference::control(control_request& request) {
  if (has_error()) return;
  CallDriver(*this, *driver_, [&] {
    // Other kinds of request end in a recorded "not supported".
    auto* entry = request.As<EntrySecurityRequest>();
    if (!entry) Fail(Here(), file_errors::kNotSupported);
    entry->security = GetObject().GetSecurity();
  });
}
