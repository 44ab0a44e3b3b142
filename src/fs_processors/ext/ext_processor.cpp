#include "fs_processors/ext/ext_processor.h"

#include <algorithm>

#include "fs_processors/errors.h"
#include "fs_processors/volume_label.h"
#include "kernel/aligned_buffer.h"

namespace resizer {

PartitionInfo ExtProcessor::GetInfo() const {
  PartitionInfo info = FSProcessor::GetInfo();
  info.feature_flags = feature_flags_;
  info.record_size = inode_size_;
  info.record_count = inode_count_;
  info.free_records = free_inodes_;
  info.bytes_per_inode = bytes_per_inode_;
  info.smallest_sector_count = smallest_sector_count_;
  info.journal_blocks = journal_blocks_;
  info.extra_hard_links = extra_hard_links_;
  info.symbolic_links = symbolic_links_;
  info.block_devices = block_devices_;
  info.character_devices = character_devices_;
  info.sockets = sockets_;
  info.fifos = fifos_;
  info.ext = figures_;
  return info;
}

void ExtProcessor::SetPartitionInfo(const PartitionInfo& info) {
  FSProcessor::SetPartitionInfo(info);
  feature_flags_ = info.feature_flags;
  inode_size_ = info.record_size;
  inode_count_ = info.record_count;
  free_inodes_ = info.free_records;
  bytes_per_inode_ = info.bytes_per_inode;
  smallest_sector_count_ = info.smallest_sector_count;
  journal_blocks_ = info.journal_blocks;
  extra_hard_links_ = info.extra_hard_links;
  symbolic_links_ = info.symbolic_links;
  block_devices_ = info.block_devices;
  character_devices_ = info.character_devices;
  sockets_ = info.sockets;
  fifos_ = info.fifos;
  figures_ = info.ext;
}

std::unique_ptr<BlockRemapDisk> ExtProcessor::GetJournalReplayDisk() {
  if (superblock_.Has(ext::kNeedsRecovery)) throw UnsupportedFS(Here());
  return nullptr;
}

void ExtProcessor::SetVolumeLabel(const ResizeParameters& parameters) {
  if (!parameters.set_label) return;
  Load();
  if (superblock_.Has(ext::kNeedsRecovery)) throw UnfinishedTransactions(Here());
  ResetCancelFlag();
  label_ = parameters.label.substr(0, kLongestLabel);
  WideToUtf8Label(label_, superblock_.VolumeName());

  const uint64_t first = ext::Superblock::kPosition / sector_size_;
  const uint64_t last = (ext::Superblock::kPosition + ext::Superblock::kSize - 1) / sector_size_;
  AlignedBuffer sectors((last - first + 1) * sector_size_);
  ReadSectors(first, last - first + 1, sectors.data());
  std::ranges::copy(superblock_.bytes, sectors.data() + ext::Superblock::kPosition % sector_size_);
  WriteSectors(first, last - first + 1, sectors.data());
}

}  // namespace resizer
