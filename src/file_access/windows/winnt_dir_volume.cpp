// What a folder of the operating system tells about its volume and itself.
#include "file_access/join_path.h"
#include "file_access/windows/drive_iterators.h"
#include "file_access/windows/network_connections.h"
#include "file_access/windows/winnt_dir.h"

object_kind winnt_dir::kind() {
  return path_.empty() ? object_kind::other_drive : DriveTypeToKind(platform::GetDriveTypeW(path_));
}

i_dir::space winnt_dir::free_space() {
  if (path_.empty()) {
    Refuse(Here(), file_errors::kReadFailed);
    return {};
  }
  platform::DiskSpace disk{};
  const bool done = platform::GetDiskFreeSpaceExW(path_, disk);
  Record(done, Here(), "GetDiskFreeSpaceExW", path_, file_errors::kReadFailed);
  return {disk.total, disk.free, disk.available};
}

std::u16string winnt_dir::volume_label() {
  if (path_.empty()) {
    Refuse(Here(), file_errors::kNotSupported);
    return {};
  }
  platform::VolumeInformation volume;
  const bool done = platform::GetVolumeInformationW(path_, volume);
  Record(done, Here(), "GetVolumeInformationW", path_, file_errors::kReadFailed);
  return volume.label;
}

uint32_t winnt_dir::sector_size() {
  constexpr uint32_t kUnknown = 512;
  if (path_.empty() || !platform::GetSectorSize(path_, sector_size_)) sector_size_ = kUnknown;
  return sector_size_;
}

void winnt_dir::GetFileSystemName(FileSystemNameRequest& request) {
  request.name.clear();
  if (path_.empty()) return set_error(Common::Error(Here(), file_errors::kOpenFailed));
  platform::VolumeInformation volume;
  const bool done = platform::GetVolumeInformationW(path_, volume);
  Record(done, Here(), "GetVolumeInformationW", path_, file_errors::kOpenFailed);
  request.name = std::move(volume.file_system);
}

void winnt_dir::Connect(const CredentialsRequest& request) {
  const std::u16string_view name = request.entry.empty() ? u"." : request.entry;
  const std::optional<std::u16string> folder = JoinPath(path_, name);
  if (!folder) return set_error(Common::Error(Here(), file_errors::kOpenFailed));
  platform::Network network;
  set_error(ConnectNetworkFolder(network, *folder, request.user, request.password));
}

// A failure leaves the object that the request brought.
template <typename Object>
void winnt_dir::OpenOnVolume(std::unique_ptr<Object>& object) {
  if (path_.empty()) return set_error(Common::Error(Here(), file_errors::kOpenFailed));
  try {
    object = std::make_unique<Object>(platform::OpenVolume(path_));
    set_error({});
  } catch (const Common::Error& error) {
    set_error(error);
  }
}

void winnt_dir::control(control_request& request) {
  if (auto* self = request.As<SystemPathRequest>()) {
    self->path = path_;
    set_error({});
  } else if (auto* nocache = request.As<NocacheRequest>()) {
    nocache->folder = this;
    set_error({});
  } else if (auto* file_system = request.As<FileSystemNameRequest>()) {
    GetFileSystemName(*file_system);
  } else if (auto* times = request.As<SetEntryTimesRequest>()) {
    SetEntryTimes(*times);
  } else if (auto* security = request.As<SetEntrySecurityRequest>()) {
    SetEntrySecurity(*security);
  } else if (auto* compress = request.As<CompressRequest>()) {
    Compress(*compress);
  } else if (auto* credentials = request.As<CredentialsRequest>()) {
    Connect(*credentials);
  } else if (auto* journal = request.As<ChangeJournalRequest>()) {
    OpenOnVolume(journal->journal);
  } else if (auto* record = request.As<FileRecordRequest>()) {
    OpenOnVolume(record->reader);
  } else if (auto* backup = request.As<BackupRequest>()) {
    Backup(*backup);
  } else if (auto* restore = request.As<RestoreRequest>()) {
    Restore(*restore);
  } else {
    rio_dir::control(request);
  }
}
