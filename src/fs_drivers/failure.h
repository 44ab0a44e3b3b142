// How drivers throw what they find wrong.
#pragma once

#include <utility>

#include "kernel/errors/error.h"
#include "kernel/errors/messages.h"

[[noreturn]] inline void Fail(ErrorSiteId site, CodedMessage message) {
  throw Common::Error(site, message);
}
[[noreturn]] inline void Fail(ErrorSiteId site, CodedMessage message, Common::Error cause) {
  Common::Error error(site, message);
  error.SetSuberror(std::move(cause));
  throw error;
}

// For structures on the volume that contradict themselves.
inline void RequireSound(bool sound, ErrorSiteId site) {
  if (!sound) Fail(site, file_errors::kFileCorrupted);
}

// Whether something on the volume cannot be read or contradicts itself: all else may be sound.
inline bool IsDamage(const Common::Error& error) {
  return error.Is(file_errors::kReadFailed) || error.Is(file_errors::kFileCorrupted);
}

// Steps that are all tried, whatever becomes of the others. The first failure is what is told.
class Attempts {
 public:
  template <typename Step>
  void Try(Step&& step) {
    try {
      step();
    } catch (const Common::Error& error) {
      if (!failure_) failure_ = error;
    }
  }

  void ThrowFailure() const {
    if (failure_) throw failure_;
  }

 private:
  Common::Error failure_;
};
