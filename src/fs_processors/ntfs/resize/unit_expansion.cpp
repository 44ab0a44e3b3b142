/*
 * Expands compressed units of files inside the target, one after the other. The compressed sectors
 * are gathered from where the map put them, decompressed in memory and written back over the same
 * sectors and on into the further ones that were planned for the unit.
 */
#include "fs_processors/ntfs/resize/unit_expansion.h"

#include <algorithm>

#include "fs_formats/ntfs/lznt1.h"
#include "fs_processors/errors.h"

namespace resizer {

namespace {

// Neighbouring sectors of the target.
struct Piece {
  uint64_t sector = 0;
  uint64_t count = 0;
};

// Answers how many sectors the part has.
uint64_t FindPieces(const ClusterMap& map, const UnitToExpand::Part& part,
                    std::vector<Piece>& pieces) {
  const ClusterRatio& ratio = map.ratio();
  // Parts count clusters of the source, the map counts units. With two units to a cluster, 3
  // clusters from 5 on are the units from 10 up to, but not including, 16.
  const uint64_t end = (part.source + part.length) * ratio.source;
  for (uint64_t source = part.source * ratio.source; source < end;) {
    const std::optional<UnitRun> found = map.Find(source);
    if (!found) ThrowInternalError(Here(), "Internal error: compressed data lost");
    const uint64_t length = std::min(found->length, end - source);
    pieces.push_back({found->target * ratio.unit_sectors, length * ratio.unit_sectors});
    source += length;
  }
  return part.length * ratio.source * ratio.unit_sectors;
}

}  // namespace

void ExpandUnits(const ClusterDemand& demand, const ClusterMap& map, FSProcessor& target) {
  const uint32_t sector_bytes = target.info().sector_size;
  AlignedBuffer compressed;
  AlignedBuffer plain;
  std::vector<Piece> pieces;
  for (const UnitToExpand& unit : demand.to_expand()) {
    pieces.clear();
    uint64_t present = 0;
    for (const UnitToExpand::Part& part : unit.compressed) {
      present += FindPieces(map, part, pieces);
    }
    // Pieces before this index are read and written, those of `further` behind it just written; so
    // it must be taken before they are added.
    const size_t compressed_pieces = pieces.size();
    const uint64_t size = (present + FindPieces(map, unit.further, pieces)) * sector_bytes;
    if (plain.size() != size) {
      compressed = AlignedBuffer(size);
      plain = AlignedBuffer(size);
    }
    uint8_t* position = compressed.data();
    // All is read before the first write, because the plain data goes over the sectors that hold
    // the compressed data.
    for (const Piece& piece : std::span(pieces).first(compressed_pieces)) {
      target.ReadSectors(piece.sector, piece.count, position);
      position += piece.count * sector_bytes;
    }
    ntfs::DecompressLznt1(std::span<const uint8_t>(compressed).first(present * sector_bytes),
                          plain);
    position = plain.data();
    for (const Piece& piece : pieces) {
      target.WriteSectors(piece.sector, piece.count, position);
      position += piece.count * sector_bytes;
    }
    target.UpdateProgress();
  }
}

}  // namespace resizer
