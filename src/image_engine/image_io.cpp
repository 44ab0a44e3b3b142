/*
 * Turns errors that streams record into exceptions, so that code above can read without checking
 * each call. The throwing helpers take the error off the stream, let ChooseMessage pick the
 * message and keep the stream's error as the cause. Ranges and sizes that come from an image are
 * checked here before memory is spent on them.
 */
#include "image_engine/image_io.h"

#include <utility>

#include "archive_media/archive_requests.h"
#include "fs_processors/errors.h"
#include "platform/memory.h"

namespace resizer {

namespace {

// A damaged archive replaces the message only when a read failed; a write that meets the same
// cause is still reported as a write error.
CodedMessage ChooseMessage(uint32_t cause, CodedMessage requested) {
  switch (cause) {
    case file_errors::kDiskFull.code:
      return resizer_errors::kDiskFull;
    case file_errors::kNoMemory.code:
      return resizer_errors::kNoMemory;
    case file_errors::kCanceled.code:
      return resizer_errors::kCanceled;
    case file_errors::kFileCorrupted.code:
      return requested.code == resizer_errors::kReadFailed.code ? resizer_errors::kCorruptArchive
                                                                : requested;
    default:
      return requested;
  }
}

void ThrowIfFailed(ErrorSiteId site, CodedMessage requested, file_object& stream) {
  if (stream.has_error()) ThrowImageIoError(site, requested, stream.take_error());
}

}  // namespace

void ThrowImageIoError(ErrorSiteId site, CodedMessage requested, Common::Error cause) {
  // Has to come before the throw, which moves `cause` away.
  const CodedMessage message = ChooseMessage(cause.Code(), requested);
  throw Common::Error(site, message).CausedBy(std::move(cause));
}

void ThrowIfReadFailed(ErrorSiteId site, file_object& stream) {
  ThrowIfFailed(site, resizer_errors::kReadFailed, stream);
}

void ThrowIfWriteFailed(ErrorSiteId site, file_object& stream) {
  ThrowIfFailed(site, resizer_errors::kWriteFailed, stream);
}

bool SendOptionalRequest(ErrorSiteId site, file_object& stream, control_request& request,
                         CodedMessage failure) {
  stream.control(request);
  // Taking the error also clears it, so a refused request does not show up in the next check of
  // the stream.
  Common::Error error = stream.take_error();
  if (error.Is(file_errors::kNotSupported)) return false;
  if (error) ThrowImageIoError(site, failure, std::move(error));
  return true;
}

void PreloadRanges(ri_file& stream, const RangeSet& set) {
  for (const auto& [start, end] : set.ranges()) {
    PreloadRequest request;
    request.offset = static_cast<int64_t>(start);
    request.length = static_cast<int64_t>(end - start);
    // One refusal ends the loop, since the remaining requests are of the same kind.
    if (!SendOptionalRequest(Here(), stream, request, resizer_errors::kReadFailed)) return;
  }
}

std::vector<uint8_t> ReadBytes(ri_file& stream, ImageRange range) {
  const uint64_t size = stream.size();
  ThrowIfReadFailed(Here(), stream);
  // No image has a block of 4 GiB: it tells the sizes of what it unpacks in 32 bits.
  if (range.length > UINT32_MAX || range.length > size || range.offset > size - range.length) {
    throw CorruptImage(Here());
  }
  std::vector<uint8_t> bytes(range.length);
  ReadImageAt(Here(), stream, range.offset, bytes);
  return bytes;
}

void ReadImageAt(ErrorSiteId site, ri_file& stream, uint64_t position, std::span<uint8_t> bytes) {
  Common::Error error = ReadAt(stream, position, bytes);
  if (error) ThrowImageIoError(site, resizer_errors::kReadFailed, std::move(error));
}

void CheckMemory(uint64_t bytes) {
  if (bytes > platform::GlobalMemoryStatusEx().total_page_file) throw NotEnoughMemory(Here());
}

}  // namespace resizer
