#include <algorithm>

#include "archive_media/archive_requests.h"
#include "image_engine/mounter/backup_image_mounter.h"
#include "image_engine/reader/partition_data.h"
#include "image_engine/streams/chunk_maps.h"

namespace resizer {

namespace {

// The next point in time, or the list's end.
uint32_t FindEnd(const ImageList& items, uint32_t point) {
  uint32_t end = point + 1;
  while (end < items.count() && !items.Get<PointInTime>(end)) ++end;
  return end;
}

// Whether a later partition is made from one of those between `point` and `end`.
bool IsBuiltUpon(const ImageList& items, uint32_t point, uint32_t end) {
  for (uint32_t item = end; item < items.count(); ++item) {
    const auto* partition = items.Get<PartitionItem>(item);
    if (!partition) continue;
    const uint32_t source = partition->descriptor.source_item;
    if (source > point && source < end) return true;
  }
  return false;
}

// What was written for a point in time alone. Nothing when others claim a part of that: images
// exist in which a point in time wrongly begins at 0.
ImageRange FindOwnData(const ImageList& items, uint32_t point, uint32_t next, uint64_t image_end) {
  const uint64_t start = items.Get<PointInTime>(point)->start_offset;
  const auto* following = items.Get<PointInTime>(next);
  const uint64_t end = following ? std::min(following->start_offset, image_end) : image_end;
  if (start >= end) return {};
  for (uint32_t item = 0; item < items.count(); ++item) {
    const auto* other = items.Get<PointInTime>(item);
    if (!other || item == point) continue;
    if (item < point ? other->start_offset >= start : other->start_offset < end) return {};
  }
  return {start, end - start};
}

bool IsInside(ImageRange data, uint64_t position) {
  return position >= data.offset && position - data.offset < data.length;
}

template <typename Map>
bool HasChunkIn(ImageRange data, const Map& map) {
  return std::ranges::any_of(map.chunks, [&](const ChunkEntry& chunk) {
    return chunk.size != 0 && IsInside(data, chunk.position);
  });
}

}  // namespace

// Data that came a second time is only stored once, whatever the items say of each other.
bool BackupImageMounterImp::ReadsFrom(const ImageItem& item, ImageRange data) {
  if (const auto* partition = item.As<PartitionItem>()) {
    for (const ImageRange& range : partition->ranges) {
      if (range.length != 0 && IsInside(data, range.offset)) return true;
    }
    if (partition->ranges[PartitionItem::kChunkIndex].length == 0) return false;
    const auto stream = OpenImageStream(input(), blocks_, *partition, nullptr);
    bool found = false;
    stream->ForEachStoredChunk(
        [&](uint64_t chunk) { found = found || IsInside(data, stream->GetChunkPosition(chunk)); });
    return found;
  }
  if (const auto* disk = item.As<DiskItem>(); disk && disk->chunk_index.length != 0) {
    ChunkIndex index = ReadChunkIndex(input(), disk->chunk_index);
    return IsInside(data, disk->chunk_index.offset) || HasChunkIn(data, LoadDiskChunkMap(index));
  }
  if (const auto* file = item.As<ExtraFileItem>(); file && file->chunk_index.length != 0) {
    ChunkIndex index = ReadChunkIndex(input(), file->chunk_index);
    return IsInside(data, file->chunk_index.offset) ||
           HasChunkIn(data, LoadExtraFileChunkMap(index));
  }
  return false;
}

Common::Error BackupImageMounterImp::DeletePit(uint32_t item) {
  return Change([&] {
    if (!info_.items.Get<PointInTime>(item) || item == addition().point) {
      ThrowInternalError(Here(), "Internal error: Received point doesn't exist or isn't PIT");
    }
    const uint32_t end = FindEnd(info_.items, item);
    const ImageRange data = FindOwnData(info_.items, item, end, addition().start_offset);
    bool is_needed = IsBuiltUpon(info_.items, item, end) || addition().copies.HasAnyOf(item, end);
    for (uint32_t i = 0; i < info_.items.count() && data.length != 0 && !is_needed; ++i) {
      if (i < item || i >= end) is_needed = ReadsFrom(*info_.items.GetItem(i), data);
    }
    if (is_needed) {
      ThrowInternalError(Here(),
                         "Internal error: Received PIT can't be deleted because it is connected "
                         "with some others");
    }
    ImageStreamInfo next = info_;
    for (uint32_t i = item; i < end; ++i) next.items.GetItem(i)->MarkDeleted();
    next.free_list_start = kNoBlock;  // it may go through what is deleted

    Preserve();
    if (preserving_) {
      StoreShadowList(next);
    } else {
      unused_data_.push_back(data);
    }
    info_ = std::move(next);
    if (preserving_) DeleteVolumes(data);
  });
}

// Archives delete whole volumes only; those without volumes keep everything.
void BackupImageMounterImp::DeleteVolumes(ImageRange range) {
  if (range.length == 0) return;
  DeleteVolumesRequest request;
  request.start = range.offset;
  request.end = range.offset + range.length;
  SendOptionalRequest(Here(), *stream_, request, resizer_errors::kWriteFailed);
}

}  // namespace resizer
