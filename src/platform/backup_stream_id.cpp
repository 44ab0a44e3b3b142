/*
 * Turns the 20 bytes of a stream header into fields and back; both directions share the same
 * offsets and little-endian helpers, so a change to one side needs the same change to the other.
 */
#include "platform/backup_stream_id.h"

namespace platform {
namespace {

uint64_t Load(std::span<const uint8_t> bytes) {
  uint64_t value = 0;
  // The lowest byte comes first, whatever the machine's own order: 14 00 00 00 in hex gives 20.
  for (size_t i = 0; i < bytes.size(); ++i) value |= uint64_t{bytes[i]} << (8 * i);
  return value;
}

void Store(std::span<uint8_t> bytes, uint64_t value) {
  for (size_t i = 0; i < bytes.size(); ++i) bytes[i] = static_cast<uint8_t>(value >> (8 * i));
}

}  // namespace

BackupStreamId BackupStreamId::FromBytes(std::span<const uint8_t, kSize> bytes) {
  BackupStreamId header;
  // A number outside the enumeration is kept as it came.
  header.id = static_cast<BackupStream>(Load(bytes.subspan(0, 4)));
  header.attributes = static_cast<uint32_t>(Load(bytes.subspan(4, 4)));
  header.size = Load(bytes.subspan(8, 8));
  header.name_size = static_cast<uint32_t>(Load(bytes.subspan(16, 4)));
  return header;
}

std::array<uint8_t, BackupStreamId::kSize> BackupStreamId::ToBytes() const {
  std::array<uint8_t, kSize> bytes;
  const std::span all(bytes);
  Store(all.subspan(0, 4), static_cast<uint32_t>(id));
  Store(all.subspan(4, 4), attributes);
  Store(all.subspan(8, 8), size);
  Store(all.subspan(16, 4), name_size);
  return bytes;
}

}  // namespace platform
