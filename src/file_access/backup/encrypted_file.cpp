/*
 * Moves raw encrypted bytes between the system and a record through callbacks that the system
 * drives. Export copies each chunk into a part of the record, import fills the system's buffer
 * from it, and either callback ends the transfer early by returning kStop. The reason stays in the
 * record's error or in `cancelled`, and Outcome turns these and the call's result into one error.
 */
#include "file_access/backup/encrypted_file.h"

#include <cstring>

#include "file_access/windows/win32_errors.h"
#include "platform/last_error.h"

namespace {

using platform::BackupCalls;

// Its value does not reach the caller, since Outcome looks at the record and at `cancelled` before
// the result.
constexpr uint32_t kStop = 0x80004005;
constexpr auto kHints = BackupContext::kEncryptedFileCall;

std::unique_ptr<platform::EncryptedFile> Open(BackupCalls& calls, BackupContext& context,
                                              uint32_t flags, Common::Error& error) {
  auto file = calls.OpenEncryptedFileRawW(context.path(), flags);
  if (!file) {
    error = context.MakeError(Here(),
                              Win32ErrorToErrorV(Here(), "OpenEncryptedFileRawW", context.path(),
                                                 file_errors::kOpenFailed),
                              kHints);
  }
  return file;
}

// What ended a copy: the record's own failure before the system's, which only tells that it was
// stopped.
Common::Error Outcome(const BackupContext& context, uint32_t result, const char* function,
                      bool cancelled, file_object& record) {
  if (record.has_error()) return context.MakeError(Here(), record.take_error(), kHints);
  if (cancelled) return Common::Error(Here(), file_errors::kCanceled);
  if (result == 0) return {};
  // The raw calls return their code, while Win32ErrorToError is given none, so it goes into the
  // last error first.
  platform::SetLastError(result);
  return context.MakeError(Here(), Win32ErrorToError(Here(), function, file_errors::kReadFailed),
                           kHints);
}

}  // namespace

Common::Error ExportEncryptedFile(BackupCalls& calls, BackupContext& context, bool is_folder,
                                  file_backup_stream& record) {
  Common::Error error;
  const auto file = Open(calls, context, is_folder ? BackupCalls::CREATE_FOR_DIR : 0, error);
  if (!file) return error;
  bool cancelled = false;
  const uint32_t result = file->Read([&](std::span<const uint8_t> data) {
    auto part = record.create(data.size());
    if (!part) {
      // Left in the record so that Outcome reports the lack of memory and not the stop.
      record.set_error(Common::Error(Here(), file_errors::kNoMemory));
      return kStop;
    }
    // An empty span may have a null pointer, which memcpy must not get.
    if (!data.empty()) std::memcpy(part->data(), data.data(), data.size());
    record.put(std::move(part));
    cancelled = !record.has_error() && !context.chunk(data.size());
    return cancelled || record.has_error() ? kStop : 0;
  });
  return Outcome(context, result, "ReadEncryptedFileRaw", cancelled, record);
}

Common::Error ImportEncryptedFile(BackupCalls& calls, BackupContext& context, bool is_folder,
                                  i_file& record) {
  Common::Error error;
  const uint32_t flags =
      BackupCalls::CREATE_FOR_IMPORT | (is_folder ? BackupCalls::CREATE_FOR_DIR : 0);
  const auto file = Open(calls, context, flags, error);
  if (!file) return error;
  bool cancelled = false;
  const uint32_t result = file->Write([&](uint8_t* data, uint32_t& length) {
    uint64_t done = 0;
    record.read(data, length, done);
    // Comes in as the room in the buffer and goes out as the bytes put there; zero tells the
    // system that the import is complete.
    length = static_cast<uint32_t>(done);
    cancelled = !record.has_error() && !context.chunk(done);
    return cancelled || record.has_error() ? kStop : 0;
  });
  return Outcome(context, result, "WriteEncryptedFileRaw", cancelled, record);
}
