/*
 * Finds and walks the records of a table, which is a tree of nodes. TableNode checks the layout of
 * one node and cuts keys and values out of it without copying; each record holds its page so that
 * they stay readable. ReFSTreeCursor keeps the path from the root to the current node as a stack,
 * which Descend extends and Next shortens when a node is used up. Seek goes down the tree by a
 * comparison such as those made here, while FindExact tries record after record.
 */
#include "fs_drivers/refs/tables.h"

#include <algorithm>

#include "fs_drivers/failure.h"
#include "fs_drivers/refs/refs_driver.h"
#include "kernel/bytes.h"

namespace {

constexpr uint32_t kNodeHeaderSize = 28;
constexpr uint32_t kEntryHeaderSize = 16;
constexpr uint16_t kBranch = 0x02;  // counts on the last entry of a node
constexpr size_t kMostLevels = 32;

// A difference of 64-bit numbers could lose its sign as an int.
int Compare(uint64_t a, uint64_t b) { return a < b ? -1 : a > b; }

}  // namespace

KeyComparison QWordComparison(uint64_t value) {
  return [=](ByteSpan key) {
    RequireSound(key.size() == 8, Here());
    return Compare(value, LoadLe<uint64_t>(key.data()));
  };
}

KeyComparison TreeIDComparison(TableId id) {
  return [=](ByteSpan key) {
    RequireSound(key.size() == 16, Here());
    // The high part decides, and it also stands first in the key.
    const int order = Compare(id.high, LoadLe<uint64_t>(key.data()));
    return order != 0 ? order : Compare(id.low, LoadLe<uint64_t>(&key[8]));
  };
}

KeyComparison RegionComparison(uint64_t position) {
  return [=](ByteSpan key) {
    RequireSound(key.size() == 16, Here());
    const auto first = LoadLe<uint64_t>(key.data()), count = LoadLe<uint64_t>(&key[8]);
    // Any position within the region matches: for start 100 and length 10, 99 gives -1, 105 gives
    // 0 and 110 gives 1. Subtracting avoids the overflow that start + length could have.
    return position < first ? -1 : position - first >= count;
  };
}

TableNode::TableNode(PageBytes area) : area_(std::move(area)) {
  const ByteSpan bytes = area_.bytes;
  RequireSound(bytes.size() >= 8 + kNodeHeaderSize, Here());
  // The area begins with the place of the header; the offsets in the header count from the header
  // itself.
  const auto start = LoadLe<uint32_t>(bytes.data());
  RequireSound(start >= 8 && start <= bytes.size() - kNodeHeaderSize, Here());
  header_ = bytes.subspan(start);
  entries_start_ = LoadLe<uint32_t>(&header_[0]);
  entries_end_ = LoadLe<uint32_t>(&header_[4]);
  index_start_ = LoadLe<uint32_t>(&header_[16]);
  count_ = LoadLe<uint32_t>(&header_[20]);
  const auto index_end = LoadLe<uint32_t>(&header_[24]);
  // Entries come first, then the index with 4 bytes for each. GetEntry relies on this order and on
  // the count fitting into the index.
  RequireSound(entries_start_ >= kNodeHeaderSize && entries_start_ <= entries_end_ &&
                   entries_end_ <= index_start_ && index_start_ <= index_end &&
                   index_end <= header_.size() && count_ <= (index_end - index_start_) / 4,
               Here());
  // Comes last because FindEntry uses the fields set above. A node without entries counts as a
  // leaf.
  if (count_ > 0) is_branch_ = (FindEntry(count_ - 1).flags & kBranch) != 0;
}

// The index must be below count(), which is not checked here.
TableNode::Entry TableNode::FindEntry(uint32_t index) const {
  const auto offset = LoadLe<uint32_t>(&header_[index_start_ + index * 4]);
  RequireSound(offset >= entries_start_ && entries_end_ >= kEntryHeaderSize &&
                   offset <= entries_end_ - kEntryHeaderSize,
               Here());
  const auto length = LoadLe<uint32_t>(&header_[offset]);
  // The least length makes the fixed fields of the entry readable.
  RequireSound(length >= kEntryHeaderSize && length <= entries_end_ - offset, Here());
  const ByteSpan bytes = header_.subspan(offset, length);
  return {bytes, LoadLe<uint16_t>(&bytes[8])};
}

