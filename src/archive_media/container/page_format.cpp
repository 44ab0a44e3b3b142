/*
 * Packs a sorted list of extents into a page as bit fields and reads it back. The page begins with
 * the widths of its fields, each as wide as its largest value needs; the first extent follows in
 * full, the others as differences to the one before. A number width of 0 stands for an empty page,
 * and a step of 0 ends the list. PiecesNeeded uses the same layout to tell how far a list must be
 * split before it is encoded.
 */
#include "archive_media/container/page_format.h"

#include <algorithm>
#include <bit>

#include "archive_media/container/bit_stream.h"

namespace backupmedia {

namespace {

// Six bits hold widths up to 63, which is enough for a block number below 2^63.
constexpr unsigned kWidthBits = 6;
constexpr unsigned kHeaderBits = 4 * kWidthBits + 1;
constexpr uint64_t kBlockLimit = uint64_t{1} << 63;

unsigned Width(uint64_t value) { return static_cast<unsigned>(std::bit_width(value)); }

// The widths of a page's fields, in bits.
struct Layout {
  unsigned number = 0;  // of the first extent's two block numbers
  unsigned gap = 0;     // between an extent's logical blocks and those before it
  bool backward = false;
  unsigned step = 0;  // between the physical blocks; with a sign when some go backward
  unsigned count = 0;

