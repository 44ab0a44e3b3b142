// The tables of ReFS: trees of records, each with a key and a value.
//
// A table lies in pages of its own or within the value of a record of another table. Everything
// here throws "file corrupted" for what breaks the format's rules.
#pragma once

#include <cstdint>
#include <functional>
#include <optional>
#include <span>
#include <vector>

#include "fs_drivers/cached_volume.h"

class ReFSDriver;

using ByteSpan = std::span<const uint8_t>;

struct TableId {
  uint64_t high = 0;
  uint64_t low = 0;

  bool operator==(const TableId&) const = default;
};

// Bytes of a page, which they keep in memory.
struct PageBytes {
  BlockRef page;
  ByteSpan bytes;
};

struct TableRecord {
  BlockRef page;  // keeps key and value in memory
  ByteSpan key;
  ByteSpan value;

  PageBytes Value() const { return {page, value}; }
};

// A part of a table that holds entries: all of a small one, or a page. Entries of a branch lead to
// further pages.
class TableNode {
 public:
  explicit TableNode(PageBytes area);

  uint32_t count() const { return count_; }
  bool is_branch() const { return is_branch_; }
  TableRecord GetEntry(uint32_t index) const;

  // What the owner of a table within a value says about it: the bytes before the entries, from the
  // place that the area names. Nothing when there is no such place.
  static std::optional<ByteSpan> FindDescription(ByteSpan area);

 private:
  struct Entry {
    ByteSpan bytes;
    uint16_t flags = 0;
  };

  Entry FindEntry(uint32_t index) const;

  PageBytes area_;
  ByteSpan header_;  // and all behind it
  uint32_t entries_start_ = 0;
  uint32_t entries_end_ = 0;
  uint32_t index_start_ = 0;
  uint32_t count_ = 0;
  bool is_branch_ = false;
};

// Negative, 0 or positive when what is searched sorts before, with or after a key. Throws for a key
// of a length that does not belong there.
using KeyComparison = std::function<int(ByteSpan key)>;

KeyComparison QWordComparison(uint64_t value);
KeyComparison TreeIDComparison(TableId id);
KeyComparison RegionComparison(uint64_t position);  // keys: start and length of a region

// A walk over the records of a table, in the order of their keys.
class ReFSTreeCursor {
 public:
  // `id` is that of the table to whose pages this one's belong. The driver outlives the cursor.
  ReFSTreeCursor(ReFSDriver& driver, TableId id, PageBytes root);

  std::optional<TableRecord> Next();
  void Rewind();

  // Next() then goes on behind the record that was found.
  std::optional<TableRecord> Seek(const KeyComparison& comparison);
  std::optional<TableRecord> FindExact(ByteSpan key);

 private:
  struct Level {
    TableNode node;
    uint64_t page = 0;  // 0: the root
    uint32_t next = 0;
  };

  void Descend(ByteSpan reference);

  ReFSDriver& driver_;
  const TableId id_;
  std::vector<Level> levels_;
};
