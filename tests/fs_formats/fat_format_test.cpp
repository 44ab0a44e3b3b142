/*
 * Exercises the FAT structures in memory by writing them and reading them back. Boot sectors are
 * made for each loader and recognized again, table entries are packed into shared bytes, and
 * timestamps are converted in both directions. The directory tests share one small listing, which
 * is read once as it is and then once for each kind of damage to its long name.
 */
#include <gtest/gtest.h>

#include <cstring>
#include <string_view>

#include "fs_formats/fat/boot_code.h"
#include "fs_formats/fat/boot_sector.h"
#include "fs_formats/fat/directory.h"
#include "fs_formats/fat/table_entry.h"
#include "fs_formats/fat/time.h"

namespace fat {
namespace {

TEST(FatBootCode, IsFoundAgain) {
  for (const FileSystemKind kind : {FileSystemKind::kFat16, FileSystemKind::kFat32}) {
    for (int loader = 0; loader <= static_cast<int>(BootLoader::kManager3); ++loader) {
      SCOPED_TRACE(loader);
      BootCode code{.loader = static_cast<BootLoader>(loader)};
      const bool is_manager = code.loader >= BootLoader::kManager1;
      if (is_manager) code.manager_file = {'O', 'T', 'H', 'E', 'R', ' ', ' ', ' ', 'S', 'Y', 'S'};
      uint8_t sector[512];
      MakeBootSector(kind, code, sector);
      Layout layout{.kind = kind, .reserved_sectors = 32, .sectors_per_fat = 600, .fat_count = 2};
      layout.cluster_count = 70000;
      // The layout is written over the finished boot sector, so detection has to work with these
      // fields filled in.
      WriteLayout(layout, sector);
      const BootCode found = DetectBootCode(kind, sector);
      EXPECT_EQ(found.loader, code.loader);
      const std::string_view text(reinterpret_cast<const char*>(sector), sizeof(sector));
      EXPECT_EQ(text.find("WINBOOT SYS") != text.npos,
                kind == FileSystemKind::kFat32 && code.loader == BootLoader::kIoSys);
      if (!is_manager) continue;
      EXPECT_EQ(found.manager_file, code.manager_file);
    }
  }
}

TEST(FatTableEntry, TwelveBitsShareBytes) {
  uint8_t entries[8] = {};
  for (uint32_t i = 0; i < 4; ++i) StoreEntry(entries, i, 12, 0x111 * (i + 1));
  // Entry 1 takes the high half of byte 1 and all of byte 2. Storing it again must replace its old
  // bits and leave entry 0 in the low half of byte 1 alone.
  StoreEntry(entries, 1, 12, 0xabc);
  for (uint32_t i = 0; i < 4; ++i) {
    EXPECT_EQ(LoadEntry(entries, i, 12), i == 1 ? 0xabc : 0x111 * (i + 1));
  }
}

// "Long name.text" as LONGNA~1.TEX, then another file.
struct Listing {
  Listing() {
    const char16_t name[26] = u"Long name.text";
    const ShortName short_name{'L', 'O', 'N', 'G', 'N', 'A', '~', '1', 'T', 'E', 'X'};
    for (uint32_t part = 0; part < 2; ++part) {
      // Parts are stored last first: part 1 goes to slot 0 with the last-part flag, part 0 to slot
      // 1, directly before the short name.
      uint8_t* bytes = &entries[(1 - part) * kEntrySize];
      entry::kOrder.Set(bytes, (part + 1) | (part == 1 ? entry::kLastPart : 0));
      entry::kAttributes.Set(bytes, kLongName);
      entry::kChecksum.Set(bytes, NameChecksum(short_name));
      // Each slot holds 13 UTF-16 units in pieces of 5, 6 and 2. The name has 14, so the second
      // part carries one letter and then zeros.
      std::memcpy(bytes + 1, name + part * 13, 10);
      std::memcpy(bytes + 14, name + part * 13 + 5, 12);
      std::memcpy(bytes + 28, name + part * 13 + 11, 4);
    }
    SetName(&entries[2 * kEntrySize], short_name);
    // A first byte of 0x05 stands for 0xe5, which would otherwise mark the entry as deleted.
    SetName(&entries[3 * kEntrySize], {0x05, 'B', ' ', ' ', ' ', ' ', ' ', ' ', 'C', ' ', ' '});
    entry::kLetterCase.Set(&entries[3 * kEntrySize], kLowerExtension);
  }
  // Two long name parts, two short entries and a zeroed slot that ends the directory. The vector
  // exists before the constructor's body runs, although it is declared below it.
  std::vector<uint8_t> entries = std::vector<uint8_t>(5 * kEntrySize);
};

TEST(FatDirectory, LongNamesBelongToTheirEntries) {
  Listing listing;
  DirectoryReader reader(listing.entries);
  const std::optional<Entry> first = reader.Next();
  ASSERT_TRUE(first);
  EXPECT_EQ(first->LongName(), u"Long name.text");
  EXPECT_EQ(DisplayName(first->data), u"LONGNA~1.TEX");
  EXPECT_EQ(first->index, 2u);
  EXPECT_EQ(first->size(), 3u);
  const std::optional<Entry> second = reader.Next();
  ASSERT_TRUE(second);
  EXPECT_EQ(second->LongName(), u"");
  EXPECT_EQ(DisplayName(second->data), u"\u03c3B.c");
  EXPECT_FALSE(reader.Next());
  EXPECT_FALSE(reader.skipped_long_names());
}

TEST(FatDirectory, InvalidLongNamesAreSkipped) {
  // Each case overwrites one byte of a fresh listing. 21 parts are one more than a name of 255
  // units needs, and renaming the owner to start with M breaks the match with the stored checksum.
  const struct {
    const char* what;
    size_t place;
    uint8_t value;
  } damages[] = {{"too many parts", 0, 0x40 | 21},
                 {"not the last part", 0, 2},
                 {"order", kEntrySize, 2},
                 {"checksum", kEntrySize + 13, 0},
                 {"cluster", 26, 1},
                 {"deleted owner", 2 * kEntrySize, 0xe5},
                 {"owner renamed", 2 * kEntrySize, 'M'}};
  for (const auto& damage : damages) {
    SCOPED_TRACE(damage.what);
    Listing listing;
    listing.entries[damage.place] = damage.value;
    DirectoryReader reader(listing.entries);
    while (const std::optional<Entry> entry = reader.Next()) EXPECT_EQ(entry->long_entries, 0u);
    EXPECT_TRUE(reader.skipped_long_names());
  }
}

TEST(FatTime, GoesThereAndBack) {
  // Seconds are kept in steps of two, so 21 means 42 seconds. The second value is the first day
  // the format can express, 1 January 1980.
  for (const Timestamp time :
       {Timestamp{(2026 - 1980) << 9 | 12 << 5 | 25, 13 << 11 | 37 << 5 | 21},
        Timestamp{1 << 5 | 1, 0}}) {
    const Timestamp back = Timestamp::FromUnixTime(time.ToUnixTime());
    EXPECT_EQ(back.date, time.date);
    EXPECT_EQ(back.time, time.time);
  }
  EXPECT_EQ((Timestamp{0, 0}.ToUnixTime()), 0);
  EXPECT_EQ((Timestamp{1 << 5, 5}.ToUnixTime()), 0);  // day 0
}

}  // namespace
}  // namespace fat
