// Image lists, read from and written to bytes that were put together by hand from the format.
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <numeric>

#include "archive_media/archive_requests.h"
#include "encryption/create_protection.h"
#include "fs_processors/errors.h"
#include "image_engine/list/image_list_reader.h"
#include "image_engine/list/image_list_writer.h"
#include "tests/fixtures/code_of.h"
#include "tests/fixtures/hex.h"
#include "tests/fixtures/memory_file.h"

namespace resizer {
namespace {

using fixtures::CodeOf;
using fixtures::FromHex;
using fixtures::MemoryFile;
using testing::ElementsAre;

using Bytes = std::vector<uint8_t>;

// 16 bytes of data, then an item of each kind, each with its length in front.
constexpr char kData[] = "00 01 02 03 04 05 06 07 08 09 0a 0b 0c 0d 0e 0f ";
// The length in front counts its own two bytes: 0x35 is 53. Each record has an id of two bytes,
// low byte first, a length byte and its data. Numbers lose their high zero bytes, so that 0 has no
// data at all. The bias keeps its sign in the lowest bit: 120 is stored as 240, 0xf0.
constexpr char kPointInTime[] =
    "35 00 "
    "60 00 04 00 ca 9a 3b "                                      // time: 1,000,000,000
    "61 00 01 91 "                                               // name: "A"
    "88 00 01 f0 "                                               // bias: 120
    "a0 00 10 01 02 03 04 05 06 07 08 09 0a 0b 0c 0d 0e 0f 10 "  // identifier
    "d3 00 00 "                                                  // start: 0
    "00 80 02 00 30 "                                            // cumulative data size: 0x3000
    "01 80 02 00 20 "                                            // data size: 0x2000
    "07 80 01 10 ";                                              // length: 16
// The members are a bitmap: 01 02 has bit 0 of the first byte and bit 1 of the second, which is 8
// + 1.
constexpr char kGroup[] =
    "12 00 "
    "69 00 00 "
    "a1 00 02 01 02 "   // members: 0 and 9
    "a6 00 00 "         // scheme 16
    "a9 00 02 01 47 ";  // name: "G"
constexpr char kDisk[] =
    "28 00 "
    "00 00 01 08 01 00 01 04 "  // chunk index: 4 bytes at 8
    "02 00 02 00 02 "           // sector size: 512
    "12 00 03 40 42 0f "        // sectors: 1,000,000
    "48 00 00 "
    "4a 00 01 3f "      // sectors per track: 63
    "4b 00 01 fe "      // highest head: 254
    "4c 00 00 "         // value 76: present and 0
    "81 00 02 01 43 ";  // name: "C"
// The chunk index begins at 0, so its offset has no record. The clusters are stored in planes,
// first the eight low bytes and then the eight high ones: the last is 09 and 01, 0x109. The label
// loses the high zero byte of its last character.
constexpr char kPartition[] =
    "59 00 "
    "01 00 01 08 "     // chunk index: 8 bytes at 0
    "02 00 02 00 02 "  // sector size: 512
    "03 00 01 04 "     // sectors per block: 4
    "0e 00 00 "        // kind 13: FAT16
    "11 00 01 3f "     // start sector: 63
    "12 00 02 00 50 "  // sector count: 0x5000
    "13 00 02 ff 4f "  // sectors of the file system: 0x4fff
    "17 00 00 "        // feature 0: FAT12
    "36 00 10 07 00 00 00 00 00 00 09 00 00 00 00 00 00 00 01 "  // clusters: 7, 0, ..., 0x109
    "38 00 00 "                                                  // files were left out
    "3d 00 00 "                                                  // first of nine values: 0
    "5b 00 01 06 "                                               // boot record copy: sector 6
    "5f 00 00 "                                                  // analysis flag 3
    "77 00 01 20 "                                               // error: archive corrupted
    "9f 00 01 02 "                                               // source item: 2
    "cb 00 03 41 00 e9 "                                         // label
    "cc 00 01 0c cd 00 01 02 ";                                  // kept files: 2 bytes at 12
constexpr char kExtraFile[] =
    "10 00 "
    "12 00 02 34 12 "  // size: 0x1234
    "e9 00 00 "
    "ea 00 03 01 31 04 ";  // name: U+0431
// Made to be read from its last bytes: a magic number, in front of it the length of the records,
// 0x23 or 35, and then the records themselves. They tell where the list is, whose five items make
// 53 + 18 + 40 + 89 + 16 = 216 bytes, and repeat the sizes of the point in time.
constexpr char kEnd[] =
    "00 00 01 10 01 00 01 d8 "  // list: 216 bytes at 16
    "03 00 02 00 40 "           // block size: 0x4000
    "61 00 01 91 "              // name: "A"
    "9d 00 01 05 "              // free blocks: from 5 on
    "00 80 02 00 30 01 80 02 00 20 07 80 01 10 "
    "23 00 00 00 2b 8a e1 94 ";

Bytes WholeImage() {
  return FromHex(std::string(kData) + kPointInTime + kGroup + kDisk + kPartition + kExtraFile +
                 kEnd);
}

// An image whose end names a list without anything else.
Bytes ImageOf(std::string_view list, std::string_view more_records = "", int offset_error = 0) {
  Bytes image = FromHex(kData);
  const Bytes items = FromHex(list);
  const Bytes records = FromHex(more_records);
  image.insert(image.end(), items.begin(), items.end());
  // Offset and length go into one byte each, so the list must stay shorter than 256 bytes. The
  // records take 8 bytes plus what the caller adds, and that sum must fit into a byte too.
  const auto offset = static_cast<uint8_t>(16 + offset_error);
  const auto length = static_cast<uint8_t>(items.size());
  const auto size = static_cast<uint8_t>(8 + records.size());
  image.insert(image.end(), {0, 0, 1, offset, 1, 0, 1, length});
  image.insert(image.end(), records.begin(), records.end());
  image.insert(image.end(), {size, 0, 0, 0, 0x2b, 0x8a, 0xe1, 0x94});
  return image;
}

// The reader fills `info` while it is constructed and throws if it refuses the image. The stream
// is gone on return, so the result has to do without it.
ImageStreamInfo ReadImage(Bytes image) {
  MemoryFile file(std::move(image));
  ImageStreamInfo info;
  ImageListReader reader(file, info);
  return info;
}

// 0 for success.
uint32_t ReadError(const Bytes& image) {
  return CodeOf([&] { ReadImage(image); });
}

TEST(ImageListTest, ReadsEveryKindOfItem) {
  const ImageStreamInfo info = ReadImage(WholeImage());
  EXPECT_EQ(info.name, u"A");
  EXPECT_EQ(info.block_size, 0x4000u);
  EXPECT_EQ(info.free_list_start, 5u);
  ASSERT_EQ(info.items.count(), 5u);

  const auto& point = *info.items.Get<PointInTime>(0);
  EXPECT_EQ(point.time, 1'000'000'000u);
  EXPECT_EQ(point.bias, 120);
  EXPECT_EQ(point.name, u"A");
  EXPECT_EQ(point.type, PointInTime::kFirst);
  EXPECT_EQ(point.identifier[15], 16);
  EXPECT_EQ(point.length, 16u);
  EXPECT_EQ(point.data_size, 0x2000u);
  EXPECT_EQ(point.cumulative_data_size, 0x3000u);

  const auto& group = *info.items.Get<GroupDescriptor>(1);
  EXPECT_THAT(group.members, ElementsAre(0, 9));
  EXPECT_EQ(group.scheme, PartitionScheme::kDynamicDisk);
  EXPECT_EQ(group.name, u"G");

  const auto& disk = *info.items.Get<DiskItem>(2);
  EXPECT_EQ(disk.chunk_index, (ImageRange{8, 4}));
  // The list stores a number of sectors, the descriptor the last sector: 1,000,000 becomes
  // 999,999. A cylinder has 255 heads of 63 sectors, 16,065 in all, so that sector lies in
  // cylinder 62.
  EXPECT_EQ(disk.descriptor.last_sector, 999'999u);
  EXPECT_EQ(disk.descriptor.highest_cylinder, 62u);
  EXPECT_EQ(disk.descriptor.value_76, 0);
  EXPECT_EQ(disk.descriptor.name, u"C");

  const auto& partition = *info.items.Get<PartitionItem>(3);
  EXPECT_EQ(partition.ranges[PartitionItem::kChunkIndex], (ImageRange{0, 8}));
  EXPECT_EQ(partition.ranges[PartitionItem::kKeptFiles], (ImageRange{12, 2}));
  EXPECT_EQ(partition.info.kind, FileSystemKind::kFat16);
  EXPECT_EQ(partition.info.file_system_sectors, 0x4fffu);
  EXPECT_EQ(partition.info.feature_flags, PartitionInfo::kFat12);
  EXPECT_THAT(partition.info.fat.needed_clusters, ElementsAre(7, 0, 0, 0, 0, 0, 0, 0x109));
  // The list has this position relative to the start of the partition: 63 + 6.
  EXPECT_EQ(partition.info.boot_record_positions[0], 69u);
  EXPECT_EQ(partition.info.analysis_flags, PartitionInfo::kLostClusters);
  EXPECT_EQ(partition.info.error.Code(), resizer_errors::kCorruptArchive.code);
  EXPECT_EQ(partition.info.label, u"A\u00e9");
  EXPECT_TRUE(partition.info.valid);
  EXPECT_EQ(partition.descriptor.source_item, 2u);
  // A stored 0 has to differ from a value without a record, which reads as 0x7f.
  EXPECT_EQ(partition.descriptor.values_61[0], 0);
  EXPECT_EQ(partition.descriptor.values_61[1], 0x7f);

  const auto& file = *info.items.Get<ExtraFileItem>(4);
  EXPECT_EQ(file.descriptor.name, u"\u0431");
  EXPECT_EQ(file.descriptor.size, 0x1234u);
}

// The writer starts behind the same 16 bytes of data, so the offsets come out equal too, and a
// record that the reader dropped would show up as a difference in the bytes.
TEST(ImageListTest, WritesTheSameBytes) {
  const ImageStreamInfo info = ReadImage(WholeImage());
  MemoryFile file(FromHex(kData));
  ImageFileWriter writer(file);
  writer.BeginAppend(file);
  WriteImageList(writer, info);
  EXPECT_THAT(file.bytes(), testing::ElementsAreArray(WholeImage()));
}

// An archive that tells when it was made.
class DatedFile : public MemoryFile {
 public:
  using MemoryFile::MemoryFile;
  // The 5,000 given here arrives as a time of 5 in the point in time, so the archive counts in
  // thousandths. Other requests go to the base class.
  void control(control_request& request) override {
    if (auto* time = request.As<ArchiveTimeRequest>()) {
      time->time = 5'000;
      time->identity = 0x1122334455667788;
    } else {
      MemoryFile::control(request);
    }
  }
};

Identifier FromHexIdentifier(std::string_view text) {
  const Bytes bytes = FromHex(text);
  // Starts as zeros. `text` may have at most as many bytes as an identifier, for the copy does not
  // check.
  Identifier identifier{};
  std::ranges::copy(bytes, identifier.begin());
  return identifier;
}

// The list has nothing but a disk. The reader puts a point in time in front of it, hence two
// items, and takes its time from what the archive tells. A plain stream tells nothing, so the time
// is 0.
TEST(ImageListTest, GivesOlderImagesTheirPointsInTime) {
  MemoryFile plain(ImageOf(kDisk));
  DatedFile dated(ImageOf(kDisk));
  ImageStreamInfo info;
  ImageListReader(plain, info);
  ASSERT_EQ(info.items.count(), 2u);
  EXPECT_EQ(info.items.Get<PointInTime>(0)->time, 0u);
  EXPECT_EQ(info.items.Get<PointInTime>(0)->bias, PointInTime::kNoBias);
  EXPECT_EQ(info.items.Get<PointInTime>(0)->identifier,  // the MD5 of 20 zero bytes
            FromHexIdentifier("44 10 18 52 52 08 45 77 05 bf 09 a8 ee 3c 10 93"));

  ImageListReader(dated, info);
  EXPECT_EQ(info.items.Get<PointInTime>(0)->time, 5u);
  EXPECT_EQ(info.items.Get<PointInTime>(0)->identifier,
            FromHexIdentifier("b7 ef b2 ff e4 7c 12 a4 aa de ef 73 53 28 21 85"));
}

TEST(ImageListTest, CompletesPointsInTime) {
  // Neither stores an identifier or a length. The first keeps sizes behind its name.
  constexpr char kFirst[] =
      "19 00 60 00 00 61 00 0a 91 00 00 80 01 08 01 80 01 07 88 00 01 01 d3 00 00 ";
  // Its last record says that it starts at 10. That decides both lengths: the first point in time
  // reaches from 0 to 10, the second from there to the end of the image.
  constexpr char kSecond[] = "12 00 60 00 01 64 61 00 01 91 88 00 01 f1 d3 00 01 0a ";
  const Bytes image = ImageOf(std::string(kFirst) + kSecond);
  DatedFile file(image);
  ImageStreamInfo info;
  ImageListReader(file, info);

  const auto& first = *info.items.Get<PointInTime>(0);
  // Stored as 01, the sign bit without an amount. The second has f1, 2 * 120 + 1, and so -120.
  EXPECT_EQ(first.bias, PointInTime::kNoBias);
  EXPECT_EQ(first.name, u"A");
  // In the record of the first name a zero byte ends the name, and two records follow: 0x8000 with
  // 8 and 0x8001 with 7.
  EXPECT_EQ(first.data_size, 7u);
  EXPECT_EQ(first.cumulative_data_size, 8u);
  EXPECT_EQ(first.length, 10u);  // up to the second

  const auto& second = *info.items.Get<PointInTime>(1);
  EXPECT_EQ(second.bias, -120);
  EXPECT_EQ(second.name, u"");  // the newest has the image's name, and that has none
  EXPECT_EQ(second.type, PointInTime::kLater);
  EXPECT_EQ(second.length, image.size() - 10);
  EXPECT_EQ(second.identifier,
            FromHexIdentifier("a1 7e 61 38 16 95 09 8c ab 88 d9 ae 80 26 f3 ec"));
}

// The end claims that the list is at 17 or at 116 instead of 16. The image has just 16 + 40 + 16 =
// 72 bytes, so the second place is even behind its end. The two items are the disk and the point
// in time put in front of it.
TEST(ImageListTest, FindsAListThatMoved) {
  EXPECT_EQ(ReadImage(ImageOf(kDisk, "", 1)).items.count(), 2u);
  EXPECT_EQ(ReadImage(ImageOf(kDisk, "", 100)).items.count(), 2u);
}

TEST(ImageListTest, RefusesWhatItCannotRead) {
  constexpr uint32_t kCorrupt = resizer_errors::kCorruptArchive.code;
  constexpr uint32_t kNewer = resizer_errors::kNewerArchive.code;
  constexpr char kPaddedGroup[] = "09 00 69 00 00 c6 00 01 ff ";
  constexpr char kUnknownRecord[] = "08 00 69 00 00 6a 00 00 ";
  constexpr char kOptionalRecord[] = "08 00 69 00 00 00 90 00 ";
  struct Case {
    const char* what;
    Bytes image;
    uint32_t code;
  };
  Bytes wrong_magic = WholeImage();
  wrong_magic.back() ^= 1;
  // Content that is well-formed but not understood gives kNewer, such as the unknown id 0x6a,
  // while id 0x9000 may be ignored. An empty stream is no error. The length in "02 00" covers just
  // itself, and the "09 00" of the item that is too long is followed by 3 bytes instead of 7.
  const Case cases[] = {
      {"no image", {}, 0},
      {"five bytes", Bytes(5), kCorrupt},
      {"wrong magic", wrong_magic, kCorrupt},
      {"end without records", FromHex("00 00 00 00 2b 8a e1 94"), kCorrupt},
      {"end longer than the stream", FromHex("ff ff ff ff 2b 8a e1 94"), kCorrupt},
      {"padding in the last item", ImageOf(kPaddedGroup), 0},
      {"padding elsewhere", ImageOf(std::string(kPaddedGroup) + kGroup), kNewer},
      {"unknown record", ImageOf(kUnknownRecord), kNewer},
      {"unknown record that may be ignored", ImageOf(kOptionalRecord), 0},
      {"item without records", ImageOf("02 00 "), kCorrupt},
      {"item longer than the list", ImageOf("09 00 69 00 00 "), kCorrupt},
      {"two names", ImageOf(kGroup, "61 00 01 91 cb 00 01 41 "), kNewer},
      {"block size 8", ImageOf(kGroup, "03 00 01 08 "), kCorrupt},
      {"disk without sectors", ImageOf("09 00 48 00 00 4a 00 01 3f "), kNewer},
  };
  for (const Case& test : cases) EXPECT_EQ(ReadError(test.image), test.code) << test.what;
}

TEST(ImageListTest, RefusesItemsThatDoNotFit) {
  ImageStreamInfo info = ReadImage(WholeImage());
  auto& partition = *info.items.Get<PartitionItem>(3);
  partition.descriptor.scheme = PartitionScheme::kDynamicDisk;
  partition.descriptor.extents.entries.resize(1);
  // An item's length has two bytes, so 65,535 is the limit. 4,000 extents of 8 + 8 + 4 bytes make
  // 80,000, and values of all ones have no zero bytes to drop. The writer has to notice this
  // before the first byte goes out.
  partition.descriptor.extents.entries[0].extents.resize(4'000, {~0ull, ~0ull, ~0u});
  MemoryFile file;
  ImageFileWriter writer(file);
  EXPECT_EQ(CodeOf([&] { WriteImageList(writer, info); }), kInternalError);
  EXPECT_TRUE(file.bytes().empty());
}

// Writes an image sixteen times under one key made for a password, with names that grow by a
// character from file to file. The key and the protection info must exist before the first list is
// written.
class ProtectedImageTest : public testing::Test {
 protected:
  ProtectedImageTest() {
    EncryptionParameters parameters;
    parameters.method = 1;
    parameters.recipients = {{{}, {u'p', u'w'}}};
    info = ReadImage(WholeImage());
    EXPECT_FALSE(CreateProtectionHeader(parameters, key, info.protection_info));
    // A second item moves the list's end, so that its padding is put to the test.
    for (int size = 0; size < 16; ++size) {
      info.name.push_back(u'n');
      info.items.Get<ExtraFileItem>(4)->descriptor.name.push_back(u'n');
      files.push_back(std::make_unique<MemoryFile>(FromHex(kData)));
      ImageFileWriter writer(*files.back());
      writer.SetEncryption(key);
      writer.BeginAppend(*files.back());
      WriteImageList(writer, info);
    }
  }

  // Has the longest names after construction, so it can be compared with the earlier files just in
  // what the passes leave alone.
  ImageStreamInfo info;
  EncryptionKeyBlob key;
  std::vector<std::unique_ptr<MemoryFile>> files;
};

TEST_F(ProtectedImageTest, OpensWithItsKey) {
  for (const auto& file : files) {
    ImageStreamInfo read;
    ImageListReader reader(*file, read);
    EXPECT_TRUE(reader.IsEncrypted());
    // The items stay closed without the key, while the newest point in time can already be read:
    // identifier, type and time.
    EXPECT_EQ(read.items.count(), 0u);
    EXPECT_EQ(read.newest.identifier, info.items.Get<PointInTime>(0)->identifier);
    EXPECT_EQ(read.newest.type, PointInTime::kFirst);
    EXPECT_EQ(read.newest.time, 1'000'000'000u);

    // Failed attempts must leave the reader as it was, since the right key is then tried on the
    // same one. For a wrong key of the right length the test accepts whatever error results.
    EncryptionKeyBlob short_key = key;
    short_key.pop_back();
    EXPECT_EQ(CodeOf([&] { reader.OpenWithKey(short_key); }),
              resizer_errors::kEncryptionFailed.code);
    EncryptionKeyBlob wrong_key = key;
    wrong_key.back() ^= 1;
    EXPECT_NE(CodeOf([&] { reader.OpenWithKey(wrong_key); }), 0u);
    EXPECT_TRUE(reader.IsEncrypted());

    reader.OpenWithKey(key);
    EXPECT_FALSE(reader.IsEncrypted());
    EXPECT_EQ(read.items.count(), 5u);
  }
}

TEST(ImageListTest, RestoresPasswordChecksThatEndInZeros) {
  // Both records mean 0, 1, 2, 3, 4, 5 and 15 zeros, 21 bytes in all. The zeros at the end are not
  // stored, and record 0x62 lacks the leading 0 as well.
  const char* records[] = {"c9 00 06 00 01 02 03 04 05 ", "62 00 05 01 02 03 04 05 "};
  for (const char* record : records) {
    MemoryFile file(ImageOf(kGroup, record));
    ImageStreamInfo info;
    ImageListReader reader(file, info);
    Bytes expected(21);
    std::iota(expected.begin(), expected.begin() + 6, uint8_t{0});
    EXPECT_EQ(reader.protection_info(), expected);
  }
}

TEST(ImageListTest, SurvivesDamage) {
  const Bytes whole = WholeImage();
  int opened = 0;
  const auto open = [&](const Bytes& image) {
    const uint32_t code = ReadError(image);
    // A damaged image may open or be refused with an error whose upper 16 bits are 7. An error of
    // another kind fails the test.
    EXPECT_TRUE(code == 0 || code >> 16 == 7) << std::hex << code;
    if (code == 0) ++opened;
  };
  for (size_t i = 0; i < whole.size(); ++i) {
    open({whole.begin(), whole.begin() + i});
    open({whole.begin() + i, whole.end()});
    for (const uint8_t value : {0x00, 0x01, 0x7f, 0x80, 0xfe, 0xff, whole[i] ^ 1, whole[i] ^ 4}) {
      Bytes damaged = whole;
      damaged[i] = value;
      open(damaged);
    }
  }
  // Position 0 alone gives two images that open, the empty one and the whole one.
  EXPECT_GT(opened, 0);
}

}  // namespace
}  // namespace resizer
