// Who owns an entry and what its owner, its group and others may do with it. Conventions as in
// files.h.
#pragma once

#include <cstdint>
#include <string_view>
#include <vector>

#include "platform/files.h"

namespace platform {

struct Ownership {
  uint32_t user;
  uint32_t group;
  uint32_t mode;  // permission bits
};

bool GetOwnership(std::u16string_view path, bool follow_links, Ownership& ownership);

// What the entry's access list gives to certain users and groups, as the system answers it; empty
// when there is none.
std::vector<uint8_t> GetAccessList(std::u16string_view path, bool follow_links);

// Of what an open file stands for, which may be a folder or a link. Links keep their own mode.
bool GetOwnership(File& file, Ownership& ownership);
bool SetOwnership(File& file, const Ownership& ownership);

// Whether SetOwnership can be expected to succeed. The file stays as it is; a file system with
// rules of its own may still refuse.
bool MaySetOwnership(File& file, const Ownership& wanted);

// The same for an entry that this user is about to make in the place of the one at `path`.
bool MayGiveAway(std::u16string_view path, const Ownership& to);

}  // namespace platform
