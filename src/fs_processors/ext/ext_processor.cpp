#include "fs_processors/ext/ext_processor.h"

#include <algorithm>

#include "fs_processors/errors.h"
#include "fs_processors/volume_label.h"
#include "kernel/aligned_buffer.h"

namespace resizer {

std::unique_ptr<BlockRemapDisk> ExtProcessor::GetJournalReplayDisk() {
  if (superblock_.Has(ext::kNeedsRecovery)) throw UnsupportedFS(Here());
  return nullptr;
}

void ExtProcessor::SetVolumeLabel(const ResizeParameters& parameters) {
  if (!parameters.set_label) return;
  Load();
  if (superblock_.Has(ext::kNeedsRecovery)) throw UnfinishedTransactions(Here());
  ResetCancelFlag();
  info_.label = parameters.label.substr(0, kLongestLabel);
  WideToUtf8Label(info_.label, superblock_.VolumeName());

  const uint64_t first = ext::Superblock::kPosition / info_.sector_size;
  const uint64_t last =
      (ext::Superblock::kPosition + ext::Superblock::kSize - 1) / info_.sector_size;
  AlignedBuffer sectors((last - first + 1) * info_.sector_size);
  ReadSectors(first, last - first + 1, sectors.data());
  std::ranges::copy(superblock_.bytes,
                    sectors.data() + ext::Superblock::kPosition % info_.sector_size);
  WriteSectors(first, last - first + 1, sectors.data());
}

}  // namespace resizer
