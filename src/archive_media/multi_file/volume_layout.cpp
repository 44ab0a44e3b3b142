#include "archive_media/multi_file/volume_layout.h"

#include <algorithm>
#include <limits>

namespace backupmedia {

VolumeLayout::VolumeLayout(std::vector<VolumeEntry> entries) {
  if (entries.empty()) throw Common::Error(Here(), file_errors::kFileCorrupted);
  entries_.reserve(entries.size());
  offsets_.reserve(entries.size() + 1);
  for (const VolumeEntry& entry : entries) Add(entry);
}

uint32_t VolumeLayout::IndexAt(uint64_t position) const {
  const auto end = std::upper_bound(offsets_.begin() + 1, offsets_.end(), position);
  return static_cast<uint32_t>(end - offsets_.begin() - 1);
}

void VolumeLayout::Add(const VolumeEntry& entry) {
  constexpr uint64_t kLargest = std::numeric_limits<int64_t>::max();
  if (entry.size > kLargest - total()) throw Common::Error(Here(), file_errors::kFileCorrupted);
  offsets_.reserve(entries_.size() + 2);
  entries_.push_back(entry);
  offsets_.push_back(total() + entry.size);
}

void VolumeLayout::GrowLast(uint64_t new_total) {
  offsets_.back() = new_total;
  entries_.back().size = new_total - offsets_[offsets_.size() - 2];
}

}  // namespace backupmedia
