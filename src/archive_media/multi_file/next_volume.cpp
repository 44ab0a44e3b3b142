/*
 * Builds the volume file that comes after an archive's last one, and turns the reserved bytes of a
 * side file into such a volume. TakeUpReservedData works out header, padding and table first, then
 * clears leftovers behind the new place, writes through a NewFile, and changes the archive state
 * only once the named file is found again. The side file it copies from is deleted last, so a
 * failure before that leaves the bytes where they were.
 */
#include "archive_media/multi_file/next_volume.h"

#include <algorithm>

#include "archive_media/multi_file/new_file.h"
#include "kernel/errors/borders.h"

namespace backupmedia {

namespace {

constexpr uint32_t kAlignment = 512;
constexpr uint64_t kPiece = 1 << 20;

// Zeros that keep the reserved bytes aligned: they were made to stand right behind the final
// volumes, and an interrupted change has written more since.
uint64_t PaddingFor(const ReservedData& reserved, const VolumeLayout& volumes) {
  uint64_t final_size = 0;
  for (const VolumeEntry& volume : reserved.volumes) final_size += volume.size;
  // The outer modulo turns 512 into 0 when no padding is needed. With 1000 final bytes and 1700
  // now, 700 % 512 is 188 and the padding 324, so the bytes start at 2024, which equals 1000
  // modulo 512.
  return (kAlignment - (volumes.total() - final_size) % kAlignment) % kAlignment;
}

void Copy(ReservedData& reserved, NewFile& target) {
  ri_file& source = *reserved.file.file;
  source.seek_set(reserved.file.header.data_offset);
  std::vector<uint8_t> buffer(std::min<uint64_t>(reserved.size, kPiece));
  for (uint64_t left = reserved.size; left > 0;) {
    const auto piece = std::span(buffer).first(std::min<uint64_t>(left, buffer.size()));
    ReadExact(source, piece.data(), piece.size());
    ThrowRecorded(source);
    target.Write(piece);
    left -= piece.size();
  }
}

}  // namespace

VolumeHeader MakeNextHeader(uint64_t archive_id, const VolumeLayout& volumes) {
  // After 1300 bytes the misalignment is 276, so the data starts at file offset 788, which is 276
  // modulo 512 as well.
  const auto misalignment = static_cast<uint32_t>(volumes.total() % kAlignment);
  VolumeHeader header = MakeVolumeHeader(archive_id, volumes.count() + 1,
                                         kAlignment - VolumeHeader::kSize + misalignment);
  SealVolumeHeader(header);
  return header;
}

void MakeRoomBehind(VolumePlace& place, const VolumeHeader& header,
                    std::span<const VolumeEntry> volumes) {
  // With files 5 and 6 behind header number 4, the search stops at 7, and room is made at 6, then
  // at 5. Place 4 itself is left to NewFile::Finish.
  uint32_t end = header.number + 1;
  while (place.OpenNamed(end, {header.archive_id, end, {}})) ++end;
  while (--end > header.number) MakeRoom(place, end, header.archive_id, volumes);
}

std::vector<uint8_t> VolumeStart(const VolumeHeader& header) {
  std::vector<uint8_t> start(header.data_offset);
  std::ranges::copy(VolumeHeaderBytes(header), start.begin());
  return start;
}

void TakeUpReservedData(ArchiveState& state, uint64_t volume_size_limit) {
  if (state.has_outdated_reserved_data) DeleteReservedData(state.place, state.archive_id);
  if (!state.reserved) return;
  ReservedData& reserved = *state.reserved;

  const VolumeHeader header = MakeNextHeader(state.archive_id, state.volumes);
  VolumeLayout volumes = state.volumes;
  const uint64_t padding = PaddingFor(reserved, volumes);
  volumes.Add({header.tag, padding + reserved.size});
  const std::vector<uint8_t> table = EndOfVolumeBytes(header, volumes.entries());
  // The reserved bytes go into one volume and are not split, so the limit is checked before any
  // volume is removed or made.
  if (header.data_offset + padding + reserved.size + table.size() > volume_size_limit) {
    throw Common::Error(Here(), file_errors::kNotSupported);
  }

  MakeRoomBehind(state.place, header, state.volumes.entries());
  NewFile file(state.place, state.archive_id, ArchiveNameGenerator::kNewVolume);
  file.Write(VolumeStart(header));
  file.Write(std::vector<uint8_t>(padding));
  Copy(reserved, file);
  file.Write(table);
  file.Finish(header.number, state.volumes.entries());
  // Another host that takes the same up may have brought its own file to that place.
  if (!state.place.FindNamed(header.number, {state.archive_id, header.number, header.tag})) {
    ThrowInUse();
  }

  state.volumes = std::move(volumes);
  // Closes the side file, which is still open for the copy, before it is deleted. `reserved`
  // refers to nothing from here on.
  state.reserved.reset();
  DeleteReservedData(state.place, state.archive_id);
}

}  // namespace backupmedia
