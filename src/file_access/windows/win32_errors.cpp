/*
 * Builds library errors out of the thread's last Windows error. The number is looked up in one
 * table shared by all callers, which decides the library's code; the caller's own code serves only
 * where the table is silent. The number itself is attached as the cause.
 */
#include "file_access/windows/win32_errors.h"

#include "platform/last_error.h"
#include "platform/network.h"

namespace {

struct Meaning {
  uint32_t error;
  CodedMessage message;
};

// An entry here wins over the code that a caller passes, so adding one changes what callers report
// for that error. Several Windows errors may share a meaning: sharing and lock violations both
// become kLockFailed.
constexpr Meaning kMeanings[] = {
    {platform::ERROR_INVALID_FUNCTION, file_errors::kNotSupported},
    {platform::ERROR_FILE_NOT_FOUND, file_errors::kNotFound},
    {platform::ERROR_ACCESS_DENIED, file_errors::kAccessDenied},
    {platform::ERROR_NOT_ENOUGH_MEMORY, file_errors::kNoMemory},
    {platform::ERROR_NO_MORE_FILES, file_errors::kEndOfFile},
    {platform::ERROR_WRITE_PROTECT, file_errors::kReadOnly},
    {platform::ERROR_NOT_READY, file_errors::kDriveNotReady},
    {platform::ERROR_SHARING_VIOLATION, file_errors::kLockFailed},
    {platform::ERROR_LOCK_VIOLATION, file_errors::kLockFailed},
    {platform::ERROR_HANDLE_EOF, file_errors::kEndOfFile},
    {platform::ERROR_HANDLE_DISK_FULL, file_errors::kDiskFull},
    {platform::ERROR_BAD_NETPATH, file_errors::kNetworkDisconnected},
    {platform::ERROR_BAD_NET_NAME, file_errors::kNetworkDisconnected},
    {platform::ERROR_DISK_FULL, file_errors::kDiskFull},
    {platform::ERROR_INVALID_NAME, file_errors::kRenameFailed},
    {platform::ERROR_ALREADY_EXISTS, file_errors::kAlreadyExists},
    {platform::ERROR_UNRECOGNIZED_VOLUME, file_errors::kNotSupported},
    {platform::ERROR_NO_NET_OR_BAD_PATH, file_errors::kNetworkDisconnected},
    {platform::ERROR_SESSION_CREDENTIAL_CONFLICT, file_errors::kAccessDenied},
    {platform::ERROR_CANCELLED, file_errors::kCanceled},
    {platform::ERROR_NETWORK_UNREACHABLE, file_errors::kNetworkDisconnected},
    {platform::ERROR_HOST_UNREACHABLE, file_errors::kNetworkDisconnected},
    {platform::ERROR_LOGON_FAILURE, file_errors::kAccessDenied},
};

// A failure whose cause went unrecorded is still a failure.
uint32_t LastFailure() {
  const uint32_t error = platform::GetLastError();
  // ERROR_GEN_FAILURE has no entry in the table, so such a failure gets the caller's own code.
  return error ? error : platform::ERROR_GEN_FAILURE;
}

}  // namespace

CodedMessage Win32ErrorToCode(uint32_t error, CodedMessage otherwise) {
  for (const Meaning& meaning : kMeanings) {
    if (meaning.error == error) return meaning.message;
  }
  return otherwise;
}

Common::Error Win32ErrorToError(ErrorSiteId site, const char* function, CodedMessage otherwise) {
  // Read once and before anything else: code and cause then come from the same number, and
  // building the error cannot disturb it.
  const uint32_t cause = LastFailure();
  Common::Error error(site, Win32ErrorToCode(cause, otherwise), {{"function", function}});
  // Keeps what the coarser code loses, such as which of the two violations stood behind
  // kLockFailed.
  error.AddWin32Status(static_cast<int32_t>(cause));
  return error;
}

Common::Error Win32ErrorToErrorV(ErrorSiteId site, const char* function, std::u16string_view path,
                                 CodedMessage otherwise) {
  // Taken first here too, before the path is put into the error.
  const uint32_t cause = LastFailure();
  Common::Error error(site, Win32ErrorToCode(cause, otherwise),
                      {{"function", function}, {"path", path}});
  error.AddWin32Status(static_cast<int32_t>(cause));
  return error;
}
