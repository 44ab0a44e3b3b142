/*
 * Plans first and copies afterwards. ChoosePoints checks and orders the points; PointCloner then
 * goes through their items to gather the places of chunks, sorts these, and goes through the items
 * again to write them. The `to` of a move tells whether a chunk has its place in the target
 * already, so items with chunks in common share it, and chunk maps are made from the moves once
 * the chunks are settled. New items go to `next_`, a copy of the target's list, which becomes the
 * target's own after an image list was written.
 */
#include "image_engine/consolidation/clone_points.h"

#include <algorithm>
#include <map>
#include <optional>
#include <utility>
#include <vector>

#include "fs_processors/errors.h"
#include "image_engine/consolidation/chunk_recompressor.h"
#include "image_engine/consolidation/image_copy.h"
#include "image_engine/consolidation/known_chunks.h"
#include "image_engine/list/image_list_writer.h"
#include "image_engine/previous/previous_points.h"
#include "image_engine/reader/partition_data.h"
#include "image_engine/streams/chunk_maps.h"
#include "image_engine/streams/chunk_notes.h"
#include "image_engine/streams/packed_chunk.h"
#include "kernel/random.h"

namespace resizer {

namespace {

std::vector<uint32_t> ChoosePoints(const ImageList& items, std::span<const uint32_t> points) {
  if (points.empty()) ThrowInternalError(Here(), "Internal error: no items to clone");
  const PointInTime* first = nullptr;
  for (const uint32_t item : points) {
    const auto* point = items.Get<PointInTime>(item);
    if (!point) ThrowInternalError(Here(), "Internal error: item is not PIT");
    if (!first) first = point;
    if (point->second_identifier != first->second_identifier) {
      ThrowInternalError(Here(),
                         "Internal error: Cloning several pits from different machines is not "
                         "supported");
    }
  }
  std::vector<uint32_t> chosen(points.begin(), points.end());
  // Rising order puts points in the order of the source's list, so that a partition is copied
  // after those it was made from. {7, 3, 7} becomes {3, 7}; without repeats Run can tell the first
  // and last point by their numbers.
  std::ranges::sort(chosen);
  const auto repeated = std::ranges::unique(chosen);
  chosen.erase(repeated.begin(), repeated.end());
  return chosen;
}

// In the order of PartitionItem::Range.
constexpr DataClass kRangeClasses[PartitionItem::kRangeCount] = {
    DataClass::kPartitionIndex, DataClass::kPartitionIndex, DataClass::kMetadataChunks,
    DataClass::kPartitionIndex, DataClass::kPartitionIndex, DataClass::kPartitionIndex,
    DataClass::kMetadata,       DataClass::kPartitionIndex};

class PointCloner {
 public:
  PointCloner(const CloneSource& source, const CloneTarget& target, const CloneOptions& options,
              ChunkTransformer* transformer)
      : source_(source),
        target_(target),
        options_(options),
        transformer_(transformer),
        next_(target.info),
        copy_(source.stream, target, options.control) {}

  void Run(const std::vector<uint32_t>& points) {
    // Set before planning, as FindPrevious compares with it.
    second_identifier_ = source_.items.Get<PointInTime>(points.front())->second_identifier;
    for (const uint32_t point : points) {
      ForEachItem(point, [&](uint32_t item) { PlanItem(item); });
    }
    // All chunks of all points must be added by now: from here on moves are looked up with Find,
    // which needs them sorted and without repeats.
    copy_.moves().Sort();
    // `next_` still holds just the items that the target had before, so these are the chunks that
    // need not be written again.
    if (target_.stored) {
      for (const ImageItem& item : next_.items) {
        if (const auto* partition = item.As<PartitionItem>()) {
          AddKnownChunks(*target_.stored, *partition, known_chunks_);
        }
      }
    }
    copy_.Begin();
    const bool wants_one_list = target_.writer.WantsOneList();
    for (const uint32_t point : points) {
      ClonePoint(point, point == points.front());
      // A target that wants one list gets it after the last point; others are completed after each
      // one.
      if (!wants_one_list || point == points.back()) CompleteImage();
    }
  }

