// A file opened past the system's cache, which takes only whole sectors from aligned memory.
#pragma once

#include "file_access/windows/win32_file.h"

class win32_nocache_file : public win32_file {
 public:
  win32_nocache_file(platform::FileHandle handle, uint32_t sector_size);

  // Writes the whole sectors at the start of `buffer` and leaves a rest to the caller.
  virtual void write_uncached(const void* buffer, uint32_t count, uint32_t& done);

 private:
  uint32_t sector_size_;
};
