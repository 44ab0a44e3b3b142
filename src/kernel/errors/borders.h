// The borders between the library's two styles of failing: code that throws, and interfaces that
// answer an error or record it on an object.
#pragma once

#include <new>
#include <stdexcept>
#include <type_traits>
#include <utility>

#include "kernel/errors/error.h"

// Runs `steps` and turns exhausted memory into an error of the library, which is thrown.
template <typename NoMemory, typename Steps>
auto ThrowNoMemoryAs(Steps&& steps) -> decltype(steps()) {
  try {
    return steps();
  } catch (const std::bad_alloc&) {
    throw NoMemory(Here());
  } catch (const std::length_error&) {
    throw NoMemory(Here());
  }
}

// What `steps` throws, or else the error that they answer; empty when they do neither.
template <typename Steps>
Common::Error AnswerErrors(Steps&& steps,
                           CodedMessage no_memory = file_errors::kNoMemory) noexcept {
  try {
    if constexpr (std::is_same_v<decltype(steps()), Common::Error>) {
      return steps();
    } else {
      steps();
      return {};
    }
  } catch (const Common::Error& error) {
    return error;
  } catch (const std::bad_alloc&) {
    return Common::Error(Here(), no_memory);
  } catch (const std::length_error&) {
    return Common::Error(Here(), no_memory);
  } catch (...) {
    return Common::Error(Here(), kInternalError, "Internal error: unexpected exception");
  }
}

// Throws the error that is recorded on a stream or folder, if any. The object is usable again then.
template <typename Object>
void ThrowRecorded(Object& object) {
  if (const Common::Error error = object.take_error()) throw error;
}

// Runs an operation of `object`, a stream or a folder, and records there what it throws. Does
// nothing while an error is recorded.
template <typename Object, typename Steps>
void RecordErrors(Object& object, Steps&& steps) {
  if (object.has_error()) return;
  if (Common::Error error = AnswerErrors(std::forward<Steps>(steps))) {
    object.set_error(std::move(error));
  }
}
