/*
 * Converts a stream's header between its fields and its packed little-endian form of 20 bytes.
 */
#include "platform/backup_stream_id.h"

#include "platform/internal/little_endian.h"

namespace platform {

// The offsets must match the order in which ToBytes appends the fields. The name's text is not
// part of the header but follows it.
BackupStreamId BackupStreamId::FromBytes(std::span<const uint8_t, kSize> bytes) {
  return {.id = static_cast<BackupStream>(LoadNumber(bytes.subspan(0, 4))),
          .attributes = static_cast<uint32_t>(LoadNumber(bytes.subspan(4, 4))),
          .size = LoadNumber(bytes.subspan(8, 8)),
          .name_size = static_cast<uint32_t>(LoadNumber(bytes.subspan(16, 4)))};
}

std::vector<uint8_t> BackupStreamId::ToBytes() const {
  std::vector<uint8_t> bytes;
  AppendNumber(bytes, 4, static_cast<uint32_t>(id));
  AppendNumber(bytes, 4, attributes);
  AppendNumber(bytes, 8, size);
  AppendNumber(bytes, 4, name_size);
  return bytes;
}

}  // namespace platform
