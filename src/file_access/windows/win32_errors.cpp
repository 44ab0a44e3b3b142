#include "file_access/windows/win32_errors.h"

#include "platform/last_error.h"

namespace {

struct Meaning {
  uint32_t error;
  CodedMessage message;
};

constexpr Meaning kMeanings[] = {
    {1, file_errors::kNotSupported},            // invalid function
    {2, file_errors::kNotFound},                // file not found
    {5, file_errors::kAccessDenied},            // access denied
    {8, file_errors::kNoMemory},                // not enough memory
    {18, file_errors::kEndOfFile},              // no more files
    {19, file_errors::kReadOnly},               // write protected
    {21, file_errors::kDriveNotReady},          // not ready
    {32, file_errors::kLockFailed},             // sharing violation
    {33, file_errors::kLockFailed},             // lock violation
    {38, file_errors::kEndOfFile},              // end of file
    {39, file_errors::kDiskFull},               // disk full, as older calls say it
    {53, file_errors::kNetworkDisconnected},    // network path not found
    {67, file_errors::kNetworkDisconnected},    // network name not found
    {112, file_errors::kDiskFull},              // disk full
    {123, file_errors::kRenameFailed},          // invalid name
    {183, file_errors::kAlreadyExists},         // already exists
    {1005, file_errors::kNotSupported},         // unrecognised volume
    {1203, file_errors::kNetworkDisconnected},  // no network provider took the path
    {1219, file_errors::kAccessDenied},         // connected with other credentials
    {1223, file_errors::kCanceled},             // cancelled by the user
    {1231, file_errors::kNetworkDisconnected},  // network unreachable
    {1232, file_errors::kNetworkDisconnected},  // host unreachable
    {1326, file_errors::kAccessDenied},         // wrong user or password
};

// A failure whose cause went unrecorded is still a failure.
uint32_t LastFailure() {
  const uint32_t error = platform::GetLastError();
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
  const uint32_t cause = LastFailure();
  Common::Error error(site, Win32ErrorToCode(cause, otherwise), {{"function", function}});
  error.AddWin32Status(static_cast<int32_t>(cause));
  return error;
}

Common::Error Win32ErrorToErrorV(ErrorSiteId site, const char* function, std::u16string_view path,
                                 CodedMessage otherwise) {
  const uint32_t cause = LastFailure();
  Common::Error error(site, Win32ErrorToCode(cause, otherwise),
                      {{"function", function}, {"path", path}});
  error.AddWin32Status(static_cast<int32_t>(cause));
  return error;
}
