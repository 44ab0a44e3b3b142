#include "archive_media/volume_header.h"

#include <gtest/gtest.h>

#include <algorithm>

#include "kernel/bytes.h"
#include "tests/fixtures/hex.h"
#include "tests/fixtures/memory_file.h"

namespace backupmedia {
namespace {

using fixtures::FromHex;
using fixtures::MemoryFile;

using Bytes = std::vector<uint8_t>;

constexpr uint32_t kCorrupted = file_errors::kFileCorrupted.code;
constexpr uint32_t kEndOfFile = file_errors::kEndOfFile.code;

// Archive 5, tag 0x55667788, volume 2, data from byte 512 on. Its checksum was made elsewhere.
const Bytes kHeader = FromHex(
    "ce 24 b9 a2 20 00 00 00 05 00 00 00 00 00 00 00"
    " 88 77 66 55 02 00 00 00 31 04 b8 63 00 02 00 00");

Bytes Joined(std::initializer_list<Bytes> parts) {
  Bytes all;
  for (const Bytes& part : parts) all.insert(all.end(), part.begin(), part.end());
  return all;
}

uint32_t LoadCode(const Bytes& bytes) {
  MemoryFile file(bytes);
  VolumeHeader header;
  return LoadVolumeHeader(file, header).Code();
}

TEST(VolumeHeader, ReadsAndWritesTheCurrentKind) {
  MemoryFile file(kHeader);
  VolumeHeader header;
  ASSERT_FALSE(LoadVolumeHeader(file, header));
  EXPECT_EQ(header.archive_id, 5u);
  EXPECT_EQ(header.tag, 0x55667788u);
  EXPECT_EQ(header.number, 2u);
  EXPECT_EQ(header.data_offset, 512u);

  header.checksum = 0;
  SealVolumeHeader(header);
  EXPECT_TRUE(std::ranges::equal(VolumeHeaderBytes(header), kHeader));
}

TEST(VolumeHeader, AnyDamageIsFound) {
  for (size_t i = 0; i < kHeader.size(); ++i) {
    Bytes damaged = kHeader;
    damaged[i] ^= 0x10;
    const uint32_t expected =
        i == 4 || i == 5 ? file_errors::kNotSupported.code : kCorrupted;  // its size
    EXPECT_EQ(LoadCode(damaged), expected) << i;
    EXPECT_EQ(LoadCode(Bytes(kHeader.begin(), kHeader.begin() + i)), kEndOfFile) << i;
  }
}

TEST(VolumeHeader, ReadsOlderForms) {
  struct Case {
    const char* bytes;
    uint32_t data_offset;
  };
  for (const Case& c : {Case{"c6 36 5c 8f 07 00 00 00 03 00 00 00", 12},
                        Case{"b4 6e 68 44 07 00 00 00 03 00 00 00", 12},
                        // 24 bytes, without checksum
                        Case{"ce 24 b9 a2 18 00 00 00 07 00 00 00 00 00 00 00"
                             " 01 00 00 00 03 00 00 00",
                             24}}) {
    MemoryFile file(FromHex(c.bytes));
    VolumeHeader header;
    EXPECT_FALSE(LoadVolumeHeader(file, header));
    EXPECT_EQ(header.archive_id, 7u);
    EXPECT_EQ(header.number, 3u);
    EXPECT_EQ(header.data_offset, c.data_offset);
  }
}

TEST(VolumeHeader, WaitsForAWriter) {
  MemoryFile file(kHeader);
  bool waited = false;
  file.disk().fail = [&](const fixtures::Access& access) {
    if (access.operation == fixtures::Operation::kLock) waited = true;
    return access.operation == fixtures::Operation::kRead && !waited
               ? Common::Error(Here(), file_errors::kLockFailed)
               : Common::Error();
  };
  VolumeHeader header;
  EXPECT_FALSE(LoadVolumeHeader(file, header));
  EXPECT_EQ(header.archive_id, 5u);
}

VolumeHeader SealedHeader(uint32_t number) {
  VolumeHeader header = MakeVolumeHeader(5, number, 0);
  SealVolumeHeader(header);
  return header;
}

Bytes HeaderBytes(const VolumeHeader& header) {
  const auto bytes = VolumeHeaderBytes(header);
  return {bytes.begin(), bytes.end()};
}

TEST(EndOfVolume, ReadsBothForms) {
  MemoryFile file(kHeader);
  VolumeHeader header;
  ASSERT_FALSE(LoadVolumeHeader(file, header));

  const Bytes data(700, 0xaa);
  Bytes mirrored = kHeader;
  std::ranges::reverse(mirrored);
  const Bytes entries = FromHex(
      "01 00 00 00 e8 03 00 00 00 00 00 00"
      " 88 77 66 55 bc 02 00 00 00 00 00 00");
  file.bytes() = Joined({kHeader, data, entries, mirrored});
  std::vector<VolumeEntry> table;
  ASSERT_FALSE(ReadEndOfVolume(file, header, table));
  ASSERT_EQ(table.size(), 2u);
  EXPECT_EQ(table[0].tag, 1u);
  EXPECT_EQ(table[0].size, 1000u);
  EXPECT_EQ(table[1].tag, 0x55667788u);
  EXPECT_EQ(table[1].size, 700u);
  EXPECT_EQ(EndOfVolumeBytes(header, table), Joined({entries, mirrored}));

  file.bytes() = Joined(
      {kHeader, data, FromHex("e8 03 00 00 00 00 00 00 bc 02 00 00 00 00 00 00 b4 31 96 17")});
  ASSERT_FALSE(ReadEndOfVolume(file, header, table));
  ASSERT_EQ(table.size(), 2u);
  EXPECT_EQ(table[0].tag, 0u);
  EXPECT_EQ(table[1].size, 700u);
}

TEST(EndOfVolume, RefusesWhatDoesNotBelong) {
  const VolumeHeader header = SealedHeader(1);
  const VolumeHeader other = SealedHeader(1);  // another tag
  const VolumeHeader huge = SealedHeader(0xfffffffd);
  const std::vector<VolumeEntry> one{{header.tag, 0}};
  const Bytes size_table_magic = FromHex("b4 31 96 17");

  struct Case {
    const char* what;
    const VolumeHeader& header;
    Bytes end;
    uint32_t code;
  };
  for (const Case& c : {
           Case{"no record", header, Bytes(50), file_errors::kNotLastVolume.code},
           Case{"another file's record", header, EndOfVolumeBytes(other, one), kCorrupted},
           Case{"a table longer than the file", huge, EndOfVolumeBytes(huge, one), kCorrupted},
           Case{"sizes longer than the file", huge, size_table_magic, kCorrupted},
       }) {
    MemoryFile file(Joined({HeaderBytes(c.header), c.end}));
    std::vector<VolumeEntry> table;
    EXPECT_EQ(ReadEndOfVolume(file, c.header, table).Code(), c.code) << c.what;
    EXPECT_TRUE(table.empty()) << c.what;
  }
}

}  // namespace
}  // namespace backupmedia
