// Reads a whole disk that an image holds: only the sectors that the backup took are there.
#pragma once

#include <cstdint>
#include <memory>
#include <span>
#include <vector>

#include "file_access/streams.h"
#include "fs_formats/sector_device.h"
#include "fs_processors/partition_info.h"
#include "fs_processors/progress.h"
#include "image_engine/compressor.h"
#include "image_engine/image_list.h"
#include "image_engine/streams/chunk_maps.h"
#include "kernel/sync/critical_section.h"

namespace resizer {

// Refuses to write and to commit. A sector that was not taken is SectorNotStored.
class DiskInputStream final : public Fdisk::SimpleDisk {
 public:
  // `image` is in the clear and outlives the stream, as does `lock`, which every access holds. A
  // disk of which the backup took no sector is an internal error.
  DiskInputStream(ri_file& image, CriticalSection& lock, const DiskItem& disk);

  void Io(Common::Error& status, Fdisk::IoOperation operation, uint64_t position, void* buffer,
          uint64_t count) override;

  // Writes every stored sector to the same place of `target`; a run of them at a time. `cancel` may
  // be null. Throws SectorSizeMismatch for a target with other sectors.
  void CopyTo(Fdisk::SimpleDisk& target, const CancelFlag* cancel, Progress& progress);

 private:
  static constexpr uint64_t kNoChunk = ~uint64_t{0};

  // A sector as a chunk holds it: the low half of its number, then its data.
  size_t unit_size() const { return 4 + size_t{GetSectorSize()}; }
  uint64_t SectorOf(size_t unit) const;  // of the current chunk
  const uint8_t* DataOf(size_t unit) const { return &units_[unit * unit_size() + 4]; }

  void LoadChunk(uint64_t chunk);
  void Read(uint64_t position, uint64_t count, uint8_t* target);
  void WriteChunk(Fdisk::SimpleDisk& target, const CancelFlag* cancel, std::span<uint8_t> buffer);

  ri_file& image_;
  CriticalSection& lock_;
  const DiskChunkMap map_;
  const uint64_t stored_sectors_;
  const std::unique_ptr<Compressor> decompressor_;
  std::vector<uint8_t> units_;
  size_t unit_count_ = 0;
  uint64_t current_ = kNoChunk;
};

}  // namespace resizer
