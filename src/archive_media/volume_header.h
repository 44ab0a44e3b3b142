// The records that every archive file begins with, and that the last volume ends with.
//
// The header names the archive and the file's place in it. The end-of-volume record lists the data
// sizes of all volumes so far; only a volume that ended the archive at some time carries one.
#pragma once

#include <array>
#include <cstdint>
#include <span>
#include <vector>

#include "file_access/streams.h"

namespace backupmedia {

struct VolumeHeader {
  static constexpr size_t kSize = 32;
  static constexpr uint32_t kMagic = 0xa2b924ce;
  static constexpr uint32_t kMagicKind1 = 0x8f5c36c6;  // older archives, only read
  static constexpr uint32_t kMagicKind2 = 0x44686eb4;
  static constexpr uint16_t kContainerFlag = 1;

  uint32_t magic = 0;
  uint16_t size = 0;  // bytes that count; 0 for the older kinds
  uint16_t flags = 0;
  uint64_t archive_id = 0;
  uint32_t tag = 0;  // random, tells this file from another one of the same number
  uint32_t number = 0;
  uint32_t checksum = 0;
  uint32_t data_offset = 0;  // where in the file the data begins

  bool has_known_magic() const {
    return magic == kMagic || magic == kMagicKind1 || magic == kMagicKind2;
  }
  bool is_container() const { return flags & kContainerFlag; }
};

// What a volume table says about one volume.
struct VolumeEntry {
  static constexpr size_t kSize = 12;

  uint32_t tag = 0;
  uint64_t size = 0;  // of the volume's data

  bool operator==(const VolumeEntry&) const = default;
};

// A new header with a random tag, for a file with `padding` bytes between header and data. It is
// valid once sealed.
VolumeHeader MakeVolumeHeader(uint64_t archive_id, uint32_t number, uint32_t padding);
void SealVolumeHeader(VolumeHeader& header);

// The header as it stands in a file, and back; unchecked.
std::array<uint8_t, VolumeHeader::kSize> VolumeHeaderBytes(const VolumeHeader& header);
VolumeHeader ParseVolumeHeader(std::span<const uint8_t, VolumeHeader::kSize> bytes);

Common::Error CheckVolumeHeader(const VolumeHeader& header);

// Reads and checks the header at the stream's position, which must be the file's start. Waits while
// a writer has the header locked.
Common::Error LoadVolumeHeader(ri_file& file, VolumeHeader& header);

// Reads the table of volumes 1 to `header.number` from the end of the volume that `header` came
// from. "Not the last volume" when there is none.
Common::Error ReadEndOfVolume(ri_file& file, const VolumeHeader& header,
                              std::vector<VolumeEntry>& table);

// The end-of-volume record for the volume with this sealed header.
std::vector<uint8_t> EndOfVolumeBytes(const VolumeHeader& header,
                                      std::span<const VolumeEntry> table);

// Volume tables as bytes: 12 for each entry. A rest of fewer bytes is left out.
std::vector<uint8_t> VolumeTableBytes(std::span<const VolumeEntry> table);
std::vector<VolumeEntry> ParseVolumeTable(std::span<const uint8_t> bytes);

}  // namespace backupmedia
