/*
 * Opens an existing archive for writing: loads its newest state, takes up reserved data and builds
 * the stream that owns both state and folder. Errors are returned, and `archive` is set only as
 * the last step, so it stays null after a failure.
 */
#include <algorithm>

#include "archive_media/archive_media.h"
#include "archive_media/multi_file/next_volume.h"
#include "archive_media/multi_file/random_access_archive.h"
#include "kernel/errors/borders.h"

using backupmedia::ArchiveState;
using backupmedia::MultiFileArchiveRandomAccess;

Common::Error CreateArchiveWriter(rio_dir& folder, std::u16string_view name,
                                  std::unique_ptr<ArchiveCallback> callback,
                                  int64_t volume_size_limit, bool reopen_last_append,
                                  std::unique_ptr<rio_file>& archive) {
  archive.reset();
  return AnswerErrors([&] {
    std::unique_ptr<rio_dir> root(folder.open_dir(u"."));
    if (!root) throw folder.take_error();

    // A negative limit becomes 0 instead of a huge unsigned number.
    const auto limit = static_cast<uint64_t>(std::max<int64_t>(volume_size_limit, 0));
    ArchiveState state = backupmedia::LoadArchive(*root, name);
    // Works on the state itself, so it must precede the move below.
    TakeUpReservedData(state, limit);
    auto opened = std::make_unique<MultiFileArchiveRandomAccess>(std::move(state), std::move(root),
                                                                 std::move(callback), limit);
    if (reopen_last_append) opened->ReopenLastAppend();
    archive = std::move(opened);
  });
}
