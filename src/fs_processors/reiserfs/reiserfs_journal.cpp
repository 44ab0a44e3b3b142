/*
 * Finds the transactions in a ReiserFS journal that still have to be written to their homes and
 * turns them into a table from home block to journal block. Reader picks the first one, by the
 * journal header or else by a scan, and follows the chain until a transaction is missing,
 * incomplete or from another mount. It also notes what the header must say afterwards. ReplayDisk
 * presents the partition through that table and writes those notes to the header when the replay
 * finishes.
 */
#include "fs_processors/reiserfs/reiserfs_journal.h"

#include <algorithm>
#include <cstring>

#include "fs_processors/errors.h"
#include "kernel/aligned_buffer.h"

namespace resizer {

namespace {

using fs_formats::Field;

namespace header {

constexpr Field<uint32_t> kLastFlushed{0};     // transaction; 0: none yet
constexpr Field<uint32_t> kFirstUnflushed{4};  // block of the journal
constexpr Field<uint32_t> kMount{8};

}  // namespace header

// A transaction is a description, its blocks, and a commit block, which repeats the first two
// fields. The homes of the blocks begin in the description and go on in the commit block.
namespace transaction {

constexpr Field<uint32_t> kId{0};
constexpr Field<uint32_t> kLength{4};  // blocks between description and commit block
constexpr Field<uint32_t> kMount{8};   // of the description
constexpr size_t kHomes = 12;
constexpr size_t kCommitHomes = 8;
constexpr size_t kMarkFromEnd = 12;
constexpr std::string_view kMark = "ReIsErLB";
// In the description 12 bytes stand before the homes and 12 from the mark on, which leaves room
// for 1018 homes in a block of 4096 bytes.
constexpr size_t kNotHomes = 24;  // bytes of a block

}  // namespace transaction

constexpr uint32_t kFirstMount = 9;  // that counts when the header tells nothing

// The new contents of homes[i] lie in journal block position + 1 + i, counted around the end of
// the journal.
struct Transaction {
  uint32_t position = 0;  // of the description
  uint32_t id = 0;
  uint32_t mount = 0;
  std::vector<uint32_t> homes;
};

// Serves for one run: Read reuses the two block buffers, and Run moves the result out. The
// superblock has to outlive it, since the layout is held by reference.
class Reader {
 public:
  Reader(FSProcessor& partition, const reiserfs::Superblock& superblock)
      : partition_(partition),
        layout_(superblock.layout),
        description_(layout_.block_size),
        commit_(layout_.block_size) {
    const uint64_t most_homes = 2 * ((layout_.block_size - transaction::kNotHomes) / 4);
    // A length beyond this is taken for garbage. Blocks of 4096 bytes allow 2036 homes at most,
    // and 2 blocks of the journal go to the description and the commit block. A journal with no
    // room for more gives 0.
    longest_ = std::min<uint64_t>({superblock.longest_transaction, most_homes,
                                   layout_.journal_size < 2 ? 0 : layout_.journal_size - 2});
  }

  ReiserJournal Run();

 private:
  std::optional<Transaction> FindFirst();
  std::vector<uint32_t> FindDescriptions();
  std::optional<Transaction> Read(uint32_t position);
  bool IsDescription(const uint8_t* block) const {
    const uint8_t* mark = block + layout_.block_size - transaction::kMarkFromEnd;
    return std::memcmp(mark, transaction::kMark.data(), transaction::kMark.size()) == 0;
  }
  void Add(const Transaction& transaction);
  uint32_t Wrap(uint64_t position) const { return position % layout_.journal_size; }
  // The journal is a ring. In one of 8192 blocks, a transaction of 3 at 8190 has its copies in
  // 8191, 0 and 1 and its commit block in 2, so the next one begins at 3.
  uint32_t Behind(const Transaction& transaction) const {
    return Wrap(uint64_t{transaction.position} + transaction.homes.size() + 2);
  }
  void ReadBlock(uint64_t block, AlignedBuffer& buffer) {
    partition_.ReadBlockList(std::span(&block, 1), buffer.data());
  }

