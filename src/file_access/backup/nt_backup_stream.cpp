/*
 * Forwards reads and seeks to the backup reader and adds up the bytes passed, so that position_ is
 * the distance from the start.
 */
#include "file_access/backup/nt_backup_stream.h"

#include <algorithm>

#include "file_access/windows/win32_errors.h"

void NTBackupStream::read(void* buffer, uint64_t count, uint64_t& done) {
  done = 0;
  if (has_error()) return;
  // The reader is given a 32-bit size, so a larger request is served in part, with `done` telling
  // how much.
  const auto size = static_cast<uint32_t>(std::min<uint64_t>(count, UINT32_MAX));
  if (!reader_.Read(buffer, size, done)) {
    set_error(context_.MakeError(
        Here(), Win32ErrorToError(Here(), "BackupRead", file_errors::kReadFailed)));
  }
  position_ += done;
}

uint64_t NTBackupStream::seek_cur(int64_t delta) {
  if (has_error()) return position_;
  if (delta < 0) return Refuse();
  uint64_t skipped = 0;
  if (!reader_.Seek(static_cast<uint64_t>(delta), skipped)) {
    set_error(context_.MakeError(
        Here(), Win32ErrorToError(Here(), "BackupSeek", file_errors::kSeekFailed)));
  }
  // What was skipped counts even when the seek failed.
  position_ += skipped;
  return position_;
}

uint64_t NTBackupStream::Refuse() {
  set_error(Common::Error(Here(), file_errors::kNotSupported));
  return position_;
}
