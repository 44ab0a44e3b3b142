/*
 * Interprets and checks the blocks of a journal, and formats or empties its superblock.
 * JournalSuperblock::Read settles the features, the checksum version and the seed, and the code
 * for log blocks takes its layouts from these. JournalBlock::Read accepts a block only for the
 * expected sequence; its type() then tells which of the getters applies. A JournalBlock keeps only
 * a view of the bytes and a pointer to the JournalSuperblock, so both must outlive it.
 */
#include "fs_formats/ext/journal.h"

#include <algorithm>
#include <cstring>

namespace ext {

namespace {

constexpr uint32_t kMagic = 0xc03b3998;
constexpr uint32_t kHeadSize = 12;  // magic, type, sequence

// Types of a superblock.
constexpr uint32_t kVersion1 = 3;
constexpr uint32_t kVersion2 = 4;

// Fields of the superblock.
constexpr size_t kBlockSize = 12;
constexpr size_t kLength = 16;
constexpr size_t kFirst = 20;
constexpr size_t kSequence = 24;
constexpr size_t kStart = 28;
constexpr size_t kCompatible = 36;
constexpr size_t kIncompatible = 40;
constexpr size_t kReadOnly = 44;
constexpr size_t kIdentifier = 48;
constexpr size_t kUsers = 64;
constexpr size_t kChecksumType = 80;
constexpr size_t kChecksum = 252;
constexpr size_t kSize = 1024;

constexpr uint32_t kCommitChecksums = 0x1;  // compatible; the others are incompatible
constexpr uint32_t kRevocations = 0x1;
constexpr uint32_t k64Bit = 0x2;
constexpr uint32_t kAsynchronous = 0x4;
constexpr uint32_t kChecksums2 = 0x8;
constexpr uint32_t kChecksums3 = 0x10;
constexpr uint8_t kCrc32c = 4;

// Flags of a tag.
constexpr uint32_t kEscaped = 0x1;
constexpr uint32_t kSameIdentifier = 0x2;  // else the tag is followed by one
constexpr uint32_t kLastTag = 0x8;
constexpr uint32_t kIdentifierSize = 16;

constexpr size_t kRevokedSize = 12;  // bytes in use, of a revoke block
constexpr size_t kRevokedStart = 16;
constexpr size_t kCommitChecksumType = 12;
constexpr size_t kCommitChecksum = 16;

uint32_t LoadBe32(const uint8_t* bytes) {
  return uint32_t{bytes[0]} << 24 | bytes[1] << 16 | bytes[2] << 8 | bytes[3];
}
void StoreBe32(uint8_t* bytes, uint32_t value) {
  for (int i = 0; i < 4; ++i) bytes[i] = static_cast<uint8_t>(value >> (24 - 8 * i));
}

// Least significant bit first.
constexpr std::array<uint32_t, 256> kCrc32cTable = [] {
  std::array<uint32_t, 256> table{};
  for (uint32_t byte = 0; byte < 256; ++byte) {
    uint32_t crc = byte;
    for (int bit = 0; bit < 8; ++bit) crc = crc >> 1 ^ ((crc & 1) != 0 ? 0x82f63b78 : 0);
    table[byte] = crc;
  }
  return table;
}();

// Most significant bit first.
constexpr std::array<uint32_t, 256> kCrc32Table = [] {
  std::array<uint32_t, 256> table{};
  for (uint32_t byte = 0; byte < 256; ++byte) {
    uint32_t crc = byte << 24;
    for (int bit = 0; bit < 8; ++bit) crc = crc << 1 ^ ((crc >> 31) != 0 ? 0x04c11db7 : 0);
    table[byte] = crc;
  }
  return table;
}();

// The result is not inverted at the end, so it can be passed in again to continue over further
// bytes.
uint32_t Crc32c(uint32_t crc, std::span<const uint8_t> bytes) {
  for (const uint8_t byte : bytes) crc = crc >> 8 ^ kCrc32cTable[(crc ^ byte) & 0xff];
  return crc;
}

// Of `bytes` with the four at `field` taken as zeros.
uint32_t Crc32cWithout(uint32_t crc, std::span<const uint8_t> bytes, size_t field) {
  constexpr uint8_t kZeros[4] = {};
  // Zeros are fed in rather than the field skipped, since leaving out four bytes would give
  // another CRC.
  crc = Crc32c(Crc32c(crc, bytes.first(field)), kZeros);
  return Crc32c(crc, bytes.subspan(field + 4));
}

bool IsSuperblock(std::span<const uint8_t> block) {
  const uint32_t type = LoadBe32(&block[4]);
  return LoadBe32(block.data()) == kMagic && (type == kVersion1 || type == kVersion2);
}

// The feature words count only in version 2; in version 1 they are ignored.
bool HasChecksums(std::span<const uint8_t> block) {
  return LoadBe32(&block[4]) == kVersion2 &&
         (LoadBe32(&block[kIncompatible]) & (kChecksums2 | kChecksums3)) != 0;
}

}  // namespace

std::optional<JournalSuperblock> JournalSuperblock::Read(std::span<const uint8_t> block) {
  if (!IsSuperblock(block) || LoadBe32(&block[kBlockSize]) != block.size()) return std::nullopt;
  JournalSuperblock journal;
  journal.length = LoadBe32(&block[kLength]);
  journal.first = LoadBe32(&block[kFirst]);
  journal.sequence = LoadBe32(&block[kSequence]);
  journal.start = LoadBe32(&block[kStart]);
  // Block 0 is the superblock, so the log cannot begin there. With length 1024 and first 1, start
  // may be 0 or 1 to 1023.
  if (journal.first == 0 || journal.first >= journal.length ||
      (journal.start != 0 && (journal.start < journal.first || journal.start >= journal.length))) {
    return std::nullopt;
  }
  // The members for features keep their defaults: 32-bit block numbers and no checksums.
  if (LoadBe32(&block[4]) == kVersion1) return journal;

  const uint32_t features = LoadBe32(&block[kIncompatible]);
  // An unknown incompatible feature or any read-only one is refused, while unknown compatible ones
  // are let pass.
  if ((features & ~(kRevocations | k64Bit | kAsynchronous | kChecksums2 | kChecksums3)) != 0 ||
      LoadBe32(&block[kReadOnly]) != 0 || LoadBe32(&block[kUsers]) > 1) {
    return std::nullopt;
  }
  journal.has_64bit_blocks = (features & k64Bit) != 0;
  journal.asynchronous_commits = (features & kAsynchronous) != 0;
  // Checksums of single blocks rule out the one over a transaction: has_commit_checksums stays
  // false when they are on, even if its bit is set.
  if (!HasChecksums(block)) {
    journal.has_commit_checksums = (LoadBe32(&block[kCompatible]) & kCommitChecksums) != 0;
    return journal;
  }
  // Version 3 wins when both bits are set.
  journal.checksum_version = (features & kChecksums3) != 0 ? 3 : 2;
  // Checksums of log blocks and copies start from this seed, which ties them to this journal's
  // identifier.
  journal.checksum_seed = Crc32c(~0u, block.subspan(kIdentifier, kIdentifierSize));
  // The superblock's own checksum starts from ~0 instead of the seed, and covers 1024 bytes
  // whatever the block size.
  if (block[kChecksumType] != kCrc32c ||
      Crc32cWithout(~0u, block.first(kSize), kChecksum) != LoadBe32(&block[kChecksum])) {
    return std::nullopt;
  }
  return journal;
}

bool JournalSuperblock::MarkEmpty(std::span<uint8_t> block, uint32_t next_sequence) {
  if (!IsSuperblock(block)) return false;
  StoreBe32(&block[kSequence], next_sequence);
  StoreBe32(&block[kStart], 0);
  // Has to come last, as the checksum covers the two fields just changed.
  if (HasChecksums(block)) {
    StoreBe32(&block[kChecksum], Crc32cWithout(~0u, block.first(kSize), kChecksum));
  }
  return true;
}

// `block` must be one whole block, as its size is recorded as the block size. No feature is set,
// so there is no checksum to store, and the start left at 0 means an empty log. Read accepts the
// result only with a length of at least 2, because the log begins at block 1.
void JournalSuperblock::Format(std::span<uint8_t> block, uint32_t length,
                               std::span<const uint8_t, 16> identifier) {
  std::ranges::fill(block, 0);
  StoreBe32(&block[0], kMagic);
  StoreBe32(&block[4], kVersion2);
  StoreBe32(&block[kBlockSize], static_cast<uint32_t>(block.size()));
  StoreBe32(&block[kLength], length);
  StoreBe32(&block[kFirst], 1);
  StoreBe32(&block[kSequence], 1);
  StoreBe32(&block[kUsers], 1);
  std::ranges::copy(identifier, &block[kIdentifier]);
}

std::optional<JournalBlock> JournalBlock::Read(std::span<const uint8_t> bytes, uint32_t sequence,
                                               const JournalSuperblock& journal) {
  JournalBlock block;
  block.bytes_ = bytes;
  block.journal_ = &journal;
  block.type_ = JournalBlockType{LoadBe32(&bytes[4])};
  const bool known = block.type_ == JournalBlockType::kDescriptor ||
                     block.type_ == JournalBlockType::kCommit ||
                     block.type_ == JournalBlockType::kRevoke;
  // A block left over from an earlier round of the log still has the magic number, but another
  // sequence.
  if (LoadBe32(bytes.data()) != kMagic || LoadBe32(&bytes[8]) != sequence || !known) {
    return std::nullopt;
  }
  return block;
}

bool JournalBlock::HasRightChecksum() const {
  if (journal_->checksum_version == 0) return true;
  // A commit block has its checksum near the front, the other types in their last four bytes.
  const size_t field = type_ == JournalBlockType::kCommit ? kCommitChecksum : bytes_.size() - 4;
  return Crc32cWithout(journal_->checksum_seed, bytes_, field) == LoadBe32(&bytes_[field]);
}

std::vector<JournalTag> JournalBlock::GetTags() const {
  // With version 2 a tag is two bytes longer than its fields need.
  const uint32_t version = journal_->checksum_version;
  // 8 or 12 bytes without checksums, 10 or 14 with version 2, and 16 with version 3 whether or not
  // block numbers have 64 bits.
  const size_t size =
      version == 3 ? 16 : (journal_->has_64bit_blocks ? 12 : 8) + (version == 2 ? 2 : 0);
  // The checksum at the block's end must not be read as a tag.
  const size_t end = bytes_.size() - (version != 0 ? 4 : 0);
  std::vector<JournalTag> tags;
  for (size_t at = kHeadSize; at + size <= end;) {
    const uint8_t* tag = &bytes_[at];
    // Version 3 has a whole word for the flags. Before it they are the lower half of a word whose
    // upper half is the checksum.
    const uint32_t flags = version == 3 ? LoadBe32(tag + 4) : LoadBe32(tag + 4) & 0xffff;
    at += size;
    // With 64-bit blocks and version 2, a first tag at 12 that brings its identifier puts the next
    // at 12 + 14 + 16 = 42. A tag whose identifier would pass the end is dropped, and the list
    // ends there.
    if ((flags & kSameIdentifier) == 0) {
      if (at + kIdentifierSize > end) break;
      at += kIdentifierSize;
    }
    // Without 64-bit blocks a short tag ends before these bytes, and they would belong to what
    // follows it.
    const uint64_t high = journal_->has_64bit_blocks ? LoadBe32(tag + 8) : 0;
    tags.push_back({high << 32 | LoadBe32(tag),
                    version == 3 ? LoadBe32(tag + 12) : LoadBe32(tag + 4) >> 16,
                    (flags & kEscaped) != 0});
    if ((flags & kLastTag) != 0) break;
  }
  return tags;
}

std::vector<uint64_t> JournalBlock::GetRevokedBlocks() const {
  const size_t size = journal_->has_64bit_blocks ? 8 : 4;
  const size_t room = bytes_.size() - (journal_->checksum_version != 0 ? 4 : 0);
  // The stored size counts from the start of the block: 24 with 4-byte numbers means two of them,
  // at 16 and 20. It is cut to the room there is, so that a larger figure reads neither the
  // checksum nor past the block.
  const size_t end = std::min<size_t>(LoadBe32(&bytes_[kRevokedSize]), room);
  std::vector<uint64_t> blocks;
  for (size_t at = kRevokedStart; at + size <= end; at += size) {
    const uint64_t first = LoadBe32(&bytes_[at]);
    blocks.push_back(size == 4 ? first : first << 32 | LoadBe32(&bytes_[at + 4]));
  }
  return blocks;
}

// `supported` is set in every case, also when nothing is returned. A checksum of an unknown kind
// may still be returned, so the caller has to look at `supported` before comparing.
std::optional<uint32_t> JournalBlock::GetCommitChecksum(bool& supported) const {
  const uint8_t type = bytes_[kCommitChecksumType];
  const uint8_t size = bytes_[kCommitChecksumType + 1];
  supported = (type == 0 && size == 0) || (type == 1 && size == 4);
  if (!journal_->has_commit_checksums || type == 0) return std::nullopt;
  return LoadBe32(&bytes_[kCommitChecksum]);
}

// Takes the top bit first, unlike Crc32c, so the tables cannot be exchanged. The result depends on
// the order in which blocks are added.
uint32_t AddToCommitChecksum(uint32_t crc, std::span<const uint8_t> block) {
  for (const uint8_t byte : block) crc = crc << 8 ^ kCrc32Table[(crc >> 24 ^ byte) & 0xff];
  return crc;
}

bool HasRightChecksum(const JournalSuperblock& journal, uint32_t sequence, const JournalTag& tag,
                      std::span<const uint8_t> copy) {
  if (journal.checksum_version == 0) return true;
  uint8_t number[4];
  StoreBe32(number, sequence);
  // The sequence goes in first, so the same contents have another checksum in another transaction.
  const uint32_t crc = Crc32c(Crc32c(journal.checksum_seed, number), copy);
  // Tags of version 2 have room for only the lower 16 bits.
  return tag.checksum == (journal.checksum_version == 3 ? crc : crc & 0xffff);
}

// Puts the magic number back in front. Only for copies whose tag has `escaped` set; in others it
// would overwrite data.
void UnescapeJournalBlock(uint8_t* block) { StoreBe32(block, kMagic); }

}  // namespace ext
