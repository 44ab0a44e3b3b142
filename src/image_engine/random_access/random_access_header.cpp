/*
 * Converts the description of a rewritable partition between tagged records and
 * RandomAccessHeader, and works one out for a new partition. What is read is checked against the
 * storage's block size and the limits of the slot layout before it is returned. The records hold
 * no compression number, only a flag for data in the clear, so a reader has to say which
 * compression it wants.
 */
#include "image_engine/random_access/random_access_header.h"

#include <algorithm>

#include "fs_processors/errors.h"
#include "image_engine/blocks/slot_tree.h"
#include "image_engine/compressor.h"
#include "image_engine/random_access/chunk_store.h"
#include "image_engine/streams/chunk_index.h"
#include "kernel/rounding.h"

namespace resizer {

namespace {

// A missing number becomes 0, which the checks in ReadRandomAccessHeader refuse for the chunk
// count, the slots and the block size.
uint32_t ReadNumber(StoreReader& store, uint16_t id) {
  return store.ReadNumber<uint32_t>(id).value_or(0);
}

// Room for the largest record that any compressor may write here later.
uint64_t CountSlots(const ChunkGeometry& geometry, uint32_t block_size, uint32_t compression) {
  // The number of slots is stored in the header and stays, while a later Reopen may bring another
  // compression; kFast therefore gets the room of kZlib.
  const uint32_t largest = compression == compression::kFast ? compression::kZlib : compression;
  const uint64_t record = ChunkStore::kPrefixSize + geometry.bitmap_bytes() +
                          CreateCompressor(largest)->MaxOutputSize(geometry.chunk_bytes());
  // A prefix of 4, a bitmap of 32 and at most 70000 bytes of output make 70036, so 18 blocks of
  // 4096. The minimum leaves room for the slots of a sequential range.
  return std::max<uint64_t>(DivideUp(record, block_size), kSequentialSlots);
}

}  // namespace

uint32_t ChooseCompression(bool stored_in_the_clear, uint32_t wanted) {
  if (stored_in_the_clear) return compression::kStored;
  return wanted == compression::kStored ? compression::kZlib : wanted;
}

RandomAccessHeader ReadRandomAccessHeader(StoreReader& store, uint32_t block_size,
                                          uint32_t wanted) {
  // Only marks the record as read, so that CheckAllRead does not count it as unknown.
  store.ReadFlag(index_records::kRandomAccess);
  RandomAccessHeader header;
  header.geometry = ReadChunkGeometry(store);
  header.compression = ChooseCompression(store.ReadFlag(index_records::kStoredInTheClear), wanted);
  header.chunk_count = ReadNumber(store, index_records::kEntryCount);
  header.slots_per_chunk = ReadNumber(store, index_records::kSlotsPerChunk);
  header.root = ReadNumber(store, index_records::kRoot);
  // Not 0 when missing, since that would name a block, and Resume would take it for a copy that
  // must be kept up.
  header.root_copy = store.ReadNumber<uint32_t>(index_records::kRootCopy).value_or(kNoBlock);
  // Multiplied in 64 bits, so that a large number cannot wrap around to the expected block size.
  const uint64_t storage_block = uint64_t{header.geometry.sector_size()} *
                                 ReadNumber(store, index_records::kSectorsPerStorageBlock);
  store.CheckAllRead();

  // Stored chunks tell their size in 32 bits, so no more slots than that can be of use.
  const uint64_t most_slots = (uint64_t{1} << 32) / block_size;
  // With fewer than kSequentialSlots, the range of a sequential chunk would run into the slots of
  // the next chunk. Blocks of 4096 allow at most 1048576 slots.
  if (storage_block != block_size || header.chunk_count == 0 ||
      header.slots_per_chunk < kSequentialSlots || header.slots_per_chunk > most_slots) {
    throw CorruptImage(Here());
  }
  return header;
}

RandomAccessHeader MakeRandomAccessHeader(const ChunkGeometry& geometry, uint64_t sector_count,
                                          uint32_t block_size, uint32_t compression) {
  geometry.CheckSectorCount(sector_count);
  const uint64_t chunk_count = geometry.ChunkCount(sector_count);
  // A smaller block would be stored as 0 sectors, which reading refuses.
  if (block_size < geometry.sector_size()) throw CorruptImage(Here());
  if (chunk_count > UINT32_MAX) throw LimitOf32Bit(Here());
  RandomAccessHeader header;
  header.geometry = geometry;
  header.compression = compression;
  header.chunk_count = static_cast<uint32_t>(chunk_count);
  header.slots_per_chunk = static_cast<uint32_t>(CountSlots(geometry, block_size, compression));
  return header;
}

std::vector<uint8_t> StoreRandomAccessHeader(const RandomAccessHeader& header,
                                             uint32_t block_size) {
  StoreWriter store;
  WriteChunkGeometry(header.geometry, store);
  store.AddNumber(index_records::kEntryCount, header.chunk_count);
  store.AddNumber(index_records::kSlotsPerChunk, header.slots_per_chunk);
  // Reading multiplies this back and compares, so the block size must be a multiple of the sector
  // size: 4096 / 512 is stored as 8.
  store.AddNumber(index_records::kSectorsPerStorageBlock,
                  block_size / header.geometry.sector_size());
  if (header.compression == compression::kStored) store.AddFlag(index_records::kStoredInTheClear);
  store.AddFlag(index_records::kRandomAccess);
  store.AddNumberForced(index_records::kRoot, header.root);
  if (header.root_copy != kNoBlock)
    store.AddNumberForced(index_records::kRootCopy, header.root_copy);
  return store.Sort();
}

}  // namespace resizer
