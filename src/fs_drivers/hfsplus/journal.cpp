/*
 * Turns the journal of a volume into a table of the newest sectors, a disk layer that applies it,
 * and a log for coming changes. ReadJournal lets JournalReader check the info block and the
 * journal header and then walk the transactions around the ring. A transaction counts as a whole
 * or not at all: its sectors stay pending until its end and are then merged or dropped. The header
 * that declares the journal empty is only prepared by the reader and handed to Replay, which
 * writes it when the replay finishes.
 */
#include "fs_drivers/hfsplus/journal.h"

#include <algorithm>
#include <bit>
#include <utility>

#include "fs_drivers/failure.h"
#include "fs_formats/hfsplus/journal.h"
#include "kernel/rounding.h"

namespace hfsplus {

namespace {

using Bytes = std::vector<uint8_t>;

constexpr uint32_t kLargestList = 1 << 20;  // more blocks than a list can count
constexpr uint64_t kSmallestNewList = 4096, kLargestNewList = 65536;

// A sector that tells the volume that its journal is empty.
struct ClosingWrite {
  uint64_t sector;
  Bytes bytes;
};

// Joins the table of copies with the writes that close the journal. These must not come early:
// with the journal declared empty, copies that are not yet in their places would be lost.
class Replay : public resizer::BlockRemapDisk {
 public:
  Replay(Fdisk::SimpleDisk& device, uint64_t first_sector, resizer::RemapTable copies,
         std::vector<ClosingWrite> closing_writes)
      : BlockRemapDisk(device, first_sector, 1, std::move(copies)),
        closing_writes_(std::move(closing_writes)) {}

 private:
  // Keeps the order of the list. For a new journal the header precedes the info block, so after an
  // interruption between them the info block still asks for initialisation and both are written
  // again.
  void FinishReplay() override {
    for (const ClosingWrite& write : closing_writes_) {
      WriteSectors(write.sector, 1, write.bytes.data());
    }
  }

  const std::vector<ClosingWrite> closing_writes_;
};

class JournalReader {
 public:
  JournalReader(CachedVolume& volume, const VolumeHeader& header)
      : volume_(volume), sector_size_(volume.SectorSize()) {
    const uint64_t block_size = volume_header::kBlockSize.Get(&header[0]);
    const uint64_t volume_bytes = volume_header::kTotalBlocks.Get(&header[0]) * block_size;
    const uint32_t info_block = volume_header::kJournalInfoBlock.Get(&header[0]);
    // The volume is marked as journaled, but its header names no info block.
    if (info_block == 0) Fail(Here(), file_errors::kNotSupported);
    info_sector_ = info_block * (block_size / sector_size_);
    info_ = ReadSector(info_sector_);

    const uint32_t flags = journal_info::kFlags.Get(&info_[0]);
    if (flags & journal_info::kOnOtherDevice) Fail(Here(), file_errors::kNotSupported);
    offset_ = journal_info::kOffset.Get(&info_[0]);
    size_ = journal_info::kJournalSize.Get(&info_[0]);
    // Later arithmetic relies on these bounds: whole sectors, inside the volume and clear of its
    // first block. The offset is compared before it is subtracted, so the difference cannot wrap.
    RequireSound((flags & journal_info::kInThisVolume) && size_ > 2 * sector_size_ &&
                     offset_ >= block_size && offset_ < volume_bytes &&
                     size_ < volume_bytes - offset_ && offset_ % sector_size_ == 0 &&
                     size_ % sector_size_ == 0,
                 Here());
    // Blocks that the journal touches only in part belong to it, too. With blocks of 4096 bytes,
    // offset 40960 and a size of 8 MiB give a run of 2048 blocks from block 10.
    const auto first = static_cast<uint32_t>(offset_ / block_size);
    const auto end = static_cast<uint32_t>(DivideUp(offset_ + size_, block_size));
    blocks_ = {{info_block, 1}, {first, end - first}};
  }