 private:
  template <typename Visit>
  void ForEachItem(uint32_t point, Visit visit) const {
    // The items of a point follow it up to the next point. With points at 0 and 4 in a list of 6,
    // point 0 has items 1 to 3 and point 4 has item 5.
    for (uint32_t item = point + 1; item < source_.items.count(); ++item) {
      if (source_.items.Get<PointInTime>(item)) return;
      visit(item);
    }
  }

  // Nothing for an item without chunks.
  std::unique_ptr<ImageStream> OpenPartition(const PartitionItem& partition) const {
    if (partition.ranges[PartitionItem::kChunkIndex].length == 0) return nullptr;
    return OpenImageStream(source_.stream, source_.blocks, partition, source_.resolver);
  }
  std::optional<DiskChunkMap> LoadMap(const DiskItem& disk) const {
    if (disk.chunk_index.length == 0) return std::nullopt;
    ChunkIndex index = ReadChunkIndex(source_.stream, disk.chunk_index);
    return LoadDiskChunkMap(index);
  }
  std::optional<ExtraFileChunkMap> LoadMap(const ExtraFileItem& file) const {
    if (file.chunk_index.length == 0) return std::nullopt;
    ChunkIndex index = ReadChunkIndex(source_.stream, file.chunk_index);
    return LoadExtraFileChunkMap(index);
  }

  // --- Before anything is copied -----------------------------------------------------------------

  void PlanItem(uint32_t item) {
    if (const auto* partition = source_.items.Get<PartitionItem>(item)) {
      const auto stream = OpenPartition(*partition);
      if (!stream) return;
      // Chunks that several partitions share are added several times here; Sort leaves one of
      // each.
      stream->ForEachStoredChunk([&](uint64_t chunk) {
        copy_.moves().Add(stream->GetChunkPosition(chunk), stream->GetChunkStoredSize(chunk));
      });
      // Looked up now, while the target's list holds no copied items yet. ClonePartition uses it
      // when the source names no partition that was copied.
      previous_items_[item] = FindPrevious(*partition, *stream);
    } else if (const auto* disk = source_.items.Get<DiskItem>(item)) {
      PlanChunks(LoadMap(*disk));
    } else if (const auto* file = source_.items.Get<ExtraFileItem>(item)) {
      PlanChunks(LoadMap(*file));
    }
  }

  // The partition that the image has had since an earlier time, of those with the same chunks.
  uint32_t FindPrevious(const PartitionItem& partition, const ImageStream& stream) const {
    // 0 stands for no partition, here and in the results below.
    if (!target_.stored || partition.ranges[PartitionItem::kChunkDigests].length == 0) return 0;
    const std::vector<PreviousPartition> previous = CollectPreviousPartitions(
        target_.info.items, target_.info.items.count(), target_.first_type, Deduplication::kOff);
    const auto* match = FindBestMatch(previous, partition, second_identifier_);
    if (!match) return 0;
    ChunkIndex index =
        ReadChunkIndex(*target_.stored, match->partition->ranges[PartitionItem::kChunkIndex]);
    // The map is loaded as a sequential one, so a random access index is ruled out first.
    if (index.header.Find(index_records::kRandomAccess)) return 0;
    const SequentialChunkMap map = LoadSequentialChunkMap(index, match->partition->info);
    // Equal block size, blocks per chunk and compression are all required; a difference in one of
    // them means no match.
    const bool same_chunks =
        map.geometry.block_bytes() == stream.chunk_geometry().block_bytes() &&
        map.geometry.blocks_per_chunk() == stream.chunk_geometry().blocks_per_chunk() &&
        map.compression == stream.GetCompressionId();
    return same_chunks ? match->item : 0;
  }

