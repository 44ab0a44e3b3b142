#include "mount/archive_files.h"

#include <algorithm>

#include "file_access/host_path.h"
#include "file_access/open_folders.h"
#include "mount/mount_errors.h"
#include "platform/last_error.h"
#include "platform/paths.h"

namespace Kernel::Zar::Mount {

namespace {

// Ends the call with the failure that archive media asks about: the host has named every file that
// there is.
class EnumeratingArchiveCallback : public ArchiveCallback {
 public:
  void GetNextVolumeName() override { request.cancelled = true; }
};

std::u16string PathOf(std::u16string_view host_name) {
  Common::Error error;
  std::u16string path = HostPath(host_name, error);
  ThrowIfFailed(Here(), error);
  return path;
}

// The same on a volume of its own, from its root on.
std::u16string PathOnVolume(rio_dir& root, std::u16string_view host_name) {
  if (root.separator() != u'/') return std::u16string(host_name);  // a Windows path already
  std::u16string path;
  while (!host_name.empty()) {
    const size_t end = std::min(host_name.find(u'/'), host_name.size());
    path += platform::VeilName(host_name.substr(0, end));
    if (end < host_name.size()) path += u'/';
    host_name.remove_prefix(std::min(end + 1, host_name.size()));
  }
  return path;
}

}  // namespace

ArchiveFile FindArchiveFile(const MountContext& context, const std::u16string& host_name) {
  const std::unique_ptr<rio_dir> system = OpenSystemRoot();
  const std::unique_ptr<rio_dir>& root = context.volume_root ? context.volume_root : system;
  const std::u16string path =
      context.volume_root ? PathOnVolume(*root, host_name) : PathOf(host_name);
  std::u16string_view name = path;
  std::unique_ptr<rio_dir> folder(root->open_parent(name));
  if (!folder) ThrowAboutPath(Here(), kCannotOpenArchive, host_name, root->take_error());
  return {std::move(folder), std::u16string(name)};
}

const std::u16string& LastArchiveName(const MountContext& context) {
  if (context.archive_names.empty()) {
    throw Common::Error(Here(), kNoArchiveNames.code, u"No archive is named");
  }
  return context.archive_names.back();
}

std::unique_ptr<rio_dir> OpenMountFolder(const MountContext& context) {
  const std::unique_ptr<rio_dir> root = OpenSystemRoot();
  std::unique_ptr<rio_dir> folder(root->open_dir(PathOf(context.mount_folder)));
  if (!folder) {
    ThrowAboutPath(Here(), kCannotUseMountFolder, context.mount_folder, root->take_error());
  }
  // Opening does not look at the disk.
  const std::unique_ptr<i_dir::iterator> itself(folder->self_iterator());
  if (!itself) {
    ThrowAboutPath(Here(), kCannotUseMountFolder, context.mount_folder, folder->take_error());
  }
  const object_kind kind = itself->kind();
  if (kind == object_kind::file || kind == object_kind::file_symlink) {
    Common::Error cause(Here(), file_errors::kOpenFailed);
    cause.AddWin32Status(platform::ERROR_DIRECTORY);
    ThrowAboutPath(Here(), kCannotUseMountFolder, context.mount_folder, std::move(cause));
  }
  return folder;
}

std::unique_ptr<ArchiveCallback> MakeArchiveCallback(ri_dir& folder, const MountContext& context) {
  const ArchiveFile last = FindArchiveFile(context, LastArchiveName(context));
  for (const std::u16string& host_name : context.archive_names) {
    ArchiveFile file = FindArchiveFile(context, host_name);
    const bool beside_last = file.folder->compare(last.folder.get()) == i_dir::relation::same;
    ri_dir& holder = beside_last ? folder : *file.folder;
    ArchiveSummary summary;
    if (Common::Error error = OpenArchiveVolume(holder, file.name, summary)) {
      ThrowAboutPath(Here(), kCannotOpenArchive, host_name, std::move(error));
    }
  }
  return std::make_unique<EnumeratingArchiveCallback>();
}

}  // namespace Kernel::Zar::Mount
