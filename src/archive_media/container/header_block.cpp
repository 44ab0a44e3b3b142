/*
 * Converts a container header to and from its fixed little-endian place at the start of a block
 * and finds the map roots behind it. The regions must be filled before SealHeaderBlock, since its
 * checksum covers them too.
 */
#include "archive_media/container/header_block.h"

#include <zlib.h>

#include "kernel/bytes.h"

namespace backupmedia {

namespace {

constexpr int kRegions = 3;

// Leaves out the first four bytes, where the checksum itself is stored.
uint32_t Checksum(std::span<const uint8_t> block) {
  return adler32(1, block.data() + 4, static_cast<uInt>(block.size() - 4));
}

}  // namespace

std::optional<ContainerHeader> ParseHeaderBlock(std::span<const uint8_t> block) {
  ByteReader reader(block);
  ContainerHeader header;
  header.checksum = reader.Read<uint32_t>();
  header.sequence = reader.Read<uint32_t>();
  header.random = reader.Read<uint32_t>();
  header.reset_count = reader.Read<uint32_t>();
  header.region_start = reader.Read<uint32_t>();
  header.region_size = reader.Read<uint32_t>();
  header.allocation_cursor = reader.Read<uint64_t>();
  header.logical_size = reader.Read<uint64_t>();
  header.committed_size = reader.Read<uint64_t>();

  // Dividing the room avoids a product that could wrap, and the check of the start before it keeps
  // the subtraction from wrapping. In a block of 4096 bytes with regions from 48 on, each may have
  // at most 1349 bytes.
  const bool valid = header.sequence != 0 && header.region_start >= ContainerHeader::kSize &&
                     header.region_start <= block.size() &&
                     header.region_size <= (block.size() - header.region_start) / kRegions &&
                     header.checksum == Checksum(block);
  return valid ? std::optional(header) : std::nullopt;
}

std::span<uint8_t> RegionOf(std::span<uint8_t> block, const ContainerHeader& header,
                            MapRegion region) {
  return block.subspan(header.region_start + static_cast<size_t>(region) * header.region_size,
                       header.region_size);
}

void SealHeaderBlock(ContainerHeader& header, std::span<uint8_t> block) {
  StoreLe(&block[4], header.sequence);
  StoreLe(&block[8], header.random);
  StoreLe(&block[12], header.reset_count);
  StoreLe(&block[16], header.region_start);
  StoreLe(&block[20], header.region_size);
  StoreLe(&block[24], header.allocation_cursor);
  StoreLe(&block[32], header.logical_size);
  StoreLe(&block[40], header.committed_size);
  // Comes after all other fields are stored, because it is computed from the block's bytes.
  header.checksum = Checksum(block);
  StoreLe(&block[0], header.checksum);
}

}  // namespace backupmedia