  template <typename Map>
  void PlanChunks(const std::optional<Map>& map) {
    if (!map) return;
    for (const ChunkEntry& chunk : map->chunks) {
      // An entry of size 0 has no data. CloneChunks skips the same entries, so each place it looks
      // up was added here.
      if (chunk.size != 0) copy_.moves().Add(chunk.position, chunk.size);
    }
  }

  // Whatever becomes of the next points in time, those that were copied are in the image.
  void CompleteImage() {
    // The list is written from a copy, and the target's info changes last: if writing throws, the
    // info is still that of the last complete image, and `next_` can go on to further points.
    ImageStreamInfo complete = next_;
    target_.writer.CloseSegment();
    WriteImageList(target_.writer, complete);
    target_.info = std::move(complete);
  }

  // --- Points in time ----------------------------------------------------------------------------

  void ClonePoint(uint32_t item, bool is_first) {
    copy_.CheckQuota();
    const auto& original = *source_.items.Get<PointInTime>(item);
    PointInTime point = original;
    // Taken before anything of the point is written; the length below is counted from here.
    point.start_offset = target_.writer.position();
    // In an empty target the point becomes a first one whatever it was. Otherwise the first copied
    // point takes the type the caller chose, and later ones keep theirs.
    if (next_.items.count() == 0) {
      point.type = PointInTime::kFirst;
    } else if (is_first) {
      point.type = target_.first_type;
    }
    if (options_.new_identifiers) GenerateRandom(point.identifier, false);
    new_places_[item] = next_.items.count();
    auto& added = *next_.items.AppendItem(ImageItem(std::move(point))).As<PointInTime>();

    AnnouncePointInTime(target_.writer, next_.items, new_places_[item]);

    data_size_ = 0;
    ForEachItem(item, [&](uint32_t each) {
      const uint32_t place = next_.items.count();
      CloneItem(each);
      // Set after the item is cloned and only if it was added, since kinds that CloneItem does not
      // know leave no item behind.
      if (next_.items.count() > place) new_places_[each] = place;
    });
    // The last point with a name gives the image its name.
    if (!original.name.empty()) next_.name = original.name;
    added.metadata = copy_.CopyRange(original.metadata, DataClass::kMetadata);
    added.data_size = data_size_;
    // Includes the metadata, which therefore has to be copied first.
    added.length = target_.writer.position() - added.start_offset;
    copy_.CheckWritten();
  }

  void CloneItem(uint32_t item) {
    if (source_.items.Get<PartitionItem>(item)) {
      next_.items.AppendItem(ImageItem(ClonePartition(item)));
    } else if (const auto* disk = source_.items.Get<DiskItem>(item)) {
      next_.items.AppendItem(ImageItem(
          DiskItem{disk->descriptor, CloneChunks(LoadMap(*disk), DataClass::kMetadata, nullptr)}));
    } else if (const auto* file = source_.items.Get<ExtraFileItem>(item)) {
      next_.items.AppendItem(ImageItem(
          ExtraFileItem{file->descriptor,
                        CloneChunks(LoadMap(*file), DataClass::kMetadataChunks, transformer_)}));
    } else if (const auto* group = source_.items.Get<GroupDescriptor>(item)) {
      next_.items.AppendItem(ImageItem(*group));
    }
  }

  // --- Partitions --------------------------------------------------------------------------------

