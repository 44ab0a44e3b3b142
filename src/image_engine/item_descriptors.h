// What an image says about its disks, volume groups, partitions and extra files, beside their data.
//
// Fields that are named after a record number are only carried along, so that a list is written
// back as it was read; docs/formats/image_list.md has the numbers.
#pragma once

#include <array>
#include <cstdint>
#include <optional>
#include <string>
#include <vector>

namespace resizer {

using Identifier = std::array<uint8_t, 16>;

// How a disk tells where its partitions are. An image knows further values up to 64.
enum class PartitionScheme : uint32_t {
  kNone = 0,
  kScheme1 = 1,
  kScheme2 = 2,
  kScheme4 = 4,
  kScheme8 = 8,
  kDynamicDisk = 16,
  kScheme32 = 32,
  kScheme64 = 64,
};

struct DiskDescriptor {
  uint64_t last_sector = 0;
  uint32_t sector_size = 0;
  uint8_t sectors_per_track = 0;
  uint8_t highest_head = 0;
  uint64_t highest_cylinder = 0;  // follows from the others
  uint64_t stored_sectors = 0;    // that the image holds
  std::u16string name;

  uint32_t value_73 = 0;
  std::optional<uint8_t> value_76;
  uint32_t disk_class = 0;  // 0 to 11
  uint32_t value_85 = 0;
  uint32_t value_86 = 0;
  uint32_t value_87 = 0;
  std::string text_88;
  uint32_t value_128 = 2;  // or 3
  bool flag_152 = false;
  uint32_t value_32773 = 0;
  Identifier value_32774{};
  bool flag_32785 = false;
  bool flag_32788 = false;
  std::optional<std::u16string> name_32789;
};

// A group of disks that hold volumes together.
struct GroupDescriptor {
  std::vector<uint32_t> members;  // ascending
  PartitionScheme scheme = PartitionScheme::kNone;
  Identifier identifier{};  // of a group of dynamic disks, as its name
  std::u16string name;

  std::string text_238;  // of schemes 32 and 64
  std::string text_239;
  uint32_t value_128 = 2;  // or 3
};

// Where a volume that spans disks has its sectors.
struct ExtentTable {
  struct Extent {
    uint64_t value_190;
    uint64_t value_191;
    uint32_t value_192;
  };
  struct Entry {
    uint32_t value_188;
    std::vector<Extent> extents;
  };

  uint32_t value_186 = 0;
  std::vector<Entry> entries;
};

struct PartitionDescriptor {
  bool sector_by_sector = false;  // copied without regard to its file system: never repaired
  bool files_left_out = false;    // the image stores which ones were kept
  std::u16string name;

  // The partition of an earlier point in time that this one was made from or builds on, as an index
  // in the list; 0: none.
  uint32_t source_item = 0;

  PartitionScheme scheme = PartitionScheme::kNone;
  ExtentTable extents;  // schemes 16, 32 and 64

  bool flag_57 = false;
  uint32_t hide_mode = 0;  // 0 to 2
  uint8_t value_60 = 0;
  std::array<uint8_t, 9> values_61{0x7f, 0x7f, 0x7f, 0x7f, 0x7f, 0x7f, 0x7f, 0x7f, 0x7f};
  std::array<uint32_t, 3> values_69{0xffff, 0xffff, 0xffff};
  Identifier value_106{};

  std::string text_184;  // scheme 4
  std::string text_185;
  std::u16string text_181;  // scheme 8
  Identifier value_182{};
  uint64_t value_183 = 0;
  uint32_t volume_type = 0;   // scheme 16: 0 to 8
  uint32_t volume_state = 0;  // 0 to 3
  bool flag_207 = false;
  bool flag_208 = false;
  std::string text_240;  // scheme 64
  std::string text_241;
};

struct ExtraFileDescriptor {
  std::u16string name;
  uint64_t size = 0;  // bytes
};

}  // namespace resizer
