/*
 * Opens a container, picks the valid header copy and reads blocks, with retries that the owner can
 * allow. Open must come first: it records the volume's identity and the header against which each
 * later reopening is compared. Failures of the file system travel as FileFailure, which Read
 * catches, drops the file for and may put to the owner; damage and a changed container are plain
 * Common::Error and end the read at once. After a granted retry, EnsureOpen opens the file again
 * and Read goes on behind the bytes it already has.
 */
#include "archive_media/container/container_file.h"

#include <bit>
#include <limits>
#include <utility>

namespace backupmedia {

namespace {

constexpr uint32_t kSmallestBlock = 512;
constexpr uint32_t kLargestBlock = 65536;
constexpr uint64_t kFileLimit = std::numeric_limits<int64_t>::max();

Common::Error Corrupted(ErrorSiteId site) {
  return Common::Error(site, file_errors::kFileCorrupted);
}

// The data offset has to be a power of two from 512 to 65536, so 4096 passes while 6144 does not.
bool IsContainer(const VolumeHeader& header) {
  return header.magic == VolumeHeader::kMagic && header.size == VolumeHeader::kSize &&
         header.is_container() && header.number == 1 && std::has_single_bit(header.data_offset) &&
         header.data_offset >= kSmallestBlock && header.data_offset <= kLargestBlock &&
         !CheckVolumeHeader(header);
}

}  // namespace

ContainerFile::ContainerFile(std::unique_ptr<ri_dir> folder, std::u16string name,
                             std::unique_ptr<ArchiveCallback> callback, bool exclusive)
    : folder_(std::move(folder)),
      name_(std::move(name)),
      exclusive_(exclusive),
      callback_(std::move(callback)) {}

// The members change only after the whole header has loaded. Failures go straight to the caller
// here, without a question to the owner.
std::vector<uint8_t> ContainerFile::Open() {
  std::unique_ptr<ri_file> file = OpenFile();
  LoadedHeader loaded = LoadHeader(*file);
  header_ = loaded.header;
  in_first_copy_ = loaded.in_first_copy;
  file_ = std::move(file);
  return std::move(loaded.block);
}

void ContainerFile::Read(uint64_t block, uint64_t offset, std::span<uint8_t> bytes,
                         uint64_t& done) {
  uint64_t position = PositionOf(block, offset);
  while (true) {
    uint64_t part = 0;
    // Bytes that came before a failure are kept. If 8192 were asked for and 3000 arrived, the next
    // try asks for 5192 from 3000 further on.
    try {
      EnsureOpen();
      file_->seek_set(position);
      file_->read(bytes.data(), bytes.size(), part);
      done += part;
      if (part > 0) ++read_count_;
      ThrowFileError(*file_);
      // The file ended early without an error of its own. This is no FileFailure, so it leaves the
      // loop unasked.
      if (part < bytes.size()) throw Corrupted(Here());
      return;
    } catch (const FileFailure& failure) {
      // Dropping the file makes EnsureOpen open and check it anew on the next try.
      file_.reset();
      if (!retry_reads_) throw Common::Error(failure);
      // Returns only when the owner wants another try; otherwise it throws out of the loop.
      AskOwner(failure, false);
    }
    position += part;
    bytes = bytes.subspan(part);
  }
}

// Pages of the block maps come through here, so they get the same retries as data.
void ContainerFile::ReadBlock(uint64_t block, std::span<uint8_t> page) {
  uint64_t done = 0;
  Read(block, 0, page, done);
}

void ContainerFile::ThrowFileError(file_object& file) {
  if (file.has_error()) throw FileFailure(file.take_error());
}

uint64_t ContainerFile::PositionOf(uint64_t block, uint64_t offset) const {
  // With this bound the whole block, up to its last byte, lies within the file limit.
  if (block >= kFileLimit / block_size()) throw Corrupted(Here());
  return block * block_size() + offset;
}

std::unique_ptr<ri_file> ContainerFile::OpenFile() {
  std::unique_ptr<ri_file> file(folder_->open_file(name_, !exclusive_));
  if (!file) throw FileFailure(folder_->take_error());
  if (exclusive_) {
    // The system lets a reader in beside a writer who shares the file.
    if (Common::Error error = LockWhereSupported(*file, kWriterLock, 1, false)) {
      throw FileFailure(std::move(error));
    }
  } else {
    file->lock_shared(kReaderLock, 1, false);
  }
  // Catches a failed shared lock too, which the file object keeps as its error.
  ThrowFileError(*file);
  return file;
}

void ContainerFile::CheckReopened(const LoadedHeader& loaded) {
  // After a reset, blocks that the maps in memory lead to can hold other data.
  if (loaded.header.reset_count != header_.reset_count) {
    throw Common::Error(Here(), file_errors::kLockFailed);
  }
}

void ContainerFile::EnsureOpen() {
  if (file_) return;
  std::unique_ptr<ri_file> file = OpenFile();
  // The check comes before the file is adopted, so a refused file leaves `file_` null and the next
  // read checks again. `header_` keeps its first state, since the maps in memory were built from
  // that.
  CheckReopened(LoadHeader(*file));
  file_ = std::move(file);
}

void ContainerFile::AskOwner(const Common::Error& failure, bool writing) {
  // Without an owner to ask, the failure is final.
  if (!callback_) throw Common::Error(failure);
  ArchiveCallback::Request question;
  question.writing = writing;
  question.reason = ArchiveCallback::Reason::kFileNeeded;
  question.error = failure;
  question.volume_number = 1;
  question.tag = volume_.tag;
  question.archive_id = volume_.archive_id;
  question.read_count = read_count_;
  question.write_count = write_count_;
  if (Common::Error error = callback_->Ask(std::move(question))) throw error;
}

void ContainerFile::ReadAt(ri_file& file, uint64_t position, std::span<uint8_t> bytes) {
  uint64_t done = 0;
  file.seek_set(position);
  file.read(bytes.data(), bytes.size(), done);
  ThrowFileError(file);
  // A short read counts as damage, whereas an error reported by the file stays a FileFailure.
  if (done < bytes.size()) throw Corrupted(Here());
}

// The first opening learns which container this is; a later one must find the same.
void ContainerFile::LoadVolume(ri_file& file) {
  std::array<uint8_t, VolumeHeader::kSize> bytes;
  ReadAt(file, 0, bytes);
  const VolumeHeader volume = ParseVolumeHeader(bytes);
  if (!IsContainer(volume)) throw Corrupted(Here());
  // A magic of zero means that no volume has been accepted yet, as IsContainer demands the right
  // one.
  const bool known = volume_.magic != 0;
  if (known && (volume.data_offset != volume_.data_offset ||
                volume.archive_id != volume_.archive_id || volume.tag != volume_.tag)) {
    throw Common::Error(Here(), file_errors::kLockFailed);
  }
  volume_ = volume;
}

// The header is stored twice, in blocks 1 and 2; with blocks of 4096 that is bytes 4096 to 12287.
// One damaged copy is tolerated as long as the other parses.
ContainerFile::LoadedHeader ContainerFile::LoadHeader(ri_file& file) {
  LoadVolume(file);
  const uint32_t size = block_size();
  std::vector<uint8_t> copies(2 * size);
  // Covers both copies during the read, to keep out a writer that locks the same range while
  // changing them. An exclusive opening needs no such lock.
  if (!exclusive_) file.lock_shared(size, copies.size(), true);
  ReadAt(file, size, copies);
  if (!exclusive_) file.unlock(size, copies.size());
  ThrowFileError(file);

  const auto first = ParseHeaderBlock(std::span(copies).first(size));
  const auto second = ParseHeaderBlock(std::span(copies).last(size));
  // The higher sequence wins. With 7 in the first copy and 8 in the second, the second counts; if
  // the second does not parse, the first does. A tie goes to the first.
  const bool second_counts = second && (!first || second->sequence > first->sequence);
  if (!first && !second) throw Corrupted(Here());

  LoadedHeader loaded{second_counts ? *second : *first, {}, !second_counts};
  if (loaded.header.logical_size > kFileLimit) throw Corrupted(Here());
  // Leaves just the chosen copy, so that the block handed on has the size of one block either way.
  if (second_counts) {
    copies.erase(copies.begin(), copies.begin() + size);
  } else {
    copies.resize(size);
  }
  loaded.block = std::move(copies);
  return loaded;
}

}  // namespace backupmedia
