// The border between streams, which record their errors, and the image engine, which throws.
//
//   stream.seek_set(position);
//   WriteExact(stream, buffer, count);
//   ThrowIfWriteFailed(Here(), stream);
#pragma once

#include <cstdint>
#include <span>
#include <vector>

#include "file_access/streams.h"
#include "kernel/errors/error.h"
#include "kernel/range_set.h"

namespace resizer {

// Bytes of an image, counted from the start of its stream. A length of 0: not stored.
struct ImageRange {
  uint64_t offset = 0;
  uint64_t length = 0;

  bool operator==(const ImageRange&) const = default;
};

// No block of those that an image finds by number (BlockStorage).
inline constexpr uint32_t kNoBlock = 0x7fffffff;

// Throws what a stream's error means for an image: `requested`, or something more exact when the
// cause tells it (a full disk, exhausted memory, a damaged archive, a cancelled transfer). The
// error is a plain Common::Error, never one of the types of fs_processors/errors.h.
[[noreturn]] void ThrowImageIoError(ErrorSiteId site, CodedMessage requested, Common::Error cause);

// Throw the error that the stream recorded, if any, as "read error" or "write error". The stream is
// usable again then.
void ThrowIfReadFailed(ErrorSiteId site, file_object& stream);
void ThrowIfWriteFailed(ErrorSiteId site, file_object& stream);

// Fills `bytes` from `position` on, or throws as ThrowIfReadFailed.
void ReadImageAt(ErrorSiteId site, ri_file& stream, uint64_t position, std::span<uint8_t> bytes);

// Sends a request that a stream may leave unanswered; false when it did. Any other failure is
// thrown as `failure`.
bool SendOptionalRequest(ErrorSiteId site, file_object& stream, control_request& request,
                         CodedMessage failure);

// Asks the archive to have the ranges of bytes at hand; archives that cannot do that are left
// alone.
void PreloadRanges(ri_file& stream, const RangeSet& set);

// The bytes of a range that an image names. One that does not lie inside the stream is
// CorruptImage; nothing is allocated for it.
std::vector<uint8_t> ReadBytes(ri_file& stream, ImageRange range);

// Comes before a table is unpacked that will take so many bytes because an image says so. Throws
// NotEnoughMemory when the machine does not have them: the system would promise them nonetheless,
// and end the process that uses them.
void CheckMemory(uint64_t bytes);

}  // namespace resizer
