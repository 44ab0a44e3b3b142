// What preparing a mount itself finds wrong. Only a host's own mistakes carry a text.
#pragma once

#include <string_view>

#include "kernel/errors/error.h"

namespace Kernel::Zar::Mount {

inline constexpr CodedMessage kImageFailed{0x2500001, 0};           // its cause says why
inline constexpr CodedMessage kPreparationFailed{0x2500002, 0};     // around every other error
inline constexpr CodedMessage kInvalidPartition{0x2500004, 0};      // "PartitionId"
inline constexpr CodedMessage kCannotOpenArchive{0x2500005, 0};     // "Path"
inline constexpr CodedMessage kCannotUseMountFolder{0x2500007, 0};  // "Path"
inline constexpr CodedMessage kInvalidItemFlags{0x2500008, 0};
inline constexpr CodedMessage kNoArchiveNames{0x2500009, 0};

// Throws `error`, unless it is empty, as the cause of kImageFailed.
void ThrowIfFailed(ErrorSiteId site, const Common::Error& error);

// Throws `what`, about the file or folder `path`, with its cause.
[[noreturn]] void ThrowAboutPath(ErrorSiteId site, CodedMessage what, std::u16string_view path,
                                 Common::Error cause);

}  // namespace Kernel::Zar::Mount