  unsigned first_extent() const { return 2 * number + count; }
  unsigned further_extent() const { return gap + step + count; }
};

// How far an extent's physical blocks lie behind, or before, those of the one before it. Forward
// steps begin at 1, because 0 ends a page.
struct Step {
  bool backward;
  uint64_t distance;
};

// For a previous extent in blocks 100 to 103, a next one at 104 gives a forward step of 1 and one
// at 110 gives 7; one in blocks 90 to 94 gives a backward distance of 5. Extents that share
// physical blocks are refused.
Step StepBetween(const BlockExtent& previous, const BlockExtent& next) {
  if (next.physical >= previous.physical_end()) {
    return {false, next.physical - previous.physical_end() + 1};
  }
  if (next.physical_end() > previous.physical) {
    throw Common::Error(Here(), file_errors::kInvalidUsage);
  }
  return {true, previous.physical - next.physical_end()};
}

// Needs at least one extent. Counts are stored less 1, so a page of single blocks spends no bits
// on them.
Layout ChooseLayout(std::span<const BlockExtent> extents) {
  Layout layout;
  layout.number = Width(std::max(extents[0].first, extents[0].physical));
  layout.count = Width(extents[0].count - 1);
  for (size_t i = 1; i < extents.size(); ++i) {
    const Step step = StepBetween(extents[i - 1], extents[i]);
    layout.backward |= step.backward;
    layout.step = std::max(layout.step, Width(step.distance));
    layout.gap = std::max(layout.gap, Width(extents[i].first - extents[i - 1].end()));
    layout.count = std::max(layout.count, Width(extents[i].count - 1));
  }
  // One more bit for the sign.
  if (layout.backward) ++layout.step;
  return layout;
}

// The sums cannot wrap once both numbers are below the limit.
void CheckExtent(const BlockExtent& extent) {
  const uint64_t highest = std::max(extent.first, extent.physical);
  if (extent.physical == 0 || highest >= kBlockLimit || extent.count > kBlockLimit - highest) {
    throw Common::Error(Here(), file_errors::kFileCorrupted);
  }
}

// `gap` and `step` are below 2^63, so that no sum here wraps.
BlockExtent ReadExtentAfter(const BlockExtent& previous, uint64_t gap, uint64_t step,
                            uint64_t count, const Layout& layout) {
  // The step must be at least one bit wide here; DecodePage returns before this when it is 0.
  const uint64_t sign = uint64_t{1} << (layout.step - 1);
  BlockExtent extent{previous.end() + gap, 0, count};
  if (layout.backward && (step & sign)) {
    // Undoes the complement EncodePage wrote. With a step width of 4, distance 5 is stored as
    // binary 1010: the top bit marks it as backward, and inverting the lower three gives 5 again.
    // Even distance 0 is thus not mistaken for the end.
    const uint64_t distance = ~step & (sign - 1);
    // Keeps the subtraction from wrapping; otherwise `physical` stays 0 and CheckExtent throws.
    if (previous.physical > distance && previous.physical - distance > count) {
      extent.physical = previous.physical - distance - count;
    }
  } else {
    extent.physical = previous.physical_end() + step - 1;
  }
  CheckExtent(extent);
  return extent;
}

}  // namespace

void EncodePage(std::span<const BlockExtent> extents, std::span<uint8_t> page) {
  BitWriter writer(page);
  if (extents.empty()) return;

  const Layout layout = ChooseLayout(extents);
  // Happens when both numbers of the first extent are 0; the page would read as empty.
  if (layout.number == 0) throw Common::Error(Here(), file_errors::kInvalidUsage);
  writer.Write(layout.number, kWidthBits);
  writer.Write(layout.gap, kWidthBits);
  writer.Write(layout.backward, 1);
  writer.Write(layout.step, kWidthBits);
  writer.Write(layout.count, kWidthBits);

  writer.Write(extents[0].first, layout.number);
  writer.Write(extents[0].physical, layout.number);
  writer.Write(extents[0].count - 1, layout.count);
  for (size_t i = 1; i < extents.size(); ++i) {
    const Step step = StepBetween(extents[i - 1], extents[i]);
    writer.Write(extents[i].first - extents[i - 1].end(), layout.gap);
    writer.Write(step.backward ? ~step.distance : step.distance, layout.step);
    writer.Write(extents[i].count - 1, layout.count);
  }
}

std::vector<BlockExtent> DecodePage(std::span<const uint8_t> page) {
  BitReader reader(page);
  Layout layout;
  layout.number = static_cast<unsigned>(reader.Read(kWidthBits));
  if (layout.number == 0) return {};
  layout.gap = static_cast<unsigned>(reader.Read(kWidthBits));
  layout.backward = reader.Read(1) != 0;
  layout.step = static_cast<unsigned>(reader.Read(kWidthBits));
  layout.count = static_cast<unsigned>(reader.Read(kWidthBits));
  if (layout.backward && layout.step == 0) {
    throw Common::Error(Here(), file_errors::kFileCorrupted);
  }

  BlockExtent extent;
  extent.first = reader.Read(layout.number);
  extent.physical = reader.Read(layout.number);
  extent.count = reader.Read(layout.count) + 1;
  CheckExtent(extent);
  std::vector<BlockExtent> extents{extent};
  // A second extent would need a step of at least one bit, so this page holds one extent only.
  if (layout.step == 0) return extents;

  while (reader.remaining() >= layout.further_extent()) {
    const uint64_t gap = reader.Read(layout.gap);
    const uint64_t step = reader.Read(layout.step);
    if (step == 0) break;
    const uint64_t count = reader.Read(layout.count) + 1;
    extents.push_back(ReadExtentAfter(extents.back(), gap, step, count, layout));
  }
  return extents;
}

uint64_t PiecesNeeded(std::span<const BlockExtent> extents, uint32_t page_size) {
  if (extents.empty()) return 1;
  Layout layout = ChooseLayout(extents);
  const uint64_t room = uint64_t{page_size} * 8 - kHeaderBits;
  const uint64_t further = extents.size() - 1;
  if (further * layout.further_extent() + layout.first_extent() <= room) return 1;

  // Any extent may become the first of its piece.
  for (const BlockExtent& extent : extents) {
    layout.number = std::max(layout.number, Width(std::max(extent.first, extent.physical)));
  }
  // The widths of the whole list are enough for any part of it. With 4096-byte pages, 46 bits for
  // a first extent and 20 for a further one, a page takes 1635 extents, so 4000 need 3999 / 1635 +
  // 1 = 3 pages.
  const uint64_t most = (room - layout.first_extent()) / layout.further_extent() + 1;
  return further / most + 1;
}

}  // namespace backupmedia
