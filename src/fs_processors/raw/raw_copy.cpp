/*
 * Copies a source partition's sectors into this one and puts its boot sectors right on the way.
 * The direction depends on whether both extents overlap on one drive. CalculateParameters has to
 * run first, as it sets the unit sizes and the length that the loops go by. Either way a piece
 * passes through FixBootSectorsIn before it is written.
 */
#include <algorithm>
#include <cstring>

#include "fs_processors/block_writer.h"
#include "fs_processors/raw/raw_processor.h"

namespace resizer {

namespace {

constexpr uint64_t kBufferSize = 1 << 20;  // when it is copied backwards

}  // namespace

void NoFSProcessor::CopyFrom(FSProcessor& source) {
  const bool same_drive = SharesDriveWith(source);
  // The sectors already lie in their place, so there is nothing to copy and no progress to count.
  if (same_drive && carried_.start_sector == info_.start_sector) {
    if (fix_boot_sectors_) FixBootSectorsInPlace();
    return;
  }
  counted_sectors_ = info_.file_system_sectors;
  progress_.Start(info_.file_system_sectors, info_.sector_size);
  // A partition that moves up into its own extent would overwrite what is still to be read.
  const bool moves_up = same_drive && info_.start_sector > carried_.start_sector &&
                        info_.start_sector - carried_.start_sector < carried_.file_system_sectors;
  // Moving 10000 sectors from 2048 to 4096 shifts them by 2048, less than their length, so the end
  // has to go first.
  moves_up ? CopyBackwards(source) : CopyForwards(source);
  FinishCopy();
}

void NoFSProcessor::CopyForwards(FSProcessor& source) {
  const uint64_t unit_size = sectors_per_unit_ * info_.sector_size;
  const uint64_t units = info_.file_system_sectors / sectors_per_unit_;
  const uint64_t units_at_once =
      std::max<uint64_t>(1, BlockWriter::PieceBytes(*this, source.info().drive) / unit_size);
  // Taken before the loop, because FixBootSectorsIn may clear the record that it comes from.
  const uint64_t boot_copy = BootSectorCopy();
  BlockWriter writer(*this, source.info().drive, units_at_once * unit_size);
  for (uint64_t unit = 0; unit < units;) {
    const uint64_t count = std::min(units_at_once, units - unit);
    const uint64_t to = unit * sectors_per_unit_;
    writer.WriteSectors(
        to, count * sectors_per_unit_, [=, &source, this](std::span<uint8_t> buffer) {
          const uint64_t from = unit * source_sectors_per_unit_;
          const uint64_t wanted = count * source_sectors_per_unit_;
          // From 512 to 4096 bytes a unit is 8 source sectors: 1001 of them make 126 units, and
          // the last one reads 1 sector and clears 7.
          const uint64_t stored = std::min(wanted, carried_.file_system_sectors - from);
          source.ReadSectors(from, stored, buffer.data());
          // The source may end within the last unit.
          const uint64_t missing = (wanted - stored) * carried_.sector_size;
          std::memset(buffer.data() + stored * carried_.sector_size, 0, missing);
          FixBootSectorsIn(buffer.data(), to, count * sectors_per_unit_, boot_copy);
        });
    unit += count;
  }
  writer.Finish();
}

void NoFSProcessor::CopyBackwards(FSProcessor& source) {
  const uint64_t at_once = std::max<uint64_t>(1, kBufferSize / info_.sector_size);
  const uint64_t boot_copy = BootSectorCopy();
  AlignedBuffer buffer(at_once * info_.sector_size);
  // 5000 sectors of 512 bytes go as 2952 to 4999, 904 to 2951 and 0 to 903. As the target lies
  // higher, a write lands on sectors that have been read already.
  for (uint64_t end = info_.file_system_sectors; end > 0;) {
    const uint64_t count = std::min(at_once, end);
    end -= count;
    source.ReadSectors(end, count, buffer.data());
    FixBootSectorsIn(buffer.data(), end, count, boot_copy);
    WriteSectors(end, count, buffer.data());
    UpdateProgress();
  }
}

}  // namespace resizer
