/*
 * Checks the tagged records that image items are stored in, first as bare tags, lengths and
 * values, then as whole partitions. StoreWriter collects records in any order and Sort() puts them
 * out by rising tag; StoreReader finds them by tag, and CheckAllRead() comes last to refuse what
 * nobody asked for. Write and Read below take an item through both, so a partition filled by
 * FullPartition can be written, read and written again and the bytes compared. Handmade stores
 * cover older forms, and stores with one byte changed must end in a result or a proper error code.
 */
#include "image_engine/records/item_records.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <random>

#include "fs_processors/errors.h"
#include "tests/fixtures/code_of.h"
#include "tests/fixtures/hex.h"

namespace resizer {
namespace {

using fixtures::CodeOf;
using fixtures::FromHex;

using Bytes = std::vector<uint8_t>;

TEST(TaggedStoreTest, WritesRecords) {
  StoreWriter store;
  store.AddNumber(9, uint32_t{0});
  store.AddNumberForced(8, uint32_t{0});
  store.AddNumber(7, uint64_t{256});
  store.AddFlag(0x8001);
  // A record is a tag in two little-endian bytes, a length and the value without its high zero
  // bytes, so 256 becomes 00 01. A number of 0 is dropped unless forced, and then has length 0
  // like a flag.
  EXPECT_EQ(store.Sort(), FromHex("07 00 02 00 01 08 00 00 01 80 00"));

  StoreWriter lengths;
  // Lengths up to 127 take one byte. Longer ones take two, the high one first with its top bit
  // set: 128 is 80 80, and 32,767, the most that fits, is ff ff. The records start at 0, at 3 +
  // 127 = 130 and at 130 + 4 + 128 = 262.
  lengths.Add(1, Bytes(127, 1));
  lengths.Add(2, Bytes(128, 1));
  Bytes long_data(40'000);
  long_data[32766] = 1;
  lengths.Add(3, long_data);  // only counts up to its last byte that is not zero
  const Bytes bytes = lengths.Sort();
  EXPECT_EQ(Bytes(bytes.begin(), bytes.begin() + 3), FromHex("01 00 7f"));
  EXPECT_EQ(Bytes(bytes.begin() + 130, bytes.begin() + 134), FromHex("02 00 80 80"));
  EXPECT_EQ(Bytes(bytes.begin() + 262, bytes.begin() + 266), FromHex("03 00 ff ff"));

  long_data[32767] = 1;
  // The last byte that is not zero now makes the length 32,768, one more than two bytes can tell.
  EXPECT_EQ(CodeOf([&] { lengths.Add(4, long_data); }), kInternalError);
  // Tag 7 is there twice now, which is noticed when sorting, not when adding.
  store.AddFlag(7);
  EXPECT_EQ(CodeOf([&] { store.Sort(); }), kInternalError);
}

TEST(TaggedStoreTest, ReadsRecords) {
  const Bytes bytes = FromHex("03 00 02 34 12 04 00 80 01 05 05 00 05 01 02 03 04 05 01 80 00");
  StoreReader store(bytes);
  EXPECT_EQ(store.ReadNumber<uint32_t>(3), 0x1234u);
  EXPECT_EQ(store.ReadNumber<uint32_t>(4), 5u);  // its length takes two bytes
  EXPECT_EQ(store.ReadNumber<uint32_t>(6), std::nullopt);
  EXPECT_EQ(CodeOf([&] { store.ReadFlag(3); }), resizer_errors::kNewerArchive.code);
  EXPECT_EQ(CodeOf([&] { store.CheckAllRead(); }), resizer_errors::kNewerArchive.code);
  // Five bytes do not fit a 32-bit number, so the value is refused rather than cut.
  EXPECT_EQ(CodeOf([&] { store.ReadNumber<uint32_t>(5); }), resizer_errors::kNewerArchive.code);
  // The failed read still counts, so record 5 is no longer in the way. Nobody asked for 0x8001,
  // and that is tolerated, unlike an unread record 5 before.
  store.CheckAllRead();
}

TEST(TaggedStoreTest, RefusesWhatIsNoStore) {
  // In turn: nothing at all, no length, no value, half a length, a tag twice, tags out of order,
  // and half a tag at the end.
  for (const char* bytes : {"", "05 00", "05 00 01", "05 00 80", "05 00 00 05 00 00",
                            "06 00 00 05 00 00", "05 00 00 00"}) {
    EXPECT_EQ(CodeOf([&] { StoreReader store(FromHex(bytes)); }),
              resizer_errors::kCorruptArchive.code)
        << bytes;
  }
}

// Gives every field a value that no other has.
PartitionItem FullPartition(uint32_t kind, PartitionScheme scheme) {
  uint8_t next = 1;
  // The fold runs from left to right, so the values depend on the order of the arguments alone.
  const auto fill = [&next](auto&... fields) { ((fields = next++), ...); };
  const auto fill_all = [&next](auto&... arrays) {
    const auto one = [&next](auto& array) {
      for (auto& value : array) value = next++;
    };
    (one(arrays), ...);
  };
  PartitionItem item;
  PartitionInfo& info = item.info;
  info.kind = static_cast<FileSystemKind>(kind);
  info.label = u"label";
  info.valid = true;
  info.feature_flags = 0x1ffff;
  info.analysis_flags = 0x7f;
  info.error = WriteError(Here());
  info.sector_count = 1'000;
  info.boot_record_positions[0] = 500;
  fill_all(info.volume_identifier, info.ntfs.needed_clusters, info.ntfs.index_sectors,
           info.fat.needed_clusters, info.foreign.wide, info.foreign.narrow);
  fill(info.sector_size, info.start_sector, info.file_system_sectors, info.block_size,
       info.block_count, info.free_blocks, info.bad_blocks, info.smallest_sector_count,
       info.record_size, info.record_count, info.free_records, info.bytes_per_inode,
       info.boot_area_sectors, info.journal_blocks, info.file_count, info.directory_count,
       info.total_file_bytes, info.extra_hard_links, info.symbolic_links, info.block_devices,
       info.character_devices, info.sockets, info.fifos, info.fat.reserved_sectors,
       info.fat.sectors_per_fat, info.fat.fat_count, info.fat.active_fat,
       info.fat.root_directory_sectors, info.ext.used_data_blocks,
       info.ext.journal_blocks_with_indirect);
  info.ntfs.old_layout = info.ext.has_large_files = info.ext.has_huge_files = true;

  PartitionDescriptor& descriptor = item.descriptor;
  descriptor.sector_by_sector = descriptor.files_left_out = descriptor.flag_57 = true;
  descriptor.name = u"name \u0431";
  descriptor.scheme = scheme;
  descriptor.hide_mode = 2;
  descriptor.volume_type = 8;
  descriptor.volume_state = 3;
  descriptor.flag_208 = true;
  descriptor.text_181 = u"181";
  descriptor.text_184 = "184";
  descriptor.text_185 = "185";
  descriptor.text_240 = "240";
  descriptor.text_241 = "241";
  fill(descriptor.source_item, descriptor.value_60, descriptor.value_183);
  fill_all(descriptor.values_61, descriptor.values_69, descriptor.value_106, descriptor.value_182);
  // Covers an entry with two extents, one with none, and a value beyond 32 bits.
  descriptor.extents = {7, {{300, {{1, 2, 3}, {4, 5, 6}}}, {8, {}}, {9, {{1ull << 40, 7, 8}}}}};
  for (ImageRange& range : item.ranges) fill(range.offset, range.length);
  return item;
}

Bytes Write(const ImageItem& item) {
  StoreWriter store;
  WriteImageItem(item, false, store);
  return store.Sort();
}

ImageItem Read(const Bytes& bytes) {
  StoreReader store(bytes);
  ImageItem item = ReadImageItem(store, false);
  // Has to follow the reading of the item; it turns each record that was written but not
  // understood into a failure.
  store.CheckAllRead();
  return item;
}

std::vector<Bytes> EveryPartition() {
  std::vector<Bytes> stores;
  for (uint32_t kind = 0; kind <= kLastFileSystemKind; ++kind) {
    stores.push_back(Write(ImageItem(FullPartition(kind, PartitionScheme::kNone))));
  }
  // The schemes are single bits, 1 to 64, and each gets a partition of kind 0.
  for (uint32_t scheme = 1; scheme <= 64; scheme *= 2) {
    stores.push_back(Write(ImageItem(FullPartition(0, static_cast<PartitionScheme>(scheme)))));
  }
  return stores;
}

TEST(ItemRecordsTest, RefusesAPartitionSchemeWithoutARecord) {
  for (const uint32_t scheme : {3, 5, 6, 7, 128}) {
    const ImageItem item(FullPartition(0, static_cast<PartitionScheme>(scheme)));
    EXPECT_EQ(CodeOf([&] { Write(item); }), kInternalError) << scheme;
  }
}

TEST(ItemRecordsTest, LosesNothingOfAPartition) {
  // Comparing bytes covers all fields that were written, without naming them. The values checked
  // one by one below come from the extents in FullPartition.
  for (const Bytes& store : EveryPartition()) EXPECT_EQ(Write(Read(store)), store);
  const ImageItem item = Read(Write(ImageItem(FullPartition(10, PartitionScheme::kScheme64))));
  const auto& partition = *item.As<PartitionItem>();
  ASSERT_EQ(partition.descriptor.extents.entries.size(), 3u);
  EXPECT_EQ(partition.descriptor.extents.entries[0].value_188, 300u);
  EXPECT_EQ(partition.descriptor.extents.entries[0].extents[1].value_191, 5u);
  EXPECT_EQ(partition.descriptor.extents.entries[2].extents[0].value_190, 1ull << 40);
}

TEST(ItemRecordsTest, KeepsErrorsReadable) {
  PartitionItem partition = FullPartition(0, PartitionScheme::kNone);
  // Codes with 7 in their upper half come back as they were; the two others, with 0 and 0x17
  // there, turn into an internal error.
  const std::pair<uint32_t, uint32_t> cases[] = {
      {0x70020, 0x70020}, {0x7002d, 0x7002d}, {0xfff0, kInternalError}, {0x170000, kInternalError}};
  for (const auto& [stored, read] : cases) {
    partition.info.error = Common::Error(Here(), stored);
    const ImageItem item = Read(Write(ImageItem(partition)));
    EXPECT_EQ(item.As<PartitionItem>()->info.error.Code(), read) << std::hex << stored;
  }
}

TEST(ItemRecordsTest, ReadsLabelsOfOlderImages) {
  // The UTF-16 label has three bytes because its last zero byte was dropped in storing. In the FAT
  // label the zero byte turns into a space, 82 is read by the code page, and the spaces at the end
  // go.
  const std::tuple<const char*, const char*, std::u16string_view> cases[] = {
      {"0d 00 00", "22 00 03 41 00 e9", u"A\u00e9"},            // NTFS: UTF-16
      {"0e 00 00", "22 00 06 41 00 82 20 20 20", u"A \u00e9"},  // FAT16: OEM code page
      {"0c 00 00", "22 00 03 41 c3 a9", u"A\u00e9"},            // ext3: UTF-8
      {"09 00 00", "22 00 01 41", u""},                         // no file system
  };
  for (const auto& [kind, label, expected] : cases) {
    const bool is_ntfs = kind[1] == 'd';
    // The sizes that NTFS needs stand in the newer form.
    const Bytes store = FromHex("02 00 02 00 02 " + std::string(kind) + " 12 00 01 10 " + label +
                                (is_ntfs ? " 66 00 00" : ""));
    EXPECT_EQ(Read(store).As<PartitionItem>()->info.label, expected) << kind;
  }
}

TEST(ItemRecordsTest, ComputesNeededClustersOfOlderImages) {
  // 512-byte sectors, blocks of 8, 100,001 file records, a log file of 16 clusters, 1,000 in use.
  const std::string front = "02 00 02 00 02 03 00 01 08 0d 00 00 12 00 01 10 20 00 03 a1 86 01 ";
  // 1,000 clusters in use less 16 for the log file and 4 for the bitmap leave 980, which fills the
  // first five places.
  const ImageItem item = Read(FromHex(front + "2f 00 01 10 34 00 02 e8 03"));
  const PartitionInfo& info = item.As<PartitionItem>()->info;
  EXPECT_FALSE(info.valid);
  // The bitmap of file records takes 100,000 / 8 / 512 / 8 + 1 = 4.
  EXPECT_THAT(info.ntfs.needed_clusters, testing::ElementsAre(980, 980, 980, 980, 980, 0, 0, 0));

  EXPECT_EQ(CodeOf([&] { Read(FromHex(front + "2f 00 01 10 34 00 01 14")); }),
            resizer_errors::kCorruptArchive.code);  // 20 are not more than 16 + 4
  EXPECT_EQ(CodeOf([&] { Read(FromHex("0d 00 00 20 00 01 02 34 00 01 14")); }),
            resizer_errors::kCorruptArchive.code);  // no sector size
}

TEST(ItemRecordsTest, SurvivesDamage) {
  std::mt19937 random(1);
  for (const Bytes& store : EveryPartition()) {
    for (size_t i = 0; i < store.size(); ++i) {
      Bytes damaged = store;
      // The new byte may equal the old one or still make sense, so success is allowed; a failure
      // must have 7 in the upper half of its code.
      damaged[i] = static_cast<uint8_t>(random());
      const uint32_t code = CodeOf([&] { Read(damaged); });
      EXPECT_TRUE(code == 0 || code >> 16 == 7) << std::hex << code;
    }
  }
}

}  // namespace
}  // namespace resizer
