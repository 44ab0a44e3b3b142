// What a zip archive says about its members.
#pragma once

#include <cstdint>
#include <memory>
#include <span>
#include <string>
#include <vector>

#include "file_access/streams.h"

struct ZipEntry {
  std::u16string name;  // the whole path, with slashes
  uint16_t method;
  uint32_t crc;
  uint32_t compressed_size;
  uint32_t size;
  uint64_t header_position;  // in the stream that holds the archive
};

struct ZipDirectory {
  uint64_t archive_offset;  // where the archive begins in its stream
  std::vector<ZipEntry> entries;
};

// Null, with `error` set, when the stream holds no archive that can be read.
std::shared_ptr<const ZipDirectory> ReadZipDirectory(ri_file& input, Common::Error& error);

// Fills `bytes` from a place in the stream. A failure is taken off the stream, which others share,
// and comes back as the cause of the answer.
Common::Error ReadZipBytes(ri_file& input, uint64_t position, std::span<uint8_t> bytes);
