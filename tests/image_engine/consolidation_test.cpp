// A chain of backups that becomes a shorter one.
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <random>

#include "encryption/create_protection.h"
#include "fs_processors/errors.h"
#include "image_engine/streams/chunk_maps.h"
#include "tests/image_engine/image_maker.h"

namespace resizer {
namespace {

using namespace image_maker;

constexpr uint32_t kSector = 512;

// One full backup and later ones that store what has changed: a partition each, item 1, 3, 5, ...
// The last one was mounted and written to.
struct Chain : ImageMaker {
  // Writes a segment for each point: the chunks that changed, then an index of all 20 chunks. The
  // image has a point in time as item 0 from the start, so only later points append one. Point p
  // is item 2p, its partition is item 2p + 1.
  explicit Chain(const EncryptionKeyBlob* encryption_key = nullptr) : ImageMaker(encryption_key) {
    std::mt19937 random(3);
    Bytes sectors = MakeSectors(kSector * kSectors, 4);
    std::vector<ChunkEntry> chunks(kSectors / 16);
    for (uint32_t point = 0; point < kPoints; ++point) {
      if (point > 0) {
        PointInTime item;
        item.type = PointInTime::kLater;
        // Taken before anything is appended, so this is where the data of the new point begins.
        item.start_offset = file.bytes().size();
        item.name = u"point " + std::u16string(1, u'0' + point);
        info.items.AppendItem(ImageItem(item));
      }
      writer.BeginAppend(file);
      writer.OpenSegment();
      for (uint64_t chunk = 0; chunk < chunks.size(); ++chunk) {
        // About three of four chunks stay as they are at a later point. Their entries go on
        // leading to records of earlier points, and that is what makes the points depend on each
        // other.
        if (point > 0 && random() % 4 != 0) continue;
        const auto data = std::span(sectors).subspan(chunk * kSector * 16, kSector * 16);
        // The span refers to the sectors themselves, so the changes add up from point to point.
        // 900 bytes stay within the first block of 1024.
        for (size_t i = 0; point > 0 && i < 900; ++i) data[i] = static_cast<uint8_t>(random());
        const Bytes record = fixtures::MakeChunkRecord(geometry, compression::kFast, data);
        // The position has to be read before Write moves it. The same goes for the range of the
        // index below.
        chunks[chunk] = {writer.position(), static_cast<uint32_t>(record.size())};
        writer.Write(record, DataClass::kChunks);
      }
      // The fast encoder writes zlib streams, so the map can name kZlib for the reader.
      const Bytes index = StoreChunkMap(
          SequentialChunkMap{geometry, compression::kZlib, /*deduplicated=*/false, chunks});
      const ImageRange range{writer.position(), index.size()};
      writer.Write(index, DataClass::kMetadata);
      writer.CloseSegment();
      // The partition that this one builds on: point 3 has item 7 and names item 5. The first has
      // none, which is 0.
      AddPartition(range, geometry, sectors).descriptor.source_item = point > 0 ? 2 * point - 1 : 0;
      states.push_back(sectors);
    }
  }

  static constexpr uint32_t kPoints = 5;
  static constexpr uint64_t kSectors = 16 * 20;
  const ChunkGeometry geometry{kSector, 2, 8, 0};
  // What a reader has to find at each point: whole copies, not just the changes.
  std::vector<Bytes> states;
};

// Reads all sectors in one call. If the partition does not open, the result is empty and the
// caller's comparison fails as well. The buffer counts in kSector, so partitions with other
// sectors are not for this function.
Bytes ReadPartition(BackupImageReader& image, uint32_t item) {
  std::unique_ptr<VirtualPartitionImage> disk;
  EXPECT_FALSE(image.OpenPartitionDisk(item, disk));
  if (!disk) return {};
  Bytes sectors(SectorCount(*disk) * kSector);
  Common::Error status;
  disk->Io(status, IoOperation::kRead, 0, sectors.data(), SectorCount(*disk));
  EXPECT_FALSE(status);
  return sectors;
}

// Keeps the file, the writer and the list of items from call to call, so a second Clone continues
// the image of the first. The writer is constructed from the file, which therefore has to be
// declared before it.
struct Target {
  Common::Error Clone(BackupImageReader& image, std::vector<uint32_t> points,
                      const CloneOptions& options = {}, uint64_t quota = INT64_MAX) {
    return image.ClonePits({.writer = writer, .output = file, .info = info, .size_quota = quota},
                           points, options);
  }

