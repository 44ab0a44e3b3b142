// Who owns an entry and what its owner, its group and others may do with it. Conventions as in
// files.h.
#pragma once

#include <cstdint>
#include <string_view>

namespace platform {

struct Ownership {
  uint32_t user;
  uint32_t group;
  uint32_t mode;  // permission bits
};

bool GetOwnership(std::u16string_view path, bool follow_links, Ownership& ownership);

// Links are not followed, and keep their own mode.
bool SetOwnership(std::u16string_view path, const Ownership& ownership);

}  // namespace platform
