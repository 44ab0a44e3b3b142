/*
 * Answers requests on files and directories that have no implementation here with a "not
 * supported" error; only Control() does some work, by passing two kinds of requests on to methods
 * of the object.
 */
#include "fs_drivers/driver_objects.h"

#include "fs_drivers/failure.h"

namespace {

// Takes the site as an argument, so that the error carries the place of the refusing method and
// not this one. As it never returns, methods with a result need no return statement.
[[noreturn]] void Refuse(ErrorSiteId site) { Fail(site, file_errors::kNotSupported); }

}  // namespace

// The request's type selects the branch, and a type that matches neither is refused.
void FileSystemDriver::FileObject::Control(control_request& request) {
  if (auto* map = request.As<AllocatedRangesRequest>()) {
    // When GetAllocationMap() refuses, the assignment is not reached and the request's ranges stay
    // as they were.
    map->ranges = GetAllocationMap(map->offset, map->length);
  } else if (auto* times = request.As<SetFileTimesRequest>()) {
    // The order counts here: modified, created, accessed.
    SetTimes({times->modified, times->created, times->accessed});
  } else {
    Refuse(Here());
  }
}

std::vector<AllocatedRange> FileSystemDriver::FileObject::GetAllocationMap(uint64_t, uint64_t) {
  Refuse(Here());
}

std::unique_ptr<FileSystemDriver::BackupObject> FileSystemDriver::FileObject::CreateBackupObject(
    uint32_t) {
  Refuse(Here());
}

std::unique_ptr<FileSystemDriver::RestoreObject> FileSystemDriver::FileObject::CreateRestoreObject(
    uint32_t) {
  Refuse(Here());
}

void FileSystemDriver::DirectoryObject::CreateHardLink(std::u16string_view, DirectoryObject&,
                                                       std::u16string_view) {
  Refuse(Here());
}

void FileSystemDriver::DirectoryObject::CreateSymbolicLink(std::u16string_view,
                                                           std::u16string_view) {
  Refuse(Here());
}

void FileSystemDriver::DirectoryObject::CreateNode(std::u16string_view, object_kind, uint16_t,
                                                   int32_t, int32_t) {
  Refuse(Here());
}

void FileSystemDriver::DirectoryObject::SetSecurity(std::u16string_view, std::span<const uint8_t>) {
  Refuse(Here());
}

void FileSystemDriver::DirectoryObject::SetAttributes(std::u16string_view, uint32_t) {
  Refuse(Here());
}

void FileSystemDriver::DirectoryObject::SetMode(std::u16string_view, uint32_t) { Refuse(Here()); }

void FileSystemDriver::DirectoryObject::SetOwner(std::u16string_view, uint32_t, uint32_t) {
  Refuse(Here());
}

void FileSystemDriver::DirectoryObject::SetTimes(std::u16string_view, const FileTimes&) {
  Refuse(Here());
}

void FileSystemDriver::DirectoryObject::SetShortName(std::u16string_view, std::u16string_view) {
  Refuse(Here());
}

// The arguments are not looked at, so a null iterator is refused just like any other.
std::unique_ptr<FileSystemDriver::BackupObject>
FileSystemDriver::DirectoryObject::CreateBackupObject(IteratorObject*, uint32_t) {
  Refuse(Here());
}

std::unique_ptr<FileSystemDriver::RestoreObject>
FileSystemDriver::DirectoryObject::CreateRestoreObject(uint32_t) {
  Refuse(Here());
}
