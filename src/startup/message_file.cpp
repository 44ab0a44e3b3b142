#include "startup/message_file.h"

#include <cstdint>
#include <vector>

#include "kernel/bytes.h"
#include "kernel/errors/message_table.h"

bool LoadMessageFile(std::string_view file) {
  ByteReader reader({reinterpret_cast<const uint8_t*>(file.data()), file.size()});
  const auto count = reader.Read<uint32_t>();
  const auto pool_size = reader.Read<uint32_t>();
  if (count != MessageTable::kEntryCount || pool_size % sizeof(char16_t) != 0 ||
      pool_size / sizeof(char16_t) > MessageTable::kPoolSize) {
    return false;
  }

  std::vector<uint32_t> offsets(count);
  for (uint32_t& offset : offsets) {
    offset = reader.Read<uint32_t>();
    if (offset % sizeof(char16_t) != 0 || offset >= pool_size) return false;
    offset /= sizeof(char16_t);
  }

  if (pool_size > reader.remaining()) return false;
  std::vector<char16_t> pool(pool_size / sizeof(char16_t));
  for (char16_t& unit : pool) unit = reader.Read<uint16_t>();
  if (!reader.ok() || pool.back() != 0) return false;

  MessageTable::Fill(pool, offsets);
  return true;
}
