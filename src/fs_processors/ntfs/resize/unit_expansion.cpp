#include "fs_processors/ntfs/resize/unit_expansion.h"

#include <algorithm>

#include "fs_formats/ntfs/lznt1.h"
#include "fs_processors/errors.h"
#include "kernel/rounding.h"

namespace resizer {

namespace {

// Calls `visit` with each run of `count` clusters of `room` from `first` on.
template <typename Visitor>
void ForEachRun(const ntfs::RunList& room, uint64_t first, uint64_t count, Visitor visit) {
  while (count > 0) {
    const std::optional<ntfs::Run> run = room.Find(first);
    if (!run) ThrowInternalError(Here(), "Internal error: room for expanded data lost");
    const uint64_t length = std::min(run->length, count);
    visit(run->lcn, length);
    first += length;
    count -= length;
  }
}

}  // namespace

UnitExpansion::UnitExpansion(const ClusterDemand& demand, ClusterPlacement& placement)
    : demand_(demand), map_(placement.map()), ratio_(demand.ratio()) {
  uint64_t clusters = 0;
  for (const UnitToExpand& unit : demand_.to_expand()) {
    if (unit.further_clusters == 0) continue;
    const std::optional<UnitRun> first = map_.Find(unit.compressed.front().source);
    if (!first) ThrowInternalError(Here(), "Internal error: compressed data lost");
    places_.push_back({first->target / ratio_.target, clusters});
    clusters += unit.further_clusters;
  }
  std::ranges::sort(places_, {}, &Place::first_cluster);
  room_ = placement.Allocate(clusters);
}

ntfs::RunList UnitExpansion::Fill(const ntfs::RunList& runs, uint32_t unit) const {
  if (unit <= 1) return runs;
  ntfs::RunList filled;
  for (const ntfs::Run& run : runs.runs()) {
    const uint64_t used = run.vcn % unit;
    if (!run.is_hole() || used == 0) {
      filled.Append(run.lcn, run.length);
      continue;
    }
    const uint64_t first = runs.Find(run.vcn - used)->lcn;
    const auto place = std::ranges::lower_bound(places_, first, {}, &Place::first_cluster);
    if (place == places_.end() || place->first_cluster != first) {
      ThrowInternalError(Here(), "Internal error: compressed data lost");
    }
    const uint64_t further = std::min(run.length, unit - used);
    ForEachRun(room_, place->further, further,
               [&](uint64_t lcn, uint64_t length) { filled.Append(lcn, length); });
    filled.Append(ntfs::kHole, run.length - further);
  }
  return filled;
}

std::vector<UnitExpansion::Piece> UnitExpansion::FindCompressed(const UnitToExpand& unit) const {
  std::vector<Piece> pieces;
  for (const UnitToExpand::Part& part : unit.compressed) {
    for (uint64_t done = 0; done < part.length;) {
      const std::optional<UnitRun> found = map_.Find(part.source + done);
      if (!found) ThrowInternalError(Here(), "Internal error: compressed data lost");
      const uint64_t length = std::min(found->length, part.length - done);
      pieces.push_back({found->target * ratio_.unit_sectors, length * ratio_.unit_sectors});
      done += length;
    }
  }
  return pieces;
}

void UnitExpansion::Write(FSProcessor& target) const {
  const uint32_t sector_bytes = target.info().sector_size;
  const uint64_t cluster_sectors = uint64_t{ratio_.target} * ratio_.unit_sectors;
  AlignedBuffer compressed;
  AlignedBuffer plain;
  uint64_t further = 0;
  for (const UnitToExpand& unit : demand_.to_expand()) {
    const uint64_t sectors = unit.length * ratio_.unit_sectors;
    if (plain.size() != sectors * sector_bytes) {
      compressed = AlignedBuffer(sectors * sector_bytes);
      plain = AlignedBuffer(sectors * sector_bytes);
    }
    std::vector<Piece> pieces = FindCompressed(unit);
    uint64_t present = 0;
    for (const Piece& piece : pieces) {
      target.ReadSectors(piece.sector, piece.count, compressed.data() + present * sector_bytes);
      present += piece.count;
    }
    ntfs::DecompressLznt1(std::span<const uint8_t>(compressed).first(present * sector_bytes),
                          plain);

    // The data goes on to the end of its last cluster, then in the further ones.
    pieces.back().count += std::min(RoundUp(present, cluster_sectors), sectors) - present;
    ForEachRun(room_, further, unit.further_clusters, [&](uint64_t lcn, uint64_t length) {
      pieces.push_back({lcn * cluster_sectors, length * cluster_sectors});
    });
    further += unit.further_clusters;
    uint64_t done = 0;
    for (const Piece& piece : pieces) {
      const uint64_t count = std::min(piece.count, sectors - done);
      target.WriteSectors(piece.sector, count, plain.data() + done * sector_bytes);
      done += count;
    }
    target.UpdateProgress();
  }
}

}  // namespace resizer
