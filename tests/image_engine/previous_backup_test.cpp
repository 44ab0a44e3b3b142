// A backup that adds a point in time to an image with earlier ones.
#include "image_engine/previous/previous_backup.h"

#include <gtest/gtest.h>

#include "fs_processors/errors.h"
#include "image_engine/consolidation/known_chunks.h"
#include "image_engine/list/image_end.h"
#include "image_engine/streams/chunk_notes.h"
#include "tests/fixtures/code_of.h"
#include "tests/image_engine/image_maker.h"

namespace resizer {
namespace {

using namespace image_maker;
using fixtures::CodeOf;

// Two sectors to a block and eight blocks to a chunk make chunks of 16 sectors, or 8 KiB, so the
// partitions below have 20 chunks.
const ChunkGeometry kGeometry{512, 2, 8, 0};
constexpr uint64_t kSectors = 16 * 20;

// Partitions of one place and size are items 1, 3 and 5. The last item is the new point in time.
struct Image : ImageMaker {
  // No point is added before the first partition, because ImageMaker has already put item 0 into
  // the list. Each partition gets another seed, so that the digests of one backup are not found by
  // way of another.
  Image() {
    for (uint32_t i = 0; i < 3; ++i) {
      if (i > 0) AddPoint();
      const Bytes sectors = MakeSectors(512 * kSectors, i + 1);
      PartitionItem& partition = AddSequential(kGeometry, sectors);
      partition.info.sector_count = kSectors;
      AddDigests(*this, partition, kGeometry, sectors);
    }
    AddPoint();
    blocks.SetBlockSize(kBlockSize);
  }

  void AddPoint() {
    PointInTime point;
    point.type = PointInTime::kLater;
    info.items.AppendItem(ImageItem(point));
  }
  const PartitionItem& partition(uint32_t item) { return *info.items.Get<PartitionItem>(item); }

  // How many of a partition's chunks are known.
  size_t CountKnown(uint32_t item) {
    // Known chunks are kept in tables by geometry and compression. Asking with another pair would
    // look into a different table.
    ChunkHashTable& table = GetTable(target.known_chunks, kGeometry, compression::kFast);
    size_t known = 0;
    for (const Md5::Digest& digest : Digests(item)) known += table.Lookup(digest).has_value();
    return known;
  }
  std::vector<Md5::Digest> Digests(uint32_t item) {
    // An MD5 digest has 16 bytes, so the length of the range gives their number.
    const uint64_t size = partition(item).ranges[PartitionItem::kChunkDigests].length;
    return ReadChunkDigests(file, partition(item), size / 16);
  }