  std::vector<Extent> blocks() const { return blocks_; }
  bool NeedsInitialisation() const {
    return (journal_info::kFlags.Get(&info_[0]) & journal_info::kNeedsInitialisation) != 0;
  }

  // Notes the newest copy of each sector. False when there are no transactions.
  bool ReadTransactions(resizer::RemapTable& copies) {
    header_ = ReadSector(offset_ / sector_size_);
    CheckHeader();
    uint64_t position = journal_header::kStart.Get(&header_[0]);
    const uint64_t end = journal_header::kEnd.Get(&header_[0]);
    // Equal positions mean an empty ring, not a full one.
    if (position == end) return false;
    // The end lies before the start when the ring has wrapped. With a size of 1048576 and a unit
    // of 512 the ring has 1048064 bytes; start 1000448 and end 10240 leave 48128 bytes up to the
    // journal's end and 9728 behind the header, 57856 together.
    uint64_t left = end > position ? end - position : RingSize() - (position - end);
    // The rest of the ring, where transactions may stand that the header does not tell of.
    uint64_t behind = RingSize() - left;
    while (left > 0) {
      const uint64_t used = ReadTransaction(position, left, copies);
      if (used == 0) return true;  // it was never finished, and nothing behind it counts
      left -= used;
      position = Advance(position, used);
    }
    while (const uint64_t used = ReadUnannounced(position, behind, copies)) {
      behind -= used;
      position = Advance(position, used);
    }
    // EmptyHeader starts from this end, so the emptied journal goes on behind the last transaction
    // taken, and with its number.
    journal_header::kEnd.Set(&header_[0], position);
    journal_header::kSequence.Set(&header_[0], sequence_);
    return true;
  }

  // Setting the start to the end declares the ring empty without touching its contents. Needs the
  // header that ReadTransactions has read.
  std::vector<ClosingWrite> EmptyHeader() const {
    Bytes header = header_;
    journal_header::kStart.Set(&header[0], journal_header::kEnd.Get(&header[0]));
    return {{offset_ / sector_size_, Checked(std::move(header))}};
  }

  // For a journal that awaits initialisation: its first header, and the info block without the
  // request for one. Does not use header_, which has not been read in this case.
  std::vector<ClosingWrite> FirstHeader() const {
    Bytes header(sector_size_);
    journal_header::kMagic.Set(&header[0], journal_header::kMagicValue);
    journal_header::kEndian.Set(&header[0], journal_header::kEndianValue);
    journal_header::kStart.Set(&header[0], sector_size_);
    journal_header::kEnd.Set(&header[0], sector_size_);
    journal_header::kJournalSize.Set(&header[0], size_);
    // A sixteenth of the journal, rounded down to a power of two and kept within the limits: 512
    // KiB give 32 KiB, while 8 MiB are held to 64 KiB.
    const uint64_t list_size =
        std::clamp(std::bit_floor(size_ / 16), kSmallestNewList, kLargestNewList);
    journal_header::kListSize.Set(&header[0], static_cast<uint32_t>(list_size));
    journal_header::kHeaderSize.Set(&header[0], sector_size_);
    Bytes info = info_;
    journal_info::kFlags.Set(
        &info[0], journal_info::kFlags.Get(&info[0]) & ~journal_info::kNeedsInitialisation);
    return {{offset_ / sector_size_, Checked(std::move(header))}, {info_sector_, std::move(info)}};
  }

 private:
  Bytes ReadSector(uint64_t sector) {
    Bytes bytes(sector_size_);
    volume_.ReadSectors(bytes.data(), sector, 1);
    return bytes;
  }

  // Works on its own copy, so it can complete a new header as well as recompute the checksum of
  // one that was read, for comparison.
  static Bytes Checked(Bytes header) {
    UpdateHeaderChecksum(header);
    return header;
  }

