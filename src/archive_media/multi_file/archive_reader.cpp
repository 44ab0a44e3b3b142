/*
 * Presents an archive's volume files as one stream of bytes. A read starts at position_, is cut at
 * the volume borders that volumes_ knows, and takes its files from open_, a map from volume index
 * to open file. When a part fails, its volume is closed, the owner is asked and the part is tried
 * again. The position moves on by the bytes that arrived, so it also tells how far a read got.
 */
#include "archive_media/multi_file/archive_reader.h"

#include <algorithm>

#include "kernel/errors/borders.h"

namespace backupmedia {

namespace {

// The bits are those of the mask that ReadOpenVolumes returns, so a higher number needs a wider
// type there and in read().
constexpr uint32_t kMostReadAhead = 32;  // volumes, one bit each
// Not a hard limit: volumes that may not be closed can take the map beyond it.
constexpr size_t kMostOpen = 64;         // volumes

}  // namespace

MultiFileArchiveReader::MultiFileArchiveReader(ArchiveState state, std::unique_ptr<rio_dir> root,
                                               std::unique_ptr<ArchiveCallback> callback)
    : place_(std::move(state.place)),
      archive_id_(state.archive_id),
      volumes_(std::move(state.volumes)),
      callback_(std::move(callback)),
      root_(std::move(root)),
      modified_time_(state.modified_time) {
  if (!state.reserved) return;
  // The entry is added before the file is moved out, because it takes the tag from that file's
  // header. Afterwards count() - 1 is the new index, and OpenVolume finds the file there without
  // looking for a name.
  volumes_.Add({state.reserved->file.header.tag, state.reserved->size});
  open_.emplace(volumes_.count() - 1, std::move(state.reserved->file));
}

// A position of 2^63 or more is kept as a negative number, for which read() delivers nothing.
uint64_t MultiFileArchiveReader::seek_set(uint64_t position) {
  return static_cast<uint64_t>(position_ = static_cast<int64_t>(position));
}

uint64_t MultiFileArchiveReader::seek_cur(int64_t delta) {
  // Unsigned addition wraps where a signed one could overflow: from position 10, a delta of -4
  // gives 6 and a delta of -12 gives -2.
  return seek_set(static_cast<uint64_t>(position_) + static_cast<uint64_t>(delta));
}

uint64_t MultiFileArchiveReader::seek_end(int64_t delta) {
  return seek_set(volumes_.total() + static_cast<uint64_t>(delta));
}

// --- Reading -------------------------------------------------------------------------------------

void MultiFileArchiveReader::read(void* buffer, uint64_t count, uint64_t& done) {
  const int64_t start = position_;
  RecordErrors(*this, [&] {
    if (count == 0 || start < 0 || static_cast<uint64_t>(start) >= volumes_.total()) return;
    const auto first = static_cast<uint64_t>(start);
    // Compares with what is left, since first + count could overflow. With 100 bytes in all, a
    // read of 50 from 90 ends at 100 and is short without an error.
    const uint64_t end = first + std::min(count, volumes_.total() - first);
    auto* const bytes = static_cast<uint8_t*>(buffer);

    uint32_t index = volumes_.IndexAt(first);
    if (end <= volumes_.end(index)) return ReadAsking(index, bytes, end);

    uint32_t already_read = ReadOpenVolumes(bytes, end);
    // The mask is shifted along with the index, so its lowest bit belongs to the current volume.
    // Say volumes end at 100, 200 and 300, the first and third are open, and 50 to 250 is read:
    // the mask is binary 101, the position skips to 100, ReadAsking fetches up to 200, and the
    // position skips to 250.
    for (uint64_t next = first; next < end; ++index, already_read >>= 1) {
      next = std::min(end, volumes_.end(index));
      if (already_read & 1) {
        position_ = static_cast<int64_t>(next);
      } else {
        ReadAsking(index, bytes + (position_ - start), next);
      }
    }
  });
  done = static_cast<uint64_t>(position_ - start);
}

// Reads those parts of the range from the position to `end` that lie in open volumes. Bit i tells
// that the part in the range's i-th volume is in the buffer. A failure ends it: that volume is read
// again when its turn comes.
uint32_t MultiFileArchiveReader::ReadOpenVolumes(uint8_t* buffer, uint64_t end) {
  const auto start = static_cast<uint64_t>(position_);
  const uint32_t first = volumes_.IndexAt(start);
  uint32_t read = 0;
  uint64_t next = start;
  for (uint32_t i = 0; i < kMostReadAhead && next < end; ++i) {
    const uint64_t part = next;
    next = std::min(end, volumes_.end(first + i));
    const auto volume = open_.find(first + i);
    if (volume == open_.end()) continue;
    uint64_t done = 0;
    // Leaves position_ alone. A part that broke off gets no bit, even when some of its bytes
    // arrived.
    if (ReadVolume(volume->second, first + i, part, buffer + (part - start), next - part, done)) {
      break;
    }
    read |= uint32_t{1} << i;
  }
  return read;
}

// Reads from the position to `end`, which lies in the same volume.
void MultiFileArchiveReader::ReadAsking(uint32_t index, uint8_t* buffer, uint64_t end) {
  while (true) {
    Common::Error failure;
    try {
      const auto position = static_cast<uint64_t>(position_);
      uint64_t done = 0;
      failure = ReadVolume(OpenVolume(index), index, position, buffer, end - position, done);
      // Done before the failure is looked at, so that the next try goes on behind the bytes that
      // did arrive.
      position_ += static_cast<int64_t>(done);
      buffer += done;
    } catch (const Common::Error& error) {
      failure = error;
    }
    if (!failure) return;
    // Without this OpenVolume would return the same failed file again instead of looking for the
    // volume anew.
    open_.erase(index);
    CloseVolumes(true);
    AskForVolume(index, failure);
  }
}

Common::Error MultiFileArchiveReader::ReadVolume(VolumeFile& volume, uint32_t index,
                                                 uint64_t position, void* buffer, uint64_t count,
                                                 uint64_t& done) {
  if (count == 0) return {};
  ri_file& file = *volume.file;
  // From stream to file position: with a volume that starts at 1000 and a data offset of 64,
  // position 1010 is byte 74 of the file.
  file.seek_set(position - volumes_.start(index) + volume.header.data_offset);
  file.read(buffer, count, done);
  // The count of successful reads serves as the clock by which CloseLongestUnread compares
  // volumes.
  if (done != 0) volume.last_read = ++read_count_;
  if (Common::Error error = file.take_error()) return error;
  // The volume table promised more than the file holds.
  return done < count ? Common::Error(Here(), file_errors::kFileCorrupted) : Common::Error();
}

// --- Volumes -------------------------------------------------------------------------------------

WantedVolume MultiFileArchiveReader::Wanted(uint32_t index) const {
  return {archive_id_, index + 1, volumes_.entries()[index].tag};
}

// The reference holds until the entry is erased, which opening another volume can do. Don't keep
// it across such a call.
VolumeFile& MultiFileArchiveReader::OpenVolume(uint32_t index) {
  if (const auto open = open_.find(index); open != open_.end()) return open->second;
  std::optional<VolumeFile> volume;
  if (elsewhere_) volume = elsewhere_->Open(Wanted(index));
  if (!volume) volume = place_.Open(Wanted(index));
  if (!volume) throw Common::Error(Here(), file_errors::kNotFound);
  volume->last_read = read_count_;
  // Comes before the new volume is added, which therefore can't be the one that is closed.
  CloseLongestUnread();
  return open_.emplace(index, std::move(*volume)).first->second;
}

// When there are too many. Those that are written to stay, and so does reserved data, which could
// not be found again by a volume's number.
void MultiFileArchiveReader::CloseLongestUnread() {
  if (open_.size() < kMostOpen) return;
  auto oldest = open_.end();
  for (auto entry = open_.begin(); entry != open_.end(); ++entry) {
    const VolumeFile& volume = entry->second;
    if (volume.writable || volume.header.number == ArchiveNameGenerator::kReservedData) continue;
    if (oldest == open_.end() || volume.last_read < oldest->second.last_read) oldest = entry;
  }
  if (oldest != open_.end()) open_.erase(oldest);
}

void MultiFileArchiveReader::CloseVolumes(bool only_removable) {
  std::erase_if(open_, [&](const auto& entry) {
    const VolumeFile& volume = entry.second;
    // Reserved data could not be found again by a volume's number.
    return volume.header.number != ArchiveNameGenerator::kReservedData &&
           (volume.removable || !only_removable);
  });
}

// Returns when the volume is to be tried again; throws when the owner gives up.
void MultiFileArchiveReader::AskForVolume(uint32_t index, const Common::Error& failure) {
  if (!callback_) throw failure;
  const ArchiveNameGenerator& names = elsewhere_ ? elsewhere_->names() : place_.names();
  const std::u16string expected = names.GenerateName(index + 1);
  ArchiveCallback::Request question{.reason = ArchiveCallback::Reason::kFileNeeded,
                                    .error = failure,
                                    .volume_number = index + 1,
                                    .tag = volumes_.entries()[index].tag,
                                    .archive_id = archive_id_,
                                    .read_count = read_count_,
                                    .file_name = expected};
  if (const Common::Error error = callback_->Ask(std::move(question))) throw error;

  const ArchiveCallback::Request& answer = callback_->request;
  // No new path: the next try looks in the same places again.
  if (answer.file_name.empty() || answer.file_name == expected) return;
  if (!answer.user.empty() || !answer.password.empty()) {
    CredentialsRequest credentials;
    credentials.user = answer.user;
    credentials.password = answer.password;
    credentials.entry = answer.file_name;
    // The credentials must reach root_ before the path is opened from it. control() returns
    // nothing, so its error is fetched afterwards.
    root_->control(credentials);
    ThrowRecorded(*root_);
  }
  // Replaces the place of an earlier answer. OpenVolume looks here first and still falls back to
  // place_.
  elsewhere_.emplace(*root_, answer.file_name);
}

}  // namespace backupmedia
