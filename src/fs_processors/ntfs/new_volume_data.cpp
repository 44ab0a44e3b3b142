/*
 * Builds, in memory, the parts of a new volume that come from fixed tables: security descriptors,
 * the table of attribute types and the boot sector. Each function returns its bytes to the caller
 * and writes nothing itself. Descriptors are put together from identifiers through
 * AppendIdentifier and MakeDescriptor, whose offsets are computed before the parts they point to
 * are appended. The boot sector joins a small program, its text and the figures of the volume.
 */
#include "fs_processors/ntfs/new_volume_data.h"

#include <algorithm>
#include <cstring>
#include <span>
#include <string_view>

#include "fs_formats/ntfs/attribute_values.h"
#include "fs_formats/ntfs/file_reference.h"
#include "kernel/bytes.h"

namespace resizer {

namespace system_record = ntfs::system_record;

using Bytes = std::vector<uint8_t>;

namespace {

struct TypeDefinition {
  std::u16string_view name;
  uint32_t type;
  uint32_t flags;
  uint64_t smallest;
  uint64_t largest;
};
// All bits set means that there is no limit.
constexpr uint64_t kAnySize = ~uint64_t{0};
// Rows ascend by type. Where smallest and largest are equal, the size is fixed, as with the 48
// bytes of $STANDARD_INFORMATION.
constexpr TypeDefinition kTypeDefinitions[] = {
    {u"$STANDARD_INFORMATION", 0x10, 0x40, 48, 48},
    {u"$ATTRIBUTE_LIST", 0x20, 0x80, 0, kAnySize},
    {u"$FILE_NAME", 0x30, 0x42, 68, 578},
    {u"$VOLUME_VERSION", 0x40, 0x40, 8, 8},
    {u"$SECURITY_DESCRIPTOR", 0x50, 0x80, 0, kAnySize},
    {u"$VOLUME_NAME", 0x60, 0x40, 2, 256},
    {u"$VOLUME_INFORMATION", 0x70, 0x40, 12, 12},
    {u"$DATA", 0x80, 0x00, 0, kAnySize},
    {u"$INDEX_ROOT", 0x90, 0x40, 0, kAnySize},
    {u"$INDEX_ALLOCATION", 0xa0, 0x80, 0, kAnySize},
    {u"$BITMAP", 0xb0, 0x80, 0, kAnySize},
    {u"$SYMBOLIC_LINK", 0xc0, 0x80, 0, kAnySize},
    {u"$EA_INFORMATION", 0xd0, 0x40, 8, 8},
    {u"$EA", 0xe0, 0x00, 0, 65536},
};

// Who may do what with a file: an owner, a group and a list of identifiers with their rights.
using Identifier = std::vector<uint32_t>;  // its authority's number, then its parts
// In the usual notation these are S-1-5-18, S-1-5-32-544 and S-1-1-0.
const Identifier kSystem{5, 18};
const Identifier kAdministrators{5, 32, 544};
const Identifier kEveryone{1, 0};

// Writes a revision, the number of parts and an authority of 6 bytes with the highest first, then
// 4 bytes for each part. Only the authority's last byte is filled, so it must be below 256.
// kAdministrators has 2 parts and takes 8 + 2 * 4 = 16 bytes.
void AppendIdentifier(Bytes& bytes, const Identifier& identifier) {
  const uint8_t header[] = {1, static_cast<uint8_t>(identifier.size() - 1), 0, 0, 0, 0,
                            0, static_cast<uint8_t>(identifier[0])};
  Append(bytes, header);
  for (size_t i = 1; i < identifier.size(); ++i) Append(bytes, identifier[i]);
}

// The parts follow each other as header, list, owner and group. For kSystem and kAdministrators
// the entries take 20 + 24 bytes and the list 52, so the owner is at 72, the group at 88 and the
// end at 104.
Bytes MakeDescriptor(std::initializer_list<Identifier> allowed, uint32_t rights,
                     uint8_t inheritance) {
  // Says that offsets count from the descriptor's start and that a list of rights is present. Its
  // type decides how many bytes Append writes, as does that of kHeader.
  constexpr uint16_t kSelfRelativeWithList = 0x8004;
  constexpr uint32_t kHeader = 20;
  Bytes list;
  for (const Identifier& identifier : allowed) {
    Bytes entry = {0, inheritance, 0, 0};
    Append(entry, rights);
    AppendIdentifier(entry, identifier);
    // The entry's size is only known once the identifier, whose length varies, is in it.
    StoreLe<uint16_t>(&entry[2], entry.size());
    Append(list, entry);
  }
  Bytes owner;
  AppendIdentifier(owner, kAdministrators);
  const uint32_t list_size = 8 + list.size();
  Bytes descriptor;
  Append<uint16_t>(descriptor, 1);
  Append(descriptor, kSelfRelativeWithList);
  Append<uint32_t>(descriptor, kHeader + list_size);                 // owner
  Append<uint32_t>(descriptor, kHeader + list_size + owner.size());  // group
  // No list for auditing, so its offset is 0.
  Append<uint32_t>(descriptor, 0);
  Append(descriptor, kHeader);
  Append<uint16_t>(descriptor, 2);
  Append<uint16_t>(descriptor, list_size);
  // The count has 16 bits; the upper half written here is a reserved field that must be 0.
  Append<uint32_t>(descriptor, allowed.size());
  Append(descriptor, list);
  Append(descriptor, owner);
  // The administrators serve as group too.
  Append(descriptor, owner);
  return descriptor;
}

}  // namespace

std::vector<uint8_t> MakeSecurityDescriptor(uint64_t record) {
  constexpr uint32_t kRead = 0x120089;
  constexpr uint32_t kReadAndWrite = 0x12019f;
  constexpr uint32_t kEverything = 0x1f01ff;
  constexpr uint8_t kInherited = 3;  // by files and folders
  switch (record) {
    case system_record::kRoot:
      // Whatever is created in the root inherits these rights, so the new volume is open to
      // everyone.
      return MakeDescriptor({kEveryone}, kEverything, kInherited);
    case system_record::kVolume:
    case system_record::kSecure:
      return MakeDescriptor({kSystem, kAdministrators}, kReadAndWrite, 0);
    default:
      return MakeDescriptor({kSystem, kAdministrators},
                            record < kNamedRecords ? kRead : kReadAndWrite, 0);
  }
}

std::vector<uint8_t> MakeAttributeDefinitions() {
  namespace definition = ntfs::attribute_definition;
  // Starts as zeros, which end each name and fill the fields that are not set.
  Bytes table(std::size(kTypeDefinitions) * definition::kSize);
  uint8_t* entry = table.data();
  for (const TypeDefinition& each : kTypeDefinitions) {
    std::memcpy(entry, each.name.data(), 2 * each.name.size());
    definition::kType.Set(entry, each.type);
    definition::kFlags.Set(entry, each.flags);
    definition::kSmallestSize.Set(entry, each.smallest);
    definition::kLargestSize.Set(entry, each.largest);
    entry += definition::kSize;
  }
  return table;
}

std::vector<uint8_t> MakeBootSector(const ntfs::BootSector& boot) {
  namespace boot_sector = ntfs::boot_sector;
  // A short jump over 52h bytes, counted from its own end at 2, which leads to 54h, or
  // kProgramOffset. The third byte is a nop.
  constexpr uint8_t kJump[] = {0xeb, 0x52, 0x90};
  // Started by the machine at address 7C00h, in real mode.
  constexpr uint32_t kProgramOffset = 0x54;
  // clang-format off
  constexpr uint8_t kProgram[] = {
      0xfc,              //        cld
      0x31, 0xc0,        //        xor  ax, ax
      0x8e, 0xd8,        //        mov  ds, ax
      0xbe, 0x6d, 0x7c,  //        mov  si, text
      0xac,              // next:  lodsb
      0x08, 0xc0,        //        or   al, al
      0x74, 0x09,        //        jz   halt
      0xb4, 0x0e,        //        mov  ah, 0Eh  ; write a character
      0xbb, 0x07, 0x00,  //        mov  bx, 7
      0xcd, 0x10,        //        int  10h
      0xeb, 0xf2,        //        jmp  next
      0xf4,              // halt:  hlt
      0xeb, 0xfd,        //        jmp  halt
  };
  // clang-format on
  constexpr char kText[] = "This volume is not bootable.\r\n";
  // The program has the address of its text, 7C6Dh, built in. If its length changes, this fails
  // until the address is corrected.
  static_assert(0x7c00 + kProgramOffset + sizeof(kProgram) == 0x7c6d);
  Bytes sector(boot.sector_size);
  std::ranges::copy(kJump, sector.begin());
  std::memcpy(&sector[boot_sector::kSystemName], boot_sector::kSystemNameValue, 8);
  std::ranges::copy(kProgram, sector.begin() + kProgramOffset);
  // The zero that ends the string is copied too; the program stops at it.
  std::ranges::copy(kText, sector.begin() + kProgramOffset + sizeof(kProgram));
  boot_sector::kMedia.Set(sector.data(), boot_sector::kFixedDisk);
  boot_sector::kDriveNumber.Set(sector.data(), boot_sector::kFirstFixedDisk);
  // Without this mark a BIOS does not start the sector.
  boot_sector::kSignature.Set(sector.data(), 0xaa55);
  ntfs::StoreBootSector(boot, sector);
  return sector;
}

}  // namespace resizer
