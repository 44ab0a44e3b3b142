/*
 * Prepares a new point in time to reuse what earlier ones stored, with NewPointInTime carrying the
 * state between the steps. LoadPreviousChunkMaps fills its chunk maps, tables and filter from the
 * image and the journal. StartPointInTime then calls Init on that same journal, so it has to
 * follow the load, which determines how much of the journal survives. SelectPreviousBackup
 * searches the chunk maps for a partition and falls back on ChooseChunkGeometry when none fits.
 */
#include "image_engine/previous/previous_backup.h"

#include <algorithm>
#include <set>
#include <utility>
#include <vector>

#include "fs_processors/errors.h"
#include "image_engine/consolidation/known_chunks.h"
#include "image_engine/list/image_list_writer.h"
#include "image_engine/reader/partition_data.h"

namespace resizer {

namespace {

constexpr uint64_t kTooManyChunks = 76'695'845;  // of one partition
constexpr uint64_t kTooManyHashes = 149'797;     // for the tables, when a filter will do
constexpr uint64_t kFilterBitsPerHash = 9;
constexpr uint64_t kLargestFilter = 0xffffffff;
constexpr size_t kDigestSize = std::tuple_size_v<Md5::Digest>;

void OpenChunks(NewPointInTime& target, const PreviousPartition& previous) {
  const PartitionItem& partition = *previous.partition;
  PreviousChunks chunks;
  chunks.stream = OpenImageStream(target.image, target.blocks, partition, nullptr);
  if (target.find_hash_list) {
    chunks.hashes = ReadHashList(target.image, target.find_hash_list(partition));
  }
  if (target.preload) chunks.stream->Preload();
  target.chunk_maps[previous.item] = std::move(chunks);
}

void AddHashes(NewPointInTime& target, const PartitionItem& partition) {
  const std::vector<uint8_t> hashes =
      ReadBytes(target.image, partition.ranges[PartitionItem::kChunkDigests]);
  Md5::Digest digest;
  // The condition leaves out a remainder shorter than a digest.
  for (size_t at = 0; at + kDigestSize <= hashes.size(); at += kDigestSize) {
    std::copy_n(&hashes[at], kDigestSize, digest.begin());
    target.known_hashes.Add(digest);
  }
}

}  // namespace

void LoadPreviousChunkMaps(NewPointInTime& target, std::span<const PartitionItem* const> partitions,
                           bool allow_bloom_filter, const CancelFlag* cancel) {
  const bool deduplicates = target.deduplication != Deduplication::kOff;
  const std::vector<PreviousPartition> previous =
      CollectPreviousPartitions(target.items, target.first_item, target.type, target.deduplication);
  // Holds addresses of elements of `previous`, which must therefore not change while this set is
  // in use. Two new partitions with the same match yield one entry.
  std::set<const PreviousPartition*> chosen;
  for (const PartitionItem* partition : partitions) {
    if (const auto* match = FindBestMatch(previous, *partition, target.second_identifier))
      chosen.insert(match);
  }

  // Only a deduplicating kLater point keeps what an earlier call learned. If anything was kept,
  // the block below is skipped, and neither the hashes are counted nor the journal exported again.
  if (!deduplicates || target.type != PointInTime::kLater) {
    target.known_chunks.clear();
    target.known_hashes = {};
  }
  bool loads_all = false;
  if (deduplicates && target.known_chunks.empty() && target.known_hashes.empty()) {
    uint64_t hashes = 0;
    for (const PreviousPartition& each : previous) {
      // Chosen partitions are not counted, since their chunks go to the tables in either case.
      if (!each.deduplicates || chosen.contains(&each)) continue;
      hashes += each.partition->ranges[PartitionItem::kChunkDigests].length / kDigestSize;
    }
    // With the filter allowed, 149,796 hashes still go to the tables, while 149,797 go to the
    // filter.
    loads_all = hashes > 0 && (hashes < kTooManyHashes || !allow_bloom_filter);
    if (hashes > 0 && !loads_all) {
      // Caps the product below at 32 bits: at most 477,218,588 hashes are reckoned with, which
      // gives 4,294,967,292 filter bits. More hashes than that share the same filter.
      const uint64_t most = kLargestFilter / kFilterBitsPerHash;
      target.known_hashes = BloomFilter(std::min(hashes, most) * kFilterBitsPerHash);
    }
    if (target.journal) target.journal->ExportChunks(target.known_chunks);
  }

  const AddChunk add = deduplicates ? &ChunkHashTable::InsertOrUpdate : &ChunkHashTable::Append;
  for (const PreviousPartition& each : previous) {
    if (cancel && *cancel) throw Canceled(Here());
    const bool is_chosen = chosen.contains(&each);
    // A chosen partition is always loaded into the tables and opened. The others are loaded whole,
    // reduced to bits in the filter, or passed over.
    if (is_chosen || loads_all) {
      AddKnownChunks(target.image, *each.partition, target.known_chunks, add);
      if (is_chosen) OpenChunks(target, each);
    } else if (each.deduplicates && !target.known_hashes.empty()) {
      AddHashes(target, *each.partition);
    }
  }
}

PreviousBackup SelectPreviousBackup(NewPointInTime& target, const PartitionItem& partition,
                                    uint32_t sectors_per_block) {
  for (auto& [item, chunks] : target.chunk_maps) {
    const ChunkGeometry& geometry = chunks.stream->chunk_geometry();
    const auto* earlier = target.items.Get<PartitionItem>(item);
    // A different block size rules out an earlier partition even if all its figures agree, because
    // its chunk geometry is taken over unchanged.
    if (earlier && SamePartitionGeometry(*earlier, partition) &&
        geometry.sectors_per_block() == sectors_per_block) {
      // The pointer leads into target.chunk_maps, so it is valid only as long as that element
      // exists.
      return {geometry, &chunks};
    }
  }
  return {ChooseChunkGeometry(partition, sectors_per_block, target.chunk_size), nullptr};
}

ChunkGeometry ChooseChunkGeometry(const PartitionItem& partition, uint32_t sectors_per_block,
                                  uint32_t chunk_size) {
  const PartitionInfo& info = partition.info;
  const ChunkGeometry block(info.sector_size, sectors_per_block, 1, 0);
  const uint64_t data_start = partition.descriptor.sector_by_sector ? 0 : GetFatDataStart(info);
  // Ends: a chunk that no image can have is thrown by its geometry.
  for (uint32_t blocks = std::max(chunk_size / block.block_bytes(), 1u);; blocks *= 2) {
    const uint64_t sectors = uint64_t{blocks} * sectors_per_block;
    // The distance from data_start to the next multiple of a chunk. For 512 sectors and a data
    // start of 1000 it is 512 - 488 = 24. The outer remainder turns a full 512 into 0 when the
    // data start is already a multiple.
    const uint64_t offset = (sectors - data_start % sectors) % sectors;
    const ChunkGeometry geometry(info.sector_size, sectors_per_block, blocks,
                                 static_cast<uint32_t>(offset));
    geometry.CheckSectorCount(info.sector_count);
    if (geometry.ChunkCount(info.sector_count) < kTooManyChunks) return geometry;
  }
}

void StartPointInTime(NewPointInTime& target, const ImageStreamInfo& info, ImageFileWriter& writer,
                      raccess_file& output) {
  writer.BeginAppend(output);
  AnnouncePointInTime(writer, target.items, target.first_item);
  // Dropped before the check below, so that a point without deduplication leaves the journal file
  // as it is.
  if (target.deduplication == Deduplication::kOff) target.journal.reset();
  if (target.journal) {
    const uint64_t end = WriteProtectionEnd(writer, info);
    target.journal->Init({ReadArchiveIdentity(output), end});
  }
  writer.OpenSegment();
}

}  // namespace resizer
