/*
 * Writes to an archive between its first changeable volume and its end, spreading the bytes over
 * volume files. After checking the position, write calls WritePart until all bytes are placed;
 * each call serves one volume and moves position_, and a result of 0 means that a new volume was
 * started and the loop must try again. first_writable_ separates final volumes from changeable
 * ones, and open_ keeps the files that are in use, which OpenForWriting reopens when they are not
 * writable.
 */
#include "archive_media/multi_file/random_access_archive.h"

#include <algorithm>

#include "archive_media/multi_file/making_room.h"
#include "kernel/errors/borders.h"

namespace backupmedia {

// With both indexes at the count, the volumes found at opening are final and the first write
// starts a new one. ReopenLastAppend may lower first_writable_ but leaves first_made_ alone.
MultiFileArchiveRandomAccess::MultiFileArchiveRandomAccess(
    ArchiveState state, std::unique_ptr<rio_dir> root, std::unique_ptr<ArchiveCallback> callback,
    uint64_t volume_size_limit)
    : MultiFileArchiveReader(std::move(state), std::move(root), std::move(callback)),
      volume_size_limit_(volume_size_limit),
      first_writable_(volumes_.count()),
      first_made_(volumes_.count()) {}

MultiFileArchiveRandomAccess::~MultiFileArchiveRandomAccess() {
  // The files are closed first, so that no open one stands in the way of the deletion.
  open_.clear();
  if (!keeps_) DeleteMadeVolumes();
}

void MultiFileArchiveRandomAccess::ReopenLastAppend() {
  // A volume that ends with a table ended an append.
  uint32_t first = volumes_.count() - 1;
  // With five volumes and a table at the end of the second, indexes 3 and 2 have none and index 1
  // ends the search, so 2, 3 and 4 become changeable. A volume that is not found ends it too.
  for (; first > 0; --first) {
    std::optional<VolumeFile> volume = place_.Open(Wanted(first - 1));
    if (!volume) break;
    std::vector<VolumeEntry> table;
    const Common::Error error = ReadEndOfVolume(*volume->file, volume->header, table);
    if (!error) break;
    if (!error.Is(file_errors::kNotLastVolume)) throw error;
  }
  for (uint32_t index = first; index < volumes_.count(); ++index) OpenForWriting(index);
  // Set only after all of them could be opened: a throw before this leaves the boundary as it was.
  first_writable_ = first;
}

// --- Writing -------------------------------------------------------------------------------------

void MultiFileArchiveRandomAccess::write(const void* buffer, uint64_t count, uint64_t& done) {
  done = 0;
  RecordErrors(*this, [&] {
    // Stands before the test for zero bytes, so an empty write at a wrong position fails too.
    CheckWritePosition();
    if (count == 0) return;
    if (first_writable_ == volumes_.count()) StartNewVolume();
    const auto* const bytes = static_cast<const uint8_t*>(buffer);
    while (done < count) done += WritePart(bytes + done, count - done);
  });
}

// Behind what is final, and without a gap.
void MultiFileArchiveRandomAccess::CheckWritePosition() const {
  const uint64_t start =
      first_writable_ < volumes_.count() ? volumes_.start(first_writable_) : volumes_.total();
  // With final data up to 1000 and a total of 1500, positions 1000 to 1500 pass: 1500 appends,
  // 1501 would leave a gap.
  if (position_ < 0 || static_cast<uint64_t>(position_) < start ||
      static_cast<uint64_t>(position_) > volumes_.total()) {
    throw Common::Error(Here(), file_errors::kNotSupported);
  }
}

// Writes as much as one volume takes; 0 when a new one had to be started.
uint64_t MultiFileArchiveRandomAccess::WritePart(const uint8_t* bytes, uint64_t count) {
  const auto position = static_cast<uint64_t>(position_);
  const uint32_t last = volumes_.count() - 1;
  // No volume contains the position right at the end, so an append goes to the last one.
  const uint32_t index = position < volumes_.total() ? volumes_.IndexAt(position) : last;
  VolumeFile& volume = OpenForWriting(index);
  const uint64_t place = volume.header.data_offset + position - volumes_.start(index);

  uint64_t room = volumes_.end(index) - position;
  if (index == last && place < volume_size_limit_) {
    // Only the last volume can grow. With a limit of 10000 and place 1512, 8488 bytes fit; data
    // that already reaches past the limit can still be overwritten.
    room = std::max(room, volume_size_limit_ - place);
  }
  if (count > room && index == last) CheckFreeSpace(count);
  if (room == 0) {
    StartNewVolume();
    return 0;
  }

  uint64_t written = 0;
  volume.writable->seek_set(place);
  volume.writable->write(bytes, std::min(count, room), written);
  // An error after a partial write is not thrown: the bytes count, and the loop tries the rest
  // again.
  const Common::Error error = volume.writable->take_error();
  changed_ = true;
  if (written == 0) {
    if (error) throw error;
    // The file may be as large as its file system allows: another one tells.
    const bool is_full = position == volumes_.total() && position > volumes_.start(index);
    // A volume still without data that takes nothing means a full disk; starting yet another would
    // never end.
    if (!is_full) throw Common::Error(Here(), file_errors::kDiskFull);
    StartNewVolume();
    return 0;
  }
  position_ += static_cast<int64_t>(written);
  if (position + written > volumes_.total()) volumes_.GrowLast(position + written);
  return written;
}

void MultiFileArchiveRandomAccess::CheckFreeSpace(uint64_t count) {
  const i_dir::space space = place_.new_files().free_space();
  const bool is_known = !place_.new_files().take_error();
  // Unknown free space lets the write go on. The size of the header is compared first, so that the
  // subtraction cannot wrap around.
  if (is_known &&
      (space.available < VolumeHeader::kSize || space.available - VolumeHeader::kSize < count)) {
    throw Common::Error(Here(), file_errors::kDiskFull);
  }
}

VolumeFile& MultiFileArchiveRandomAccess::OpenForWriting(uint32_t index) {
  const auto open = open_.find(index);
  if (open != open_.end()) {
    if (open->second.writable) return open->second;
    open_.erase(open);  // it would keep the file from being opened again
  }
  std::optional<VolumeFile> volume = place_.OpenForWriting(Wanted(index));
  if (!volume && index >= first_made_) ThrowInUse();  // others took it for a leftover
  if (!volume) throw Common::Error(Here(), file_errors::kNotFound);
  return open_.emplace(index, std::move(*volume)).first->second;
}

void MultiFileArchiveRandomAccess::set_size(uint64_t) {
  if (!has_error()) set_error(Common::Error(Here(), file_errors::kNotSupported));
}

}  // namespace backupmedia
