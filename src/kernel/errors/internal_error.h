// A misuse of an interface within the library, thrown as an error like any other: a host never
// ends because of it.
#pragma once

#include <string_view>

#include "kernel/errors/error.h"

// `what` begins with "Internal error: ".
[[noreturn]] void ThrowInternalError(ErrorSiteId site, std::string_view what);
