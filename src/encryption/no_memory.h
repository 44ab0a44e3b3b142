// The border between code that throws std::bad_alloc and operations that answer errors.
#pragma once

#include <new>

#include "kernel/errors/error.h"

// What `operation` answers, or "not enough memory".
template <typename Operation>
Common::Error ReportNoMemory(const Operation& operation) {
  try {
    return operation();
  } catch (const std::bad_alloc&) {
    return Common::Error(Here(), file_errors::kNoMemory);
  }
}
