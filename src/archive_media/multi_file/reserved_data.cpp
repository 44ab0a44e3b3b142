/*
 * Stores and loads the side file: a volume header, then the length and bytes of the reserved data,
 * the length and bytes of a volume table, and a trailer with content length, checksum and magic
 * number. WriteReservedData builds the content in memory and names the file only when it is
 * complete; Parse starts from the trailer and checks everything before it accepts the table. The
 * write and the parse must agree on this layout.
 */
#include "archive_media/multi_file/reserved_data.h"

#include <zlib.h>

#include <algorithm>
#include <limits>

#include "archive_media/multi_file/new_file.h"
#include "kernel/bytes.h"
#include "kernel/errors/borders.h"

namespace backupmedia {

namespace {

constexpr uint32_t kTrailerMagic = 0x179631b4;
constexpr uint32_t kTrailerSize = 12;
constexpr uint32_t kLengthSize = 4;  // before the bytes, and again before the volume table

// Both names hold files whose header bears the number kReservedData. The temporary one may be a
// complete file that was never renamed, so loading tries it second and deleting covers it too.
constexpr uint32_t kNames[] = {ArchiveNameGenerator::kReservedData,
                               ArchiveNameGenerator::kReservedDataTemporary};

// The file, as far as the reader has got. Bytes that are not there throw "end of file".
class SideFileReader {
 public:
  explicit SideFileReader(ri_file& file) : file_(file) {}

  void Seek(uint64_t position) { file_.seek_set(position); }
  void Read(std::span<uint8_t> bytes) {
    ReadExact(file_, bytes.data(), bytes.size());
    ThrowRecorded(file_);
  }
  uint32_t ReadNumber() {
    std::array<uint8_t, 4> bytes;
    Read(bytes);
    return LoadLe<uint32_t>(bytes.data());
  }
  uint32_t ReadChecksum(uint64_t length) {
    std::vector<uint8_t> buffer(std::min<uint64_t>(length, 1 << 18));
    // Adler-32 starts at 1, as in WriteReservedData, and carries over from piece to piece, so the
    // result does not depend on the piece size.
    uLong checksum = 1;
    for (uint64_t left = length; left > 0;) {
      const auto piece = std::span(buffer).first(std::min<uint64_t>(left, buffer.size()));
      Read(piece);
      checksum = adler32(checksum, piece.data(), static_cast<uInt>(piece.size()));
      left -= piece.size();
    }
    return static_cast<uint32_t>(checksum);
  }

 private:
  ri_file& file_;
};

// False for a damaged file.
bool Parse(ReservedData& reserved) {
  ri_file& file = *reserved.file.file;
  const uint64_t start = reserved.file.header.data_offset;
  const uint64_t file_size = file.size();
  ThrowRecorded(file);
  // Two lengths and the trailer take 20 bytes even when data and table are empty. Less than that
  // would make the subtractions below wrap around.
  if (file_size < start + 2 * kLengthSize + kTrailerSize) return false;

  SideFileReader reader(file);
  reader.Seek(file_size - kTrailerSize);
  const uint64_t length = reader.ReadNumber();
  const uint32_t checksum = reader.ReadNumber();
  if (reader.ReadNumber() != kTrailerMagic || length < 2 * kLengthSize ||
      length > file_size - start - kTrailerSize) {
    return false;
  }
  reader.Seek(start);
  if (reader.ReadChecksum(length) != checksum) return false;

  reader.Seek(start);
  reserved.size = reader.ReadNumber();
  // A matching checksum does not show that the lengths fit together. For a content length of 208
  // and 100 data bytes, the table must take exactly 208 - 8 - 100 = 100 bytes and consist of whole
  // entries.
  if (reserved.size > length - 2 * kLengthSize) return false;
  reader.Seek(start + kLengthSize + reserved.size);
  const uint32_t table_size = reader.ReadNumber();
  if (table_size != length - 2 * kLengthSize - reserved.size ||
      table_size % VolumeEntry::kSize != 0) {
    return false;
  }
  std::vector<uint8_t> table(table_size);
  reader.Read(table);
  reserved.volumes = ParseVolumeTable(table);
  // Moves the offset past the first length, so that whoever copies the data can seek straight to
  // it.
  reserved.file.header.data_offset += kLengthSize;
  return true;
}

}  // namespace

std::unique_ptr<ReservedData> LoadReservedData(VolumePlace& place, uint64_t archive_id) {
  for (const uint32_t name : kNames) {
    const WantedVolume wanted{archive_id, ArchiveNameGenerator::kReservedData, {}};
    std::optional<VolumeFile> file = place.FindNamed(name, wanted);
    if (!file) continue;
    auto reserved = std::make_unique<ReservedData>();
    reserved->file = std::move(*file);
    // The first file found decides: if it is damaged, the result is null and the temporary name is
    // not tried.
    return Parse(*reserved) ? std::move(reserved) : nullptr;
  }
  return nullptr;
}

void WriteReservedData(VolumePlace& place, uint64_t archive_id, std::span<const uint8_t> data,
                       std::span<const VolumeEntry> volumes) {
  const std::vector<uint8_t> table = VolumeTableBytes(volumes);
  // The lengths are stored in 32 bits, and the one in the trailer covers both parts and their own
  // two lengths. Larger input is refused before a file is made.
  if (data.size() + table.size() > std::numeric_limits<uint32_t>::max() - 2 * kLengthSize) {
    throw Common::Error(Here(), file_errors::kNotSupported);
  }
  VolumeHeader header = MakeVolumeHeader(archive_id, ArchiveNameGenerator::kReservedData, 0);
  SealVolumeHeader(header);

  std::vector<uint8_t> content;
  content.reserve(data.size() + table.size() + 2 * kLengthSize + kTrailerSize);
  Append<uint32_t>(content, data.size());
  Append(content, data);
  Append<uint32_t>(content, table.size());
  Append(content, table);

  // Taken before the trailer is appended, so length and checksum leave the trailer out, as Parse
  // expects.
  const size_t length = content.size();
  const uLong checksum = adler32_z(1, content.data(), length);
  Append<uint32_t>(content, length);
  Append<uint32_t>(content, checksum);
  Append<uint32_t>(content, kTrailerMagic);

  NewFile file(place, archive_id, ArchiveNameGenerator::kReservedDataTemporary);
  file.Write(VolumeHeaderBytes(header));
  file.Write(content);
  // An older side file of this archive gives way here, since IsUnfinished accepts its header
  // number; until then it stays in place.
  file.Finish(ArchiveNameGenerator::kReservedData, volumes);
}

void DeleteReservedData(VolumePlace& place, uint64_t archive_id) {
  for (const uint32_t name : kNames) {
    // The header has to match the archive and number, so files of other archives under these names
    // stay.
    DeleteVolume(place, name, {archive_id, ArchiveNameGenerator::kReservedData, {}},
                 Reach::kNewFiles);
  }
}

}  // namespace backupmedia
