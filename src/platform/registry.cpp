#include "platform/registry.h"

#include <algorithm>
#include <cstdlib>
#include <fstream>

#include "platform/internal/failure.h"
#include "platform/last_error.h"
#include "platform/paths.h"

namespace platform {
namespace {

// These paths decide which code is loaded, so a program that runs with more rights than its caller
// does not take them from the caller's environment.
const char* Environment(const std::string& name) { return secure_getenv(name.c_str()); }

std::string_view Trim(std::string_view text) {
  const size_t start = std::min(text.find_first_not_of(" \t\r"), text.size());
  return text.substr(start, text.find_last_not_of(" \t\r") + 1 - start);
}

bool Matches(std::string_view text, std::u16string_view name) {
  return std::equal(text.begin(), text.end(), name.begin(), name.end());
}

bool FindValue(std::istream& file, std::u16string_view key, std::u16string_view name,
               std::string& value) {
  bool in_key = false;
  for (std::string buffer; std::getline(file, buffer);) {
    const std::string_view line = Trim(buffer);
    if (line.starts_with('[') && line.ends_with(']')) {
      in_key = Matches(line.substr(1, line.size() - 2), key);
    } else if (const size_t equals = line.find('='); in_key && equals != line.npos) {
      if (!Matches(Trim(line.substr(0, equals)), name)) continue;
      value = Trim(line.substr(equals + 1));
      return true;
    }
  }
  return false;
}

// Leaves %NAME% as it is when there is no such variable.
std::string ExpandEnvironment(std::string text) {
  size_t start = 0;
  while ((start = text.find('%', start)) != text.npos) {
    const size_t end = text.find('%', start + 1);
    if (end == text.npos) break;
    const char* value = Environment(text.substr(start + 1, end - start - 1));
    if (value) {
      text.replace(start, end + 1 - start, value);
      start += std::char_traits<char>::length(value);
    } else {
      start = end;
    }
  }
  return text;
}

}  // namespace

bool RegGetValueW(std::u16string_view key, std::u16string_view name, std::u16string& path) {
  const char* place = Environment("ZAR_REGISTRY");
  std::ifstream file(place ? place : "/etc/zar_api/registry");
  std::string value;
  if (!FindValue(file, key, name, value)) return Fail(ERROR_FILE_NOT_FOUND);
  value = ExpandEnvironment(std::move(value));
  if (!value.starts_with('/')) return Fail(ERROR_INVALID_NAME);
  path = PathFromLinux(value);
  return true;
}

}  // namespace platform
