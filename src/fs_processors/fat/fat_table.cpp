#include "fs_processors/fat/fat_table.h"

#include <algorithm>

#include "fs_processors/errors.h"
#include "kernel/aligned_buffer.h"
#include "kernel/bytes.h"

namespace resizer {

namespace {

// Three sectors hold a whole number of 12-bit entries.
constexpr uint64_t kSectorsAtOnce = 3 * 256;

// The upper 4 bits of a 32-bit entry do not count.
constexpr uint32_t EndMark(uint32_t entry_bits) {
  return entry_bits == 32 ? 0x0fffffff : (1u << entry_bits) - 1;
}
constexpr uint32_t BadMark(uint32_t end_mark) { return end_mark - 8; }

// Two 12-bit entries share three bytes.
uint32_t LoadEntry(const uint8_t* entries, uint64_t index, uint32_t entry_bits) {
  switch (entry_bits) {
    case 12:
      return LoadLe<uint16_t>(entries + index * 3 / 2) >> (index % 2 * 4) & 0xfff;
    case 16:
      return LoadLe<uint16_t>(entries + index * 2);
    default:
      return LoadLe<uint32_t>(entries + index * 4) & 0x0fffffff;
  }
}

// Into zeros.
void StoreEntry(uint8_t* entries, uint64_t index, uint32_t entry_bits, uint32_t value) {
  switch (entry_bits) {
    case 12: {
      uint8_t* pair = entries + index * 3 / 2;
      StoreLe<uint16_t>(pair, LoadLe<uint16_t>(pair) | (value & 0xfff) << (index % 2 * 4));
      break;
    }
    case 16:
      StoreLe<uint16_t>(entries + index * 2, value);
      break;
    default:
      StoreLe<uint32_t>(entries + index * 4, value);
  }
}

// Calls `visit` with each cluster and its entry until it answers false; the answer is whether it
// never did. Adds to `findings` when the reserved entries are not what they should be.
template <typename Visit>
bool VisitEntries(FSProcessor& partition, const fat::Layout& layout, uint8_t copy,
                  uint32_t& findings, Visit visit) {
  const uint32_t bits = layout.EntryBits();
  const uint64_t sectors = layout.SectorsOfEntries();
  AlignedBuffer buffer(std::min(kSectorsAtOnce, sectors) * layout.sector_size);
  uint64_t number = 0;
  for (uint64_t sector = 0; sector < sectors; sector += kSectorsAtOnce) {
    const uint64_t count = std::min(kSectorsAtOnce, sectors - sector);
    partition.ReadSectors(layout.FatStart(copy) + sector, count, buffer.data());
    uint64_t index = 0;
    if (number == 0) {
      const uint32_t ones = EndMark(bits);
      const bool sound = (LoadEntry(buffer.data(), 0, bits) | 0xf) == ones &&
                         LoadEntry(buffer.data(), 1, bits) == ones;
      if (!sound) findings |= PartitionInfo::kNeedsRepair;
      number = index = 2;
    }
    const uint64_t end =
        std::min(layout.EntryCount(), number - index + count * layout.sector_size * 8 / bits);
    for (; number < end; ++number, ++index) {
      if (!visit(number - 2, LoadEntry(buffer.data(), index, bits))) return false;
    }
  }
  return true;
}

// As FatTable's links, but with the next cluster itself in place of its rank.
uint32_t LinkOf(uint32_t entry, const fat::Layout& layout, uint32_t end_mark) {
  if (entry >= 2 && entry < layout.EntryCount()) return FatTable::kFirstLink + entry - 2;
  if (entry == BadMark(end_mark)) return FatTable::kBad;
  return entry > BadMark(end_mark) ? FatTable::kEnd : FatTable::kInvalid;
}

}  // namespace

uint32_t FatTable::Read(FSProcessor& partition, const fat::Layout& layout, bool compare) {
  const uint32_t end_mark = EndMark(layout.EntryBits());
  uint32_t findings = 0;
  used_.Init(layout.cluster_count);
  links_.clear();
  VisitEntries(partition, layout, layout.active_fat, findings,
               [&](uint64_t cluster, uint32_t entry) {
                 if (entry != 0) {
                   used_.Set(cluster);
                   links_.push_back(LinkOf(entry, layout, end_mark));
                 }
                 return true;
               });

  for (uint8_t copy = 0; compare && layout.mirrored && copy < layout.fat_count; ++copy) {
    if (copy != layout.active_fat && !IsEqual(partition, layout, copy, findings)) {
      findings |= PartitionInfo::kFatCopiesDiffer;
      break;
    }
  }
  LinkByRank();
  return findings;
}

// Before LinkByRank.
bool FatTable::IsEqual(FSProcessor& partition, const fat::Layout& layout, uint8_t copy,
                       uint32_t& findings) const {
  const uint32_t end_mark = EndMark(layout.EntryBits());
  size_t rank = 0;
  return VisitEntries(partition, layout, copy, findings, [&](uint64_t cluster, uint32_t entry) {
    if (used_.Test(cluster) != (entry != 0)) return false;
    return entry == 0 || LinkOf(entry, layout, end_mark) == links_[rank++];
  });
}

void FatTable::LinkByRank() {
  ranks_.Build(used_);
  for (uint32_t& link : links_) {
    if (link < kFirstLink) continue;
    const uint32_t next = link - kFirstLink;
    link = used_.Test(next) ? kFirstLink + ranks_.CountSetBits(0, next) : kInvalid;
  }
}

void FatTable::Write(FSProcessor& partition, const fat::Layout& layout, uint8_t copy) const {
  const uint32_t bits = layout.EntryBits();
  const uint32_t end_mark = EndMark(bits);
  const uint64_t sectors = layout.sectors_per_fat;
  size_t rank = 0;
  uint64_t number = 0;
  for (uint64_t sector = 0; sector < sectors; sector += kSectorsAtOnce) {
    const uint64_t count = std::min(kSectorsAtOnce, sectors - sector);
    AlignedBuffer buffer(count * layout.sector_size);
    const uint64_t first = number;
    const uint64_t end = std::min(layout.EntryCount(), first + buffer.size() * 8 / bits);
    for (; number < end; ++number) {
      uint32_t entry = 0;
      if (number == 0) {
        entry = ~0xffu | layout.media;
      } else if (number == 1) {
        entry = ~0u;
      } else if (used_.Test(number - 2)) {
        entry = EntryOf(links_[rank++], end_mark);
      }
      if (entry != 0) StoreEntry(buffer.data(), number - first, bits, entry);
    }
    partition.WriteSectors(layout.FatStart(copy) + sector, count, buffer.data());
    partition.progress().Update(partition.written_sectors());
  }
}

uint32_t FatTable::EntryOf(uint32_t link, uint32_t end_mark) const {
  if (link == kEnd) return end_mark;
  if (link < kFirstLink) return BadMark(end_mark);
  const uint64_t next = ranks_.FindNthSetBit(0, link - kFirstLink);
  if (next == kNotFound) ThrowInternalError(Here(), "Internal error: invalid FAT cluster value");
  return next + 2;
}

}  // namespace resizer
