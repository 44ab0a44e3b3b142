/*
 * Reads and builds the tail from which an image is opened. Reading goes backwards: the last 8
 * bytes give the length of the store before them, and its records then fill the ImageStreamInfo.
 * Writing collects records in a StoreWriter and puts the same 8 bytes behind the sorted result.
 * Both directions share the record numbers below, so a record added to one needs its counterpart
 * in the other.
 */
#include "image_engine/list/image_end.h"

#include "encryption/crypt_engine.h"
#include "fs_processors/errors.h"
#include "image_engine/blocks/block_storage.h"
#include "image_engine/records/point_in_time_records.h"
#include "image_engine/records/record_fields.h"
#include "image_engine/records/tagged_store.h"
#include "kernel/text/bocu1.h"

namespace resizer {

namespace {

// Four bytes of store length, then four of magic number, both little-endian.
constexpr uint64_t kTrailerSize = 8;
constexpr uint32_t kMagic = 0x94e18a2b;

// Records that stand only here.
constexpr uint16_t kListOffsetRecord = 0;
constexpr uint16_t kListLengthRecord = 1;
constexpr uint16_t kBlockSizeRecord = 3;
constexpr uint16_t kFreeListRecord = 157;
constexpr uint16_t kOldNameRecord = 203;
constexpr uint16_t kProtectionRecord = 201;
constexpr uint16_t kOldProtectionRecord = 98;

constexpr uint16_t kSectorBySectorRecord = 90;  // of a partition

// The newer record wins when both are there; an image with neither has an empty name.
std::u16string ReadImageName(StoreReader& store) {
  if (const auto name = store.Find(kNameRecord)) {
    return DecodeBocu1({reinterpret_cast<const char*>(name->data()), name->size()});
  }
  const auto old_name = store.Find(kOldNameRecord);
  return old_name ? DecodeUtf16(*old_name) : std::u16string();
}

// Password checks have a fixed size, and may have lost zeros at their end to the store.
void RestorePasswordCheck(std::vector<uint8_t>& info) {
  if (info.empty()) return;
  const auto scheme = static_cast<ProtectionScheme>(info[0]);
  // One byte of scheme and 20 of check: 18 bytes that were read get 3 zeros back. Longer data
  // stays as it is.
  if (scheme == ProtectionScheme::kMd5Password && info.size() < 21) info.resize(21);
  if (scheme == ProtectionScheme::kCrc32Password && info.size() < 5) info.resize(5);
}

std::vector<uint8_t> ReadProtectionInfo(StoreReader& store) {
  std::vector<uint8_t> info;
  if (const auto record = store.Find(kProtectionRecord)) {
    info.assign(record->begin(), record->end());
    RestorePasswordCheck(info);
  } else if (const auto check = store.Find(kOldProtectionRecord)) {
    // The old record has no scheme byte. One is put in front, so that the rest of the program
    // meets a single form; a check of more than 20 bytes would not fit it.
    if (check->size() > 20) throw UnsupportedImageVersion(Here());
    info.push_back(static_cast<uint8_t>(ProtectionScheme::kMd5Password));
    info.insert(info.end(), check->begin(), check->end());
    RestorePasswordCheck(info);
  } else {
    // The result is dropped: the lookup only keeps CheckAllRead from meeting a record that nobody
    // asked for.
    store.Find(89);  // once had a meaning
  }
  return info;
}

// Missing records are no error here. MakeImageEnd writes identifier, type, time and bias for
// protected images only, so for others these keep their defaults and just the sizes count.
NewestPointInTime ReadNewest(StoreReader& store) {
  NewestPointInTime newest;
  if (Identifier identifier; store.Read(kIdentifierRecord, identifier)) {
    newest.identifier = identifier;
  }
  newest.type = ReadPointInTimeType(store, PointInTime::kLater);
  newest.time = store.ReadNumber<uint32_t>(kPointInTimeRecord).value_or(0);
  newest.bias = DecodeBias(store.ReadNumber<uint32_t>(kBiasRecord).value_or(0));
  newest.has_sector_by_sector = store.ReadFlag(kSectorBySectorRecord);
  newest.length = store.ReadNumber<uint64_t>(kLengthRecord).value_or(0);
  newest.data_size = store.ReadNumber<uint64_t>(kDataSizeRecord).value_or(0);
  newest.cumulative_data_size = store.ReadNumber<uint64_t>(kCumulativeDataSizeRecord).value_or(0);
  return newest;
}

// Each point in time replaces the whole description, including the sector-by-sector flag, so only
// partitions behind the last one count. If such a partition follows the first point and a plain
// one the second, the flag ends up false. An empty list gives the defaults.
NewestPointInTime DescribeNewest(const ImageList& items) {
  NewestPointInTime newest;
  for (uint32_t i = 0; i < items.count(); ++i) {
    if (const auto* point = items.Get<PointInTime>(i)) {
      newest = {point->identifier,
                i == 0 ? PointInTime::kFirst : point->type,
                point->time,
                point->bias,
                false,
                point->length,
                point->data_size,
                point->cumulative_data_size};
    } else if (const auto* partition = items.Get<PartitionItem>(i)) {
      newest.has_sector_by_sector |= partition->descriptor.sector_by_sector;
    }
  }
  return newest;
}

std::vector<uint8_t> AddTrailer(std::vector<uint8_t> end) {
  const size_t store_size = end.size();
  end.resize(store_size + kTrailerSize);
  // With a store of 100 bytes, the length goes to offset 100 and the magic number to 104, 108
  // bytes in all.
  StoreLe(&end[store_size], static_cast<uint32_t>(store_size));
  StoreLe(&end[store_size + 4], kMagic);
  return end;
}

}  // namespace

ImageEnd ReadImageEnd(ri_file& stream, ImageStreamInfo& info) {
  const uint64_t size = stream.size();
  ThrowIfReadFailed(Here(), stream);
  // Keeps the subtractions below from wrapping in a stream shorter than the trailer.
  if (size < kTrailerSize) throw CorruptImage(Here());
  const std::vector<uint8_t> trailer = ReadBytes(stream, {size - kTrailerSize, kTrailerSize});
  const uint64_t store_size = LoadLe<uint32_t>(&trailer[0]);
  if (LoadLe<uint32_t>(&trailer[4]) != kMagic || store_size > size - kTrailerSize) {
    throw CorruptImage(Here());
  }

  ImageEnd end;
  // A stream of 1000 bytes with a store of 100 has its end begin at 892. The check above
  // guarantees that this does not go below 0.
  end.position = size - kTrailerSize - store_size;
  const std::vector<uint8_t> bytes = ReadBytes(stream, {end.position, store_size});
  StoreReader store(bytes);
  end.list.offset = store.ReadNumber<uint64_t>(kListOffsetRecord).value_or(0);
  // Only the low 32 bits count: 0x100000010 is read as 0x10. Offset and length are not compared
  // with the stream here; ImageListReader does that before it reads the list.
  end.list.length = store.ReadNumber<uint64_t>(kListLengthRecord).value_or(0) & 0xffffffff;
  info.name = ReadImageName(store);
  info.protection_info = ReadProtectionInfo(store);
  info.newest = ReadNewest(store);
  info.block_size = store.ReadNumber<uint32_t>(kBlockSizeRecord).value_or(0);
  info.free_list_start = store.ReadNumber<uint32_t>(kFreeListRecord).value_or(kNoBlock);
  store.ReadNumber<uint64_t>(18);  // once had a meaning
  // Every record that an end may hold must have been looked up by now, so a new one has to be read
  // above this line.
  store.CheckAllRead();
  if (info.block_size != 0 && !IsBlockSize(info.block_size)) throw CorruptImage(Here());
  return end;
}

// `info.newest` is not used, so a caller that changed the items need not update it.
std::vector<uint8_t> MakeImageEnd(const ImageStreamInfo& info, ImageRange list) {
  StoreWriter store;
  store.AddNumber(kListOffsetRecord, list.offset);
  store.AddNumberForced(kListLengthRecord, list.length);  // no store is empty
  WriteName(info.name, store);
  const NewestPointInTime newest = DescribeNewest(info.items);
  store.AddNumber(kLengthRecord, newest.length);
  store.AddNumber(kDataSizeRecord, newest.data_size);
  store.AddNumber(kCumulativeDataSizeRecord, newest.cumulative_data_size);
  // The list of a protected image cannot be read without the key, so what identifies its newest
  // point in time is repeated here in the clear.
  if (!info.protection_info.empty()) {
    store.Add(kProtectionRecord, info.protection_info);
    if (newest.identifier) store.AddForced(kIdentifierRecord, *newest.identifier);
    WritePointInTimeType(newest.type, store);
    store.AddNumber(kPointInTimeRecord, newest.time);
    store.AddNumber(kBiasRecord, EncodeBias(newest.bias));
    if (newest.has_sector_by_sector) store.AddFlag(kSectorBySectorRecord);
  }
  store.AddNumber(kBlockSizeRecord, info.block_size);
  if (info.free_list_start != kNoBlock) {
    // Forced because 0 is a block number like others, while a missing record is read as kNoBlock.
    store.AddNumberForced(kFreeListRecord, info.free_list_start);
  }

  return AddTrailer(store.Sort());
}

// ReadImageEnd takes such an end as one with a list of length 0, no block size and no free blocks.
std::vector<uint8_t> MakeProtectionEnd(std::span<const uint8_t> protection_info) {
  StoreWriter store;
  store.Add(kProtectionRecord, protection_info);
  return AddTrailer(store.Sort());
}

}  // namespace resizer
