#include "kernel/errors/internal_error.h"

void ThrowInternalError(ErrorSiteId site, std::string_view what) {
  throw Common::Error(site, kInternalError, what);
}
