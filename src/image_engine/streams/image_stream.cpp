/*
 * Checks that a range of sectors lies inside the stream.
 */
#include "image_engine/streams/image_stream.h"

#include "fs_processors/errors.h"

namespace resizer {

void ImageStream::CheckRange(uint64_t position, uint64_t count) const {
  if (count == 0) return;
  if (position > LastSector()) {
    ThrowInternalError(Here(), "Internal error: start sector is outside input stream");
  }
  // Subtracting avoids an overflowing sum: with last sector 99 and position 90, 10 sectors pass
  // and 11 throw.
  if (count - 1 > LastSector() - position) {
    ThrowInternalError(Here(), "Internal error: end sector is outside input stream");
  }
}

}  // namespace resizer
