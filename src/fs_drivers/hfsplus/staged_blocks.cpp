#include "fs_drivers/hfsplus/staged_blocks.h"

#include <algorithm>
#include <iterator>
#include <utility>

namespace hfsplus {

namespace {

// Calls `part` with the unit, the place in it and the bytes for each unit that a range touches.
template <typename Byte, typename Part>
void ForEachUnit(uint64_t unit_bytes, uint64_t position, std::span<Byte> bytes, Part part) {
  while (!bytes.empty()) {
    const uint64_t place = position % unit_bytes;
    const auto now = bytes.first(std::min<uint64_t>(unit_bytes - place, bytes.size()));
    part(position / unit_bytes, place, now);
    position += now.size();
    bytes = bytes.subspan(now.size());
  }
}

}  // namespace

BlockRef StagedBlocks::GetUnit(uint64_t position) {
  return volume_.GetBlock(position / UnitBytes() * unit_sectors_, unit_sectors_);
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
      const BlockRef block = volume_.GetBlock(sector, unit_sectors_);
      std::copy_n(&block.bytes()[place], part.size(), part.begin());
    }
  });
}

void StagedBlocks::Write(uint64_t position, std::span<const uint8_t> bytes) {
  ForEachUnit(UnitBytes(), position, bytes, [&](uint64_t unit, uint64_t place, auto part) {
    const uint64_t sector = unit * unit_sectors_;
    auto staged = staged_.find(sector);
    if (staged == staged_.end()) {
      std::vector<uint8_t> present(UnitBytes());
      Read(unit * UnitBytes(), present);
      staged = staged_.emplace(sector, std::move(present)).first;
    }
    std::ranges::copy(part, &staged->second[place]);
  });
}

void StagedBlocks::Apply() {
  staged_.merge(changes_);  // keeps the newer ones
  changes_ = std::exchange(staged_, {});
}

// Without a journal a device may fail on the way for good. Least is lost then when the volume
// header comes first, as it tells where the trees lie, and new nodes, which lie behind others, come
// before those that refer to them.
void StagedBlocks::Store() {
  const auto write = [&](const ChangedBlocks::value_type& block) {
    volume_.DropBlock(block.first);  // older, and clean
    volume_.WriteSectors(block.second.data(), block.first, unit_sectors_);
  };
  if (changes_.empty()) return;
  write(*changes_.begin());
  for (auto block = changes_.rbegin(); block != std::prev(changes_.rend()); ++block) write(*block);
  changes_.clear();
}

}  // namespace hfsplus
