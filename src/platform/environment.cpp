/*
 * Reads and changes environment variables through the C library; values are copied into strings,
 * and an unset variable reads the same as an empty one.
 */
#include "platform/environment.h"

#include <cstdlib>

#include "platform/internal/failure.h"

namespace platform {

std::string GetEnvironmentVariable(const std::string& name) {
  const char* value = getenv(name.c_str());
  return value ? value : std::string();
}

std::string GetTrustedVariable(const std::string& name) {
  const char* value = secure_getenv(name.c_str());
  return value ? value : std::string();
}

bool SetEnvironmentVariable(const std::string& name, const std::string& value) {
  // The final 1 lets setenv replace an existing value.
  const int result =
      value.empty() ? unsetenv(name.c_str()) : setenv(name.c_str(), value.c_str(), 1);
  return result == 0 || FailFromErrno();
}

}  // namespace platform
