/*
 * Puts the question into the shared `request`, which the owner's override answers in place.
 */
#include "archive_media/archive_callback.h"

#include <utility>

Common::Error ArchiveCallback::Ask(Request question) {
  request = std::move(question);
  GetNextVolumeName();
  if (!request.cancelled) return {};
  // The failure that was passed in stays the result unless the owner replaces it; an emptied error
  // becomes kCanceled.
  return request.error ? request.error : Common::Error(Here(), file_errors::kCanceled);
}
