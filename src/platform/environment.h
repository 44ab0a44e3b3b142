// The process's environment, in the bytes that Linux keeps.
//
// Not safe while another thread uses the environment: for load time only.
#pragma once

#include <string>

namespace platform {

// Empty when the variable is not set.
std::string GetEnvironmentVariable(const std::string& name);

// The same, but nothing for a program that runs with more rights than its caller, who sets the
// environment.
std::string GetTrustedVariable(const std::string& name);

// An empty value removes the variable. False, with the last error set, for an impossible name.
bool SetEnvironmentVariable(const std::string& name, const std::string& value);

}  // namespace platform
