// The header in front of every stream of a file's backup data.
//
// Backup data is a sequence of streams: header, name (UTF-16, not terminated), data, with nothing
// between them. It ends where the next header would start.
#pragma once

#include <cstddef>
#include <cstdint>
#include <span>
#include <vector>

namespace platform {

enum class BackupStream : uint32_t {
  data = 1,
  extended_attributes = 2,
  security = 3,
  alternate_data = 4,
  hard_link = 5,
  property_data = 6,
  object_id = 7,
  reparse_data = 8,
  sparse_block = 9,  // its data begins with the u64 offset of the block in the file
  transactional_data = 10,
};

struct BackupStreamId {
  static constexpr size_t kSize = 20;  // bytes on the wire
  static constexpr uint32_t kSparse = 8;

  BackupStream id{};
  uint32_t attributes = 0;
  uint64_t size = 0;       // of the data
  uint32_t name_size = 0;  // bytes

  static BackupStreamId FromBytes(std::span<const uint8_t, kSize> bytes);
  std::vector<uint8_t> ToBytes() const;
};

}  // namespace platform
