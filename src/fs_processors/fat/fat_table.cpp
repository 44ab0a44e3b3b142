#include "fs_processors/fat/fat_table.h"

#include <algorithm>

#include "fs_formats/fat/table_entry.h"
#include "fs_processors/errors.h"
#include "kernel/aligned_buffer.h"

namespace resizer {

namespace {

// Three sectors hold a whole number of 12-bit entries.
constexpr uint64_t kSectorsAtOnce = 3 * 256;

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
      const uint32_t ones = fat::EndMark(bits);
      const bool sound = (fat::LoadEntry(buffer.data(), 0, bits) | 0xf) == ones &&
                         fat::LoadEntry(buffer.data(), 1, bits) == ones;
      if (!sound) findings |= PartitionInfo::kNeedsRepair;
      number = index = 2;
    }
    const uint64_t end =
        std::min(layout.EntryCount(), number - index + count * layout.sector_size * 8 / bits);
    for (; number < end; ++number, ++index) {
      if (!visit(number - 2, fat::LoadEntry(buffer.data(), index, bits))) return false;
    }
  }
  return true;
}

// As FatTable's links, but with the next cluster itself in place of its rank.
uint32_t LinkOf(uint32_t entry, const fat::Layout& layout, uint32_t entry_bits) {
  if (entry >= 2 && entry < layout.EntryCount()) return FatTable::kFirstLink + entry - 2;
  if (entry == fat::BadMark(entry_bits)) return FatTable::kBad;
  return fat::IsEndMark(entry, entry_bits) ? FatTable::kEnd : FatTable::kInvalid;
}

}  // namespace

uint32_t FatTable::Read(FSProcessor& partition, const fat::Layout& layout, bool compare) {
  const uint32_t entry_bits = layout.EntryBits();
  uint32_t findings = 0;
  used_.Init(layout.cluster_count);
  links_.clear();
  VisitEntries(partition, layout, layout.active_fat, findings,
               [&](uint64_t cluster, uint32_t entry) {
                 if (entry != 0) {
                   used_.Set(cluster);
                   links_.push_back(LinkOf(entry, layout, entry_bits));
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
  const uint32_t entry_bits = layout.EntryBits();
  size_t rank = 0;
  return VisitEntries(partition, layout, copy, findings, [&](uint64_t cluster, uint32_t entry) {
    if (used_.Test(cluster) != (entry != 0)) return false;
    return entry == 0 || LinkOf(entry, layout, entry_bits) == links_[rank++];
  });
}

void FatTable::LinkByRank() {
  ranks_.Build(used_);
  for (uint32_t& link : links_) {
    if (link < kFirstLink) continue;
    const uint32_t next = link - kFirstLink;
    link = used_.Test(next) ? kFirstLink + RankOf(next) : kInvalid;
  }
}

void FatTable::Create(Bitmap used) {
  used_ = std::move(used);
  ranks_.Build(used_);
  links_.assign(used_.CountSetBits(), kEnd);
}

void FatTable::Link(uint64_t cluster, uint64_t next) {
  links_[RankOf(cluster)] = kFirstLink + RankOf(next);
}

std::vector<uint64_t> FatTable::ClustersOfChain(uint32_t rank) const {
  std::vector<uint64_t> clusters = {ClusterOf(rank)};
  for (; links_[rank] >= kFirstLink; rank = links_[rank] - kFirstLink) {
    clusters.push_back(ClusterBehind(rank, clusters.back()));
  }
  return clusters;
}

// Mostly the next used one, which is found faster than any other.
uint64_t FatTable::ClusterBehind(uint32_t rank, uint64_t cluster) const {
  const uint32_t next = links_[rank] - kFirstLink;
  return next == rank + 1 ? used_.FindNthSetBit(cluster + 1, 0) : ClusterOf(next);
}

void FatTable::Write(FSProcessor& partition, const fat::Layout& layout, uint8_t copy) const {
  const uint32_t bits = layout.EntryBits();
  const uint64_t sectors = layout.sectors_per_fat;
  uint32_t rank = 0;
  uint64_t first = 0;  // entry of the piece
  for (uint64_t sector = 0; sector < sectors; sector += kSectorsAtOnce) {
    const uint64_t count = std::min(kSectorsAtOnce, sectors - sector);
    AlignedBuffer buffer(count * layout.sector_size);
    if (first == 0) {
      fat::StoreEntry(buffer.data(), 0, bits, ~0xffu | layout.media);
      fat::StoreEntry(buffer.data(), 1, bits, ~0u);
    }
    const uint64_t end = std::min(layout.EntryCount(), first + buffer.size() * 8 / bits);
    uint64_t cluster = first == 0 ? 0 : first - 2;
    for (BitRun run; cluster < end - 2; cluster = run.to) {
      run = used_.FindSetRun(cluster, end - 2);
      for (uint64_t each = run.from; each < run.to; ++each) {
        fat::StoreEntry(buffer.data(), each + 2 - first, bits, EntryOf(rank++, each, bits));
      }
    }
    first = end;
    partition.WriteSectors(layout.FatStart(copy) + sector, count, buffer.data());
    partition.UpdateProgress();
  }
}

uint32_t FatTable::EntryOf(uint32_t rank, uint64_t cluster, uint32_t entry_bits) const {
  const uint32_t link = links_[rank];
  if (link == kEnd) return fat::EndMark(entry_bits);
  if (link < kFirstLink) return fat::BadMark(entry_bits);
  const uint64_t next = ClusterBehind(rank, cluster);
  if (next == kNotFound) ThrowInternalError(Here(), "Internal error: invalid FAT cluster value");
  return next + 2;
}

}  // namespace resizer
