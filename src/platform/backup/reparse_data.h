// The target of a link in the form in which it travels in backup data.
#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <string>
#include <vector>

#include "platform/folders.h"

namespace platform {

inline constexpr size_t kLargestReparseData = 8 + 0xffff;

std::vector<uint8_t> ReparseDataOf(const LinkTarget& target);

// Nothing for damaged data and for anything but links.
std::optional<LinkTarget> LinkTargetOf(std::span<const uint8_t> reparse_data);

}  // namespace platform
