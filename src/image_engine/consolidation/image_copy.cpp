/*
 * Moves chunks and metadata to the end of another image and counts down the chunk bytes still to
 * come. Begin takes that count from the collected moves, so they must be complete by then.
 * WriteChunk appends a record and hands its place to Settle, which also reports progress and
 * notices a cancel.
 */
#include "image_engine/consolidation/image_copy.h"

#include "fs_processors/errors.h"

namespace resizer {

ImageCopy::ImageCopy(ri_file& source, const CloneTarget& target, const WorkControl& control)
    : source_(source), target_(target), control_(control), progress_(target.writer) {}

void ImageCopy::Begin() {
  remaining_ = moves_.TotalSize();
  progress_.SetReceiver(control_.progress, control_.progress_counter);
  progress_.Start(remaining_, 1);
  target_.writer.BeginAppend(target_.output);
}

void ImageCopy::CheckQuota(uint64_t size) const {
  const uint64_t position = target_.writer.position();
  // The first test keeps the subtraction from going below zero, and subtracting instead of adding
  // keeps a huge size from wrapping around. With a quota of 100 and position 90, 10 passes and 11
  // throws.
  if (position > target_.size_quota || size > target_.size_quota - position) {
    throw DiskQuotaOverflow(Here());
  }
}

void ImageCopy::WriteChunk(ChunkMove& move, const std::vector<uint8_t>& record,
                           DataClass data_class) {
  target_.writer.OpenSegment();
  // Read only after OpenSegment, which may move the position forward.
  const uint64_t position = target_.writer.position();
  target_.writer.Write(record, data_class);
  Settle(move, {position, static_cast<uint32_t>(record.size())});
}

void ImageCopy::Settle(ChunkMove& move, const ChunkEntry& place) {
  move.to = place.position;
  move.new_size = place.size;
  // Counts the chunk's old size, so a record of another size does not upset the sums.
  remaining_ -= move.size;
  progress_.Update(done_ += move.size);
  if (control_.cancel && *control_.cancel) throw Canceled(Here());
}

ImageRange ImageCopy::WriteMetadata(const std::vector<uint8_t>& bytes, DataClass data_class) {
  if (bytes.empty()) return {};
  target_.writer.OpenSegment();
  const ImageRange range{target_.writer.position(), bytes.size()};
  target_.writer.Write(bytes, data_class);
  return range;
}

ImageRange ImageCopy::CopyRange(ImageRange range, DataClass data_class) {
  return range.length == 0 ? ImageRange{} : WriteMetadata(ReadBytes(source_, range), data_class);
}

}  // namespace resizer
