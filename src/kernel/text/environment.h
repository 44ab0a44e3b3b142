// The process's environment as UTF-16 text.
//
// Not safe while another thread uses the environment: for load time only.
#pragma once

#include <string>
#include <string_view>

// Empty when the variable is not set.
std::u16string GetEnvironmentValue(std::u16string_view name);

// An empty value removes the variable. False when the name cannot be one.
bool SetEnvironmentValue(std::u16string_view name, std::u16string_view value);
