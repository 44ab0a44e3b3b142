// Where in an archive the data of each volume lies. Volumes are counted from 0 here.
#pragma once

#include <vector>

#include "archive_media/volume_header.h"

namespace backupmedia {

class VolumeLayout {
 public:
  // Throws "corrupted" when there is no volume or the sizes pass what a stream can hold.
  explicit VolumeLayout(std::vector<VolumeEntry> entries);

  uint32_t count() const { return static_cast<uint32_t>(entries_.size()); }
  const std::vector<VolumeEntry>& entries() const { return entries_; }

  uint64_t start(uint32_t index) const { return offsets_[index]; }
  uint64_t end(uint32_t index) const { return offsets_[index + 1]; }
  uint64_t total() const { return offsets_.back(); }
  uint32_t IndexAt(uint64_t position) const;  // below total()

  void Add(const VolumeEntry& entry);
  void GrowLast(uint64_t new_total);

 private:
  std::vector<VolumeEntry> entries_;
  std::vector<uint64_t> offsets_{0};
};

}  // namespace backupmedia