  Archive file;
  ImageFileWriter writer{file};
  ImageStreamInfo info;
};

TEST(Consolidation, KeepsEachChosenPointWhole) {
  Chain chain;
  const Bytes original = chain.Finish();
  const auto image = OpenImage(original);
  // All points, the last alone, a choice out of order with a duplicate, and the first alone. From
  // 6, 2, 6 two points have to come: 2, then 6.
  for (const std::vector<uint32_t>& points :
       std::vector<std::vector<uint32_t>>{{0, 2, 4, 6, 8}, {8}, {6, 2, 6}, {0}}) {
    Target target;
    ASSERT_FALSE(target.Clone(*image, points));
    // Chunks that several points share must not be written once for each of them.
    EXPECT_LE(target.file.bytes().size(), original.size() + original.size() / 100);
    const auto copy = OpenImage(target.file.bytes());
    EXPECT_FALSE(copy->CheckArchive({}));
    const std::set<uint32_t> chosen(points.begin(), points.end());
    ASSERT_EQ(copy->GetItemCount(), 2 * chosen.size());
    uint32_t item = 0;
    for (const uint32_t point : chosen) {
      // The oldest chosen point becomes the first one, even if it was a later one before. Items
      // are numbered anew: of 2 and 6, partition 1 holds states[1], and partition 3 holds
      // states[3] and names partition 1 as its source.
      EXPECT_EQ(copy->GetPitType(item), item == 0 ? PointInTime::kFirst : PointInTime::kLater);
      EXPECT_TRUE(ReadPartition(*copy, item + 1) == chain.states[point / 2]) << point;
      PartitionInfo info;
      PartitionDescriptor descriptor;
      copy->GetPartition(item + 1, info, descriptor);
      EXPECT_EQ(descriptor.source_item, item == 0 ? 0 : item - 1);
      item += 2;
    }
  }
}

// As a mounter leaves one that it added and nobody opened.
TEST(Consolidation, TakesPartitionsWithoutData) {
  PartitionInfo info;
  info.sector_size = kSector;
  info.sector_count = info.file_system_sectors = 100;
  auto file = std::make_unique<Archive>();
  // The mounter takes over the file. This reference reads what Commit has written, so the mounter
  // has to live until then.
  Archive& stored = *file;
  std::unique_ptr<BackupImageMounter> mounter;
  ASSERT_FALSE(CreateBackupImageMounter(std::move(file), mounter));
  ASSERT_FALSE(mounter->AddPartitionItem(info, {}));
  ASSERT_FALSE(mounter->Commit());

  Target target;
  ASSERT_FALSE(target.Clone(*OpenImage(stored.bytes()), {0}));
  const auto copy = OpenImage(target.file.bytes());
  ASSERT_EQ(copy->GetItemCount(), 2u);
  PartitionInfo copied;
  PartitionDescriptor descriptor;
  ASSERT_FALSE(copy->GetPartition(1, copied, descriptor));
  EXPECT_EQ(copied.sector_count, 100u);
}

TEST(Consolidation, WritesIntoProtectedImagesAndFromThem) {
  EncryptionKeyBlob key;
  Bytes protection_info;
  EncryptionParameters parameters;
  parameters.method = 1;
  parameters.recipients = {{{}, {u'p', u'w'}}};
  ASSERT_FALSE(CreateProtectionHeader(parameters, key, protection_info));
  Chain chain(&key);
  // The info and the key come from the same call and belong together. It has to be in place before
  // Finish completes the image.
  chain.info.protection_info = protection_info;
  const auto image = OpenImage(chain.Finish());
  ASSERT_FALSE(image->OpenWithKey(key));

  Target target;
  // Set before the first Clone, since that already writes chunks.
  target.writer.SetEncryption(key);
  target.info.protection_info = protection_info;
  ASSERT_FALSE(target.Clone(*image, {2}));
  // Items 2 and 3 are added behind 0 and 1, so partition 3 has to show point 8, which is
  // states[4].
  ASSERT_FALSE(target.Clone(*image, {8}));  // the image grows
  const auto copy = OpenImage(target.file.bytes());
  ASSERT_FALSE(copy->OpenWithKey(key));
  EXPECT_TRUE(ReadPartition(*copy, 1) == chain.states[1]);
  EXPECT_TRUE(ReadPartition(*copy, 3) == chain.states[4]);
  EXPECT_FALSE(copy->CheckArchive({}));
}

TEST(Consolidation, WritesNothingThatTheImageHasAlready) {
  const ChunkGeometry geometry(kSector, 2, 8, 0);
  Bytes sectors = MakeSectors(kSector * 16 * 20, 11);
  ImageMaker maker;
  AddDigests(maker, maker.AddSequential(geometry, sectors), geometry, sectors);
  const auto first = OpenImage(maker.Finish());
  // Byte 5000 lies in the first chunk of 8192 bytes, so 19 of 20 chunks are the same in both
  // images.
  sectors[5000] ^= 1;
  ImageMaker other;
  AddDigests(other, other.AddSequential(geometry, sectors), geometry, sectors);
  const auto second = OpenImage(other.Finish());

  Target target;
  ASSERT_FALSE(target.Clone(*first, {0}));
  const uint64_t size = target.file.bytes().size();
  // The target's own file is passed as the stored image, too, so equal chunks in it can be
  // referred to instead of written again. The limit of an eighth leaves room for the one changed
  // chunk and the metadata.
  ASSERT_FALSE(second->ClonePits(
      {.writer = target.writer, .output = target.file, .info = target.info, .stored = &target.file},
      std::array{0u}, {}));
  EXPECT_LT(target.file.bytes().size(), size + size / 8);
  const auto copy = OpenImage(target.file.bytes());
  PartitionInfo info;
  PartitionDescriptor descriptor;
  EXPECT_FALSE(copy->GetPartition(3, info, descriptor));
  EXPECT_EQ(descriptor.source_item, 1u);
  ASSERT_EQ(target.file.points.size(), 2u);
  EXPECT_EQ(target.file.points[1].second, target.file.points[0].first);
  EXPECT_TRUE(ReadPartition(*copy, 3) == sectors);
  // Takes the change back: the first point still has to show the sectors as they were before.
  sectors[5000] ^= 1;
  EXPECT_TRUE(ReadPartition(*copy, 1) == sectors);
  EXPECT_FALSE(copy->CheckArchive({}));
}

// Chunks that came a second time lie with the first ones, also when nothing else tells that their
// partitions have to do with each other.
TEST(Consolidation, LetsNoPointGoThatAnotherReadsFrom) {
  const ChunkGeometry geometry(kSector, 2, 8, 0);
  const Bytes sectors = MakeSectors(kSector * 16 * 20, 11);
  Target target;
  // The same sectors, but the second partition begins elsewhere on its disk. So it gets no source
  // item, and the shared chunks are all that ties the two points together.
  for (const uint64_t start : {0, 1000}) {
    ImageMaker maker;
    PartitionItem& partition = maker.AddSequential(geometry, sectors);
    partition.info.start_sector = start;
    partition.info.sector_count = partition.info.file_system_sectors;
    AddDigests(maker, partition, geometry, sectors);
    const auto image = OpenImage(maker.Finish());
    ASSERT_FALSE(image->ClonePits({.writer = target.writer,
                                   .output = target.file,
                                   .info = target.info,
                                   .stored = start == 0 ? nullptr : &target.file},
                                  std::array{0u}, {}));
  }
  ASSERT_EQ(target.info.items.Get<PartitionItem>(3)->descriptor.source_item, 0u);
  std::unique_ptr<BackupImageMounter> mounter;
  ASSERT_FALSE(CreateBackupImageMounter(std::make_unique<Archive>(target.file.bytes()), mounter));
  // Point 2 reads chunks from the data of point 0, so 0 has to stay until 2 is gone. The refusal
  // must leave the image usable, as the same call succeeds afterwards.
  EXPECT_EQ(mounter->DeletePit(0).Code(), kInternalError);
  EXPECT_FALSE(mounter->DeletePit(2));
  EXPECT_FALSE(mounter->DeletePit(0));
}

// The result of Begin tells whether the chunks are to be transformed, that of the other two
// whether they have changed anything. The data keeps its size here, so the header can stay.
struct Inverter : ChunkTransformer {
  bool Begin(uint32_t block_size, bool) override { return block_size == 2 * kSector; }
  bool TransformChunk(std::vector<uint8_t>& data, uint64_t, bool) override {
    for (uint8_t& byte : data) byte ^= 0xff;
    return true;
  }
  bool TransformHeader(std::vector<uint8_t>&) override { return false; }
};

TEST(Consolidation, ChangesChunksOnTheWay) {
  ImageMaker maker;
  // 100 sectors are six chunks of 16 and a rest of 4, so a chunk that is not full is inverted,
  // too: 0x55 becomes 0xaa.
  const Bytes sectors(kSector * 100, 0x55);
  maker.AddSequential({kSector, 2, 8, 0}, sectors);
  maker.AddRandomAccess({kSector, 2, 8, 0}, sectors);
  const auto image = OpenImage(maker.Finish());
  Inverter inverter;
  Target target;
  ASSERT_FALSE(target.Clone(*image, {0}, {.transformer = &inverter}));
  const auto copy = OpenImage(target.file.bytes());
  EXPECT_TRUE(ReadPartition(*copy, 1) == Bytes(sectors.size(), 0xaa));
  EXPECT_TRUE(ReadPartition(*copy, 2) == Bytes(sectors.size(), 0xaa));
}

// Of each block only the first sector stays.
struct Thinner : ChunkTransformer {
  bool Begin(uint32_t block_size, bool has_references) override {
    EXPECT_FALSE(has_references);
    begun.push_back(block_size);
    // The extra file comes with a block size of 1 and is left as it is.
    return block_size != 1;
  }
  bool TransformChunk(Bytes& data, uint64_t size, bool) override {
    EXPECT_EQ(data.size(), size);
    // Sectors 0, 2 and 4 go to places 0, 1 and 2. Going upward, a sector is read before its own
    // place is overwritten.
    for (size_t sector = 0; 2 * sector * kSector < size; ++sector) {
      std::copy_n(data.begin() + 2 * sector * kSector, kSector, data.begin() + sector * kSector);
    }
    data.resize(size / 2);
    return true;
  }
  bool TransformHeader(Bytes& records) override {
    StoreReader header(records);
    const ChunkGeometry geometry = ReadChunkGeometry(header);
    StoreWriter changed;
    // A block now has one sector instead of two. Blocks per chunk and the number of entries stay,
    // so a chunk covers half as many sectors.
    WriteChunkGeometry({kSector, 1, geometry.blocks_per_chunk(), 0}, changed);
    changed.AddNumber(index_records::kEntryCount,
                      header.ReadNumber<uint64_t>(index_records::kEntryCount).value());
    // Fails if the header has a record that was not read above.
    header.CheckAllRead();  // no mark of references
    records = changed.Sort();
    return true;
  }