  void CheckHeader() {
    const uint8_t* const header = &header_[0];
    list_size_ = journal_header::kListSize.Get(header);
    unit_ = journal_header::kHeaderSize.Get(header);
    const auto in_ring = [&](uint64_t position) {
      return position >= unit_ && position < size_ && position % unit_ == 0;
    };
    // The order matters: unit_ must be known to be above 0 before the remainders by it, including
    // those in in_ring. Afterwards list size, start and end are multiples of unit_, so that steps
    // through the ring stay on sector borders.
    RequireSound(journal_header::kMagic.Get(header) == journal_header::kMagicValue &&
                     journal_header::kEndian.Get(header) == journal_header::kEndianValue &&
                     journal_header::kJournalSize.Get(header) == size_ && unit_ > 0 &&
                     unit_ % sector_size_ == 0 && offset_ % unit_ == 0 && size_ % unit_ == 0 &&
                     list_size_ > 0 && list_size_ <= kLargestList && list_size_ % unit_ == 0 &&
                     in_ring(journal_header::kStart.Get(header)) &&
                     in_ring(journal_header::kEnd.Get(header)) && header_ == Checked(header_),
                 Here());
  }

  uint64_t RingSize() const { return size_ - unit_; }
  // Positions count from the journal's start; the ring begins behind the header.
  uint64_t Advance(uint64_t position, uint64_t bytes) const {
    position += bytes;
    return position < size_ ? position : position - RingSize();
  }

  // Joins both parts of a piece that runs over the end of the ring; the second is empty when it
  // does not.
  Bytes ReadRing(uint64_t position, uint64_t bytes) {
    Bytes result(bytes);
    const uint64_t first = std::min(bytes, size_ - position);
    volume_.ReadSectors(result.data(), (offset_ + position) / sector_size_, first / sector_size_);
    volume_.ReadSectors(result.data() + first, (offset_ + unit_) / sector_size_,
                        (bytes - first) / sector_size_);
    return result;
  }

  // Other systems do not store the header with each transaction. What follows the last one counts
  // as long as the numbers go on; transactions of one change share theirs. Answers as
  // ReadTransaction.
  uint64_t ReadUnannounced(uint64_t position, uint64_t left, resizer::RemapTable& copies) {
    // A number of 0 gives nothing to go on from, and a list needs room for contents behind it.
    if (sequence_ == 0 || left <= list_size_) return 0;
    const uint32_t last = sequence_;
    // One sector is enough to see the number, before a whole list is read and checked.
    const uint32_t next = block_list::kSequence.Get(&ReadRing(position, sector_size_)[0]);
    if (next != last && next != last + 1) return 0;
    try {
      if (const uint64_t used = ReadTransaction(position, left, copies)) return used;
    } catch (const Common::Error& error) {
      // Behind the announced end damage just ends the search, as old remains are to be expected
      // there; within the announced part it fails the whole reading. Sectors noted before the
      // damage was met are dropped.
      if (!error.Is(file_errors::kFileCorrupted)) throw;
      copies.DropPending();
    }
    // ReadTransaction may have put the number of the refused one here, but the closing header must
    // carry that of the last one taken.
    sequence_ = last;
    return 0;
  }

