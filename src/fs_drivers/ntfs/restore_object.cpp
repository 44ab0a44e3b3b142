/*
 * Applies backup records to a file or folder as they arrive, in pieces that may be cut anywhere.
 * Attributes and times are gathered until whole and then applied. Backup data is a run of streams,
 * and state_ leads each through header, name and content before the next header. File contents are
 * written as they come, while security and reparse data are gathered and applied by EndStream. All
 * gathering shares collected_, so every step has to empty it before the next begins, and EndRecord
 * checks that nothing is left over.
 */
#include "fs_drivers/ntfs/restore_object.h"

#include <algorithm>
#include <cstring>

#include "fs_drivers/failure.h"
#include "fs_drivers/ntfs/ntfs_driver.h"
#include "fs_drivers/ntfs/reparse_point.h"
#include "kernel/times.h"

namespace ntfs {

namespace {

using platform::BackupStream;
using platform::BackupStreamId;

// Equals the largest descriptor that SecureFile::GetSecurityId takes, a chunk less two headers of
// 20 bytes.
constexpr uint64_t kLargestDescriptor = 0x40000 - 40;
constexpr size_t kLargestName = 2 * (255 + 7);  // ":" and ":$DATA" around the attribute's
constexpr uint64_t kSmallestReparsePoint = 8;
constexpr size_t kOffsetSize = 8;  // in front of a sparse block

// From ":name:$DATA"; no name is that of the main data.
std::u16string AttributeName(std::u16string_view stream) {
  constexpr std::u16string_view kType = u":$DATA";
  if (stream.empty()) return {};
  // The next colon after the first must be the one of ":$DATA", so a name cannot contain a colon.
  // For ":name:$DATA", 11 characters, it is found at 11 - 6 = 5, and the 4 characters from 1 on
  // are the name.
  if (stream.size() < 1 + kType.size() || stream[0] != u':' || !stream.ends_with(kType) ||
      stream.find(u':', 1) != stream.size() - kType.size()) {
    Fail(Here(), file_errors::kFileCorrupted);
  }
  return std::u16string(stream.substr(1, stream.size() - 1 - kType.size()));
}

std::optional<uint64_t> TimeAt(const uint8_t* bytes) {
  const auto time = LoadLe<int64_t>(bytes);
  return time == 0 ? std::nullopt : std::optional<uint64_t>(UnixMsToFileTime(time));
}

}  // namespace

RestoreObject::RestoreObject(NTFSFileObject file, uint32_t flags)
    : file_(std::move(file)), flags_(flags) {
  // file_ is an object of this class's own, so it is told here as well.
  if (!(flags & RestoreRequest::kNoTimes)) file_.StopMaintainingTimes();
}

bool RestoreObject::Collect(std::span<const uint8_t>& piece, uint64_t size) {
  // `size` must not be below what is already collected, or the subtraction wraps. With 3 of 4
  // bytes collected, a piece of 5 gives up one and keeps 4 for the caller. A size of 0 succeeds at
  // once, which lets streams without a name pass.
  const size_t count = std::min<uint64_t>(piece.size(), size - collected_.size());
  collected_.insert(collected_.end(), piece.begin(), piece.begin() + count);
  piece = piece.subspan(count);
  return collected_.size() == size;
}

void RestoreObject::Write(backup_record_kind record, std::span<const uint8_t> piece) {
  switch (record) {
    case backup_record_kind::attributes:
      RequireSound(!piece.empty(), Here());
      if (Collect(piece, 4)) {
        file_.TouchTimes(LoadLe<uint32_t>(collected_.data()));
        collected_.clear();
      }
      break;
    case backup_record_kind::times:
      RequireSound(!piece.empty(), Here());
      if (Collect(piece, 16)) {
        if (!(flags_ & RestoreRequest::kNoTimes)) {
          // The modification time comes first in the record and the creation time 8 bytes later; a
          // zero in either becomes nullopt.
          file_.ApplyTimes({.creation_time = TimeAt(&collected_[8]),
                            .modification_time = TimeAt(&collected_[0]),
                            .access_time = 0});
        }
        // Emptied even when the times are not wanted, since EndRecord would otherwise take them
        // for an unfinished record.
        collected_.clear();
      }
      break;
    case backup_record_kind::backup_data:
      WriteBackupData(piece);
      break;
    case backup_record_kind::encrypted_data:
      Fail(Here(), file_errors::kDecipherFailed);
    case backup_record_kind::plain_data:
      if (file_.record().is_directory()) break;
      file_.record()
          .Require(AttributeType::kData)
          .WriteAll(piece.data(), plain_position_, piece.size());
      // Not reset at the end of a record, so a further record of plain data continues where the
      // last one stopped.
      plain_position_ += piece.size();
      break;
    default:  // of other file systems
      break;
  }
}

void RestoreObject::EndRecord() {
  // Bytes left over mean a value or header that was cut off; another state means a stream that
  // ended early.
  RequireSound(collected_.empty() && state_ == State::kHeader, Here());
}

// --- Streams ------------------------------------------------------------------------------------

void RestoreObject::WriteBackupData(std::span<const uint8_t> piece) {
  while (!piece.empty()) {
    if (state_ == State::kHeader) {
      if (!Collect(piece, BackupStreamId::kSize)) return;
      stream_ = BackupStreamId::FromBytes(std::span<const uint8_t, BackupStreamId::kSize>(
          collected_.data(), BackupStreamId::kSize));
      collected_.clear();
      // Checked before any of the name is gathered, so that a damaged size cannot make collected_
      // grow.
      RequireSound(stream_.name_size <= kLargestName, Here());
      state_ = State::kName;
    }
    // The steps follow in one turn, with no test for an empty piece between them. A stream without
    // content is thus begun and ended even when its header or name takes the last bytes of the
    // piece; otherwise it would remain open and EndRecord would fail.
    if (state_ == State::kName) {
      if (!Collect(piece, stream_.name_size)) return;
      BeginStream();
    }
    WriteStream(piece);
    if (remaining_ == 0) EndStream();
  }
}

void RestoreObject::BeginStream() {
  std::u16string name(collected_.size() / 2, u'\0');
  std::memcpy(name.data(), collected_.data(), 2 * name.size());
  collected_.clear();
  state_ = State::kData;
  remaining_ = stream_.size;
  position_ = 0;
  switch (stream_.id) {
    case BackupStream::data:
    case BackupStream::alternate_data:
      attribute_ = AttributeName(name);
      // Created before any content arrives, so that an empty stream exists after the restore too.
      file_.driver().Change([&] { file_.record().OpenOrCreate(AttributeType::kData, attribute_); });
      break;
    case BackupStream::sparse_block:
      attribute_ = AttributeName(name);
      RequireSound(stream_.size >= kOffsetSize, Here());
      break;
    case BackupStream::security:
      RequireSound(stream_.size <= kLargestDescriptor, Here());
      break;
    case BackupStream::reparse_data:
      // Reparse data is held in memory until the stream ends, so its size is bounded before the
      // first byte is taken.
      if (stream_.size < kSmallestReparsePoint || stream_.size > kLargestReparsePoint) {
        Fail(Here(), file_errors::kFileCorrupted);
      }
      break;
    default:
      break;
  }
}

void RestoreObject::WriteStream(std::span<const uint8_t>& piece) {
  // Takes no more than belongs to this stream; the rest stays in `piece` for the next header.
  const std::span<const uint8_t> bytes = piece.first(std::min<uint64_t>(piece.size(), remaining_));
  piece = piece.subspan(bytes.size());
  remaining_ -= bytes.size();
  std::span<const uint8_t> rest = bytes;
  switch (stream_.id) {
    case BackupStream::data:
    case BackupStream::alternate_data:
      return WriteData(bytes);
    case BackupStream::sparse_block:
      // The first 8 bytes give the place in the attribute and may themselves come in pieces. They
      // stay in collected_ until EndStream, so later pieces go straight to WriteData. A block of
      // 20 bytes thus writes 12.
      if (collected_.size() < kOffsetSize) {
        if (!Collect(rest, kOffsetSize)) return;
        position_ = LoadLe<uint64_t>(collected_.data());
      }
      return WriteData(rest);
    case BackupStream::security:
    case BackupStream::reparse_data:
      collected_.insert(collected_.end(), bytes.begin(), bytes.end());
      return;
    default:  // has no place here
      return;
  }
}

void RestoreObject::WriteData(std::span<const uint8_t> bytes) {
  Stream& data = file_.record().OpenOrCreate(AttributeType::kData, attribute_);
  if (data.Write(bytes.data(), position_, bytes.size(), Stream::Path::kDirect) < bytes.size()) {
    Fail(Here(), file_errors::kDiskFull);
  }
  position_ += bytes.size();
}

void RestoreObject::EndStream() {
  // Data of a kind that is switched off was gathered all the same and is dropped below.
  if (stream_.id == BackupStream::security && !(flags_ & RestoreRequest::kNoSecurity)) {
    file_.SetSecurity(collected_);
  } else if (stream_.id == BackupStream::reparse_data && file_.driver().GetReparsePoints()) {
    file_.SetReparsePoint(collected_);
  } else if (stream_.id == BackupStream::sparse_block) {
    // An empty block at the end says how long the file is.
    Stream& data = file_.record().OpenOrCreate(AttributeType::kData, attribute_);
    // Only ever lengthens the file. A block of just the offset 0x10000 makes a shorter file 65536
    // bytes long; after a block with content, position_ is the end of that content.
    if (data.GetSize() < position_) data.SetSize(position_);
  }
  collected_.clear();
  state_ = State::kHeader;
}

}  // namespace ntfs