  FSProcessor& partition_;
  const reiserfs::Layout& layout_;
  uint64_t longest_;
  AlignedBuffer description_;
  AlignedBuffer commit_;
  ReiserJournal journal_;
};

ReiserJournal Reader::Run() {
  // This also keeps Wrap from dividing by a journal size of 0.
  if (longest_ == 0) return {};
  uint64_t taken = 0;  // blocks of the journal
  for (std::optional<Transaction> next = FindFirst(); next;) {
    taken += next->homes.size() + 2;
    // More blocks than the journal has would mean that this transaction overlaps those already
    // taken, so the chain has to end before it.
    if (taken > layout_.journal_size) break;  // once around
    Add(*next);
    journal_.last_transaction = next->id;
    journal_.next_position = Behind(*next);
    journal_.next_mount = next->mount + 1;

    std::optional<Transaction> after = Read(journal_.next_position);
    // Behind the newest transaction may stand one left from an earlier round. Its lower id, or
    // another mount, tells it apart.
    const bool goes_on = after && after->id > next->id && after->mount == next->mount;
    if (!goes_on) break;
    next = std::move(after);
  }
  journal_.table.MergePending();
  return std::move(journal_);
}

// The oldest transaction that is not yet in its place.
std::optional<Transaction> Reader::FindFirst() {
  AlignedBuffer block(layout_.block_size);
  ReadBlock(layout_.JournalHeader(), block);
  const uint32_t last = header::kLastFlushed.Get(block.data());
  const uint32_t position = header::kFirstUnflushed.Get(block.data());
  // The header is believed when it names a flushed transaction and a position within the journal.
  // Otherwise the whole journal is searched.
  if (last != 0 && position < layout_.journal_size) {
    // Older transactions further on are in their places: their blocks may hold other things by now.
    std::optional<Transaction> first = Read(position);
    // When the transaction there does not follow the last flushed one, nothing is left to replay,
    // and no search is made.
    const bool is_next =
        first && first->id > last && first->mount == header::kMount.Get(block.data());
    return is_next ? std::move(first) : std::nullopt;
  }

  std::optional<Transaction> oldest;
  uint64_t behind = 0;  // the last one found, whose blocks may hold anything
  for (const uint32_t at : FindDescriptions()) {
    // A block logged within a transaction may itself end in the mark, so candidates inside the one
    // just found are passed over.
    if (at < behind) continue;
    std::optional<Transaction> found = Read(at);
    if (!found || found->mount < kFirstMount) continue;
    // Left unwrapped on purpose of the comparison above: a transaction that runs past the end of
    // the journal leaves no further candidates.
    behind = at + found->homes.size() + 2;
    // The latest mount wins, and within it the lowest id. Of mount 9 with id 5, mount 10 with id 8
    // and mount 10 with id 7, the last is chosen.
    const bool is_older = !oldest || found->mount > oldest->mount ||
                          (found->mount == oldest->mount && found->id < oldest->id);
    if (is_older) oldest = std::move(found);
  }
  return oldest;
}

// All blocks of the journal that bear the mark of one.
std::vector<uint32_t> Reader::FindDescriptions() {
  constexpr uint32_t kBytesAtOnce = 1 << 20;
  const uint32_t at_once = kBytesAtOnce / layout_.block_size;
  AlignedBuffer blocks(kBytesAtOnce);
  std::vector<uint32_t> found;
  for (uint32_t first = 0; first < layout_.journal_size; first += at_once) {
    const uint32_t count = std::min(at_once, layout_.journal_size - first);
    // The partition's block size is in sectors, that of the layout in bytes.
    const uint64_t sectors = partition_.info().block_size;
    partition_.ReadSectors((uint64_t{layout_.JournalStart()} + first) * sectors, count * sectors,
                           blocks.data());
    for (uint32_t i = 0; i < count; ++i) {
      // The mark alone proves little; Read checks the rest.
      if (IsDescription(blocks.data() + i * layout_.block_size)) found.push_back(first + i);
    }
  }
  return found;
}

// Nothing when there is no complete transaction.
std::optional<Transaction> Reader::Read(uint32_t position) {
  using namespace transaction;
  // The position has to lie within the journal, as it is not wrapped here. Callers get it from
  // Behind, from the scan, or from the header after a check.
  ReadBlock(layout_.JournalStart() + position, description_);
  const uint8_t* description = description_.data();
  const uint32_t length = kLength.Get(description);
  // The length has to be checked first, since it tells where the commit block is and how many
  // homes are read.
  if (length == 0 || length > longest_ || !IsDescription(description)) return std::nullopt;
  ReadBlock(layout_.JournalStart() + Wrap(uint64_t{position} + length + 1), commit_);
  const uint8_t* commit = commit_.data();
  // The commit block repeats id and length. If they differ, the transaction was not completed and
  // must not be replayed.
  if (kId.Get(commit) != kId.Get(description) || kLength.Get(commit) != length) {
    return std::nullopt;
  }
  Transaction found{.position = position,
                    .id = kId.Get(description),
                    .mount = kMount.Get(description),
                    .homes = std::vector<uint32_t>(length)};
  const uint32_t in_description = (layout_.block_size - kNotHomes) / 4;
  for (uint32_t i = 0; i < length; ++i) {
    // With blocks of 4096 bytes, homes 0 to 1017 stand in the description, and home 1018 is the
    // first in the commit block, at byte 8.
    found.homes[i] = i < in_description
                         ? LoadLe<uint32_t>(description + kHomes + 4 * i)
                         : LoadLe<uint32_t>(commit + kCommitHomes + 4 * (i - in_description));
  }
  return found;
}

void Reader::Add(const Transaction& transaction) {
  for (size_t i = 0; i < transaction.homes.size(); ++i) {
    const uint32_t home = transaction.homes[i];
    // The header is the last block of the journal area, so it belongs to the forbidden range too.
    // A replay into it would destroy what is being replayed.
    const bool in_journal = home >= layout_.JournalStart() && home <= layout_.JournalHeader();
    if (home >= layout_.block_count || in_journal) throw UnfinishedTransactions(Here());
    const uint32_t copy = Wrap(uint64_t{transaction.position} + 1 + i);
    journal_.table.Add(home, {.block = uint64_t{layout_.JournalStart()} + copy});
  }
}

// Copies the figures for the header, so that finishing needs neither the layout nor the journal
// for them.
class ReplayDisk : public BlockRemapDisk {
 public:
  ReplayDisk(const PartitionInfo& partition, const reiserfs::Layout& layout,
             const ReiserJournal& journal)
      : BlockRemapDisk(*partition.drive, partition.start_sector, partition.block_size,
                       journal.table),
        header_(layout.JournalHeader()),
        block_size_(layout.block_size),
        last_transaction_(journal.last_transaction),
        next_position_(journal.next_position),
        next_mount_(journal.next_mount) {}

