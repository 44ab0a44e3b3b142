// Which blocks of a file system have a newer copy in its journal. A journal's reader fills it
// transaction by transaction.
#pragma once

#include <cstdint>
#include <map>
#include <optional>
#include <vector>

namespace resizer {

// Where the newest contents of a block lie.
struct JournalCopy {
  uint64_t block = 0;    // of the journal, counted as the file system's own
  bool escaped = false;  // its first bytes were changed in the journal
};

class RemapTable {
 public:
  using Entries = std::map<uint64_t, JournalCopy>;

  // The transaction being read holds a copy of `block`, or revokes all copies up to now.
  void Add(uint64_t block, JournalCopy copy) { pending_.push_back({block, copy}); }
  void Revoke(uint64_t block) { pending_.push_back({block, std::nullopt}); }

  // The transaction is complete and takes effect, or is not and has none.
  void MergePending();
  void DropPending() { pending_.clear(); }

  const Entries& entries() const { return entries_; }
  void Clear() { *this = {}; }

 private:
  struct Change {
    uint64_t block;
    std::optional<JournalCopy> copy;
  };

  Entries entries_;
  std::vector<Change> pending_;
};

}  // namespace resizer
