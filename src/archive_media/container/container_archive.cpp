/*
 * Serves reads by translating stream positions into blocks of the container file. ReadRange and
 * FindAllocated both walk their range in stretches, each either unbroken in the file or wholly
 * unmapped, which FindStretch gets from the block map. The public methods cut requests to the
 * data's size first, and run the throwing work inside RecordErrors. A read starts at the shared
 * position and moves it on.
 */
#include "archive_media/container/container_archive.h"

#include <algorithm>
#include <utility>

#include "kernel/errors/borders.h"
#include "kernel/rounding.h"
namespace backupmedia {

ContainerArchive::ContainerArchive(std::unique_ptr<ContainerFile> file,
                                   std::span<uint8_t> header_block)
    : file_(std::move(file)),
      block_size_(file_->block_size()),
      blocks_(*file_, block_size_, RegionOf(header_block, file_->header(), MapRegion::kBlocks)),
      size_(file_->header().logical_size),
      committed_size_(file_->header().committed_size) {}

void ContainerArchive::read(void* buffer, uint64_t count, uint64_t& done) {
  done = 0;
  // Seeking beyond the end is allowed; a read there delivers nothing, and this test keeps the
  // subtraction below from wrapping.
  if (position_ >= size_) return;
  count = std::min(count, size_ - position_);
  // `done` grows while ReadRange works, so a read that fails midway still counts the bytes that
  // arrived.
  RecordErrors(*this, [&] { ReadRange(position_, {static_cast<uint8_t*>(buffer), count}, done); });
  position_ += done;
}

uint64_t ContainerArchive::seek_set(uint64_t position) {
  // After an error the position stays put until the error is taken.
  if (!has_error()) position_ = position;
  return position_;
}

void ContainerArchive::control(control_request& request) {
  if (auto* ranges = request.As<AllocatedRangesRequest>()) {
    RecordErrors(*this, [&] {
      // Cutting the start to the size first keeps `size_ - start` from going below zero.
      const uint64_t start = std::min(ranges->offset, size_);
      ranges->ranges = FindAllocated(start, std::min(ranges->length, size_ - start));
    });
  } else if (auto* committed = request.As<CommittedSizeRequest>()) {
    RecordErrors(*this, [&] { committed->size = committed_size_; });
  } else if (request.As<MarkCommittedSizeRequest>()) {
    RecordErrors(*this, [&] { committed_size_ = size_; });
  } else {
    ri_file::control(request);
  }
}

void ContainerArchive::ReadRange(uint64_t position, std::span<uint8_t> bytes, uint64_t& done) {
  while (!bytes.empty()) {
    const Stretch stretch = FindStretch(position, bytes.size());
    const auto part = bytes.first(stretch.length);
    if (stretch.physical == 0) {
      std::ranges::fill(part, 0);
      done += part.size();
    } else {
      // Read adds to `done` itself, unlike the branch for zeros. The offset in the block can be
      // nonzero in the first round only, since later stretches begin on a block boundary.
      file_->Read(stretch.physical, position % block_size_, part, done);
    }
    position += part.size();
    bytes = bytes.subspan(part.size());
  }
}

std::vector<AllocatedRange> ContainerArchive::FindAllocated(uint64_t position, uint64_t length) {
  std::vector<AllocatedRange> ranges;
  while (length > 0) {
    const Stretch stretch = FindStretch(position, length);
    if (stretch.physical != 0) {
      // Stretches that follow each other in the stream become one range, even when their blocks
      // lie apart in the file.
      const bool continues =
          !ranges.empty() && ranges.back().offset + ranges.back().length == position;
      if (!continues) ranges.push_back({position, 0});
      ranges.back().length += stretch.length;
    }
    position += stretch.length;
    length -= stretch.length;
  }
  return ranges;
}

ContainerArchive::Stretch ContainerArchive::FindStretch(uint64_t position, uint64_t length) {
  const uint64_t offset = position % block_size_;
  // The offset counts towards the blocks touched. With blocks of 4096, position 5000 and length
  // 10000, the offset is 904 and 3 blocks are spanned from block 1. If the map finds 2 of them
  // together, the stretch is 2 * 4096 - 904 = 7288 bytes and ends at 12288, where block 3 begins.
  const uint64_t spanned = DivideUp(offset + length, block_size_);
  const BlockMap::Run run = blocks_.Lookup(position / block_size_, spanned);
  return {run.physical, std::min(run.count * block_size_ - offset, length)};
}

}  // namespace backupmedia
