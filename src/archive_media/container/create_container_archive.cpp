/*
 * Opens a container archive for reading: a ContainerFile opens the file in its parent folder, and
 * the header block it answers goes with it into a new ContainerArchive. `archive` is emptied first
 * and assigned only at the end, so it stays null after a failure.
 */
#include "archive_media/archive_media.h"
#include "archive_media/container/container_archive.h"
#include "kernel/errors/borders.h"

using backupmedia::ContainerArchive;
using backupmedia::ContainerFile;

namespace {

std::unique_ptr<ri_file> Open(ri_dir& folder, std::u16string_view name,
                              std::unique_ptr<ArchiveCallback> callback, bool exclusive) {
  if (name.empty()) throw Common::Error(Here(), file_errors::kInvalidUsage);
  std::unique_ptr<ri_dir> parent(folder.open_parent(name));
  // Without a parent the error lies in `folder`; a parent that was answered can still carry an
  // error of its own.
  if (!parent) throw folder.take_error();
  if (parent->has_error()) throw parent->take_error();

  auto file = std::make_unique<ContainerFile>(std::move(parent), std::u16string(name),
                                              std::move(callback), exclusive);
  std::vector<uint8_t> header_block = file->Open();
  return std::make_unique<ContainerArchive>(std::move(file), header_block);
}

}  // namespace

Common::Error CreateContainerArchive(ri_dir& folder, std::u16string_view name,
                                     std::unique_ptr<ArchiveCallback> callback, bool exclusive,
                                     std::unique_ptr<ri_file>& archive) {
  archive.reset();
  return AnswerErrors([&] { archive = Open(folder, name, std::move(callback), exclusive); });
}
