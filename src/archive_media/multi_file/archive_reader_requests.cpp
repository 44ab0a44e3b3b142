// What the archive stream tells about its volumes.
#include "archive_media/multi_file/archive_reader.h"
#include "kernel/errors/borders.h"

namespace backupmedia {

namespace {

[[noreturn]] void ThrowEndOfFile() { throw Common::Error(Here(), file_errors::kEndOfFile); }

}  // namespace

void MultiFileArchiveReader::control(control_request& request) {
  RecordErrors(*this, [&] {
    if (auto* preload = request.As<PreloadRequest>()) {
      Preload(*preload);
    } else if (auto* time = request.As<ArchiveTimeRequest>()) {
      time->time = modified_time_;
      // The shift binds tighter than the or, so the constant is laid over the id from bit 32
      // upwards.
      time->identity = archive_id_ | uint64_t{VolumeHeader::kMagicKind2} << 32;
    } else if (auto* open = request.As<OpenVolumesRequest>()) {
      DescribeOpenVolumes(*open);
    } else if (auto* count = request.As<VolumeCountRequest>()) {
      count->count = volumes_.count();
    } else if (auto* info = request.As<VolumeInfoRequest>()) {
      DescribeVolume(*info);
    } else if (request.As<DismountRequest>()) {
      CloseVolumes(false);
    } else {
      // Requests of other types go on to the base class.
      ri_file::control(request);
    }
  });
}

void MultiFileArchiveReader::Preload(const PreloadRequest& request) {
  if (request.length < 1) return;
  const auto offset = static_cast<uint64_t>(request.offset);
  const auto length = static_cast<uint64_t>(request.length);
  // Subtracting avoids an overflow of offset + length. Of 100 bytes, offset 90 with length 10
  // passes and length 11 fails.
  if (request.offset < 0 || offset > volumes_.total() || length > volumes_.total() - offset) {
    ThrowEndOfFile();
  }
  for (uint32_t index = volumes_.IndexAt(offset);
       index < volumes_.count() && volumes_.start(index) < offset + length; ++index) {
    try {
      OpenVolume(index);
    } catch (const Common::Error& error) {
      // The owner is asked only for a missing volume, and once: if the second opening fails as
      // well, that error ends the request.
      if (!error.Is(file_errors::kNotFound)) throw;
      AskForVolume(index, error);
      OpenVolume(index);
    }
  }
}

// The position, which must lie in the archive.
uint64_t MultiFileArchiveReader::PositionWithin() const {
  if (position_ < 0 || static_cast<uint64_t>(position_) >= volumes_.total()) ThrowEndOfFile();
  return static_cast<uint64_t>(position_);
}

void MultiFileArchiveReader::DescribeOpenVolumes(OpenVolumesRequest& request) const {
  // Widens the range to both sides as long as neighbours are open. With volumes 2, 3 and 5 open
  // and the position in 3, it covers 2 and 3. The volume at the position counts even when it is
  // closed.
  uint32_t first = volumes_.IndexAt(PositionWithin());
  uint32_t last = first;
  while (first > 0 && open_.contains(first - 1)) --first;
  while (last + 1 < volumes_.count() && open_.contains(last + 1)) ++last;
  request.start = volumes_.start(first);
  request.length = volumes_.end(last) - request.start;
}

// A position of zero or more takes precedence over the index. Either way the answer is worked out
// from a position, and the index is overwritten with that of the volume found there.
void MultiFileArchiveReader::DescribeVolume(VolumeInfoRequest& request) const {
  auto position = static_cast<uint64_t>(request.position);
  if (request.position < 0) {
    if (request.index == VolumeInfoRequest::kCurrent) {
      position = PositionWithin();
    } else if (request.index < volumes_.count()) {
      position = volumes_.start(request.index);
    } else {
      ThrowEndOfFile();
    }
  }
  // Also reached by index: a last volume without data starts at total() and is answered with end
  // of file.
  if (position >= volumes_.total()) ThrowEndOfFile();
  request.index = volumes_.IndexAt(position);
  request.start = volumes_.start(request.index);
  request.length = volumes_.end(request.index) - request.start;
}

}  // namespace backupmedia
