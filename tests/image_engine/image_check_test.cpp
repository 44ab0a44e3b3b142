// The check of an image: what it finds, and what nobody can tell.
#include <gtest/gtest.h>

#include <bit>
#include <map>

#include "fs_processors/errors.h"
#include "image_engine/check/chunk_checker.h"
#include "tests/image_engine/image_maker.h"

namespace resizer {
namespace {

using namespace image_maker;

constexpr uint32_t kSector = 512;

// A few bits can be changed without changing the data that comes out: no damage then. Which blocks
// a chunk has is only known to be wrong when their number is, or when the image has digests.
TEST(ImageCheck, FindsWhateverChangesAChunk) {
  // Seven blocks of one sector: the record begins with a byte that has a bit for each block and
  // one to spare. The sector of zeros is not stored, the sector of ones is, so both kinds occur.
  const ChunkGeometry geometry(kSector, 1, 7, 0);
  Bytes sectors = MakeSectors(geometry.chunk_bytes(), 8);
  std::fill_n(sectors.begin() + 2 * kSector, kSector, uint8_t{0});
  std::fill_n(sectors.begin(), kSector, uint8_t{1});
  for (const uint32_t compression : {compression::kFast, compression::kStored, 2u, 10u, 11u}) {
    SCOPED_TRACE(compression);
    // The numbers above kZlib differ in how they pack, not in how they are unpacked.
    const uint32_t stored_as = std::min(compression, compression::kZlib);
    ChunkFormat format = FormatOf(SequentialChunkMap{geometry, stored_as, false, {}});
    CheckJob job;
    job.format = &format;
    job.record = fixtures::MakeChunkRecord(geometry, compression, sectors);
    const uint8_t bitmap = job.record[0];
    const auto unpack = [&] {
      Bytes data(geometry.chunk_bytes());
      data.resize(CreateDecompressor(stored_as)->Process(std::span(job.record).subspan(1), data));
      return data;
    };
    const Bytes data = unpack();
    ChunkChecker checker(nullptr);
    const auto finds_nothing = [&] { return !CatchErrors([&] { checker.Process(job); }); };
    EXPECT_TRUE(finds_nothing());
    // The first byte, the bitmap, has its turn further down. Each bit is flipped back, so one at a
    // time is wrong. Unpacking is tried only if the checker finds nothing, as it may throw for
    // damaged data.
    for (size_t bit = 8; bit < 8 * job.record.size(); ++bit) {
      job.record[bit / 8] ^= 1 << bit % 8;
      EXPECT_TRUE(!finds_nothing() || unpack() == data) << bit;
      job.record[bit / 8] ^= 1 << bit % 8;
    }

    const std::pair<ChunkFormat::Digest, Md5::Digest> known[] = {
        {ChunkFormat::Digest::kNone, {}},
        {ChunkFormat::Digest::kOfBitmap, Md5().Update({&bitmap, 1}).Finish()},
        {ChunkFormat::Digest::kOfBitmapAndData, Md5().Update({&bitmap, 1}).Update(data).Finish()}};
    for (const auto& [kind, digest] : known) {
      format.digest = kind;
      job.digest = digest;
      // Without a digest, only the number of blocks can be held against the length of the data:
      // 0b011 and 0b101 both mean two blocks, and the change goes unseen. Either digest settles
      // which blocks they are, and neither cares about the spare bit.
      for (int changed = 0; changed < 256; ++changed) {
        job.record[0] = static_cast<uint8_t>(changed);
        const int blocks = changed & 0x7f;  // a bit is spare
        EXPECT_EQ(finds_nothing(), kind == ChunkFormat::Digest::kNone
                                       ? std::popcount(blocks + 0u) == std::popcount(bitmap)
                                       : blocks == bitmap)
            << changed;
      }
      job.record[0] = bitmap;
    }
  }
}

// All that the image's partitions hold; nothing when one of them cannot be read.
Bytes ReadPartitions(BackupImageReader& image) {
  Bytes all;
  for (uint32_t item = 1; item < image.GetItemCount(); ++item) {
    std::unique_ptr<VirtualPartitionImage> disk;
    // Damage can make the size huge, so more than 1000 sectors count as unreadable before a buffer
    // is allocated.
    if (image.OpenPartitionDisk(item, disk) || SectorCount(*disk) > 1000) return {};
    Bytes sectors(SectorCount(*disk) * disk->GetSectorSize());
    Common::Error status;
    disk->Io(status, IoOperation::kRead, 0, sectors.data(), SectorCount(*disk));
    if (status) return {};
    all.insert(all.end(), sectors.begin(), sectors.end());
  }
  return all;
}

// Two figures are stored once and confirmed by nothing: a partition's size, as long as it takes as
// many chunks, and how far the grid of chunks begins in front of it.
TEST(ImageCheck, FindsWhateverChangesAPartition) {
  ImageMaker maker;
  Bytes sectors(kSector * 24);
  // Each of these sectors is filled with its own number, so data that comes out in the wrong place
  // is noticed.
  for (const size_t sector : {1, 3, 4, 9, 18}) {
    std::fill_n(sectors.begin() + sector * kSector, kSector, static_cast<uint8_t>(sector));
  }
  const ChunkGeometry geometry(kSector, 1, 8, 0);
  AddDigests(maker, maker.AddSequential(geometry, sectors), geometry, sectors);
  const uint64_t blocks = maker.file.size();
  const uint64_t header = maker.AddRandomAccess({kSector, 1, 8, 3}, sectors).ranges[0].offset;
  const uint64_t blocks_end = maker.file.size();
  const Bytes sound = maker.Finish();
  const auto image = OpenImage(sound);
  const Bytes content = ReadPartitions(*image);
  ASSERT_EQ(content.size(), 2 * sectors.size());
  ASSERT_FALSE(image->CheckArchive({}));

  // A record is an id of two bytes, a length and the value. This tells whether a position is the
  // value byte of the given record; the sound bytes are searched, as the damaged ones may no
  // longer match. Below, 24 is the partition's size and 3 the start of the grid.
  const auto is_value_of = [&](size_t position, std::array<uint8_t, 4> record) {
    return position >= 3 && std::equal(record.begin(), record.end(), sound.begin() + position - 3);
  };
  // Whole blocks have a checksum or are spare for the most part: some of their bytes will do.
  const auto is_block = [&](size_t i) {
    return i >= blocks && i < blocks_end && (i < header || i >= header + 40);
  };
  // The step of 7 has no common factor with 8, so i % 8 still goes through all bits within the
  // blocks.
  for (size_t i = 0; i < sound.size(); i += is_block(i) ? 7 : 1) {
    Bytes damaged = sound;
    damaged[i] ^= 1 << i % 8;
    std::unique_ptr<BackupImageReader> reader;
    // Damage that keeps the image from being opened has been found already.
    if (CreateBackupImageReader(std::make_unique<Archive>(std::move(damaged)), reader)) continue;
    if (is_value_of(i, {19, 0, 1, 24}) || is_value_of(i, {5, 0, 1, 3})) continue;
    EXPECT_TRUE(ReadPartitions(*reader) == content || reader->CheckArchive({})) << i;
  }
}

TEST(ImageCheck, ReadsEveryItemThatIsAskedFor) {
  ImageMaker maker;
  const ChunkGeometry geometry(kSector, 1, 8, 0);
  const Bytes sectors = MakeSectors(kSector * 160, 8);
  maker.AddSequential(geometry, sectors);
  maker.AddSequential(geometry, sectors);
  maker.AddRandomAccess(geometry, sectors);
  maker.info.items.AppendItem(ImageItem(PointInTime()));
  maker.info.items.Get<PointInTime>(4)->type = PointInTime::kLater;
  // Item 5 is a copy of item 1 and shares its chunks, so damage there has to show in item 5 and in
  // point 4, which contains it.
  maker.info.items.AppendItem(ImageItem(maker.info.items.Get<PartitionItem>(1)[0]));
  const Bytes image = maker.Finish();
  EXPECT_FALSE(OpenImage(image)->CheckArchive({}));
  EXPECT_EQ(OpenImage(image)->CheckItems(std::array{9u}, {}).Code(), kInternalError);

  uint64_t start = 0;
  for (const uint32_t item : {1u, 2u, 3u}) {
    SCOPED_TRACE(item);
    const uint64_t end =
        maker.info.items.Get<PartitionItem>(item)->ranges[PartitionItem::kChunkIndex].offset;
    Bytes damaged = image;
    // The chunks of items 1 and 2 lie in front of their index, so the middle between the previous
    // index and their own hits one. Item 3 has its blocks behind the header, so the damage goes
    // there.
    damaged[item == 3 ? end + 3 * kBlockSize + 100 : (start + end) / 2] ^= 4;
    start = end;
    const auto reader = OpenImage(damaged);
    // Asking for a point checks its partitions: 1 to 3 for item 0, 5 for item 4. A partition asked
    // for alone must not answer for the damage of another.
    for (const auto& [asked, found] : std::map<uint32_t, bool>{{0, true},
                                                               {1, item == 1},
                                                               {2, item == 2},
                                                               {3, item == 3},
                                                               {4, item == 1},
                                                               {5, item == 1}}) {
      EXPECT_EQ(reader->CheckItems(std::array{asked}, {}).Code(),
                found ? resizer_errors::kCorruptArchive.code : 0u)
          << asked;
    }
  }
}

}  // namespace
}  // namespace resizer