  // One that could be rewritten becomes one that is only read.
  PartitionItem ClonePartition(uint32_t item) {
    const auto& original = *source_.items.Get<PartitionItem>(item);
    PartitionItem partition = original;
    uint32_t& source = partition.descriptor.source_item;
    // `source` still holds the number in the source's list here and gets the one in the target's
    // list. If no ancestor was copied, the partition found while planning takes its place, or 0.
    source = FindNewPlace(source);
    if (source == 0) source = previous_items_[item];

    bool transforms = false;
    if (const auto stream = OpenPartition(original)) {
      const uint32_t block_size = stream->chunk_geometry().block_bytes();
      const bool has_references = stream->IsDeduplicated();
      // Begin has to come before the chunks. TransformIndex calls it again with the same arguments
      // before the header.
      transforms = transformer_ && transformer_->Begin(block_size, has_references);
      // Has to precede MakeMap, which reads the new places that this fills in.
      CopyChunks(original, *stream, transforms);
      partition.ranges[PartitionItem::kChunkIndex] = copy_.WriteMetadata(
          TransformIndex(StoreChunkMap(MakeMap(*stream)), transformer_, block_size, has_references),
          DataClass::kPartitionIndex);
    }
    // Resolving references leaves the data of the blocks as it was, so digests stay true then.
    // Only a transformer of the caller may change data, and then the digests are dropped.
    const bool keeps_data = !transforms || !options_.transformer;
    for (size_t i = PartitionItem::kChunkIndex + 1; i < partition.ranges.size(); ++i) {
      const bool still_true = i != PartitionItem::kChunkDigests || keeps_data;
      partition.ranges[i] =
          still_true ? copy_.CopyRange(original.ranges[i], kRangeClasses[i]) : ImageRange{};
    }
    return partition;
  }

  void CopyChunks(const PartitionItem& partition, ImageStream& stream, bool transforms) {
    struct StoredChunk {
      uint64_t position;
      uint64_t number;
      uint64_t n;  // among those that are stored
    };
    std::vector<StoredChunk> chunks;
    uint64_t stored = 0;
    stream.ForEachStoredChunk([&](uint64_t chunk) {
      const uint64_t position = stream.GetChunkPosition(chunk);
      // Chunks that an earlier item brought over have a place already and are left out. They are
      // counted in `stored` all the same, or the digests behind them would be taken from the wrong
      // place.
      if (copy_.moves().Find(position).to == ChunkMove::kNotYet) {
        chunks.push_back({position, chunk, stored});
      }
      ++stored;
    });
    // Reads the source from front to back. This breaks the order of chunk numbers, which is why
    // `n` was kept: if chunks 0, 2 and 5 are stored, chunk 5 has n = 2 and the third digest.
    std::ranges::sort(chunks, {}, &StoredChunk::position);

    // Only chunks that are copied as they are can be the same as others.
    std::vector<Md5::Digest> digests;
    if (!transforms && !stream.IsDeduplicated()) {
      digests = ReadChunkDigests(source_.stream, partition, stored);
    }
    // Digests are comparable only among chunks of the same geometry and compression, so there is a
    // table for each form.
    ChunkHashTable& known =
        GetTable(known_chunks_, stream.chunk_geometry(), stream.GetCompressionId());

    const Bitmap metadata =
        ReadItemBitmap(source_.stream, partition.ranges[PartitionItem::kMetadataChunks]);
    std::optional<ChunkRecompressor> recompressor;
    if (transforms) recompressor.emplace(stream, target_.compression, *transformer_);
    std::vector<uint8_t> record;
    for (const auto& [position, chunk, n] : chunks) {
      ChunkMove& move = copy_.moves().Find(position);
      if (!digests.empty()) {
        // The target has the same chunk, so the move takes over its place and nothing is read or
        // written.
        if (const auto same = known.Lookup(digests[n])) {
          copy_.Settle(move, *same);
          continue;
        }
      }
      record.resize(move.size);
      stream.ReadStoredChunk(chunk, record);
      if (record.size() < stream.chunk_geometry().bitmap_bytes()) throw CorruptImage(Here());
      // Counted before the recompressor replaces the record. Chunks that were settled without
      // being written add nothing.
      data_size_ += PackedSize(stream.chunk_geometry(), record);
      const bool is_metadata = metadata.Contains(chunk);
      // May change the length of the record, so the move's new size can differ from its old one.
      if (recompressor) recompressor->Process(record, is_metadata);
      copy_.WriteChunk(move, record, is_metadata ? DataClass::kMetadataChunks : DataClass::kChunks);
      // Lets later chunks with this digest, also those of other partitions and points, use the
      // place just written.
      if (!digests.empty()) known.InsertOrUpdate({{move.to, move.new_size}, digests[n]});
    }
  }

