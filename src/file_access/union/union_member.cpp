#include "file_access/union/union_member.h"

#include "kernel/errors/status.h"
#include "platform/last_error.h"

bool IsMissing(const Common::Error& error) {
  const uint32_t status = Kernel::General::Error::StatusSearch::Run(error);
  return error.Is(file_errors::kNotFound) ||
         HresultToWin32(status) == platform::ERROR_PATH_NOT_FOUND;
}
