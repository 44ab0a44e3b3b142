// Turns a failed call of the operating system into an error of the library.
//
//   if (!platform::FlushFileBuffers(*handle_)) {
//     set_error(Win32ErrorToError(Here(), "FlushFileBuffers", file_errors::kWriteFailed));
//   }
//
// The error says what the failure means to the library, names the call in its field "function" and
// has the system's own error as its cause, never a status that means success.
#pragma once

#include <cstdint>
#include <string_view>

#include "kernel/errors/error.h"

// What a Windows error means to the library; `otherwise` for those without a meaning of their own.
CodedMessage Win32ErrorToCode(uint32_t error, CodedMessage otherwise);

// These read the thread's last error, so nothing may come between the failed call and them.
Common::Error Win32ErrorToError(ErrorSiteId site, const char* function, CodedMessage otherwise);
// Also carries the path that the call worked on, in the field "path".
Common::Error Win32ErrorToErrorV(ErrorSiteId site, const char* function, std::u16string_view path,
                                 CodedMessage otherwise);
