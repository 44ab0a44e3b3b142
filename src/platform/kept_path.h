// Remembers a path for the life of the process, in memory that is never destroyed: calls may still
// run on other threads while the process ends. For static objects, which start empty.
#pragma once

#include <array>
#include <string_view>

namespace platform {

class KeptPath {
 public:
  // Nothing is kept of a path that is longer than the system's own limit.
  void Keep(std::u16string_view path) {
    if (path.size() <= units_.size()) length_ = path.copy(units_.data(), path.size());
  }
  std::u16string_view Get() const { return {units_.data(), length_}; }

 private:
  size_t length_ = 0;
  std::array<char16_t, 5000> units_{};
};

}  // namespace platform