  BlockStorage blocks{file};
  // Item 6 is the point that the constructor adds last, behind three points with a partition each.
  NewPointInTime target{.image = file, .blocks = blocks, .items = info.items, .first_item = 6};
};

TEST(PreviousBackupTest, TakesOverTheLatestBackupOfAPartition) {
  Image image;
  PartitionItem same = image.partition(5);
  PartitionItem other = same;
  // Of the same size but at another place on the disk, so no earlier backup may be taken for it.
  other.info.start_sector = 1;
  const PartitionItem* partitions[] = {&same, &other};
  LoadPreviousChunkMaps(image.target, partitions, true, nullptr);
  // Without further deduplication only the latest backup, item 5, supplies known chunks.
  EXPECT_EQ(image.CountKnown(5), image.Digests(5).size());
  EXPECT_EQ(image.CountKnown(1), 0u);

  // The last argument is the number of sectors per block. The earlier backup has 2, so 2 finds it
  // and 4 does not, as blocks of another size cannot be compared one by one.
  const PreviousBackup previous = SelectPreviousBackup(image.target, same, 2);
  ASSERT_TRUE(previous.chunks);
  // The result points into the target's own map, so it is valid only as long as that entry stays.
  EXPECT_EQ(previous.chunks, &image.target.chunk_maps.at(5));
  EXPECT_EQ(previous.geometry.blocks_per_chunk(), 8u);
  EXPECT_FALSE(SelectPreviousBackup(image.target, same, 4).chunks);
  EXPECT_FALSE(SelectPreviousBackup(image.target, other, 2).chunks);
}

TEST(PreviousBackupTest, KnowsTheDataOfEarlierPoints) {
  const std::tuple<Deduplication, bool, bool> cases[] = {
      // whether the first and the second point's chunks are known
      {Deduplication::kLastPoints, false, false},
      {Deduplication::kFirstAndLastPoints, true, true},
      {Deduplication::kAllPoints, true, true},
  };
  // Whatever the mode, all chunks of the latest backup are known. The modes differ in what they
  // add from the two points before it.
  for (const auto& [deduplication, first, second] : cases) {
    Image image;
    image.target.deduplication = deduplication;
    const PartitionItem* partitions[] = {&image.partition(5)};
    LoadPreviousChunkMaps(image.target, partitions, true, nullptr);
    EXPECT_EQ(image.CountKnown(1) > 0, first);
    EXPECT_EQ(image.CountKnown(3) > 0, second);
    EXPECT_EQ(image.CountKnown(5), image.Digests(5).size());
  }
}

TEST(PreviousBackupTest, RemembersVeryMuchDataInAFilter) {
  // The two counts lie on either side of the limit: 149,796 hashes stay out of the filter, and one
  // more makes it come into use.
  for (const uint64_t hashes : {149'796, 149'797}) {
    Image image;
    Bytes& bytes = image.file.bytes();
    // The range begins at the present end of the file, so it must be set before the resize below
    // adds the 16 * hashes bytes that it covers.
    image.info.items.Get<PartitionItem>(1)->ranges[PartitionItem::kChunkDigests] = {bytes.size(),
                                                                                    16 * hashes};
    bytes.resize(bytes.size() + 16 * hashes, 0x55);
    // The second point is left without digests, so that the count is governed by the first one.
    image.info.items.Get<PartitionItem>(3)->ranges[PartitionItem::kChunkDigests] = {};
    image.target.deduplication = Deduplication::kAllPoints;
    const PartitionItem* partitions[] = {&image.partition(5)};
    LoadPreviousChunkMaps(image.target, partitions, true, nullptr);
    Md5::Digest digest;
    // All added bytes are 0x55, so this one digest equals every hash in the long range.
    digest.fill(0x55);
    EXPECT_EQ(image.target.known_hashes.MayHold(digest), hashes == 149'797);
  }
}

// The types of an image's points, and which of them a new one can build on.
TEST(PreviousBackupTest, ChoosesThePointsToBuildOn) {
  struct Case {
    std::vector<uint32_t> types;
    uint32_t type;
    // Numbers of points, while base is an item. A point and its partition take two items, so point
    // 4 is item 8.
    std::vector<uint32_t> chosen;
    std::optional<uint32_t> base;  // its item
  };
  // In the fourth case the new point has type 2. The search goes from point 4, of type 2, to point
  // 3, of type 1, and from there straight to point 0, passing over points 1 and 2. A new point of
  // type 0 builds on nothing.
  const Case cases[] = {
      {{0, 2, 2}, 0, {}, std::nullopt},
      {{0, 2, 2}, 2, {0, 1, 2}, 4},
      {{0, 1, 1}, 1, {0}, 0},
      {{0, 1, 2, 1, 2}, 2, {0, 3, 4}, 8},
      {{0, 2, 4, 2, 4, 2}, 2, {0, 1, 4, 5}, 10},
      {{0, 2, 4, 2}, 4, {0, 1}, 2},
  };
  for (const Case& each : cases) {
    ImageList items;
    const auto add_point = [&](uint32_t type) {
      PointInTime point;
      point.type = type;
      items.AppendItem(ImageItem(point));
    };
    for (const uint32_t type : each.types) {
      add_point(type);
      PartitionItem partition;
      // The ranges have to be non-empty, but nothing is read from them, as this test has a list
      // and no file.
      partition.ranges[PartitionItem::kChunkIndex] = {items.count(), 1};
      partition.ranges[PartitionItem::kChunkDigests] = {0, 16};
      items.AppendItem(ImageItem(partition));
    }
    // Taken before the new point is added, so it is that point's own item number and the end of
    // the earlier items.
    const uint32_t end = items.count();
    add_point(each.type);
    std::vector<uint32_t> chosen;
    for (const PreviousPartition& partition :
         CollectPreviousPartitions(items, end, each.type, Deduplication::kOff)) {
      // Partitions have odd item numbers, and the division drops the rest: item 7 belongs to point
      // 3.
      chosen.push_back(partition.item / 2);
    }
    EXPECT_EQ(chosen, each.chosen);
    EXPECT_EQ(FindBasePointInTime(items, 0, end), each.base);
  }
}

TEST(PreviousBackupTest, CutsAPartitionIntoNotTooManyChunks) {
  PartitionItem partition;
  partition.info.sector_size = 512;
  partition.info.sector_count = uint64_t{1} << 36;
  // 2^36 sectors are 2^45 bytes. Chunks of 128 blocks with 4 KiB each have 2^19 bytes, twice the
  // 256 KiB asked for, which leaves 2^26 chunks.
  const ChunkGeometry large = ChooseChunkGeometry(partition, 8, 256 << 10);
  EXPECT_EQ(large.blocks_per_chunk(), 128u);
  EXPECT_EQ(large.sector_offset(), 0u);
  // 2^54 bytes in chunks of 2^28 are 2^26 chunks again, so chunks grow with the partition while
  // their number stays the same.
  partition.info.sector_count = uint64_t{1} << 45;
  EXPECT_EQ(ChooseChunkGeometry(partition, 8, 256 << 10).chunk_bytes(), 1u << 28);

  partition.info.sector_count = 100000;
  partition.info.kind = FileSystemKind::kFat32;
  // The data area begins behind 32 + 2 * 100 = 232 sectors. The grid is moved by 512 - 232 = 280
  // sectors, so that a chunk of 256 KiB, or 512 sectors, begins exactly there.
  partition.info.fat = {.reserved_sectors = 32, .sectors_per_fat = 100, .fat_count = 2};
  EXPECT_EQ(ChooseChunkGeometry(partition, 8, 256 << 10).sector_offset(), 512u - 232);
}

TEST(PreviousBackupTest, BeginsBehindTheImage) {
  Image image;
  const auto content = std::make_shared<fixtures::MemoryContent>();
  // Each call opens the same content through a new file, so a second journal sees what the first
  // one has stored.
  const auto open_journal = [&] {
    return OpenJournal(std::make_unique<fixtures::MemoryFile>(
                           std::make_shared<fixtures::DiskState>(), content, u"", true, true),
                       image.file);
  };
  image.info.protection_info = {9, 8, 7};
  image.target.journal = open_journal();
  image.target.deduplication = Deduplication::kAllPoints;
  StartPointInTime(image.target, image.info, image.writer, image.file);
  const uint64_t end = image.file.bytes().size();
  EXPECT_EQ(image.writer.position(), end);
  // Read through a journal opened afresh, which shows that the position was stored and not just
  // remembered.
  EXPECT_EQ(open_journal()->GetEndPosition(0), end);
  ImageStreamInfo found;  // an interrupted backup leaves an image that needs its key
  // No list has been written yet, so its length is zero, but the protection info can already be
  // found.
  EXPECT_EQ(ReadImageEnd(image.file, found).list.length, 0u);
  EXPECT_EQ(found.protection_info, image.info.protection_info);
  EXPECT_EQ(image.file.points.size(), 1u);

  // A second start on the same image adds nothing to the file, and without deduplication the
  // journal is given up.
  image.target.deduplication = Deduplication::kOff;
  StartPointInTime(image.target, image.info, image.writer, image.file);
  EXPECT_EQ(image.file.bytes().size(), end);
  EXPECT_FALSE(image.target.journal);
}

TEST(BloomFilterTest, TakesFourDigitsOfTheDigest) {
  // A filter without a size takes additions without effect and holds nothing.
  BloomFilter none;
  none.Add({});
  EXPECT_FALSE(none.MayHold({}));
  BloomFilter filter(256);
  // Only the last four bytes count, and their order does not: 1, 2, 3, 4 also matches 4, 3, 2, 1
  // behind other bytes. A 5 that was never added is enough for a no.
  filter.Add({9, 9, 9, 9, 9, 9, 9, 9, 9, 9, 9, 9, 1, 2, 3, 4});
  EXPECT_TRUE(filter.MayHold({0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 4, 3, 2, 1}));
  EXPECT_FALSE(filter.MayHold({9, 9, 9, 9, 9, 9, 9, 9, 9, 9, 9, 9, 1, 2, 3, 5}));
}

TEST(HashListTest, GroupsEndWhereTheListDoes) {
  // Three groups, each led by a byte with one bit set per hash: 0x81 with two hashes, 0 with none
  // and 0x10 with one. That makes 3 * 16 = 48 bytes of hashes.
  Bytes bytes(1 + 32 + 1 + 1 + 16);
  bytes[0] = 0x81;
  bytes[34] = 0x10;
  fixtures::MemoryFile file(bytes);
  const HashList list = ReadHashList(file, {0, bytes.size()});
  EXPECT_EQ(list.groups, 3u);
  EXPECT_EQ(list.hash_bytes(), 48u);
  // One byte less cuts the last hash short, and the list is refused instead of being read in part.
  EXPECT_EQ(CodeOf([&] {
              ReadHashList(file, {0, bytes.size() - 1});
            }),
            resizer_errors::kCorruptArchive.code);
}

}  // namespace
}  // namespace resizer
