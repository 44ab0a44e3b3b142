#include "file_access/zip/zip_directory.h"

#include <algorithm>

#include "kernel/bytes.h"

namespace {

constexpr uint32_t kEndSignature = 0x06054b50;
constexpr uint32_t kEntrySignature = 0x02014b50;
constexpr uint64_t kEndRecordSize = 22;
constexpr uint64_t kSearchedTail = 0xffff;  // a comment, or data behind the archive

// The archive's last record, which tells where the directory lies.
struct EndRecord {
  uint64_t directory_position;  // in the stream
  uint32_t directory_size;
  uint32_t directory_offset;  // from the archive's start
  uint16_t entry_count;
};

Common::Error Corrupted(ErrorSiteId site) {
  return Common::Error(site, file_errors::kFileCorrupted);
}

Common::Error ParseEndRecord(std::span<const uint8_t> bytes, uint64_t position, EndRecord& end) {
  ByteReader reader(bytes);
  reader.Skip(4);
  const auto disk = reader.Read<uint16_t>();
  const auto directory_disk = reader.Read<uint16_t>();
  const auto entries_on_disk = reader.Read<uint16_t>();
  end.entry_count = reader.Read<uint16_t>();
  end.directory_size = reader.Read<uint32_t>();
  end.directory_offset = reader.Read<uint32_t>();
  const bool one_disk = disk == 0 && directory_disk == 0 && entries_on_disk == end.entry_count;
  const uint64_t archive_size = uint64_t{end.directory_size} + end.directory_offset;
  if (!reader.ok() || !one_disk || end.entry_count == 0 || archive_size > position) {
    return Corrupted(Here());
  }
  end.directory_position = position - end.directory_size;
  return {};
}

Common::Error FindEndRecord(ri_file& input, EndRecord& end) {
  const uint64_t size = input.size();
  std::vector<uint8_t> tail(std::min(size, kSearchedTail));
  const uint64_t tail_position = size - tail.size();
  if (Common::Error error = ReadZipBytes(input, tail_position, tail)) return error;
  for (size_t i = tail.size(); i >= kEndRecordSize; --i) {
    const size_t start = i - kEndRecordSize;
    if (LoadLe<uint32_t>(&tail[start]) != kEndSignature) continue;
    return ParseEndRecord(std::span(tail).subspan(start), tail_position + start, end);
  }
  return Corrupted(Here());
}

Common::Error ParseEntries(std::span<const uint8_t> bytes, uint16_t count,
                           ZipDirectory& directory) {
  ByteReader reader(bytes);
  for (uint16_t i = 0; i < count; ++i) {
    ZipEntry entry;
    const auto signature = reader.Read<uint32_t>();
    reader.Skip(6);  // versions, flags
    entry.method = reader.Read<uint16_t>();
    reader.Skip(4);  // time and date
    entry.crc = reader.Read<uint32_t>();
    entry.compressed_size = reader.Read<uint32_t>();
    entry.size = reader.Read<uint32_t>();
    const auto name_length = reader.Read<uint16_t>();
    const auto extra_length = reader.Read<uint16_t>();
    const auto comment_length = reader.Read<uint16_t>();
    reader.Skip(8);  // disk, attributes
    entry.header_position = directory.archive_offset + reader.Read<uint32_t>();
    const auto name = reader.ReadBytes(name_length);
    reader.Skip(uint64_t{extra_length} + comment_length);
    if (!reader.ok() || signature != kEntrySignature) return Corrupted(Here());
    entry.name.assign(name.begin(), name.end());  // each byte is one letter, whatever its encoding
    directory.entries.push_back(std::move(entry));
  }
  return {};
}

}  // namespace

Common::Error ReadZipBytes(ri_file& input, uint64_t position, std::span<uint8_t> bytes) {
  Common::Error cause = ReadAt(input, position, bytes);
  if (!cause) return {};
  return Common::Error(Here(), file_errors::kReadFailed).CausedBy(std::move(cause));
}

std::shared_ptr<const ZipDirectory> ReadZipDirectory(ri_file& input, Common::Error& error) {
  EndRecord end{};
  error = FindEndRecord(input, end);
  if (error) return nullptr;
  std::vector<uint8_t> bytes(end.directory_size);
  error = ReadZipBytes(input, end.directory_position, bytes);
  if (error) return nullptr;
  auto directory = std::make_shared<ZipDirectory>();
  // Stored offsets count from the archive's own first byte, and the directory ends where the end
  // record begins. So the archive may lie behind other data.
  directory->archive_offset = end.directory_position - end.directory_offset;
  error = ParseEntries(bytes, end.entry_count, *directory);
  if (error) return nullptr;
  return directory;
}
