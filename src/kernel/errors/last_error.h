// The calling thread's last system error as an error of the library.
#pragma once

#include <cstdint>

#include "kernel/errors/error.h"

// An error with this code, whose cause is the status of the platform call that just failed.
Common::Error MakeLastError(ErrorSiteId site, uint32_t code) noexcept;
