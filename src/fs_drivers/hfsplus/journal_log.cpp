/*
 * Packs changed metadata blocks into transactions for a volume's journal, which is a header sector
 * followed by a ring. Write() builds the log in memory and puts it into the ring, Announce()
 * stores the header that makes it count, and Clear() empties the journal by moving its start up to
 * its end. They share header_, which may be ahead of the volume until StoreHeader() succeeds. The
 * blocks have to reach their own places between Announce() and Clear().
 */
#include "fs_drivers/hfsplus/journal_log.h"

#include <algorithm>
#include <iterator>

#include "fs_formats/hfsplus/journal.h"

namespace hfsplus {

using namespace journal_header;

JournalLog::JournalLog(CachedVolume& volume, uint64_t first_sector, Bytes header)
    : volume_(volume), first_sector_(first_sector), header_(std::move(header)) {}

bool JournalLog::Write(const ChangedBlocks& blocks) {
  // A volume may end within one of the journal's sectors, and then none can hold its last block.
  const auto is_whole = [&](const auto& block) {
    return block.second.size() % kHeaderSize.Get(&header_[0]) == 0;
  };
  if (!std::ranges::all_of(blocks, is_whole)) return false;

  // Besides the blocks, a list has its own fields and an entry that names none.
  const ptrdiff_t most = kListSize.Get(&header_[0]) / block_list::kEntrySize - 2;
  // Zero is skipped when the number wraps: 0xFFFFFFFF + 1 gives 0, and max() makes it 1. All
  // transactions of one call share the number.
  const uint32_t sequence = std::max(kSequence.Get(&header_[0]) + 1, 1u);
  Bytes log;
  for (auto first = blocks.begin(); first != blocks.end();) {
    const auto last = std::next(first, std::min(most, std::distance(first, blocks.end())));
    AppendTransaction(first, last, sequence, log);
    first = last;
  }
  // A log that filled the ring exactly would bring the end back to the start, which is how an
  // empty journal looks, so equality is refused too.
  if (log.size() >= Capacity()) return false;

  kSequence.Set(&header_[0], sequence);  // not used again, even when this fails
  kEnd.Set(&header_[0], WriteRing(kEnd.Get(&header_[0]), log));
  return true;
}

void JournalLog::Announce() {
  // The transactions must be on the device before a header that leads to them.
  volume_.Sync();
  StoreHeader();
}

uint64_t JournalLog::Capacity() const {
  return kJournalSize.Get(&header_[0]) - kHeaderSize.Get(&header_[0]);
}

void JournalLog::Clear() {
  // The blocks must have reached their places before the header gives up the journal's copy.
  volume_.Sync();
  kStart.Set(&header_[0], kEnd.Get(&header_[0]));
  StoreHeader();
}

void JournalLog::AppendTransaction(ChangedBlocks::const_iterator first,
                                   ChangedBlocks::const_iterator last, uint32_t sequence,
                                   Bytes& log) const {
  const size_t begin = log.size();
  const uint32_t list_size = kListSize.Get(&header_[0]);
  Bytes list(list_size);
  log.resize(begin + list_size);
  // Slot 0 holds the list's own fields and slot 1 the entry that names none, so three blocks go to
  // slots 2 to 4 and leave `count` at 4.
  size_t count = 1;
  for (; first != last; ++first) {
    const auto& [sector, bytes] = *first;
    JournalChecksum checksum;
    checksum.Add(bytes);
    uint8_t* const entry = &list[++count * block_list::kEntrySize];
    block_list::kSector.Set(entry, sector * volume_.SectorSize() / kHeaderSize.Get(&header_[0]));
    block_list::kSize.Set(entry, static_cast<uint32_t>(bytes.size()));
    block_list::kBlockChecksum.Set(entry, checksum.Get());
    log.insert(log.end(), bytes.begin(), bytes.end());
  }
  block_list::kMostBlocks.Set(&list[0],
                              static_cast<uint16_t>(list_size / block_list::kEntrySize - 1));
  block_list::kBlockCount.Set(&list[0], static_cast<uint16_t>(count));
  block_list::kBytesUsed.Set(&list[0], static_cast<uint32_t>(log.size() - begin));
  block_list::kFlags.Set(&list[0], block_list::kBlocksHaveChecksums);
  block_list::kSequence.Set(&list[0], sequence);
  const Bytes checked(list.begin(), list.begin() + block_list::kChecked);
  block_list::kChecksum.Set(&list[0], ChecksumWithout(block_list::kChecksum, checked));
  std::ranges::copy(list, log.begin() + static_cast<ptrdiff_t>(begin));
}

// `position` counts from the journal's start, header included. With a size of 8192, a ring start
// of 512 and position 7680, 1024 bytes split into 512 at 7680 and 512 at 512, and the answer is
// 1024.
uint64_t JournalLog::WriteRing(uint64_t position, const Bytes& bytes) {
  const uint64_t sector_size = volume_.SectorSize();
  const uint64_t size = kJournalSize.Get(&header_[0]), ring_start = kHeaderSize.Get(&header_[0]);
  const uint64_t first = std::min<uint64_t>(bytes.size(), size - position);
  const uint64_t rest = bytes.size() - first;
  // Others may replay a transaction as soon as its list is there, so the list's part comes last.
  volume_.WriteSectors(bytes.data() + first, first_sector_ + ring_start / sector_size,
                       rest / sector_size);
  volume_.WriteSectors(bytes.data(), first_sector_ + position / sector_size, first / sector_size);
  return position + first < size ? position + first : ring_start + rest;
}

void JournalLog::StoreHeader() {
  UpdateHeaderChecksum(header_);
  volume_.WriteSectors(header_.data(), first_sector_, 1);
  volume_.Sync();
}

}  // namespace hfsplus
