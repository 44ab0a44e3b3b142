/*
 * Holds changed metadata in whole units, in two layers over the volume's cached blocks. Write()
 * copies a unit into the staged layer at its first change; Apply() moves that layer into the kept
 * changes, and Drop() forgets it. Read() takes a unit from the newest layer that has it, else from
 * the volume. Store() writes out the kept changes alone, sorted by the turns given with SetTurn()
 * and then by the time of the last change.
 */
#include "fs_drivers/hfsplus/staged_blocks.h"

#include <algorithm>
#include <iterator>
#include <utility>

#include "kernel/rounding.h"

namespace hfsplus {

namespace {

// Calls `part` with the unit, the place in it and the bytes for each unit that a range touches.
template <typename Byte, typename Part>
void ForEachUnit(uint64_t unit_bytes, uint64_t position, std::span<Byte> bytes, Part part) {
  // With units of 4096 bytes, 4000 bytes from position 5000 make two calls: unit 1, place 904,
  // 3192 bytes, then unit 2, place 0, 808 bytes.
  while (!bytes.empty()) {
    const uint64_t place = position % unit_bytes;
    const auto now = bytes.first(std::min<uint64_t>(unit_bytes - place, bytes.size()));
    part(position / unit_bytes, place, now);
    position += now.size();
    bytes = bytes.subspan(now.size());
  }
}

}  // namespace

// Asks the volume alone, so changes held back here do not show in the block; NextChange() tells
// where they begin.
BlockRef StagedBlocks::GetUnit(uint64_t position) {
  const uint64_t first = position / UnitBytes() * unit_sectors_;
  return volume_.GetBlock(first, SectorsAt(first));
}

const std::vector<uint8_t>* StagedBlocks::FindNewest(uint64_t sector) const {
  for (const ChangedBlocks* blocks : {&staged_, &changes_}) {
    const auto found = blocks->find(sector);
    if (found != blocks->end()) return &found->second;
  }
  return nullptr;
}

void StagedBlocks::Read(uint64_t position, std::span<uint8_t> bytes) {
  ForEachUnit(UnitBytes(), position, bytes, [&](uint64_t unit, uint64_t place, auto part) {
    const uint64_t sector = unit * unit_sectors_;
    if (const std::vector<uint8_t>* newest = FindNewest(sector)) {
      std::copy_n(&(*newest)[place], part.size(), part.begin());
    } else {
      const BlockRef block = volume_.GetBlock(sector, SectorsAt(sector));
      std::copy_n(&block.bytes()[place], part.size(), part.begin());
    }
  });
}

void StagedBlocks::Write(uint64_t position, std::span<const uint8_t> bytes) {
  ForEachUnit(UnitBytes(), position, bytes, [&](uint64_t unit, uint64_t place, auto part) {
    const uint64_t sector = unit * unit_sectors_;
    auto staged = staged_.find(sector);
    if (staged == staged_.end()) {
      std::vector<uint8_t> present(SectorsAt(sector) * volume_.SectorSize());
      // The unit is filled before it enters the staged layer, as Read() would otherwise find this
      // blank copy and not the older bytes.
      Read(unit * UnitBytes(), present);
      staged = staged_.emplace(sector, std::move(present)).first;
    }
    std::ranges::copy(part, &staged->second[place]);
    staged_orders_[sector].time = ++time_;
  });
}

// The search starts at the unit that holds `position`, which may begin before it; the maximum
// keeps the answer from lying before `position`.
uint64_t StagedBlocks::NextChange(uint64_t position, uint64_t end) const {
  for (const ChangedBlocks* blocks : {&staged_, &changes_}) {
    const auto next = blocks->lower_bound(position / UnitBytes() * unit_sectors_);
    if (next != blocks->end()) end = std::min(end, next->first * volume_.SectorSize());
  }
  return std::max(position, end);
}

// Only whole units are written, cut off at the volume's end. With units of 4096 bytes, 100 bytes
// for position 5000 become a write of the 4096 bytes from 4096 on: the new ones at place 904, the
// rest from Read().
void StagedBlocks::StoreNow(uint64_t position, std::span<const uint8_t> bytes) {
  const uint64_t first = position / UnitBytes() * unit_sectors_;
  const uint64_t skipped = position % UnitBytes();
  const uint64_t end = std::min(RoundUp(position + bytes.size(), UnitBytes()),
                                volume_.SectorCount() * volume_.SectorSize());
  std::vector<uint8_t> units(end - first * volume_.SectorSize());
  if (units.size() > bytes.size()) Read(first * volume_.SectorSize(), units);
  std::ranges::copy(bytes, units.begin() + static_cast<ptrdiff_t>(skipped));
  const uint64_t count = units.size() / volume_.SectorSize();
  for (uint64_t unit = first; unit < first + count; unit += unit_sectors_) volume_.DropBlock(unit);
  volume_.WriteSectors(units.data(), first, count);
}

void StagedBlocks::Apply() {
  for (const auto& [sector, staged] : staged_orders_) {
    Order& order = orders_[sector];
    if (staged.turn != kNone) order.Add(staged.turn);
    order.time = std::max(order.time, staged.time);
  }
  staged_orders_.clear();
  while (!staged_.empty()) {
    // A staged unit is whole, so it can replace the older one outright. Its map node or its vector
    // is moved, which copies no unit's bytes.
    auto older = changes_.insert(staged_.extract(staged_.begin()));
    if (!older.inserted) older.position->second = std::move(older.node.mapped());
  }
}

void StagedBlocks::Drop() {
  staged_.clear();
  staged_orders_.clear();
}

void StagedBlocks::SetTurn(uint64_t position, size_t size, uint32_t turn) {
  // A unit that the range only touches gets the turn as well, so small nodes within one unit share
  // its turn.
  for (uint64_t unit = position / UnitBytes(); unit * UnitBytes() < position + size; ++unit) {
    staged_orders_[unit * unit_sectors_].Add(turn);
  }
}

void StagedBlocks::Order::Add(uint32_t next_turn) {
  if (turn != kNew) turn = std::max(turn, next_turn);
}

// What lies together and was changed together, as a node was, is written together.
void StagedBlocks::Store() {
  constexpr size_t kMostAtOnce = 32768;  // no node is larger
  struct Place {
    uint32_t turn;
    uint64_t time;
    ChangedBlocks::const_iterator block;
  };
  std::vector<Place> order;
  for (auto block = changes_.cbegin(); block != changes_.cend(); ++block) {
    const Order& known = orders_[block->first];
    order.push_back({known.turn == kNone ? uint32_t{kUsual} : known.turn, known.time, block});
  }
  std::ranges::sort(order, {},
                    [](const Place& place) { return std::pair(place.turn, place.time); });

  std::vector<uint8_t> bytes;
  for (size_t i = 0; i < order.size();) {
    const uint64_t first = order[i].block->first;
    uint64_t end = first;
    bytes.clear();
    // Blocks join one write only when they follow each other both in the sorted order and on the
    // volume, so joining does not upset the order. Eight units of 4096 bytes, changed one after
    // the other with the same turn, can go out at once.
    do {
      const auto& block = order[i++].block->second;
      bytes.insert(bytes.end(), block.begin(), block.end());
      volume_.DropBlock(end);  // older, and clean
      end += SectorsAt(end);
    } while (i < order.size() && bytes.size() < kMostAtOnce && order[i].block->first == end);
    volume_.WriteSectors(bytes.data(), first, end - first);
  }
  changes_.clear();
  orders_.clear();
}

}  // namespace hfsplus