TableRecord TableNode::GetEntry(uint32_t index) const {
  const ByteSpan bytes = FindEntry(index).bytes;
  // Places of key and value count from the start of the entry and may not reach into its header.
  const auto part = [&](uint32_t offset, uint32_t length) {
    RequireSound(
        offset >= kEntryHeaderSize && offset <= bytes.size() && length <= bytes.size() - offset,
        Here());
    return bytes.subspan(offset, length);
  };
  return {area_.page, part(LoadLe<uint16_t>(&bytes[4]), LoadLe<uint16_t>(&bytes[6])),
          part(LoadLe<uint16_t>(&bytes[10]), LoadLe<uint32_t>(&bytes[12]))};
}

// Gives nothing instead of throwing, so a caller can decide how to treat damage. The end is the
// same number that the constructor takes as the place of the header.
std::optional<ByteSpan> TableNode::FindDescription(ByteSpan area) {
  if (area.size() < 8) return std::nullopt;
  const auto end = LoadLe<uint32_t>(area.data());
  const auto start = LoadLe<uint16_t>(&area[4]);
  if (start < 8 || start > end || end > area.size()) return std::nullopt;
  return area.subspan(start, end - start);
}

ReFSTreeCursor::ReFSTreeCursor(ReFSDriver& driver, TableId id, PageBytes root)
    : driver_(driver), id_(id), levels_{{TableNode(std::move(root)), 0, 0}} {}

void ReFSTreeCursor::Rewind() {
  // A Level cannot be made without a node, so resize() needs one to copy, even though it just
  // shortens here.
  levels_.resize(1, levels_.front());
  levels_.front().next = 0;
}

// A damaged table may lead back to a page that the walk came from.
void ReFSTreeCursor::Descend(ByteSpan reference) {
  // The limit bounds the depth. The root is entered as page 0, so a reference to page 0 is refused
  // as well.
  RequireSound(reference.size() == kPageReferenceSize && levels_.size() < kMostLevels, Here());
  const PageReference page = ReadPageReference(reference);
  RequireSound(
      std::ranges::none_of(levels_, [&](const Level& level) { return level.page == page.page; }),
      Here());
  levels_.push_back({TableNode(driver_.LoadTablePage(id_, page)), page.page, 0});
}

std::optional<TableRecord> ReFSTreeCursor::Next() {
  for (;;) {
    Level& level = levels_.back();
    if (level.next == level.node.count()) {
      // The root stays on the stack, so further calls again find the end.
      if (levels_.size() == 1) return std::nullopt;
      levels_.pop_back();
      continue;
    }
    // The step is taken before going down, so that coming back continues behind this branch.
    TableRecord entry = level.node.GetEntry(level.next++);
    if (!level.node.is_branch()) return entry;
    Descend(entry.value);
  }
}

std::optional<TableRecord> ReFSTreeCursor::Seek(const KeyComparison& comparison) {
  for (Rewind();;) {
    Level& level = levels_.back();
    const uint32_t count = level.node.count();
    if (count == 0) return std::nullopt;
    // The first entry that sorts with or behind what is searched, else the last one.
    uint32_t low = 0, high = count - 1;
    // The last entry is not compared: among keys 10, 20 and 30, both 25 and 35 end at 30. In a
    // branch this expects a key to be no lower than those in the page it leads to.
    while (low < high) {
      const uint32_t middle = (low + high) / 2;
      const int order = comparison(level.node.GetEntry(middle).key);
      if (order > 0) {
        low = middle + 1;
      } else {
        high = middle;
      }
    }
    TableRecord entry = level.node.GetEntry(low);
    level.next = low + 1;
    if (!level.node.is_branch()) {
      // Whether the key really matches is settled in the leaf.
      return comparison(entry.key) == 0 ? std::optional(std::move(entry)) : std::nullopt;
    }
    Descend(entry.value);
  }
}

// Compares bytes and needs no knowledge of the order of keys, at the cost of reading the table up
// to the match.
std::optional<TableRecord> ReFSTreeCursor::FindExact(ByteSpan key) {
  Rewind();
  std::optional<TableRecord> record = Next();
  while (record && !std::ranges::equal(record->key, key)) record = Next();
  return record;
}
