// Errors as this driver throws them.
#pragma once

#include "kernel/errors/error.h"
#include "kernel/errors/messages.h"

namespace extfs {

[[noreturn]] inline void Fail(ErrorSiteId site, CodedMessage message) {
  throw Common::Error(site, message);
}

// For structures on the volume that contradict themselves.
inline void RequireSound(bool sound, ErrorSiteId site) {
  if (!sound) Fail(site, file_errors::kFileCorrupted);
}

}  // namespace extfs