  std::vector<uint32_t> begun;
};

// The references are resolved first. The image that comes out needs no resolver.
TEST(Consolidation, ChangesTheSizeOfChunksAndTheirHeader) {
  struct Resolver : DeduplicationResolver {
    void Resolve(std::span<uint8_t> data, uint64_t size, bool) override {
      for (uint8_t& byte : data.first(size)) byte ^= 0xff;
    }
  } resolver;
  ImageMaker maker;
  const Bytes sectors = MakeSectors(kSector * 96, 7);
  PartitionItem& partition = maker.AddSequential({kSector, 2, 8, 0}, sectors);
  // A reference into the partition's item: assigning to it below makes the image use the marked
  // index instead of the first one.
  ImageRange& range = partition.ranges[PartitionItem::kChunkIndex];
  ChunkIndex index = ReadChunkIndex(maker.file, range);
  SequentialChunkMap map = LoadSequentialChunkMap(index, 96);
  map.deduplicated = true;
  const Bytes marked = StoreChunkMap(map);
  maker.writer.OpenSegment();
  range = {maker.writer.position(), marked.size()};
  maker.writer.Write(marked, DataClass::kMetadata);
  ExtraFileItem file;
  StoreWriter header;
  header.AddNumber(index_records::kChunkSize, uint32_t{1000});
  file.descriptor = {u"file", 5};
  file.chunk_index = StoreChunks(maker.writer, header, {fixtures::Compress(1, Bytes(5, 'x'))});
  maker.info.items.AppendItem(ImageItem(file));
  const auto image = OpenImage(maker.Finish());
  image->SetDeduplicationResolver(&resolver);

  Thinner thinner;
  Target target;
  ASSERT_FALSE(target.Clone(*image, {0}, {.transformer = &thinner}));
  EXPECT_THAT(thinner.begun, testing::ElementsAre(2 * kSector, 2 * kSector, 1));
  const auto copy = OpenImage(target.file.bytes());
  EXPECT_FALSE(copy->CheckArchive({}));
  const Bytes read = ReadPartition(*copy, 1);
  ASSERT_EQ(read.size(), sectors.size());
  for (size_t i = 0; i < sectors.size() / 2; ++i) {
    // Sector s of the copy was sector 2s, so byte 519 comes from byte 1031. The resolver has
    // inverted it, but a block of zeros is not stored, passes through nobody's hands and reads as
    // 0, not as 0xff.
    const size_t from = i / kSector * 2 * kSector + i % kSector;
    const bool is_stored = std::ranges::any_of(
        std::span(sectors).subspan(i / kSector * 2 * kSector, 2 * kSector), std::identity());
    ASSERT_EQ(read[i], is_stored ? sectors[from] ^ 0xff : 0) << i;
  }
}

TEST(Consolidation, LeavesNoHalfImage) {
  Chain chain;
  const Bytes original = chain.Finish();
  const auto image = OpenImage(original);
  Target whole;
  ASSERT_FALSE(whole.Clone(*image, {4, 8}));
  const uint64_t size = whole.file.bytes().size();
  std::set<uint32_t> kept;
  // Lets the disk run full at up to 40 places, spread evenly over the whole image.
  for (uint64_t budget = 0; budget < size; budget += 1 + size / 40) {
    SCOPED_TRACE(budget);
    Target target;
    target.file.disk().budget = budget;
    EXPECT_EQ(target.Clone(*image, {4, 8}).Code(), resizer_errors::kDiskFull.code);
    kept.insert(target.info.items.count());
    // Either nothing has reached the disk and the list of items is empty, or what has reached it
    // opens as a sound image with the first chosen point.
    if (target.file.flushed().empty()) {
      EXPECT_EQ(target.info.items.count(), 0u);
      continue;
    }
    const auto copy = OpenImage(target.file.flushed());
    EXPECT_EQ(copy->GetItemCount(), target.info.items.count());
    EXPECT_TRUE(ReadPartition(*copy, 1) == chain.states[2]);
    EXPECT_FALSE(copy->CheckArchive({}));
  }
  EXPECT_THAT(kept, testing::ElementsAre(0, 2));  // nothing, or the first point in time
  Target small, cancelled;
  // A quota that is too small must not leave a single byte behind, unlike a disk that runs full on
  // the way.
  EXPECT_EQ(small.Clone(*image, {4, 8}, {}, size / 2).Code(), resizer_errors::kQuotaOverflow.code);
  EXPECT_TRUE(small.file.bytes().empty());
  CancelFlag cancel = true;
  EXPECT_EQ(cancelled.Clone(*image, {4}, {.control = {.cancel = &cancel}}).Code(),
            resizer_errors::kCanceled.code);
  // No points at all, or an item that is a partition and not a point, are mistakes of the caller.
  EXPECT_EQ(small.Clone(*image, {}).Code(), kInternalError);
  EXPECT_EQ(small.Clone(*image, {1}).Code(), kInternalError);
}

}  // namespace
}  // namespace resizer
