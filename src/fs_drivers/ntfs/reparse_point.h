// What a folder or file holds that stands for another one.
#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

namespace ntfs {

inline constexpr uint32_t kMountPoint = 0xa0000003;
inline constexpr uint32_t kSymbolicLink = 0xa000000c;
inline constexpr uint32_t kSharedVolume = 0x80000009;
inline constexpr uint32_t kNameSurrogate = 0x20000000;  // in tags of links of any kind
inline constexpr uint32_t kLargestReparsePoint = 0x4000;

// That of a folder which leads to `target`, a whole path. Nothing when that is too long.
std::optional<std::vector<uint8_t>> MakeMountPoint(std::u16string_view target);

// The path that a link leads to; empty for what is no link. Nothing for damaged data.
std::optional<std::u16string> ReadLinkTarget(std::span<const uint8_t> data);

}  // namespace ntfs