  SequentialChunkMap MakeMap(ImageStream& stream) {
    SequentialChunkMap map{
        stream.chunk_geometry(), stream.GetCompressionId(), stream.IsDeduplicated(), {}};
    stream.ForEachStoredChunk([&](uint64_t chunk) {
      const ChunkMove& move = copy_.moves().Find(stream.GetChunkPosition(chunk));
      // Needs chunk numbers that rise, since a smaller one would cut off entries. Gaps get default
      // entries: with chunks 0 and 3 stored, the map has 4 entries, of which 1 and 2 are not
      // filled in.
      map.chunks.resize(chunk + 1);
      map.chunks[chunk] = {move.to, move.new_size};
    });
    return map;
  }

  // The partition that another one was made from, or the nearest one before it that is copied.
  uint32_t FindNewPlace(uint32_t item) const {
    while (item != 0) {
      const auto place = new_places_.find(item);
      // If item 9 was made from 6 and 6 from 3, and only 3 was copied, as item 2, the answer for 9
      // is 2.
      if (place != new_places_.end()) return place->second;
      const auto* partition = source_.items.Get<PartitionItem>(item);
      const uint32_t before = partition ? partition->descriptor.source_item : 0;
      // Each step goes to a smaller number, so the loop comes to an end with any list.
      item = before < item ? before : 0;  // a damaged list may name items in a circle
    }
    return 0;
  }

  // --- Disks and files ---------------------------------------------------------------------------

  template <typename Map>
  ImageRange CloneChunks(std::optional<Map> map, DataClass data_class,
                         ChunkTransformer* transformer) {
    if (!map) return {};
    for (ChunkEntry& chunk : map->chunks) {
      // Stays in the map as it is, so that the entries behind it keep their numbers.
      if (chunk.size == 0) continue;
      ChunkMove& move = copy_.moves().Find(chunk.position);
      // Disks and files can share chunks with items copied before; the place is then taken over
      // and nothing is read.
      if (move.to == ChunkMove::kNotYet) {
        copy_.WriteChunk(move, ReadBytes(source_.stream, {chunk.position, chunk.size}), data_class);
      }
      chunk.position = move.to;
      chunk.size = move.new_size;
    }
    // The entries have their new places by now. 1 and false are the block size and the lack of
    // references that Begin is told.
    return copy_.WriteMetadata(TransformIndex(StoreChunkMap(*map), transformer, 1, false),
                               DataClass::kMetadata);
  }

  const CloneSource& source_;
  const CloneTarget& target_;
  const CloneOptions& options_;
  // May be the one that resolves references, with the caller's behind it; options_.transformer is
  // the caller's alone.
  ChunkTransformer* const transformer_;
  Identifier second_identifier_{};               // of all points that are copied
  ImageStreamInfo next_;                         // what the target says in the end
  std::map<uint32_t, uint32_t> new_places_;      // of the source's items
  std::map<uint32_t, uint32_t> previous_items_;  // of the target, by the source's
  ChunkHashTables known_chunks_;                 // of the target
  // Set to 0 by ClonePoint before the items, and raised by CopyChunks.
  uint64_t data_size_ = 0;                       // of the point in time at hand
  ImageCopy copy_;
};

}  // namespace

void ClonePointsInTime(const CloneSource& source, std::span<const uint32_t> points,
                       const CloneTarget& target, const CloneOptions& options) {
  const std::vector<uint32_t> chosen = ChoosePoints(source.items, points);
  std::optional<UndedupTransformer> undedup;
  // With a resolver, references are resolved even if the caller has no transformer. The wrapper
  // lives here because PointCloner keeps just a pointer to it.
  if (source.resolver) undedup.emplace(*source.resolver, options.transformer);
  PointCloner(source, target, options, undedup ? &*undedup : options.transformer).Run(chosen);
}

}  // namespace resizer
