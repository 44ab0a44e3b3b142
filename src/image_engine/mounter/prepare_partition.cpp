// How a partition of an image becomes one that can be written.
#include <algorithm>
#include <bit>
#include <utility>

#include "image_engine/mounter/backup_image_mounter.h"
#include "image_engine/reader/partition_data.h"
#include "image_engine/reader/safe_image_stream.h"
#include "image_engine/repair_partition.h"

namespace resizer {

namespace {

constexpr auto kChunkIndex = PartitionItem::kChunkIndex;

// The nearest point in time in front of `index`; null when there is none.
const PointInTime* FindPointInTime(const ImageList& items, uint32_t index) {
  while (index-- > 0) {
    if (const auto* point = items.Get<PointInTime>(index)) return point;
  }
  return nullptr;
}

// Whether a partition of the point in time is only a copy, made with its neighbour, and still has
// its data in common with an older one. Images exist in which a point in time wrongly begins at 0.
bool IsTakenAlong(const ImageList& items, uint32_t point, uint32_t item) {
  const ImageRange index = items.Get<PartitionItem>(item)->ranges[kChunkIndex];
  if (index.offset < items.Get<PointInTime>(point)->start_offset) return true;
  for (uint32_t older = 0; older < point; ++older) {
    const auto* partition = items.Get<PartitionItem>(older);
    if (partition && partition->ranges[kChunkIndex] == index) return true;
  }
  return false;
}

ChunkGeometry ChooseGeometry(const PartitionInfo& info, uint32_t chunk_size) {
  if (info.sector_size == 0) throw InvalidFileSystem(Here());
  const uint32_t sectors_per_chunk = std::max(chunk_size / info.sector_size, 1u);
  uint32_t sectors_per_block = std::max(info.block_size, 1u);
  while (sectors_per_block > sectors_per_chunk) sectors_per_block /= 2;
  return {info.sector_size, sectors_per_block, sectors_per_chunk / sectors_per_block, 0};
}

// The partition is what the stream holds, and nothing that was stored with it before.
void SetStream(PartitionItem& partition, const RandomAccessStream& stream) {
  partition.ranges = {};
  partition.ranges[kChunkIndex] = stream.header_range();
  partition.info.valid = false;
}

}  // namespace

Common::Error BackupImageMounterImp::OpenPartitionDisk(
    uint32_t item, std::unique_ptr<VirtualPartitionImage>& disk) {
  disk.reset();
  return Change([&] {
    auto& partitions = addition().partitions;
    if (!partitions.contains(item)) {
      std::shared_ptr<RandomAccessStream> prepared = PreparePartition(item);
      if (preserving_) StoreShadowList(info_);
      partitions.emplace(item, std::move(prepared));
    }
    const std::shared_ptr<RandomAccessStream>& partition = partitions.at(item);
    if (partition.use_count() > 1) {
      ThrowInternalError(Here(), "Internal error: the partition is already open for writing");
    }
    disk = CreateSafeImageStream(partition, lock_, {});
  });
}

std::unique_ptr<RandomAccessStream> BackupImageMounterImp::PreparePartition(uint32_t item) {
  Find<PartitionItem>(item);
  if (parameters_.resume) ResumePointInTime(item);
  Preserve();
  PrepareBlocks();
  changed_ = true;  // also by what a failure leaves behind the image's end

  const std::optional<uint32_t> point = addition().point;
  if (point && item > *point) {
    auto& partition = *info_.items.Get<PartitionItem>(item);
    const ImageRange index = partition.ranges[kChunkIndex];
    if (index.length == 0) return Create(partition);
    const bool goes_on = !IsTakenAlong(info_.items, *point, item) && CanChange(index.offset);
    return goes_on ? Resume(partition) : Reopen(partition);
  }
  const PartitionItem* copy = addition().copies.Find(item);
  const bool is_prepared =
      copy && copy->ranges[kChunkIndex] != Find<PartitionItem>(item).ranges[kChunkIndex];
  return is_prepared ? Resume(*copy) : TakeOver(item);
}

// Goes on in the point in time that an earlier mounter left at the end of the list.
void BackupImageMounterImp::ResumePointInTime(uint32_t item) {
  uint32_t newest = info_.items.count();
  while (newest > 0 && !info_.items.Get<PointInTime>(newest)) --newest;
  const auto* point = info_.items.Get<PointInTime>(newest);
  if (!point || point->type != PointInTime::kMounted || item < newest) {
    throw InvalidFileSystem(Here());
  }
  addition().point = newest;
}

// An archive takes no change of what an earlier append completed. To find out, a byte is written
// over itself.
bool BackupImageMounterImp::CanChange(uint64_t position) {
  uint8_t byte = 0;
  ReadImageAt(Here(), *stream_, position, {&byte, 1});
  stream_->seek_set(position);
  WriteExact(*stream_, &byte, 1);
  if (Common::Error error = stream_->take_error()) {
    if (error.Is(file_errors::kNotSupported)) return false;
    ThrowImageIoError(Here(), resizer_errors::kWriteFailed, std::move(error));
  }
  return true;
}

void BackupImageMounterImp::PrepareBlocks() {
  if (info_.block_size == 0) {
    info_.block_size = std::clamp(std::bit_floor(parameters_.block_size), Parameters().block_size,
                                  kLargestBlockSize);
    blocks_.SetBlockSize(info_.block_size);
  }
  if (addition().free_blocks) return;
  const uint32_t stored = info_.free_list_start;
  const bool use_stored = parameters_.resume && !parameters_.reset_free_blocks &&
                          stored != kNoBlock && CanChange(uint64_t{stored} * info_.block_size);
  addition().free_blocks.emplace(blocks_, use_stored ? stored : kNoBlock);
}

// --- The ways to a partition that can be written -------------------------------------------------

RandomAccessStream::Source BackupImageMounterImp::SourceOf(const PartitionItem& partition) {
  return {input(), blocks_, partition.info};
}

RandomAccessStream::Writing BackupImageMounterImp::Writing() {
  return {*addition().free_blocks, writer_,     *stream_,
          parameters_.compression, preserving_, &addition().sizes};
}

// From an older point in time. Nothing of it is in the list before the partition is sound.
std::unique_ptr<RandomAccessStream> BackupImageMounterImp::TakeOver(uint32_t item) {
  const auto& original = Find<PartitionItem>(item);
  ChunkIndex index = ReadChunkIndex(input(), original.ranges[kChunkIndex]);
  std::unique_ptr<RandomAccessStream> stream;
  if (index.header.Find(index_records::kRandomAccess)) {
    stream = RandomAccessStream::Reopen(SourceOf(original), index.header, Writing());
  } else {
    const Bitmap kept_files = ReadItemBitmap(input(), original.ranges[PartitionItem::kKeptFiles]);
    stream = RandomAccessStream::Import(SourceOf(original), index, Writing());
    RepairPartition(original.info, original.descriptor, kept_files, *stream);
  }

  const PointInTime* source = FindPointInTime(info_.items, item);
  StartPointInTime(source ? source->cumulative_data_size : 0);
  SetStream(addition().copies.Copy(info_.items, item), *stream);
  return stream;
}

// For one that was added to the list.
std::unique_ptr<RandomAccessStream> BackupImageMounterImp::Create(PartitionItem& partition) {
  auto stream = RandomAccessStream::Create(
      SourceOf(partition), ChooseGeometry(partition.info, parameters_.chunk_size), Writing());
  SetStream(partition, *stream);
  return stream;
}

// For one of this point in time whose data must stay as it is: it came with its neighbour, or an
// archive of volumes was changed since.
std::unique_ptr<RandomAccessStream> BackupImageMounterImp::Reopen(PartitionItem& partition) {
  ChunkIndex index = ReadRewritableIndex(partition);
  auto stream = RandomAccessStream::Reopen(SourceOf(partition), index.header, Writing());
  SetStream(partition, *stream);
  return stream;
}

// For one that this point in time has already.
std::unique_ptr<RandomAccessStream> BackupImageMounterImp::Resume(const PartitionItem& partition) {
  ChunkIndex index = ReadRewritableIndex(partition);
  return RandomAccessStream::Resume(SourceOf(partition), index.header, Writing());
}

ChunkIndex BackupImageMounterImp::ReadRewritableIndex(const PartitionItem& partition) {
  ChunkIndex index = ReadChunkIndex(input(), partition.ranges[kChunkIndex]);
  if (!index.header.Find(index_records::kRandomAccess)) throw InvalidFileSystem(Here());
  return index;
}

}  // namespace resizer