  // Answers its length; 0 when its contents are not what was to be written.
  uint64_t ReadTransaction(uint64_t position, uint64_t left, resizer::RemapTable& copies) {
    RequireSound(list_size_ <= left, Here());
    const Bytes list = ReadRing(position, list_size_);
    RequireSound(block_list::kChecksum.Get(&list[0]) ==
                     ChecksumWithout(block_list::kChecksum,
                                     Bytes(list.begin(), list.begin() + block_list::kChecked)),
                 Here());
    sequence_ = block_list::kSequence.Get(&list[0]);
    const size_t count = block_list::kBlockCount.Get(&list[0]);
    // The count includes an entry without a block, and the list's own header takes one more place.
    // A count of 3 thus means two blocks, at places 2 and 3 counted from 0, and needs 4 places.
    RequireSound(count > 0 && (count + 1) * block_list::kEntrySize <= list_size_, Here());
    const bool has_checksums = block_list::kFlags.Get(&list[0]) & block_list::kBlocksHaveChecksums;

    uint64_t used = list_size_;
    for (size_t i = 1; i < count; ++i) {
      const uint8_t* const entry = &list[(i + 1) * block_list::kEntrySize];
      const uint32_t size = block_list::kSize.Get(entry);
      // `used` does not exceed `left` at this point, so the subtraction cannot wrap.
      RequireSound(size > 0 && size % unit_ == 0 && size <= left - used, Here());
      const uint64_t place = Advance(position, used);
      used += size;
      const uint64_t home = block_list::kSector.Get(entry);
      // A cancelled block still takes up its space in the ring, so it has been added to `used`,
      // but it is copied nowhere.
      if (home == block_list::kCancelled) continue;
      RequireHome(home, size / unit_);
      if (has_checksums && !Matches(place, size, block_list::kBlockChecksum.Get(entry))) {
        // Sectors noted from earlier blocks of this transaction must go with it.
        copies.DropPending();
        return 0;
      }
      for (uint32_t part = 0; part < size; part += sector_size_) {
        // Homes count in units, the table in sectors: a block of 4096 bytes with home 10, a unit
        // of 4096 and sectors of 512 fills sectors 80 to 87. Each sector is advanced by itself,
        // since a block may wrap around the ring.
        copies.Add((home * unit_ + part) / sector_size_,
                   {(offset_ + Advance(place, part)) / sector_size_, false});
      }
    }
    RequireSound(block_list::kBytesUsed.Get(&list[0]) == used, Here());
    // Only now do the sectors take effect, after everything in the list has proved right.
    // Transactions are read from old to new, so later copies win.
    copies.MergePending();
    return used;
  }

  bool Matches(uint64_t place, uint32_t size, uint32_t expected) {
    JournalChecksum checksum;
    checksum.Add(ReadRing(place, size));
    return checksum.Get() == expected;
  }

  // A copy belongs to the volume, and never into the journal itself.
  void RequireHome(uint64_t first, uint64_t count) const {
    // All values count in units here. `count` is compared with the total before it is subtracted,
    // so that a bad number cannot make a sum wrap.
    const uint64_t journal = offset_ / unit_, journal_end = (offset_ + size_) / unit_;
    const uint64_t total = volume_.SectorCount() * sector_size_ / unit_;
    RequireSound(count <= total && first <= total - count &&
                     (first + count <= journal || first >= journal_end),
                 Here());
  }

  CachedVolume& volume_;
  const uint64_t sector_size_;
  uint64_t info_sector_ = 0;
  uint64_t offset_ = 0;  // of the journal on the volume
  uint64_t size_ = 0;
  uint64_t unit_ = 0;  // a sector of the disk that it was made on
  uint64_t list_size_ = 0;
  uint32_t sequence_ = 0;  // of the transaction that was read last
  std::vector<Extent> blocks_;
  Bytes info_;  // both as whole sectors
  Bytes header_;
};

}  // namespace

HFSPlusJournal ReadJournal(CachedVolume& volume, Fdisk::SimpleDisk& device, uint64_t first_sector,
                           const VolumeHeader& header) {
  JournalReader reader(volume, header);
  resizer::RemapTable copies;
  const bool is_new = reader.NeedsInitialisation();
  // A journal that awaits initialisation has no valid header yet, so its ring is not read.
  const bool is_empty = !is_new && !reader.ReadTransactions(copies);
  std::vector<ClosingWrite> closing_writes = is_new ? reader.FirstHeader() : reader.EmptyHeader();

  HFSPlusJournal journal{reader.blocks(), nullptr, nullptr};
  const ClosingWrite& empty_header = closing_writes[0];
  // Both kinds of list have the journal header first. The log is made before the list is moved
  // away, as empty_header refers into it.
  journal.log = std::make_unique<JournalLog>(volume, empty_header.sector, empty_header.bytes);
  // A new journal gets a replay without copies, just to write its header and info block. For an
  // empty one the pointer stays null and the driver has nothing to replay.
  if (!is_empty) {
    journal.replay = std::make_unique<Replay>(device, first_sector, std::move(copies),
                                              std::move(closing_writes));
  }
  return journal;
}

}  // namespace hfsplus
