// The journal: a file whose blocks hold a log of transactions. The first block is its superblock.
// Of each transaction there are descriptors, which name the blocks whose copies follow them, blocks
// that revoke older copies, and a commit block at the end. All numbers are big-endian.
#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <span>
#include <vector>

namespace ext {

struct JournalSuperblock {
  // Nothing when it is none, has features that nobody here knows, or contradicts itself.
  static std::optional<JournalSuperblock> Read(std::span<const uint8_t> block);

  // Says in such a block that nothing waits to be replayed. False when it is none.
  [[nodiscard]] static bool MarkEmpty(std::span<uint8_t> block, uint32_t next_sequence);
  // A new, empty journal.
  static void Format(std::span<uint8_t> block, uint32_t length,
                     std::span<const uint8_t, 16> identifier);

  uint32_t length = 0;  // blocks of the file that it uses
  uint32_t first = 0;   // where the log begins again when it has reached the end
  uint32_t sequence = 0;
  uint32_t start = 0;  // of the log; 0: it is empty

  bool has_64bit_blocks = false;
  bool asynchronous_commits = false;  // of which a torn one is not an error
  bool has_commit_checksums = false;  // CRC-32 over a whole transaction
  uint32_t checksum_version = 0;      // 2 and 3: CRC-32C of each block
  uint32_t checksum_seed = 0;
};

enum class JournalBlockType : uint32_t { kDescriptor = 1, kCommit = 2, kRevoke = 5 };

struct JournalTag {
  uint64_t block = 0;  // where the copy belongs
  uint32_t checksum = 0;
  bool escaped = false;
};

// A block of the log.
class JournalBlock {
 public:
  // Nothing when it does not belong to the transaction `sequence`: the log ends before it. The
  // bytes outlive the block.
  static std::optional<JournalBlock> Read(std::span<const uint8_t> bytes, uint32_t sequence,
                                          const JournalSuperblock& journal);

  JournalBlockType type() const { return type_; }
  // Of the block itself, with checksum_version 2 and 3.
  bool HasRightChecksum() const;

  std::vector<JournalTag> GetTags() const;         // of a descriptor
  std::vector<uint64_t> GetRevokedBlocks() const;  // of a revoke block

  // Of a commit block: the CRC-32 of its transaction, nothing when there is none. `supported` is
  // false for another kind of checksum.
  std::optional<uint32_t> GetCommitChecksum(bool& supported) const;

 private:
  std::span<const uint8_t> bytes_;
  const JournalSuperblock* journal_ = nullptr;
  JournalBlockType type_{};
};

// CRC-32 over the descriptor and the copies of a transaction; starts with ~0.
uint32_t AddToCommitChecksum(uint32_t checksum, std::span<const uint8_t> block);
// Whether a copy is what its tag says, with checksum_version 2 and 3.
bool HasRightChecksum(const JournalSuperblock& journal, uint32_t sequence, const JournalTag& tag,
                      std::span<const uint8_t> copy);

// A copy that would look like a block of the log has its first four bytes changed.
void UnescapeJournalBlock(uint8_t* block);

}  // namespace ext
