#include "archive_media/volume_header.h"

#include <zlib.h>

#include <algorithm>

#include "kernel/bytes.h"
#include "kernel/errors/borders.h"
#include "kernel/random.h"

namespace backupmedia {

namespace {

constexpr uint32_t kSizeTableMagic = 0x179631b4;
constexpr uint32_t kMostSizeTableVolumes = 1'000'000;
constexpr size_t kOldHeaderSize = 12;  // the smallest header that a volume can have
constexpr size_t kSizeBeforeChecksum = 24;

constexpr uint64_t kHeaderLockLength = VolumeHeader::kSize;

Common::Error Corrupted(ErrorSiteId site) {
  return Common::Error(site, file_errors::kFileCorrupted);
}

Common::Error ReadBytes(ri_file& file, std::span<uint8_t> bytes) {
  ReadExact(file, bytes.data(), bytes.size());
  return file.take_error();
}

uint32_t Checksum(VolumeHeader header) {
  header.checksum = 0;
  header.size = std::min<uint16_t>(header.size, VolumeHeader::kSize);
  return adler32(1, VolumeHeaderBytes(header).data(), header.size);
}

Common::Error ReadOldHeader(ri_file& file, VolumeHeader& header) {
  std::array<uint8_t, kOldHeaderSize - 4> rest;
  if (Common::Error error = ReadBytes(file, rest)) return error;
  ByteReader reader(rest);
  header.archive_id = reader.Read<uint32_t>();
  header.number = reader.Read<uint32_t>();
  header.data_offset = kOldHeaderSize;
  return {};
}

// `bytes` holds the magic already.
Common::Error ReadCurrentHeader(ri_file& file, std::array<uint8_t, VolumeHeader::kSize> bytes,
                                VolumeHeader& header) {
  if (Common::Error error = ReadBytes(file, std::span(bytes).subspan(4, 2))) return error;
  const auto size = LoadLe<uint16_t>(&bytes[4]);
  if (size < kSizeBeforeChecksum || size > bytes.size()) {
    return Common::Error(Here(), file_errors::kNotSupported);
  }
  if (Common::Error error = ReadBytes(file, std::span(bytes).subspan(6, size - 6))) return error;
  header = ParseVolumeHeader(bytes);
  if (header.data_offset == 0) header.data_offset = size;
  return {};
}

Common::Error ReadHeader(ri_file& file, VolumeHeader& header) {
  header = {};
  std::array<uint8_t, VolumeHeader::kSize> bytes{};
  if (Common::Error error = ReadBytes(file, std::span(bytes).first(4))) return error;
  header.magic = LoadLe<uint32_t>(bytes.data());

  Common::Error error;
  if (header.magic == VolumeHeader::kMagicKind1 || header.magic == VolumeHeader::kMagicKind2) {
    error = ReadOldHeader(file, header);
  } else if (header.magic == VolumeHeader::kMagic) {
    error = ReadCurrentHeader(file, bytes, header);
  }
  return error ? error : CheckVolumeHeader(header);
}

// The older form: the data sizes alone, then a magic.
Common::Error ReadSizeTable(ri_file& file, uint64_t file_size, uint32_t count,
                            std::vector<VolumeEntry>& table) {
  const uint64_t length = uint64_t{count} * 8;
  if (count > kMostSizeTableVolumes || length + 4 + kOldHeaderSize > file_size) {
    return Corrupted(Here());
  }
  std::vector<uint8_t> bytes(length);
  if (Common::Error error = ReadAt(file, file_size - 4 - length, bytes)) return error;
  ByteReader reader(bytes);
  table.resize(count);
  for (VolumeEntry& entry : table) entry = {0, reader.Read<uint64_t>()};
  return {};
}

// The present form: tags and sizes, then the volume's own header backwards.
Common::Error ReadMirroredTable(ri_file& file, uint64_t file_size, const VolumeHeader& header,
                                std::vector<VolumeEntry>& table) {
  std::array<uint8_t, 2> size_bytes;
  if (Common::Error error = ReadAt(file, file_size - 6, size_bytes)) return error;
  std::ranges::reverse(size_bytes);
  const uint64_t size =
      std::min<uint64_t>(LoadLe<uint16_t>(size_bytes.data()), VolumeHeader::kSize);

  const uint64_t length = uint64_t{header.number} * VolumeEntry::kSize;
  if (length + size + kOldHeaderSize > file_size) return Corrupted(Here());

  std::array<uint8_t, VolumeHeader::kSize> mirrored{};
  const auto used = std::span(mirrored).first(size);
  if (Common::Error error = ReadAt(file, file_size - size, used)) return error;
  std::ranges::reverse(used);
  const VolumeHeader copy = ParseVolumeHeader(mirrored);
  if (Common::Error error = CheckVolumeHeader(copy)) return error;
  if (copy.archive_id != header.archive_id || copy.tag != header.tag ||
      copy.number != header.number) {
    return Corrupted(Here());
  }

  std::vector<uint8_t> bytes(length);
  if (Common::Error error = ReadAt(file, file_size - size - length, bytes)) return error;
  table = ParseVolumeTable(bytes);
  return {};
}

Common::Error ReadTable(ri_file& file, const VolumeHeader& header,
                        std::vector<VolumeEntry>& table) {
  const uint64_t file_size = file.size();
  if (Common::Error error = file.take_error()) return error;
  if (file_size < kOldHeaderSize) return Common::Error(Here(), file_errors::kEndOfFile);

  std::array<uint8_t, 4> magic;
  if (Common::Error error = ReadAt(file, file_size - 4, magic)) return error;
  if (LoadLe<uint32_t>(magic.data()) == kSizeTableMagic) {
    return ReadSizeTable(file, file_size, header.number, table);
  }
  std::ranges::reverse(magic);
  if (LoadLe<uint32_t>(magic.data()) == VolumeHeader::kMagic) {
    return ReadMirroredTable(file, file_size, header, table);
  }
  return Common::Error(Here(), file_errors::kNotLastVolume);
}

}  // namespace

VolumeHeader MakeVolumeHeader(uint64_t archive_id, uint32_t number, uint32_t padding) {
  VolumeHeader header;
  header.magic = VolumeHeader::kMagic;
  header.size = VolumeHeader::kSize;
  header.archive_id = archive_id;
  header.number = number;
  header.data_offset = VolumeHeader::kSize + padding;
  while (header.tag == 0) {
    std::array<uint8_t, 4> random{};
    GenerateRandom(random, false);
    header.tag = LoadLe<uint32_t>(random.data());
  }
  return header;
}

void SealVolumeHeader(VolumeHeader& header) {
  header.size = std::min<uint16_t>(header.size, VolumeHeader::kSize);
  header.checksum = Checksum(header);
}

std::array<uint8_t, VolumeHeader::kSize> VolumeHeaderBytes(const VolumeHeader& header) {
  std::array<uint8_t, VolumeHeader::kSize> bytes;
  StoreLe(&bytes[0], header.magic);
  StoreLe(&bytes[4], header.size);
  StoreLe(&bytes[6], header.flags);
  StoreLe(&bytes[8], header.archive_id);
  StoreLe(&bytes[16], header.tag);
  StoreLe(&bytes[20], header.number);
  StoreLe(&bytes[24], header.checksum);
  StoreLe(&bytes[28], header.data_offset);
  return bytes;
}

VolumeHeader ParseVolumeHeader(std::span<const uint8_t, VolumeHeader::kSize> bytes) {
  ByteReader reader(bytes);
  VolumeHeader header;
  header.magic = reader.Read<uint32_t>();
  header.size = reader.Read<uint16_t>();
  header.flags = reader.Read<uint16_t>();
  header.archive_id = reader.Read<uint64_t>();
  header.tag = reader.Read<uint32_t>();
  header.number = reader.Read<uint32_t>();
  header.checksum = reader.Read<uint32_t>();
  header.data_offset = reader.Read<uint32_t>();
  return header;
}

Common::Error CheckVolumeHeader(const VolumeHeader& header) {
  const bool current = header.magic == VolumeHeader::kMagic;
  if (!header.has_known_magic() || header.number == 0 || header.archive_id == 0)
    return Corrupted(Here());
  if (current && header.size > kSizeBeforeChecksum && header.checksum != Checksum(header)) {
    return Corrupted(Here());
  }
  return {};
}

Common::Error LoadVolumeHeader(ri_file& file, VolumeHeader& header) {
  Common::Error error = ReadHeader(file, header);
  if (!error.Is(file_errors::kLockFailed)) return error;

  if (Common::Error refusal = LockWhereSupported(file, 0, kHeaderLockLength, true)) return refusal;
  file.rewind();
  error = ReadHeader(file, header);
  file.unlock(0, kHeaderLockLength);
  file.take_error();
  return error;
}

Common::Error ReadEndOfVolume(ri_file& file, const VolumeHeader& header,
                              std::vector<VolumeEntry>& table) {
  table.clear();
  return AnswerErrors([&] { return ReadTable(file, header, table); });
}

std::vector<uint8_t> EndOfVolumeBytes(const VolumeHeader& header,
                                      std::span<const VolumeEntry> table) {
  std::vector<uint8_t> bytes = VolumeTableBytes(table);
  const auto mirrored = VolumeHeaderBytes(header);
  bytes.insert(bytes.end(), mirrored.rbegin(), mirrored.rend());
  return bytes;
}

std::vector<uint8_t> VolumeTableBytes(std::span<const VolumeEntry> table) {
  std::vector<uint8_t> bytes(table.size() * VolumeEntry::kSize);
  uint8_t* place = bytes.data();
  for (const VolumeEntry& entry : table) {
    StoreLe(place, entry.tag);
    StoreLe(place + 4, entry.size);
    place += VolumeEntry::kSize;
  }
  return bytes;
}

std::vector<VolumeEntry> ParseVolumeTable(std::span<const uint8_t> bytes) {
  std::vector<VolumeEntry> table(bytes.size() / VolumeEntry::kSize);
  ByteReader reader(bytes);
  for (VolumeEntry& entry : table) {
    entry.tag = reader.Read<uint32_t>();
    entry.size = reader.Read<uint64_t>();
  }
  return table;
}

}  // namespace backupmedia
