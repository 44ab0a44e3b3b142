// The journal of a volume: a ring of transactions, each a list of blocks and then their new
// contents.
//
// The info block, which tells where the journal lies, is big-endian like the volume. The journal
// itself has the numbers of the machine that wrote it; only little-endian ones are read.
#pragma once

#include <cstdint>
#include <span>
#include <vector>

#include "fs_formats/fields.h"
#include "fs_formats/hfsplus/big_endian.h"

namespace hfsplus {

namespace journal_info {
inline constexpr Field<uint32_t> kFlags{0};
inline constexpr Field<uint64_t> kOffset{36};  // of the journal, in bytes from the volume's start
inline constexpr Field<uint64_t> kJournalSize{44};
inline constexpr size_t kSize = 180;

inline constexpr uint32_t kInThisVolume = 1;
inline constexpr uint32_t kOnOtherDevice = 2;
inline constexpr uint32_t kNeedsInitialisation = 4;
}  // namespace journal_info

namespace journal_header {
using fs_formats::Field;
inline constexpr Field<uint32_t> kMagic{0};
inline constexpr Field<uint32_t> kEndian{4};
inline constexpr Field<uint64_t> kStart{8};  // bytes from the journal's start, as all here
inline constexpr Field<uint64_t> kEnd{16};   // of the last transaction; equal when there is none
inline constexpr Field<uint64_t> kJournalSize{24};
inline constexpr Field<uint32_t> kListSize{32};  // of the area for each list of blocks
inline constexpr Field<uint32_t> kChecksum{36};
// A sector of the disk that the journal was made on, which all in it is counted in. The ring of
// transactions begins behind it.
inline constexpr Field<uint32_t> kHeaderSize{40};
inline constexpr size_t kSize = 44;              // as far as the checksum tells
inline constexpr Field<uint32_t> kSequence{44};  // of the last transaction ever written

inline constexpr uint32_t kMagicValue = 0x4a4e4c78;
inline constexpr uint32_t kEndianValue = 0x12345678;
}  // namespace journal_header

namespace block_list {
using fs_formats::Field;
inline constexpr Field<uint16_t> kMostBlocks{0};
inline constexpr Field<uint16_t> kBlockCount{2};  // entries, with the first, which names no block
inline constexpr Field<uint32_t> kBytesUsed{4};   // by the list's area and the contents
inline constexpr Field<uint32_t> kChecksum{8};    // of the first 32 bytes
inline constexpr Field<uint32_t> kFlags{12};
// Each transaction has the number behind that of the last one, so that what an earlier round left
// in the ring is not taken for newer. 0 is none.
inline constexpr Field<uint32_t> kSequence{28};
inline constexpr size_t kEntrySize = 16;  // also the size of the fields above
inline constexpr size_t kChecked = 32;

inline constexpr uint32_t kBlocksHaveChecksums = 1;

// Of an entry.
inline constexpr Field<uint64_t> kSector{0};  // on the volume, counted in the journal's sectors
inline constexpr Field<uint32_t> kSize{8};
inline constexpr Field<uint32_t> kBlockChecksum{12};
inline constexpr uint64_t kCancelled = ~uint64_t{0};  // as a sector: the contents count no more
}  // namespace block_list

class JournalChecksum {
 public:
  void Add(std::span<const uint8_t> bytes) {
    for (const uint8_t byte : bytes) value_ = (value_ << 8) ^ (value_ + byte);
  }
  uint32_t Get() const { return ~value_; }

 private:
  uint32_t value_ = 0;
};

// Of a record whose checksum field counts as 0.
template <typename Record>
uint32_t ChecksumWithout(fs_formats::Field<uint32_t> field, Record record) {
  field.Set(&record[0], 0);
  JournalChecksum checksum;
  checksum.Add(record);
  return checksum.Get();
}

// `header` begins with that of a journal.
inline void UpdateHeaderChecksum(std::vector<uint8_t>& header) {
  const std::vector<uint8_t> fields(header.begin(), header.begin() + journal_header::kSize);
  journal_header::kChecksum.Set(&header[0], ChecksumWithout(journal_header::kChecksum, fields));
}

}  // namespace hfsplus
