#include "kernel/errors/last_error.h"

#include "platform/last_error.h"

Common::Error MakeLastError(ErrorSiteId site, uint32_t code) noexcept {
  const uint32_t status = platform::GetLastError();
  Common::Error error(site, code);
  error.AddWin32Status(static_cast<int32_t>(status));
  return error;
}