 protected:
  void FinishReplay() override {
    AlignedBuffer block(block_size_);
    // The block is read first to keep its other fields. block_size() counts sectors here,
    // block_size_ bytes.
    ReadSectors(header_ * block_size(), block_size(), block.data());
    header::kLastFlushed.Set(block.data(), last_transaction_);
    header::kFirstUnflushed.Set(block.data(), next_position_);
    // The mount is one higher than that of the last transaction replayed, so FindFirst does not
    // accept an old one at this position again.
    header::kMount.Set(block.data(), next_mount_);
    WriteSectors(header_ * block_size(), block_size(), block.data());
  }

 private:
  const uint64_t header_;      // block
  const uint32_t block_size_;  // bytes
  const uint32_t last_transaction_;
  const uint32_t next_position_;
  const uint32_t next_mount_;
};

}  // namespace

ReiserJournal ReadReiserJournal(FSProcessor& partition, const reiserfs::Superblock& superblock) {
  return Reader(partition, superblock).Run();
}

std::unique_ptr<BlockRemapDisk> MakeReiserReplayDisk(const PartitionInfo& partition,
                                                     const reiserfs::Layout& layout,
                                                     const ReiserJournal& journal) {
  return std::make_unique<ReplayDisk>(partition, layout, journal);
}

}  // namespace resizer
