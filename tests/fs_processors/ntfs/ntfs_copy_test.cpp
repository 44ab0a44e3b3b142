#include <gtest/gtest.h>

#include "fs_processors/errors.h"
#include "tests/fs_processors/ntfs/ntfs_image.h"

namespace resizer {
namespace {

using fixtures::RecordingDisk;

ResizeParameters WithClusters(uint32_t bytes) {
  ResizeParameters parameters;
  parameters.kind = FileSystemKind::kNtfs;
  parameters.cluster_size = bytes / 512;
  return parameters;
}

TEST(NtfsAnalysis, AcceptsVolumesOfEveryShape) {
  for (const uint32_t cluster : {512, 4096, 65536}) {
    SCOPED_TRACE(cluster);
    const auto image = NtfsImage::Filled(cluster);
    RecordingDisk disk(image->path());
    PartitionInfo info = Place(disk);
    AnalyzePartition(info);
    EXPECT_EQ(info.analysis_flags, 0u);
    EXPECT_EQ(info.file_count, 209u);
    EXPECT_TRUE(disk.writes().empty());
  }
}

// Whether the folder says that packed/text is compressed.
bool NamesCompressedFile(RecordingDisk& disk) {
  struct Finder : FileFilter {
    Verdict Filter(BackupFileInfo& entry) override {
      constexpr uint32_t kCompressed = 0x800;
      if (entry.GetEntryPath() == u"/packed/text") found = entry.attributes() & kCompressed;
      return Verdict::kKeep;
    }
    bool found = false;
  } finder;
  FilterFiles(Place(disk), finder, 0);
  return finder.found;
}

void Copy(NtfsImage& from, NtfsImage& to, uint32_t cluster) {
  RecordingDisk source(from.path());
  RecordingDisk target(to.path());
  PartitionInfo copy = Place(target);
  CopyPartition(copy, Place(source), WithClusters(cluster));
  EXPECT_TRUE(source.writes().empty());
  const uint32_t old_cluster = Record(source).block_size * 512;
  EXPECT_EQ(NamesCompressedFile(target), old_cluster == cluster && NamesCompressedFile(source));
}

// A volume of 4 KiB clusters as a record describes it.
PartitionInfo RecordOf(uint64_t used_clusters) {
  PartitionInfo info;
  info.kind = FileSystemKind::kNtfs;
  info.valid = true;
  info.sector_size = 512;
  info.block_size = 8;
  info.block_count = 2'000'000;
  info.sector_count = info.file_system_sectors = 16'000'001;
  info.record_size = 1024;
  info.record_count = 100'000;
  info.boot_area_sectors = 16;
  // Each larger cluster holds a little less.
  for (unsigned k = 0; k < 8; ++k) info.ntfs.needed_clusters[k] = (used_clusters >> k) + 1000 * k;
  return info;
}

TEST(NtfsTarget, IsCalculatedFromARecord) {
  PartitionInfo target;
  target.sector_size = 512;
  target.sector_count = 16'000'001;
  ResizeParameters parameters = WithClusters(0);
  parameters.smallest_size = true;
  CalculateTargetParameters(target, RecordOf(1'000'000), parameters);
  EXPECT_EQ(target.block_count, 1'000'547u);
  EXPECT_EQ(target.sector_count, 8'004'377u);
  EXPECT_EQ(target.free_blocks, 0u);

  // A log file of half a hundredth of the volume, but at least 2 and at most 64 MiB.
  for (const auto& [gib, mib] : {std::pair{1, 7}, {10, 53}, {100, 64}}) {
    target = {};
    target.sector_size = 512;
    target.sector_count = uint64_t{2} * 1024 * 1024 * gib;
    CalculateTargetParameters(target, RecordOf(1000), WithClusters(0));
    EXPECT_EQ(target.journal_blocks * 4096 >> 20, mib);
  }

  target.sector_count = 8'004'376;
  EXPECT_THROW(CalculateTargetParameters(target, RecordOf(1'000'000), WithClusters(0)),
               ResizeImpossible);
  PartitionInfo odd = RecordOf(1000);
  odd.block_count = uint64_t{1} << 63;
  EXPECT_THROW(CalculateTargetParameters(target, odd, WithClusters(0)), Common::Error);
  odd.block_size = 1;
  odd.sector_count = odd.file_system_sectors = odd.block_count = ~uint64_t{0};
  EXPECT_THROW(CalculateTargetParameters(target, odd, WithClusters(0)), LimitOf32Bit);
  odd = RecordOf(1000);
  odd.analysis_flags = PartitionInfo::kUnsupportedCompression;
  EXPECT_THROW(CalculateTargetParameters(target, odd, WithClusters(8192)), ResizeImpossible);
}

// To another drive and back.
TEST(NtfsCopy, KeepsEveryFile) {
  for (const auto& [from, to] : std::initializer_list<std::pair<uint32_t, uint32_t>>{
           {4096, 512}, {512, 16384}, {4096, 65536}, {65536, 65536}}) {
    SCOPED_TRACE(testing::Message() << from << " to " << to);
    const auto source = NtfsImage::Filled(from);
    const std::string files = source->List();
    NtfsImage target(NtfsImage::kSize * 2);
    Copy(*source, target, to);
    EXPECT_EQ(target.FindFaults(), "");
    EXPECT_EQ(target.List(), files);
    NtfsImage back(NtfsImage::kSize * 2);
    Copy(target, back, from);
    EXPECT_EQ(back.FindFaults(), "");
    EXPECT_EQ(back.List(), files);
  }
}

// Other systems read as many file records at once as a cluster holds. A new volume has fewer than a
// large cluster.
TEST(NtfsCopy, FillsAClusterWithFileRecords) {
  for (const uint32_t cluster : {32768, 65536}) {
    SCOPED_TRACE(cluster);
    NtfsImage source(NtfsImage::kSize);
    ASSERT_EQ(source.Run("mkntfs -F -Q -q -c 4096 $img"), "");
    NtfsImage target(NtfsImage::kSize);
    Copy(source, target, cluster);
    {
      RecordingDisk disk(source.path());
      PartitionInfo place = Place(disk);
      CopyPartition(place, Place(disk), WithClusters(cluster));
    }
    for (NtfsImage* image : {&source, &target}) {
      EXPECT_EQ(image->FindFaults(), "");
      RecordingDisk disk(image->path());
      PartitionInfo found = Place(disk);
      AnalyzePartition(found);
      EXPECT_EQ(found.record_count, cluster / 1024);
      EXPECT_EQ(image->Run("seq 3000 >new && ntfscp -f $img new /new && ntfscat -f $img /new | "
                           "cmp - new"),
                "");
      EXPECT_EQ(image->FindFaults(), "");
    }
  }
}

// Other systems read compressed files only when their parts have 16 clusters: they stay compressed
// in clusters of the same size, and are expanded in others. The room for that is counted before.
TEST(NtfsCopy, ExpandsCompressedFilesForOtherClusters) {
  NtfsImage source(NtfsImage::kSize);
  ASSERT_EQ(
      source.Run("mkntfs -F -Q -q -c 4096 $img && " + NtfsImage::Script() + " pack $img 12000000"),
      "");
  ASSERT_EQ(source.Run("ntfscat -f $img packed/text | sha256sum"), "");
  const std::string text = source.output();
  const std::string is_compressed =
      "ntfsinfo -f -F packed/text $img | grep -q 'Attribute flags:.*0x0001'";
  for (const uint32_t cluster : {512, 4096, 8192, 65536}) {
    SCOPED_TRACE(cluster);
    NtfsImage target(2 * NtfsImage::kSize);
    RecordingDisk from(source.path());
    RecordingDisk to(target.path());
    ResizeParameters parameters = WithClusters(cluster);
    parameters.smallest_size = true;
    PartitionInfo copy = Place(to);
    PartitionInfo known = Place(from);  // as an archive has it: without the room for expanded files
    AnalyzePartition(known);
    known.ntfs.expansion_clusters = 0;
    CopyPartition(copy, known, parameters);
    EXPECT_EQ(NamesCompressedFile(to), cluster == 4096);
    EXPECT_EQ(copy.sector_count * 512 > 14'000'000, cluster != 4096);
    ASSERT_EQ(target.Run("truncate -s " + std::to_string(copy.sector_count * 512) + " $img"), "");
    EXPECT_EQ(target.FindFaults(), "");
    EXPECT_EQ(target.Run("ntfscat -f $img packed/text | sha256sum"), "");
    EXPECT_EQ(target.output(), text);
    EXPECT_EQ(target.Run(is_compressed).empty(), cluster == 4096);
    // In one piece, so that it needs no further file records: there may be too few.
    EXPECT_EQ(target.Run("ntfsinfo -f -F packed/text $img | grep -q ATTRIBUTE_LIST").empty(),
              cluster == 4096);

    NtfsImage small(10 << 20);
    RecordingDisk too_small(small.path());
    PartitionInfo refused = Place(too_small);
    if (cluster == 4096) {
      CopyPartition(refused, Place(from), WithClusters(cluster));
    } else {
      EXPECT_THROW(CopyPartition(refused, Place(from), WithClusters(cluster)), ResizeImpossible);
      EXPECT_TRUE(too_small.writes().empty());
    }
  }
}

// The file records lie in so many places that the list of these takes several of them: before a
// copy, or only after one to smaller clusters, whose numbers are larger.
TEST(NtfsCopy, FindsScatteredFileRecords) {
  struct Case {
    uint64_t size;
    const char* shape;
    bool has_list;
    std::vector<uint32_t> clusters;
  };
  const std::string find_list = "ntfsinfo -f -i 0 $img | grep -q ATTRIBUTE_LIST";
  for (const Case& each :
       {Case{32 << 20, "1200 16", false, {512}}, Case{64 << 20, "3500 16", true, {512, 8192}}}) {
    NtfsImage source(each.size);
    ASSERT_EQ(source.Run("mkntfs -F -Q -q -c 4096 $img && " + NtfsImage::Script() +
                         " scatter $img " + each.shape),
              "");
    ASSERT_EQ(source.Run(find_list).empty(), each.has_list);
    const std::string files = source.List();
    for (const uint32_t cluster : each.clusters) {
      SCOPED_TRACE(testing::Message() << each.shape << ", " << cluster);
      NtfsImage target(each.size + (16 << 20));
      Copy(source, target, cluster);
      EXPECT_EQ(target.Run(find_list).empty(), cluster <= 4096);
      EXPECT_EQ(target.FindFaults(), "");
      EXPECT_EQ(target.List(), files);
    }
  }
}

// Onto itself: the old and the new place overlap.
TEST(NtfsCopy, MovesWithinADrive) {
  constexpr uint64_t kMib = 2048;  // sectors
  constexpr uint64_t kStart = 10 * kMib;
  constexpr uint64_t kSize = NtfsImage::kSize / 512;
  struct Case {
    const char* name;
    uint64_t start;
    uint64_t size;
    uint32_t cluster;
  };
  const Case cases[] = {
      {"grow", kStart, kSize + 10 * kMib, 4096},
      {"shrink", kStart, kSize - 7 * kMib, 4096},
      {"down by three sectors", kStart - 3, kSize, 4096},
      {"smaller clusters", kStart, kSize, 512},
      {"larger clusters, up", kStart + 5 * kMib, kSize + 5 * kMib, 16384},
  };
  const auto source = NtfsImage::Filled(4096);
  const std::string files = source->List();
  const fixtures::RecordingDisk contents(source->path());
  for (const Case& each : cases) {
    SCOPED_TRACE(each.name);
    RecordingDisk disk(40 * kMib);
    disk.Write(kStart, contents.Read(0, kSize));
    PartitionInfo from = Place(disk);
    from.start_sector = kStart;
    from.sector_count = kSize;
    PartitionInfo to = Place(disk);
    to.start_sector = each.start;
    to.sector_count = each.size;
    CopyPartition(to, from, WithClusters(each.cluster));
    EXPECT_GE(to.start_sector, each.start);
    EXPECT_LE(to.start_sector + to.sector_count, each.start + each.size);
    EXPECT_TRUE(disk.WroteOnlyWithin({{each.start, each.size}}));

    NtfsImage target(to.sector_count * 512);
    {
      RecordingDisk target_disk(target.path());
      target_disk.Write(0, disk.Read(to.start_sector, to.sector_count));
    }
    EXPECT_EQ(target.FindFaults(), "");
    EXPECT_EQ(target.List(), files);
  }
}

// A stream from the volume's end goes into many gaps, so that its file needs another record. The
// file's main data stays where it is, and takes several already. In the smaller volume only gaps
// are left for the log file, which must not need another record: everything has to move.
TEST(NtfsCopy, ShrinksIntoGaps) {
  NtfsImage full(24 << 20);
  ASSERT_EQ(full.Run("mkntfs -F -Q -q -c 4096 $img && " + NtfsImage::Script() +
                     " weave $img && truncate -s 30M $img && ntfsresize -ff -s 30M $img && "
                     "seq 700000 | head -c 4000000 >stream && "
                     "ntfscp -f -N stream $img stream woven"),
            "");
  const std::string files = full.List("stream");
  for (const uint64_t mib : {25, 24}) {
    SCOPED_TRACE(mib);
    NtfsImage image(mib << 20);
    ASSERT_EQ(image.Run("cp '" + full.path() + "' $img"), "");
    RecordingDisk disk(image.path());
    PartitionInfo target = Place(disk);
    target.sector_count = mib << 11;
    CopyPartition(target, Place(disk), WithClusters(4096));
    ASSERT_EQ(image.Run("truncate -s " + std::to_string(mib) + "M $img"), "");
    EXPECT_EQ(image.FindFaults(), "");
    EXPECT_EQ(image.List("stream"), files);
  }
}

// Larger clusters begin where the most data can stay on its sectors.
TEST(NtfsCopy, FindsTheBestStartForLargerClusters) {
  NtfsImage source(NtfsImage::kSize);
  ASSERT_EQ(source.Run("mkntfs -F -Q -q -p 0 -H 16 -S 63 -s 512 -c 4096 $img &&"
                       "head -c 4096 /dev/zero >small && seq 1500000 | head -c 10000000 >large &&"
                       "ntfscp -f $img small /small && ntfscp -f $img large /large"),
            "");
  const std::string files = source.List();
  constexpr uint64_t kMib = 2048;  // sectors
  constexpr uint64_t kStart = 10 * kMib;
  RecordingDisk disk(40 * kMib);
  disk.Write(kStart, RecordingDisk(source.path()).Read(0, NtfsImage::kSize / 512));
  PartitionInfo from = Place(disk);
  from.start_sector = kStart;
  from.sector_count = NtfsImage::kSize / 512;
  PartitionInfo to = from;
  to.sector_count += 2 * kMib;
  CopyPartition(to, from, WithClusters(16384));
  // Most of the file began one small cluster behind a place for a large one.
  EXPECT_EQ(to.start_sector, kStart + 8);
  uint64_t written = 0;
  for (const fixtures::SectorRange& range : disk.writes()) written += range.count;
  EXPECT_LT(written, 6 * kMib);

  NtfsImage target(to.sector_count * 512);
  RecordingDisk(target.path()).Write(0, disk.Read(to.start_sector, to.sector_count));
  EXPECT_EQ(target.FindFaults(), "");
  EXPECT_EQ(target.List(), files);
}

// Half a move leaves neither volume, and the caller learns that; before the first write, nothing is
// lost.
TEST(NtfsCopy, TellsWhetherAMoveBegan) {
  const auto image = NtfsImage::Filled(4096);
  RecordingDisk disk(image->path());
  PartitionInfo to = Place(disk);
  to.sector_count /= 2;
  for (const uint64_t failing : {0, 7}) {
    disk.Fail(Fdisk::IoOperation::kWrite, failing);
    bool modified = false;
    PartitionInfo target = to;
    EXPECT_THROW(CopyPartition(target, Place(disk), WithClusters(4096), kAllFiles, &modified),
                 WriteError);
    EXPECT_EQ(modified, failing > 0);
    EXPECT_TRUE(modified || image->FindFaults().empty());
  }
}

TEST(NtfsFormat, MakesVolumesThatOthersUse) {
  struct Case {
    uint64_t size;
    uint32_t cluster;
    uint32_t records;
  };
  for (const Case& each : {Case{10 << 20, 0, 0}, Case{20 << 20, 4096, 0}, Case{300 << 20, 0, 5000},
                           Case{20 << 20, 65536, 0}}) {
    SCOPED_TRACE(testing::Message() << each.size << ", " << each.cluster);
    NtfsImage image(each.size);
    {
      RecordingDisk disk(image.path());
      PartitionInfo info = Place(disk);
      ResizeParameters parameters = WithClusters(each.cluster);
      parameters.mft_records = each.records;
      parameters.set_label = true;
      parameters.label = u"new volume";
      FormatPartition(info, parameters);
      PartitionInfo found = Place(disk);
      AnalyzePartition(found);
      EXPECT_EQ(found.label, u"new volume");
      EXPECT_EQ(found.free_blocks, info.free_blocks);
      EXPECT_EQ(found.block_count, info.block_count);
      EXPECT_EQ(found.analysis_flags, 0u);
      EXPECT_EQ(found.ntfs.needed_clusters[0], info.ntfs.needed_clusters[0]);
    }
    EXPECT_EQ(image.FindFaults(), "");
    EXPECT_EQ(image.List(), "\n");
    EXPECT_EQ(
        image.Run("echo hello >hello && ntfscp -f $img hello /hello && ntfscat -f $img /hello"),
        "");
    EXPECT_EQ(image.output(), "hello\n");
    EXPECT_EQ(image.FindFaults(), "");
  }
}

}  // namespace
}  // namespace resizer
