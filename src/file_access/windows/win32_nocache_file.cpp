/*
 * Hands whole sectors to the base class with the sector as the unit, so that pieces made smaller
 * on a full disk stay whole sectors too.
 */
#include "file_access/windows/win32_nocache_file.h"

win32_nocache_file::win32_nocache_file(platform::FileHandle handle, uint32_t sector_size)
    : win32_file(std::move(handle)), sector_size_(sector_size) {}

void win32_nocache_file::write_uncached(const void* buffer, uint32_t count, uint32_t& done) {
  uint64_t written = 0;
  // With sectors of 512 bytes, 1300 bytes become 1024.
  WriteUnits(buffer, count - count % sector_size_, sector_size_, "WriteFileNoCache", written);
  done = static_cast<uint32_t>(written);
}
