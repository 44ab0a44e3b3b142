/*
 * Allocates record parts, reporting exhausted memory as null instead of throwing.
 */
#include "file_access/backup_records.h"

std::unique_ptr<raw_data> file_backup_raw_data_factory::create(uint64_t size) {
  std::unique_ptr<uint8_t[]> buffer(new (std::nothrow) uint8_t[size]);
  if (!buffer) return nullptr;
  // If this allocation fails, buffer still frees its bytes.
  return std::unique_ptr<raw_data>(new (std::nothrow) raw_data(std::move(buffer), size));
}
