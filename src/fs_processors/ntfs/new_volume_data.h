// What is the same on every new volume.
#pragma once

#include <cstdint>
#include <vector>

#include "fs_formats/ntfs/boot_sector.h"

namespace resizer {

// Records before this one hold files with names; those behind it, up to the first user file, are in
// use but empty.
inline constexpr uint64_t kNamedRecords = 11;

// Who may do what with a file of the system.
std::vector<uint8_t> MakeSecurityDescriptor(uint64_t record);

// The table of attribute types.
std::vector<uint8_t> MakeAttributeDefinitions();

// The first sector of a volume. What says where the partition lies is for the caller to set. The
// code in it tells whoever starts from the volume that it cannot.
std::vector<uint8_t> MakeBootSector(const ntfs::BootSector& boot);

}  // namespace resizer
