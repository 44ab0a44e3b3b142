#include "mount/archive_files.h"

#include <map>

#include "file_access/windows/winnt_dir.h"
#include "mount/driver_errors.h"
#include "platform/paths.h"

namespace Kernel::Zar::Mount {

namespace {

// Answers archive media with the host's own names. A question always comes with the failure that
// raised it; that ends the call, since the host has named every file that there is.
class EnumeratingArchiveCallback : public ArchiveCallback {
 public:
  explicit EnumeratingArchiveCallback(std::map<uint32_t, std::u16string> names)
      : names_(std::move(names)) {}

  void GetNextVolumeName() override {
    if (request.error) {
      request = {};
      request.cancelled = true;
    } else if (request.volume_number != 0) {
      const auto listed = names_.find(request.volume_number);
      request.file_name = listed != names_.end() ? listed->second : std::u16string();
    }
  }

 private:
  const std::map<uint32_t, std::u16string> names_;  // by volume number
};

}  // namespace

ArchiveFile FindArchiveFile(const MountContext& context, const std::u16string& host_name) {
  if (rio_dir* root = context.volume_root.get()) {
    std::u16string_view name = host_name;
    std::unique_ptr<rio_dir> folder(root->open_parent(name));
    if (!folder) ThrowAboutPath(Here(), kCannotOpenArchive, host_name, root->take_error());
    return {std::move(folder), std::u16string(name)};
  }
  const std::u16string path = platform::PathFromHost(host_name);
  std::u16string_view name = path;
  const std::unique_ptr<winnt_dir> current = OpenCurrentDirectory();
  ThrowIfFailed(Here(), current->take_error());
  std::unique_ptr<rio_dir> folder(current->open_parent(name));
  if (file_object::failed(folder.get())) {
    ThrowAboutPath(Here(), kCannotOpenArchive, host_name,
                   folder ? folder->take_error() : current->take_error());
  }
  return {std::move(folder), std::u16string(name)};
}

const std::u16string& LastArchiveName(const MountContext& context) {
  if (context.archive_names.empty()) throw Common::Error(Here(), kNoArchiveNames);
  return context.archive_names.back();
}

std::unique_ptr<rio_dir> OpenMountFolder(const MountContext& context) {
  const std::unique_ptr<winnt_dir> current = OpenCurrentDirectory();
  std::unique_ptr<rio_dir> folder(current->open_dir(platform::PathFromHost(context.mount_folder)));
  if (!folder) {
    ThrowAboutPath(Here(), kCannotUseMountFolder, context.mount_folder, current->take_error());
  }
  // Opening does not look at the disk.
  const std::unique_ptr<i_dir::iterator> itself(folder->self_iterator());
  if (!itself) {
    ThrowAboutPath(Here(), kCannotUseMountFolder, context.mount_folder, folder->take_error());
  }
  return folder;
}

std::unique_ptr<ArchiveCallback> MakeArchiveCallback(ri_dir& folder, const MountContext& context) {
  const ArchiveFile last = FindArchiveFile(context, LastArchiveName(context));
  std::map<uint32_t, std::u16string> names;
  for (const std::u16string& host_name : context.archive_names) {
    ArchiveFile file = FindArchiveFile(context, host_name);
    const bool beside_last = file.folder->compare(last.folder.get()) == i_dir::relation::same;
    ri_dir& holder = beside_last ? folder : *file.folder;
    ArchiveSummary summary;
    if (Common::Error error = OpenArchiveVolume(holder, file.name, summary)) {
      ThrowAboutPath(Here(), kCannotOpenArchive, host_name, std::move(error));
    }
    names.emplace(summary.volume_number, platform::PathFromHost(host_name));
  }
  return std::make_unique<EnumeratingArchiveCallback>(std::move(names));
}

}  // namespace Kernel::Zar::Mount
