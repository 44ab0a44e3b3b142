#include "fs_processors/ext/ordered_copy.h"

#include <algorithm>
#include <ranges>

namespace resizer {

namespace {

constexpr size_t kBytesOnOneDrive = 4 << 20;  // so that it seldom turns from reading to writing

}  // namespace

OrderedCopy::OrderedCopy(ExtVolume& source, ExtVolume& target, Plan plan)
    : source_(source),
      plan_(std::move(plan)),
      at_once_(
          (target.partition().SharesDriveWith(source.partition())
               ? kBytesOnOneDrive
               : BlockWriter::PieceBytes(target.partition(), source.partition().info().drive)) /
          source.block_size()),
      writer_(target.partition(), source.partition().info().drive, at_once_ * source.block_size()) {
}

void OrderedCopy::Run() {
  const Bitmap& contents = plan_.contents;
  for (const uint64_t block : contents.Positions()) {
    if (contents.Test(block)) Copy(block);
  }
  Flush();
  writer_.Finish();
}

uint64_t OrderedCopy::FindOccupant(uint64_t block) const {
  const uint64_t there = plan_.find_place(block) - plan_.shift;
  return plan_.contents.Contains(there) ? there : kNotFound;
}

// What lies in the way goes first.
void OrderedCopy::Copy(uint64_t block) {
  if (!plan_.overlap) return Add(block);
  std::vector<uint64_t> chain = {block};
  for (;;) {
    const uint64_t next = FindOccupant(chain.back());
    if (next == kNotFound || next == chain.back()) break;
    if (next == block) return CopyCircle(chain);
    chain.push_back(next);
  }
  for (const uint64_t each : std::views::reverse(chain)) Add(each);
}

// Each lies where the one before it goes, and the first where the last one goes.
void OrderedCopy::CopyCircle(std::span<const uint64_t> chain) {
  Flush();
  const uint64_t first = chain.front();
  AlignedBuffer held(source_.block_size());
  source_.ReadBlocks(first, 1, held.data());
  plan_.contents.Clear(first);
  for (const uint64_t each : std::views::reverse(chain.subspan(1))) Add(each);
  Flush();
  plan_.update(first, held);
  writer_.WriteBlocks({plan_.find_place(first)}, [&](std::span<uint8_t> buffer) {
    std::ranges::copy(std::span<const uint8_t>(held), buffer.begin());
  });
}

void OrderedCopy::Add(uint64_t block) {
  plan_.contents.Clear(block);
  batch_.push_back(block);
  places_.push_back(plan_.find_place(block));
  if (batch_.size() == at_once_ || (places_.back() + 1) % at_once_ == 0) Flush();
}

void OrderedCopy::Flush() {
  if (batch_.empty()) return;
  writer_.WriteBlocks(std::exchange(places_, {}),
                      [this, blocks = std::exchange(batch_, {})](std::span<uint8_t> buffer) {
                        const size_t size = source_.block_size();
                        source_.ReadBlockList(blocks, buffer.data());
                        for (size_t i = 0; i < blocks.size(); ++i) {
                          plan_.update(blocks[i], buffer.subspan(i * size, size));
                        }
                      });
}

}  // namespace resizer
