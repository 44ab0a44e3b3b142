/*
 * Copies runs of units to their new places, also when source and target overlap on a drive. The
 * constructor sorts the runs by target and cuts them into pieces of whole target clusters; if
 * there is overlap, it also plans steps so that no sectors are overwritten before their data has
 * been read. Run then either writes the pieces front to back or follows the steps, some of which
 * only read a piece into memory to be written later. A plan that would hold more than the
 * permitted bytes is given up, and FullCopyingRequired is thrown when none fits.
 */
#include "fs_processors/ntfs/resize/data_mover.h"

#include <algorithm>
#include <map>
#include <numeric>

#include "fs_processors/block_writer.h"
#include "fs_processors/errors.h"
#include "kernel/rounding.h"

namespace resizer {

DataMover::DataMover(FSProcessor& source, FSProcessor& target, const ClusterRatio& ratio,
                     const std::vector<UnitRun>& runs, uint64_t most_held_bytes)
    : source_(source), target_(target), ratio_(ratio), most_held_bytes_(most_held_bytes) {
  runs_.reserve(runs.size());
  for (const UnitRun& run : runs) runs_.push_back({run, runs_.size()});
  std::ranges::sort(runs_, {}, &GivenRun::target);
  CutIntoPieces(/*join_runs=*/true);
  if (source_.Overlaps(target_)) Schedule();
}

void DataMover::CutIntoPieces(bool join_runs) {
  pieces_.clear();
  const uint64_t unit_bytes = uint64_t{ratio_.unit_sectors} * target_.info().sector_size;
  const uint64_t cluster = ratio_.target;
  const uint64_t longest =
      std::max(BlockWriter::PieceBytes(target_, source_.info().drive) / unit_bytes / cluster,
               uint64_t{1}) *
      cluster;
  const auto next_cut = [&](uint64_t unit) { return (unit / longest + 1) * longest; };
  for (size_t i = 0; i < runs_.size(); ++i) {
    uint64_t first = runs_[i].target / cluster * cluster;
    const uint64_t end = RoundUp(runs_[i].target + runs_[i].length, cluster);
    if (!pieces_.empty()) {
      Piece& last = pieces_.back();
      const uint64_t last_end = last.first + last.length;
      // Goes on there, or began in its last cluster.
      if (first < last_end || (first == last_end && join_runs)) {
        // Clusters are written whole, with zeros in gaps, so a run that begins in the last cluster
        // must join its piece; a second piece would wipe out the earlier run's data. With clusters
        // of 4 and `longest` 8, a piece [0, 4) and a run [3, 9) give [0, 8), and the loop below
        // adds [8, 12).
        const uint64_t grown = std::min(end, next_cut(last.first));
        last.length = std::max(last.length, grown - last.first);
        first = std::max(last_end, grown);
      }
    }
    for (; first < end; first = next_cut(first)) {
      pieces_.push_back({first, std::min(next_cut(first), end) - first, i});
    }
  }
}

uint64_t DataMover::SizeOf(const Piece& piece) const {
  return piece.length * ratio_.unit_sectors * target_.info().sector_size;
}

uint64_t DataMover::sectors_to_write() const {
  uint64_t units = 0;
  // Counts the gaps too, as they are written as zeros.
  for (const Piece& piece : pieces_) units += piece.length;
  return units * ratio_.unit_sectors;
}

// Calls `visit` with the source, the place within the piece, and the length of all that it consists
// of.
template <typename Visitor>
void DataMover::ForEachPart(const Piece& piece, Visitor visit) const {
  const uint64_t end = piece.first + piece.length;
  for (size_t i = piece.first_run; i < runs_.size() && runs_[i].target < end; ++i) {
    // A run may reach over the piece at either end. Of a run with target 3, source 100 and length
    // 6, the piece [8, 12) gets source 105, place 0, length 1.
    const uint64_t from = std::max(runs_[i].target, piece.first);
    const uint64_t to = std::min(runs_[i].target + runs_[i].length, end);
    if (from < to) visit(runs_[i].source + (from - runs_[i].target), from - piece.first, to - from);
  }
}

std::vector<DataMover::Origin> DataMover::FindOrigins() const {
  std::vector<Origin> origins;
  for (size_t i = 0; i < pieces_.size(); ++i) {
    ForEachPart(pieces_[i], [&](uint64_t unit, uint64_t, uint64_t length) {
      // Sectors of the whole drive, the measure that source and target share.
      origins.push_back({source_.info().start_sector + unit * ratio_.unit_sectors,
                         length * ratio_.unit_sectors, i});
    });
  }
  std::ranges::sort(origins, {}, &Origin::sector);
  return origins;
}

// On the drive, where the piece is to be written.
std::pair<uint64_t, uint64_t> DataMover::SectorsOf(const Piece& piece) const {
  const uint64_t first = target_.info().start_sector + piece.first * ratio_.unit_sectors;
  return {first, first + piece.length * ratio_.unit_sectors};
}

// The first of those that reach behind `sector`.
size_t DataMover::FindOrigin(const std::vector<Origin>& origins, uint64_t sector) {
  // No two origins overlap, so only the one just before can reach behind `sector`. With origins at
  // 0, 8 and 24, each of 8 sectors, sector 10 gives the second and sector 16 the third.
  auto origin = std::ranges::upper_bound(origins, sector, {}, &Origin::sector);
  if (origin != origins.begin() && std::prev(origin)->sector + std::prev(origin)->count > sector) {
    --origin;
  }
  return origin - origins.begin();
}

void DataMover::Schedule() {
  std::vector<Origin> origins = FindOrigins();
  if (ScheduleByNeed(origins)) return;
  std::vector<size_t> order(pieces_.size());
  std::iota(order.begin(), order.end(), size_t{0});
  // Front to back holds little when data moves towards the beginning of the drive, since what lies
  // in the way has mostly been read; back to front does so for the other direction.
  if (ScheduleInOrder(origins, order)) return;
  std::ranges::reverse(order);
  if (ScheduleInOrder(origins, order)) return;

  // Neighbours that come from all over the drive wait for too much: each goes alone, in the order
  // in which the runs were given.
  CutIntoPieces(/*join_runs=*/false);
  origins = FindOrigins();
  order.resize(pieces_.size());
  std::iota(order.begin(), order.end(), size_t{0});
  std::ranges::stable_sort(order, {}, [&](size_t i) { return runs_[pieces_[i].first_run].turn; });
  if (!ScheduleInOrder(origins, order)) throw FullCopyingRequired(Here());
}

// Goes from each piece to those whose data lies where it is to be written, and comes back when they
// are done. Little is held, unless most of the data hangs together. False: it would be too much.
bool DataMover::ScheduleByNeed(const std::vector<Origin>& origins) {
  // kOpen pieces are on the path and wait for others, kHeld ones are in memory before their turn,
  // kDone ones are written.
  enum class State : uint8_t { kWaiting, kOpen, kHeld, kDone };
  struct Visit {
    size_t piece;
    size_t next_origin;
  };
  steps_.clear();
  std::vector<State> states(pieces_.size(), State::kWaiting);
  std::vector<Visit> path;
  uint64_t held_bytes = 0;
  const auto open = [&](size_t piece) {
    states[piece] = State::kOpen;
    path.push_back({piece, FindOrigin(origins, SectorsOf(pieces_[piece]).first)});
  };

  for (size_t start = 0; start < pieces_.size(); ++start) {
    if (states[start] != State::kWaiting) continue;
    open(start);
    while (!path.empty()) {
      Visit& visit = path.back();
      const Piece& piece = pieces_[visit.piece];
      const uint64_t end = SectorsOf(piece).second;
      if (visit.next_origin < origins.size() && origins[visit.next_origin].sector < end) {
        const size_t needed = origins[visit.next_origin++].piece;
        if (needed == visit.piece) continue;  // is read as a whole before it is written
        if (states[needed] == State::kWaiting) {
          // May move the elements of `path`; `visit` is not used again until the next round
          // fetches it anew.
          open(needed);
        } else if (states[needed] == State::kOpen) {
          // A circle: the open piece waits, perhaps through others, for this one. Holding its data
          // breaks the circle. Two pieces that change places give: hold A, write B, write A from
          // memory.
          steps_.push_back({needed, true});
          states[needed] = State::kHeld;
          held_bytes += SizeOf(pieces_[needed]);
          if (held_bytes > most_held_bytes_) return false;
        }
        continue;
      }
      if (states[visit.piece] == State::kHeld) held_bytes -= SizeOf(piece);
      states[visit.piece] = State::kDone;
      steps_.push_back({visit.piece, false});
      path.pop_back();
    }
  }
  return true;
}

// Holds whatever lies in the way. That is as much as the data is apart from its new place.
bool DataMover::ScheduleInOrder(const std::vector<Origin>& origins,
                                const std::vector<size_t>& order) {
  steps_.clear();
  std::vector<bool> is_read(pieces_.size());
  uint64_t held_bytes = 0;
  for (const size_t i : order) {
    const auto [first, end] = SectorsOf(pieces_[i]);
    // Asked before the mark below, which keeps the piece's own data from being held: it is read
    // whole before it is written.
    const bool was_held = is_read[i];
    is_read[i] = true;
    for (size_t k = FindOrigin(origins, first); k < origins.size() && origins[k].sector < end;
         ++k) {
      const size_t needed = origins[k].piece;
      if (is_read[needed]) continue;
      steps_.push_back({needed, true});
      is_read[needed] = true;
      held_bytes += SizeOf(pieces_[needed]);
      if (held_bytes > most_held_bytes_) return false;
    }
    steps_.push_back({i, false});
    if (was_held) held_bytes -= SizeOf(pieces_[i]);
  }
  return true;
}

void DataMover::Read(const Piece& piece, std::span<uint8_t> buffer) const {
  const uint64_t unit_bytes = uint64_t{ratio_.unit_sectors} * target_.info().sector_size;
  uint64_t filled = 0;
  const auto clear_to = [&](uint64_t unit) {
    std::ranges::fill(buffer.subspan(filled * unit_bytes, (unit - filled) * unit_bytes), 0);
  };
  // The parts come by rising place, as the runs are sorted by target, so the zeros fill just what
  // lies between them: a single part [1, 3) in a piece of 4 clears units 0 and 3.
  ForEachPart(piece, [&](uint64_t unit, uint64_t place, uint64_t length) {
    clear_to(place);
    source_.ReadSectors(unit * ratio_.unit_sectors, length * ratio_.unit_sectors,
                        buffer.data() + place * unit_bytes);
    filled = place + length;
  });
  clear_to(piece.length);
}

void DataMover::Run() {
  // Steps are planned only where source and target overlap.
  if (steps_.empty()) {
    RunInOrder();
  } else {
    RunScheduled();
  }
}

void DataMover::RunInOrder() {
  const uint64_t cluster_bytes =
      uint64_t{ratio_.target} * ratio_.unit_sectors * target_.info().sector_size;
  // A piece is at least one cluster, even where PieceBytes is less, and the writer's buffer must
  // hold it.
  BlockWriter writer(
      target_, source_.info().drive,
      std::max(BlockWriter::PieceBytes(target_, source_.info().drive), cluster_bytes));
  for (const Piece& piece : pieces_) {
    writer.WriteSectors(
        piece.first * ratio_.unit_sectors, piece.length * ratio_.unit_sectors,
        [&](std::span<uint8_t> buffer) { Read(piece, buffer.first(SizeOf(piece))); });
  }
  writer.Finish();
}

void DataMover::RunScheduled() {
  std::map<size_t, AlignedBuffer> held;
  AlignedBuffer buffer;
  for (const Step& step : steps_) {
    const Piece& piece = pieces_[step.piece];
    if (step.hold) {
      // Has to be read at this step, since a later one may write over its sectors.
      AlignedBuffer& contents = held[step.piece] = AlignedBuffer(SizeOf(piece));
      Read(piece, contents);
      continue;
    }
    const auto write = [&](const uint8_t* contents) {
      target_.WriteSectors(piece.first * ratio_.unit_sectors, piece.length * ratio_.unit_sectors,
                           contents);
      target_.UpdateProgress();
    };
    if (const auto found = held.find(step.piece); found != held.end()) {
      write(found->second.data());
      held.erase(found);
      continue;
    }
    if (buffer.size() < SizeOf(piece)) buffer = AlignedBuffer(SizeOf(piece));
    Read(piece, std::span<uint8_t>(buffer).first(SizeOf(piece)));
    write(buffer.data());
  }
}

}  // namespace resizer
