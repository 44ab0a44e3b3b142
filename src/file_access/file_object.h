// The base of every stream, folder and folder iterator.
//
// Nothing in this layer throws for a failed operation. The operation records its error on the
// object; the caller looks after each call it cares about and takes the error out:
//
//   file->read(buffer, size, done);
//   ThrowRecorded(*file);  // or: if (Common::Error error = file->take_error()) return error;
//
// An object belongs to one thread at a time; different ones of the same volume may have a thread each.
//
// While an error is recorded, a stream answers every further call by doing nothing. Folders replace
// a recorded error with the outcome of their next operation.
#pragma once

#include <utility>

#include "kernel/errors/error.h"

struct control_request;

class file_object {
 public:
  file_object() = default;
  file_object(const file_object&) = delete;
  file_object& operator=(const file_object&) = delete;
  virtual ~file_object() = default;

  // Answers a request that is named by its code (control_requests.h). A class answers the codes it
  // knows and hands the rest to its base; here, at the end, nothing is supported.
  virtual void control(control_request& request);

  bool has_error() const { return static_cast<bool>(error_); }

  // The usual test after a factory call: no object, or one that failed.
  static bool failed(const file_object* object) { return !object || object->has_error(); }

  // Hands the recorded error over; the object is usable again.
  Common::Error take_error() { return std::exchange(error_, {}); }

  // Records an error in place of any other; the empty error clears it.
  void set_error(Common::Error error) { error_ = std::move(error); }

 private:
  Common::Error error_;
};

// Gives a wrapper the error of the object below, which is usable again then. The wrapper's own
// comes first.
inline void TakeErrorFrom(file_object& stream, file_object& wrapper) {
  Common::Error error = stream.take_error();
  if (error && !wrapper.has_error()) wrapper.set_error(std::move(error));
}
