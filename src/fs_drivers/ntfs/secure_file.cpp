/*
 * Stores security descriptors for the volume and gives each a number by which it is found again. A
 * descriptor lies in the data stream behind a 20-byte header, and that header is also the data of
 * its entries in two indexes, one by id and one by hash and id. GetSecurityId searches by hash for
 * an equal descriptor and appends a new one only when there is none. GetDescriptor goes from the
 * id to the place and reads there.
 */
#include "fs_drivers/ntfs/secure_file.h"

#include <algorithm>
#include <bit>

#include "fs_drivers/failure.h"
#include "fs_drivers/ntfs/base_file_record.h"
#include "fs_drivers/ntfs/ntfs_driver.h"
#include "fs_formats/ntfs/attribute_values.h"
#include "kernel/rounding.h"

namespace ntfs {

namespace {

using fs_formats::Field;

// What stands in front of a descriptor, and as data in both indexes.
constexpr Field<uint32_t> kHash{0x00};
constexpr Field<uint32_t> kId{0x04};
constexpr Field<uint64_t> kOffset{0x08};
constexpr Field<uint32_t> kLength{0x10};  // with this header
constexpr uint32_t kHeader = 0x14;

// Chunks of descriptors alternate with copies of them.
constexpr uint64_t kChunk = 0x40000;
// The lowest number given out, even when the index is empty; 0 is the answer for an empty
// descriptor.
constexpr uint32_t kFirstId = 0x100;

uint32_t HashOf(std::span<const uint8_t> descriptor) {
  uint32_t hash = 0;
  // Words 1 and 2 give 1 and then 8 + 2 = 10. Up to 3 bytes at the end do not count, and equal
  // hashes are told apart by comparing the descriptors.
  for (size_t i = 0; i + 4 <= descriptor.size(); i += 4) {
    hash = std::rotl(hash, 3) + LoadLe<uint32_t>(&descriptor[i]);
  }
  return hash;
}

// An entry of either index: the header under a key made of its first fields.
std::vector<uint8_t> MakeEntry(std::span<const uint8_t> key, std::span<const uint8_t> header) {
  // The entry's length is rounded up to 8, while the data offset and length give the exact place;
  // the padding stays zero.
  std::vector<uint8_t> entry(RoundUp(index_entry::kKey + key.size() + header.size(), 8));
  index_entry::kDataOffset.Set(entry.data(), index_entry::kKey + key.size());
  index_entry::kDataLength.Set(entry.data(), header.size());
  index_entry::kLength.Set(entry.data(), entry.size());
  index_entry::kKeyLength.Set(entry.data(), key.size());
  std::ranges::copy(key, entry.begin() + index_entry::kKey);
  std::ranges::copy(header, entry.begin() + index_entry::kKey + key.size());
  return entry;
}

}  // namespace

SecureFile::SecureFile(NTFSDriver& driver)
    : driver_(driver),
      file_(driver.OpenRecord(system_record::kSecure)),
      data_(file_->Require(AttributeType::kData, kSecurityData)),
      by_id_(driver, *file_, kSecurityIdIndex, index_root::kByNumber, CompareNumbers),
      by_hash_(driver, *file_, kSecurityHashIndex, index_root::kBySecurityHash, CompareNumbers),
      next_id_(kFirstId) {
  for (IndexCursor entry = by_id_.First(); entry.valid(); entry.Next()) {
    RequireSound(entry.key().size() >= 4, Here());
    // Ends one above the highest id in use, so a new id cannot meet an existing one.
    next_id_ = std::max(next_id_, LoadLe<uint32_t>(entry.key().data()) + 1);
  }
}

SecureFile::~SecureFile() = default;

// `place`: the data of an index entry.
std::vector<uint8_t> SecureFile::Read(std::span<const uint8_t> place) {
  // Data too short for a header counts as length 0 and fails the next test, which also bounds the
  // allocation.
  const uint32_t length = place.size() < kHeader ? 0 : kLength.Get(place.data());
  if (length < kHeader || length > kChunk) {
    Fail(Here(), file_errors::kFileCorrupted);
  }
  std::vector<uint8_t> record(length);
  if (data_.Read(record.data(), kOffset.Get(place.data()), length) < length) {
    Fail(Here(), file_errors::kFileCorrupted);
  }
  return record;
}

std::vector<uint8_t> SecureFile::GetDescriptor(uint32_t id) {
  uint8_t key[4];
  StoreLe(key, id);
  const IndexCursor entry = by_id_.Find(key);
  // A valid entry need not be the one asked for, so its key is compared.
  if (!entry.valid() || !std::ranges::equal(entry.key(), key)) {
    Fail(Here(), file_errors::kNotFound);
  }
  std::vector<uint8_t> record = Read(entry.data());
  record.erase(record.begin(), record.begin() + kHeader);
  return record;
}

uint32_t SecureFile::GetSecurityId(std::span<const uint8_t> descriptor) {
  if (descriptor.empty()) return 0;
  // The limit is 262104 bytes. With its own header and the margin that Append keeps, such a record
  // just fills a chunk.
  if (descriptor.size() > kChunk - 2 * kHeader) {
    Fail(Here(), file_errors::kNotSupported);
  }
  std::vector<uint8_t> record(kHeader);
  kHash.Set(record.data(), HashOf(descriptor));
  record.insert(record.end(), descriptor.begin(), descriptor.end());

  // The key is the hash followed by the id, which is still 0 here, so the search starts in front
  // of every entry with this hash. The loop leaves at the first other hash.
  for (IndexCursor entry = by_hash_.Find({record.data(), 8}); entry.valid(); entry.Next()) {
    const std::span<const uint8_t> place = entry.data();
    if (place.size() < kHeader || kHash.Get(place.data()) != kHash.Get(record.data())) break;
    if (kLength.Get(place.data()) != record.size()) continue;
    const std::vector<uint8_t> known = Read(place);
    // The header in the stream must repeat the one in the index, or the entry points to something
    // else.
    if (!std::equal(known.begin(), known.begin() + kHeader, place.begin())) {
      Fail(Here(), file_errors::kFileCorrupted);
    }
    if (std::ranges::equal(std::span(known).subspan(kHeader), descriptor)) {
      return kId.Get(place.data());
    }
  }

  const uint32_t id = next_id_++;
  kId.Set(record.data(), id);
  kLength.Set(record.data(), record.size());
  // Id and length are set before this call because Append stores a copy of the record. That copy
  // gets its offset there, and this one gets it here for the index entries.
  kOffset.Set(record.data(), Append(record));
  const std::span<const uint8_t> header(record.data(), kHeader);
  // The record is written first, then the entry by id, then the one by hash, with KeepOrder
  // between the steps. The other way round, an entry could name a place where no record stands
  // yet.
  driver_.KeepOrder();
  by_id_.Insert(MakeEntry(header.subspan(kId.offset, 4), header));
  driver_.KeepOrder();
  by_hash_.Insert(MakeEntry(header.first(8), header));
  return id;
}

// Answers where the record went, and enters that in it.
uint64_t SecureFile::Append(std::span<const uint8_t> bytes) {
  std::vector<uint8_t> record(bytes.begin(), bytes.end());
  // The stream ends with the copy, one chunk beyond the main record, and clearing that bit gives
  // the main end. A size of 0x40124 gives 0x124, the next record starts at 0x130, and the 12 bytes
  // between are zeroed.
  const uint64_t old_end = data_.GetSize() & ~kChunk;
  uint64_t offset = RoundUp(old_end, 16);
  uint64_t fill_end = offset;
  // A record that does not fit moves past the copy's chunk: from 0x3fff0 to 0x80000, with zeros up
  // to 0x40000. The margin of one header keeps the end of a record placed here at 0x3ffec of its
  // chunk or below, so rounding up to 16 cannot carry the next one into the copy's chunk.
  if (offset % kChunk + record.size() + kHeader > kChunk) {
    fill_end = offset / kChunk * kChunk + kChunk;
    offset = offset / kChunk * kChunk + 2 * kChunk;
  }
  kOffset.Set(record.data(), offset);
  data_.SetSize(offset + record.size() + kChunk);
  const std::vector<uint8_t> zeros(fill_end - old_end);
  // Both chunks get the same bytes, so the copy's header also names the offset of the main record.
  for (const uint64_t copy : {uint64_t{0}, kChunk}) {
    data_.WriteAll(zeros.data(), old_end + copy, zeros.size());
    data_.WriteAll(record.data(), offset + copy, record.size());
  }
  return offset;
}

}  // namespace ntfs
