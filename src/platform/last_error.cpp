/*
 * Keeps one Windows error number per thread and translates between it and Linux errors through two
 * tables. A failing call stores its number directly or hands over an errno value, which the pair
 * table maps to a Windows number. Asking for a message searches the separate texts first and then
 * the same pairs in the other direction. The order of the pairs therefore matters to messages, but
 * not to mapping an errno, as long as each errno is listed once.
 */
#include "platform/last_error.h"

#include <cerrno>
#include <cstring>

namespace platform {
namespace {

thread_local uint32_t last_error = 0;

struct ErrorPair {
  int linux_error;
  uint32_t windows_error;
};

// Where several errno values give one Windows error, the first supplies its text.
constexpr ErrorPair kErrors[] = {
    {ENOENT, ERROR_FILE_NOT_FOUND},
    {ENOTDIR, ERROR_PATH_NOT_FOUND},
    {EMFILE, ERROR_TOO_MANY_OPEN_FILES},
    {ENFILE, ERROR_TOO_MANY_OPEN_FILES},
    {EACCES, ERROR_ACCESS_DENIED},
    {EPERM, ERROR_ACCESS_DENIED},
    {EISDIR, ERROR_ACCESS_DENIED},
    {ETXTBSY, ERROR_SHARING_VIOLATION},
    {EBADF, ERROR_ACCESS_DENIED},  // a file that was not opened for this
    {ENOMEM, ERROR_NOT_ENOUGH_MEMORY},
    {EXDEV, ERROR_NOT_SAME_DEVICE},
    {EROFS, ERROR_WRITE_PROTECT},
    {EWOULDBLOCK, ERROR_LOCK_VIOLATION},
    {EINVAL, ERROR_INVALID_PARAMETER},
    {EOVERFLOW, ERROR_INVALID_PARAMETER},
    {ENOSPC, ERROR_DISK_FULL},
    {EDQUOT, ERROR_DISK_FULL},
    {EFBIG, ERROR_DISK_FULL},
    {ENOTEMPTY, ERROR_DIR_NOT_EMPTY},
    {EEXIST, ERROR_ALREADY_EXISTS},
    {ENAMETOOLONG, ERROR_FILENAME_EXCED_RANGE},
    {EIO, ERROR_IO_DEVICE},
    {ENOMEDIUM, ERROR_NOT_READY},
    {ENXIO, ERROR_NOT_READY},
    {ENETUNREACH, ERROR_NETWORK_UNREACHABLE},
    {EHOSTUNREACH, ERROR_HOST_UNREACHABLE},
    {ETIMEDOUT, ERROR_BAD_NETPATH},
    {ENOTCONN, ERROR_BAD_NETPATH},
    {ESTALE, ERROR_BAD_NETPATH},
    {EOPNOTSUPP, ERROR_INVALID_FUNCTION},
    {ENOLCK, ERROR_INVALID_FUNCTION},  // a network share without a lock service
    {ENOSYS, ERROR_INVALID_FUNCTION},
    {ENOTTY, ERROR_INVALID_FUNCTION},
};

// Errors that no errno value stands for, or none that says it as well.
struct ErrorText {
  uint32_t error;
  std::u16string_view text;
};
// Searched before kErrors, so an entry here wins: ERROR_PATH_NOT_FOUND reads "No such folder" and
// not the text of ENOTDIR.
constexpr ErrorText kTexts[] = {
    {ERROR_PATH_NOT_FOUND, u"No such folder"},
    {ERROR_NO_MORE_FILES, u"No more files"},
    {ERROR_GEN_FAILURE, u"General failure"},
    {ERROR_HANDLE_EOF, u"End of file reached"},
    {ERROR_BAD_NETPATH, u"Network place cannot be reached"},
    {ERROR_INVALID_NAME, u"Invalid name"},
    {ERROR_MOD_NOT_FOUND, u"Shared library cannot be loaded"},
    {ERROR_PROC_NOT_FOUND, u"Function not found in shared library"},
    {ERROR_DIRECTORY, u"Not a directory"},
    {ERROR_TOO_MANY_POSTS, u"Semaphore posted too often"},
};

}  // namespace

uint32_t GetLastError() { return last_error; }

void SetLastError(uint32_t error) { last_error = error; }

void SetLastErrorFromErrno(int error) {
  // An errno that the table lacks, 0 included, still leaves a nonzero error, which the contract
  // for failing functions requires.
  last_error = ERROR_GEN_FAILURE;
  for (const ErrorPair& pair : kErrors) {
    if (pair.linux_error == error) {
      last_error = pair.windows_error;
      return;
    }
  }
}

std::u16string FormatMessageW(uint32_t error) {
  for (const ErrorText& known : kTexts) {
    if (known.error == error) return std::u16string(known.text);
  }
  // The search stops at the first match: ERROR_ACCESS_DENIED takes the text of EACCES, and EPERM,
  // EISDIR and EBADF never supply it.
  for (const ErrorPair& pair : kErrors) {
    if (pair.windows_error != error) continue;
    const char* text = strerrordesc_np(pair.linux_error);  // plain ASCII in every locale
    return text ? std::u16string(text, text + std::strlen(text)) : std::u16string();
  }
  return {};
}

}  // namespace platform
