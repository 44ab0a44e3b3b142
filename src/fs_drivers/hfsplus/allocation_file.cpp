/*
 * Keeps the free blocks in memory beside the bitmap that records them, and leads blocks through
 * the steps of a change. Allocate marks its blocks at once. Free only notes them in freed_; Finish
 * clears their bits, Accept moves them to released_, and Reuse makes them available again after
 * the volume was stored. Blocks in reserve_ and those that Lend gives out are missing from
 * free_space_ without being marked as used. After Undo or TakeBack the bitmap may have to be read
 * again.
 */
#include "fs_drivers/hfsplus/allocation_file.h"

#include <algorithm>
#include <bit>
#include <utility>
#include <vector>

#include "fs_drivers/failure.h"
#include "fs_drivers/hfsplus/metadata.h"

namespace hfsplus {

FreeSpace& AllocationFile::free_space() {
  if (!free_space_) SetFreeSpace(ReadBitmap());
  return *free_space_;
}

FreeSpace AllocationFile::ReadBitmap() {
  constexpr uint32_t kPieceBytes = 32768;
  const uint32_t total = metadata_.total_blocks();
  FreeSpace free_space;
  std::vector<uint8_t> bytes(kPieceBytes);
  // A used block ends the run. With 0x38 as the only byte of 8 blocks, blocks 2 to 4 are used:
  // block 2 adds {0, 2}, `run` moves on to 5, and {5, 3} is added after the loop. Bits behind the
  // last block are cut off by the limits to `total`.
  uint32_t run = 0;    // where the present run of free blocks begins
  uint64_t block = 0;  // the next one
  while (block < total) {
    const std::span piece(bytes.data(), std::min<uint64_t>(kPieceBytes, (total - block + 7) / 8));
    metadata_.allocation_file().Read(block / 8, piece);
    for (const uint8_t byte : piece) {
      if (byte == 0) {
        block += 8;
        continue;
      }
      for (int bit = 0; bit < 8; ++bit, ++block) {
        if ((byte & 0x80 >> bit) == 0) continue;
        if (block > run && run < total) {
          free_space.Add({run, static_cast<uint32_t>(std::min<uint64_t>(block, total)) - run});
        }
        run = static_cast<uint32_t>(std::min<uint64_t>(block + 1, total));
      }
    }
  }
  if (run < total) free_space.Add({run, total - run});
  return free_space;
}

void AllocationFile::SetFreeSpace(FreeSpace free_space) {
  // A damaged bitmap must not give away what the volume cannot do without.
  for (const Extent& blocks : metadata_.ReservedBlocks()) free_space.Remove(blocks);
  // The bitmap may already show these as free, though nobody may have them yet.
  for (const auto* needed : {&released_, &lent_}) {
    for (const Extent& blocks : *needed) free_space.Remove(blocks);
  }
  free_space_ = std::move(free_space);
  reserve_ = {};
  FillReserve();
}

void AllocationFile::Renew(FreeSpace free, bool was_behind) {
  const FreeSpace marked = ReadBitmap();
  changed_ = true;
  // If the bitmap shows 10 to 19 as free and `free` has 15 to 24, blocks 10 to 14 become used.
  // Blocks 20 to 24 become free only if the bitmap was behind; otherwise they stay used and leave
  // `free`.
  for (const Extent& blocks : marked.Without(free)) Mark(blocks, true);
  for (const Extent& blocks : free.Without(marked)) {
    if (was_behind) {
      Mark(blocks, false);
    } else {
      free.Remove(blocks);
    }
  }
  SetFreeSpace(std::move(free));
  StoreCounts(free_blocks());
}

uint32_t AllocationFile::Reserve() const {
  // In bytes. One change may need a dozen nodes, and several are stored together.
  constexpr uint64_t kLeast = 256 << 10, kMost = 4 << 20;
  if (metadata_.HasJournal()) return 0;
  const uint64_t size = uint64_t{metadata_.total_blocks()} * metadata_.block_size();
  // 1 GiB gives 16 MiB, cut to 4 MiB, or 1024 blocks of 4 KiB. 2 MiB gives 32 KiB, raised to 256
  // KiB, but a sixteenth of the volume limits that to 128 KiB.
  const uint64_t reserve = std::min(std::clamp(size / 64, kLeast, kMost), size / 16);
  return static_cast<uint32_t>(reserve / metadata_.block_size());
}

// Works on free_space_ directly, so the caller must have set it. A reserve that is already full is
// left as it is.
void AllocationFile::FillReserve() {
  // In long pieces, as far as there are such.
  for (const uint32_t node_size : {8192u, 4096u, metadata_.smallest_node()}) {
    const uint32_t granule = std::max(node_size / metadata_.block_size(), 1u);
    while (reserve_.total() + granule <= Reserve()) {
      const uint32_t more = (Reserve() - reserve_.total()) / granule * granule;
      const std::optional<Extent> blocks = free_space_->Choose(more, 0, granule);
      if (!blocks) break;
      free_space_->Remove(*blocks);
      reserve_.Add(*blocks);
    }
  }
}

bool AllocationFile::Allocate(uint32_t count, ExtentsDescriptorArray& fork, uint32_t granule) {
  FreeSpace& space = free_space();
  if (count > space.total()) return false;
  // Set before anything changes, so that Undo() drops free_space_ even if a later step throws.
  changed_ = true;
  std::vector<Extent> taken;
  uint32_t after = fork.empty() ? 0 : static_cast<uint32_t>(fork.extents().back().End());
  while (count > 0) {
    const std::optional<Extent> blocks = space.Choose(count, after, granule);
    if (!blocks) {
      // Neither the bitmap nor the fork was touched yet, so returning the pieces is enough.
      for (const Extent& extent : taken) space.Add(extent);
      return false;
    }
    space.Remove(*blocks);
    taken.push_back(*blocks);
    count -= blocks->count;
    after = static_cast<uint32_t>(blocks->End());
  }
  for (const Extent& extent : taken) {
    Mark(extent, true);
    fork.Append(extent);
  }
  StoreCounts(free_blocks());
  return true;
}

void AllocationFile::Free(std::span<const Extent> blocks) {
  // Files that earlier versions made may have the last block, too, which stays in use.
  const uint32_t end = metadata_.EndForFiles();
  for (const Extent& extent : blocks) {
    // Also keeps the subtraction below from wrapping. With an end of 1000, {990, 20} becomes {990,
    // 10}.
    if (extent.start >= end) continue;
    freed_.push_back({extent.start, std::min(extent.count, end - extent.start)});
  }
}

std::optional<Extent> AllocationFile::Lend(uint32_t count, uint32_t granule) {
  FreeSpace& usual = free_space();
  // The reserve comes first, to spare what files can have. It was filled by free_space() above if
  // the bitmap had not been read.
  for (FreeSpace* space : {&reserve_, &usual}) {
    const std::optional<Extent> blocks = space->Choose(count, 0, granule);
    if (!blocks) continue;
    lent_.push_back(*blocks);
    space->Remove(*blocks);
    return blocks;
  }
  return std::nullopt;
}

void AllocationFile::TakeBack() {
  if (lent_.empty()) return;
  lent_.clear();
  // HoldBack() may have added blocks that are in use, so they cannot just be returned; the bitmap
  // tells which are free.
  free_space_.reset();
}

void AllocationFile::Finish() {
  if (freed_.empty()) return;
  // Also makes sure that free_space_ is read while the bits are still set. Read after Mark(), it
  // would offer the freed blocks too early.
  uint32_t count = free_blocks();
  changed_ = true;
  for (const Extent& extent : freed_) {
    Mark(extent, false);
    count += extent.count;
  }
  // Makes room now, so that Accept() needs no memory.
  released_.reserve(released_.size() + freed_.size());
  StoreCounts(count);
}

void AllocationFile::Accept() {
  for (const Extent& extent : freed_) {
    released_.push_back(extent);
    released_blocks_ += extent.count;
  }
  freed_.clear();
  changed_ = false;
}

void AllocationFile::Reuse() {
  if (released_.empty() && lent_.empty()) return;
  // When this fails, the file is read again.
  std::optional<FreeSpace> space = std::exchange(free_space_, std::nullopt);
  const std::vector<Extent> released = std::exchange(released_, {});
  const std::vector<Extent> lent = std::exchange(lent_, {});
  released_blocks_ = 0;
  // The next reading of the bitmap finds these blocks by itself.
  if (!space) return;
  for (const auto* reusable : {&released, &lent}) {
    for (const Extent& blocks : *reusable) space->Add(blocks);
  }
  for (const Extent& extent : metadata_.ReservedBlocks()) space->Remove(extent);
  free_space_ = std::move(space);
  FillReserve();
}

void AllocationFile::Undo() {
  if (changed_) free_space_.reset();
  changed_ = false;
  freed_.clear();
}

void AllocationFile::Mark(Extent blocks, bool used) {
  const uint64_t first = blocks.start / 8, end = (blocks.End() + 7) / 8;
  std::vector<uint8_t> bytes(end - first, used ? 0xff : 0);
  // The bytes at both ends also speak of other blocks.
  const auto keep = [&](uint64_t byte, int others) {
    uint8_t present = 0;
    metadata_.allocation_file().Read(byte, {&present, 1});
    uint8_t& marked = bytes[byte - first];
    marked = static_cast<uint8_t>((marked & ~others) | (present & others));
  };
  // Blocks 10 to 18 take bytes 1 and 2: the mask 0xc0 keeps blocks 8 and 9, and 0x1f keeps 19 to
  // 23. If both ends lie in one byte, the second call preserves what the first one kept.
  keep(first, 0xff00 >> blocks.start % 8 & 0xff);
  if (blocks.End() % 8 != 0) keep(end - 1, 0xff >> blocks.End() % 8);
  metadata_.allocation_file().Write(first, bytes);
}

void AllocationFile::StoreCounts(uint32_t free_for_files) {
  // The reserve counts as free, since its bits are clear.
  volume_header::kFreeBlocks.Set(&metadata_.header[0], free_for_files + reserve_.total());
  volume_header::kNextAllocation.Set(&metadata_.header[0], free_space().FirstFree());
}

}  // namespace hfsplus
