// The border between the inside of archive media, which throws, and its streams and factories,
// which hand errors over.
#pragma once

#include <new>
#include <utility>

#include "file_access/file_object.h"

namespace backupmedia {

// What `steps` throws; empty when it throws nothing.
template <typename Steps>
Common::Error CatchFailure(const Steps& steps) {
  try {
    steps();
    return {};
  } catch (const Common::Error& error) {
    return error;
  } catch (const std::bad_alloc&) {
    return Common::Error(Here(), file_errors::kNoMemory);
  }
}

// Runs an operation of `object` and records there what it throws. Does nothing while an error is
// recorded.
template <typename Steps>
void RecordFailure(file_object& object, const Steps& steps) {
  if (object.has_error()) return;
  if (Common::Error error = CatchFailure(steps)) object.set_error(std::move(error));
}

}  // namespace backupmedia
