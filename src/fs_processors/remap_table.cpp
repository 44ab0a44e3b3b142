#include "fs_processors/remap_table.h"

namespace resizer {

void RemapTable::MergePending() {
  for (const Change& change : pending_) {
    if (change.copy) entries_[change.block] = *change.copy;
  }
  // Wherever it stands in its transaction, a revocation holds for the copies of that one too.
  for (const Change& change : pending_) {
    if (!change.copy) entries_.erase(change.block);
  }
  pending_.clear();
}

}  // namespace resizer
