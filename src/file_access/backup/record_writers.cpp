/*
 * Writes a record into an open file, as backup data or as plain content, and compares a record
 * with the backup data of an existing entry. Both writers run through ForEachPiece, which reads,
 * hands over and reports progress piece by piece, and differ in the function they pass to it. The
 * record is consumed from where it stands.
 */
#include "file_access/backup/record_writers.h"

#include <cstring>
#include <vector>

#include "file_access/backup/file_handle.h"
#include "file_access/windows/win32_errors.h"
#include "platform/last_error.h"

namespace {

constexpr size_t kPieceSize = 65536;

// Hands a record to `write` in pieces.
template <typename Write>
Common::Error ForEachPiece(i_file& record, BackupContext& context, Write write) {
  const auto buffer = std::make_unique_for_overwrite<uint8_t[]>(kPieceSize);
  // A piece shorter than the buffer ends the loop: 150000 bytes come as 65536, 65536 and 18928,
  // with no fourth read. After an exact multiple, a read of zero bytes ends it.
  for (uint64_t size = kPieceSize; size == kPieceSize;) {
    record.read(buffer.get(), kPieceSize, size);
    Common::Error error = record.take_error();
    // Bytes that arrive together with the end-of-file error are still written before the loop
    // stops.
    const bool ended = error.Is(file_errors::kEndOfFile);
    if (error && !ended) return context.MakeError(Here(), std::move(error));
    if (size == 0) break;
    if (Common::Error failure = write(buffer.get(), size)) return failure;
    if (!context.chunk(size)) return Common::Error(Here(), file_errors::kCanceled);
    if (ended) break;
  }
  return {};
}

}  // namespace

Common::Error BackupWriteFromStream(platform::BackupCalls& calls, platform::File& file,
                                    i_file& record, BackupContext& context) {
  const auto fail = [&] {
    return context.MakeError(Here(),
                             Win32ErrorToError(Here(), "BackupWrite", file_errors::kWriteFailed));
  };
  const auto writer = calls.BackupWrite(file, context.path());
  bool wrote = false;
  bool skips_rest = false;
  Common::Error error = ForEachPiece(record, context, [&](const uint8_t* bytes, uint64_t size) {
    // A write may take only part of the piece. After a skip the record is still read to its end,
    // but nothing more is written.
    while (size > 0 && !skips_rest) {
      uint64_t done = 0;
      if (writer->Write(bytes, static_cast<uint32_t>(size), done)) {
        bytes += done;
        size -= done;
        wrote = true;
        continue;
      }
      // Path not found is taken for a refused named stream only once something was written; before
      // that it is an ordinary failure. The last error has to be read before other calls can
      // change it.
      const bool is_named_stream =
          wrote && platform::GetLastError() == platform::ERROR_PATH_NOT_FOUND;
      if (!is_named_stream) return fail();
      const auto answer =
          context.Ask(Common::Error(Here(), file_errors::kAlternateStreamNotSupported));
      // A retry sends the same bytes again, as the failed write did not advance them.
      if (answer == backup_handler::answer::skip) {
        skips_rest = true;
      } else if (answer != backup_handler::answer::retry) {
        return Common::Error(Here(), file_errors::kCanceled);
      }
    }
    return Common::Error();
  });
  if (error || skips_rest) return error;
  return writer->Finish() ? Common::Error() : fail();
}

Common::Error WriteStreamToFile(platform::File& file, i_file& record, BackupContext& context) {
  return ForEachPiece(record, context, [&](const uint8_t* bytes, uint64_t size) {
    uint64_t done = 0;
    if (platform::WriteFile(file, bytes, size, done)) return Common::Error();
    return context.MakeError(Here(),
                             Win32ErrorToError(Here(), "WriteFile", file_errors::kWriteFailed));
  });
}

// A failure to open or read counts as different. Both sides are read in equal pieces, so 70000
// bytes against 65536 differ in the second round, with 4464 to 0.
bool HoldsSameBackupData(platform::BackupCalls& calls, i_file& record,
                         const BackupContext& context) {
  FileHandle file(calls, context.path());
  if (!file.open(platform::GENERIC_READ, platform::FILE_SHARE_ALL,
                 platform::Disposition::kOpenExisting,
                 platform::FILE_FLAG_BACKUP_SEMANTICS | platform::FILE_FLAG_OPEN_REPARSE_POINT)) {
    return false;
  }
  const auto reader = calls.BackupRead(*file);
  if (!reader) return false;
  std::vector<uint8_t> existing(kPieceSize), recorded(kPieceSize);
  for (;;) {
    uint64_t existing_size = 0, recorded_size = 0;
    if (!reader->Read(existing.data(), kPieceSize, existing_size)) return false;
    record.read(recorded.data(), kPieceSize, recorded_size);
    if (record.has_error() && !record.take_error().Is(file_errors::kEndOfFile)) {
      return false;
    }
    if (existing_size != recorded_size) return false;
    if (existing_size == 0) return true;
    if (std::memcmp(existing.data(), recorded.data(), existing_size) != 0) return false;
  }
}
