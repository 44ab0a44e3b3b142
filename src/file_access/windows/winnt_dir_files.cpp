// How a folder of the operating system opens files.
#include "file_access/join_path.h"
#include "file_access/windows/win32_nocache_file.h"
#include "file_access/windows/winnt_dir.h"

namespace {

using platform::Disposition;

constexpr uint32_t kReadWrite = platform::GENERIC_READ | platform::GENERIC_WRITE;

}  // namespace

platform::FileHandle winnt_dir::Open(std::u16string_view name, uint32_t access, bool share,
                                     Disposition disposition, uint32_t flags) {
  const bool creates = disposition == Disposition::kCreateAlways;
  const CodedMessage failure = creates ? file_errors::kCreateFailed : file_errors::kOpenFailed;
  const std::u16string path = EntryPath(name, failure, true);
  if (path.empty()) return nullptr;
  if (path.find(u':', 2) != path.npos) {  // behind the drive's colon
    return Refuse(Here(), file_errors::kAlternateStreamNotSupported);
  }

  // Readers that do not share still bear other readers.
  const bool writes = access & platform::GENERIC_WRITE;
  const uint32_t unshared = writes ? 0 : platform::FILE_SHARE_READ;
  auto handle = platform::CreateFileW(path, access, share ? platform::FILE_SHARE_ALL : unshared,
                                      disposition, platform::FILE_ATTRIBUTE_NORMAL | flags);
  Record(handle != nullptr, Here(), creates ? "CreateFileW" : "OpenFileW", path, failure);
  return handle;
}

win32_file* winnt_dir::OpenFile(std::u16string_view name, uint32_t access, bool share,
                                Disposition disposition) {
  auto handle = Open(name, access, share, disposition, 0);
  return handle ? new win32_file(std::move(handle)) : nullptr;
}

ri_file* winnt_dir::open_file(entry_ref entry, bool share) {
  return OpenFile(entry.name(), platform::GENERIC_READ, share, Disposition::kOpenExisting);
}

o_file* winnt_dir::open_for_write(entry_ref entry, bool share) {
  return OpenFile(entry.name(), platform::GENERIC_WRITE, share, Disposition::kOpenExisting);
}

rio_file* winnt_dir::open_rw(entry_ref entry, bool share) {
  return OpenFile(entry.name(), kReadWrite, share, Disposition::kOpenExisting);
}

rio_file* winnt_dir::create_file(std::u16string_view name, bool share, security_source* security) {
  if (security) return Refuse(Here(), file_errors::kNotSupported);
  return OpenFile(name, kReadWrite, share, Disposition::kCreateAlways);
}

rio_file* winnt_dir::open_nocache(std::u16string_view name, mode how, bool share) {
  if (sector_size_ == 0 || !IsValidName(name)) return Refuse(Here(), file_errors::kNotSupported);
  const Disposition disposition = how == mode::create          ? Disposition::kCreateAlways
                                  : how == mode::open_existing ? Disposition::kOpenExisting
                                                               : Disposition::kOpenAlways;
  auto handle = Open(name, kReadWrite, share, disposition, platform::FILE_FLAG_NO_BUFFERING);
  return handle ? new win32_nocache_file(std::move(handle), sector_size_) : nullptr;
}
