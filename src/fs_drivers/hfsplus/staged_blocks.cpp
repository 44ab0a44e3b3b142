#include "fs_drivers/hfsplus/staged_blocks.h"

#include <algorithm>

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

void StagedBlocks::Read(uint64_t position, std::span<uint8_t> bytes) {
  ForEachUnit(UnitBytes(), position, bytes, [&](uint64_t unit, uint64_t place, auto part) {
    const auto staged = staged_.find(unit);
    if (staged != staged_.end()) {
      std::copy_n(&staged->second[place], part.size(), part.begin());
    } else {
      const BlockRef block = volume_.GetBlock(unit * unit_sectors_, unit_sectors_);
      std::copy_n(&block.bytes()[place], part.size(), part.begin());
    }
  });
}

void StagedBlocks::Write(uint64_t position, std::span<const uint8_t> bytes) {
  ForEachUnit(UnitBytes(), position, bytes, [&](uint64_t unit, uint64_t place, auto part) {
    auto staged = staged_.find(unit);
    if (staged == staged_.end()) {
      const BlockRef block = volume_.GetBlock(unit * unit_sectors_, unit_sectors_);
      const auto present = block.bytes().first(UnitBytes());
      staged = staged_.emplace(unit, std::vector<uint8_t>(present.begin(), present.end())).first;
    }
    std::ranges::copy(part, &staged->second[place]);
  });
}

void StagedBlocks::Apply() {
  std::vector<BlockRef> blocks;
  blocks.reserve(staged_.size());
  for (const auto& [unit, bytes] : staged_) {
    blocks.push_back(volume_.GetBlock(unit * unit_sectors_, unit_sectors_));
    volume_.PrepareBlockWrite(blocks.back());
  }
  auto block = blocks.begin();
  for (const auto& [unit, bytes] : staged_) {
    std::ranges::copy(bytes, block->bytes().begin());
    (block++)->MarkDirty();
  }
  staged_.clear();
}

}  // namespace hfsplus
