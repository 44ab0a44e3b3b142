#include "fs_formats/fat/boot_code.h"

#include <algorithm>
#include <array>
#include <cstring>
#include <string_view>

#include "fs_formats/fat/boot_sector.h"

namespace fat {

namespace {

constexpr size_t kSize = 512;
constexpr size_t kMessagePosition = 160;
constexpr std::string_view kMessage =
    "This disk does not start a system.\r\n"
    "Remove it and press any key to start again.\r\n";

// Started by the machine at address 7C00h, in real mode.
constexpr uint8_t kProgram[] = {
    0xfc,              //        cld
    0x31, 0xc0,        //        xor  ax, ax
    0x8e, 0xd8,        //        mov  ds, ax
    0x8e, 0xd0,        //        mov  ss, ax
    0xbc, 0x00, 0x7c,  //        mov  sp, 7C00h
    0xbe, 0xa0, 0x7c,  //        mov  si, 7C00h + message
    0xac,              // next:  lodsb
    0x84, 0xc0,        //        test al, al
    0x74, 0x09,        //        jz   key
    0xb4, 0x0e,        //        mov  ah, 0Eh       ; write a character
    0xbb, 0x07, 0x00,  //        mov  bx, 7
    0xcd, 0x10,        //        int  10h
    0xeb, 0xf2,        //        jmp  next
    0x31, 0xc0,        // key:   xor  ax, ax        ; wait for a key
    0xcd, 0x16,        //        int  16h
    0xcd, 0x19,        //        int  19h           ; start again
    0xeb, 0xfe,        // halt:  jmp  halt
};
static_assert(kMessagePosition == 0xa0);

struct Template {
  uint8_t jump[3];
  std::string_view system_name;
  std::string_view files;  // empty: the boot manager's
  size_t files_position;
  std::string_view fat32_file = {};  // named behind them on FAT32
};

// `jump` of FAT12 and FAT16; that of FAT32 goes over a longer list of figures.
constexpr Template kTemplates[] = {
    {{0xe9, 0xa9, 0x01}, "QUENDOR0", {}, 477},
    {{0xeb, 0x3c, 0x90}, "MSWIN4.1", "IO      SYSMSDOS   SYS", 440, "WINBOOT SYS"},
    {{0xeb, 0x3c, 0x90}, "MSWIN4.1", "CMLDR      ", 440},
    {{0xeb, 0x3c, 0x90}, "MSWIN4.1", "NTLDR      ", 440},
    {{0xeb, 0x3c, 0x90}, "MSDOS5.0", "BOOTMGR    ", 440},
    {{0xeb, 0x42, 0x90}, "PTSDOS70", "PTSDOS  SYS", 400},
    {{0xeb, 0x42, 0x90}, "QUENDOR0", {}, 440},
    {{0xeb, 0x42, 0x90}, "QUENDOR0", {}, 477},
    {{0xeb, 0x42, 0x90}, "QUENDOR0", {}, 477},
};

constexpr BootLoader kManagers[] = {BootLoader::kManager3, BootLoader::kManager2,
                                    BootLoader::kManager1};

const Template& TemplateOf(BootLoader loader) { return kTemplates[static_cast<size_t>(loader)]; }

// Behind the figures of the file system.
constexpr size_t CodePosition(FileSystemKind kind) {
  return kind == FileSystemKind::kFat32 ? 90 : 62;
}

}  // namespace

void MakeBootSector(FileSystemKind kind, const BootCode& code, uint8_t* sector) {
  const Template& parts = TemplateOf(code.loader);
  std::memset(sector, 0, kSize);
  std::copy_n(parts.jump, sizeof(parts.jump), sector);
  size_t program = 3 + LoadLe<uint16_t>(parts.jump + 1);
  if (parts.jump[0] == 0xeb) {  // a short jump
    if (kind == FileSystemKind::kFat32) sector[1] += boot_sector::kLowerBy;
    program = 2 + sector[1];
  }
  parts.system_name.copy(reinterpret_cast<char*>(sector + boot_sector::kSystemName), 8);
  std::copy(std::begin(kProgram), std::end(kProgram), sector + program);
  // Tells the last version of the boot manager from the one before.
  if (code.loader == BootLoader::kManager3) sector[program + sizeof(kProgram)] = 0x90;  // nop
  kMessage.copy(reinterpret_cast<char*>(sector + kMessagePosition), kMessage.size());
  if (parts.files.empty()) {
    std::ranges::copy(code.manager_file, sector + parts.files_position);
  } else {
    auto* names = reinterpret_cast<char*>(sector + parts.files_position);
    names += parts.files.copy(names, parts.files.size());
    if (kind == FileSystemKind::kFat32) parts.fat32_file.copy(names, parts.fat32_file.size());
  }
  boot_sector::kSignature.Set(sector, boot_sector::kSignatureValue);
}

BootCode DetectBootCode(FileSystemKind kind, const uint8_t* sector) {
  const size_t start = CodePosition(kind);
  for (const BootLoader manager : kManagers) {
    BootCode code{.loader = manager};
    std::array<uint8_t, kSize> known;
    MakeBootSector(kind, code, known.data());
    const size_t name = TemplateOf(manager).files_position;
    if (!std::equal(sector + start, sector + name, &known[start])) continue;
    std::copy_n(sector + name, code.manager_file.size(), code.manager_file.begin());
    return code;
  }
  const std::string_view program(reinterpret_cast<const char*>(sector + start),
                                 boot_sector::kSignature.offset - start);
  for (const BootLoader loader : {BootLoader::kIoSys, BootLoader::kCmldr, BootLoader::kNtldr,
                                  BootLoader::kBootmgr, BootLoader::kPtsDos}) {
    if (program.find(TemplateOf(loader).files) != program.npos) return {.loader = loader};
  }
  return {};
}

}  // namespace fat
