/*
 * Checks what the analysis of a FAT volume reports and how the other operations cope with damage,
 * on images that mkfs.fat and mtools make and fsck.fat judges. A test opens the image as a
 * RecordingDisk, spoils sectors through that disk where it needs damage, and hands a freshly
 * placed PartitionInfo to the operation, which fills it in or throws a Common::Error. Image and
 * disk show the same bytes, so the outside tools see what an operation wrote. The last test spoils
 * bytes at random from a fixed seed and looks for writes out of bounds.
 */
#include <gtest/gtest.h>

#include <functional>
#include <map>
#include <random>

#include "fs_formats/fat/boot_sector.h"
#include "fs_formats/fat/table_entry.h"
#include "fs_processors/errors.h"
#include "fs_processors/partition_operation.h"
#include "tests/fs_processors/fat/fat_image.h"

namespace resizer {
namespace {

using fixtures::RecordingDisk;

constexpr uint64_t kMiB = 1 << 20;

TEST(FatAnalysis, AgreesWithOthers) {
  for (const auto& [format, size] : std::map<const char*, uint64_t>{{"-F 12 -s 2", 3 * kMiB},
                                                                    {"-F 16 -s 1", 7 * kMiB},
                                                                    {"-F 16 -s 8 -f 1", 36 * kMiB},
                                                                    {"-F 32 -s 1", 36 * kMiB}}) {
    SCOPED_TRACE(format);
    FatImage image(size);
    image.Make(format);
    image.Fill();
    RecordingDisk disk(image.path());
    PartitionInfo info = Place(disk);
    AnalyzePartition(info);
    image.ExpectSound();
    // The root directory is in directory_count, but fsck.fat leaves it out of its number of files,
    // hence one less.
    const uint64_t entries = info.file_count + info.directory_count - 1;
    // This has to match the summary of fsck.fat to the letter, with used clusters before the slash
    // and all clusters behind it. The output still comes from ExpectSound, so no other command may
    // run before it is searched.
    const std::string counts = std::to_string(entries) + " files, " +
                               std::to_string(info.block_count - info.free_blocks) + "/" +
                               std::to_string(info.block_count) + " clusters";
    EXPECT_NE(image.output().find(counts), std::string::npos) << counts << "\n" << image.output();
    EXPECT_EQ(info.analysis_flags, 0u);
    ASSERT_TRUE(
        image.Run("rm -rf out; mkdir out; mcopy -s -n -i $img '::/*' out &&"
                  "find out -type f -exec cat {} + | wc -c"))
        << image.output();
    // Each file was extracted once, so wc gives the sum of the file lengths, not of the clusters
    // they fill. It ends its number with a newline.
    EXPECT_EQ(std::to_string(info.total_file_bytes) + "\n", image.output());
  }
}

// A file system of 512-byte clusters with `sub/file`, 3 clusters long, and its parts by name.
struct SmallVolume {
  // Cluster 2 goes to the folder and clusters 3, 4 and 5 to the file, since 1500 bytes need three
  // clusters of 512. The tests use these numbers directly, so other commands or sizes here change
  // what their damage means.
  SmallVolume() : image(2 * kMiB) {
    image.Make("-F 12 -s 1 -f 1");
    EXPECT_TRUE(
        image.Run("head -c 1500 /dev/zero > file; mmd -i $img ::/sub;"
                  "mcopy -i $img file ::/sub/"));
    disk.emplace(image.path());
    // The kind kFat16 covers tables of 12-bit entries too, which is why it is passed for a volume
    // made with -F 12.
    layout = fat::ParseBootSector(FileSystemKind::kFat16, disk->Read(0, 1))->layout;
  }

  // Works on the first sector of the table, which is enough for the small numbers used here. The
  // sector is read first because two neighbouring 12-bit entries share a byte. There is one copy
  // of the table, so nothing else has to be kept equal.
  void SetEntry(uint32_t number, uint32_t value) {
    std::vector<uint8_t> table = disk->Read(layout.FatStart(0), 1);
    fat::StoreEntry(table.data(), number, 12, value);
    disk->Write(layout.FatStart(0), table);
  }
  // The first data sector is cluster 2, the folder `sub`. Its entries . and .. come first, so the
  // file has the third one, at byte 64.
  void ChangeEntryOfFile(const std::function<void(uint8_t*)>& change) {
    std::vector<uint8_t> folder = disk->Read(layout.DataStart(), 1);
    change(&folder[2 * fat::kEntrySize]);
    disk->Write(layout.DataStart(), folder);
  }

  FatImage image;
  // Empty until the constructor has made the file system, because the disk is opened on the
  // finished image.
  std::optional<RecordingDisk> disk;
  fat::Layout layout;
};

// The chain becomes 3, 4, 5, 6 although the size asks for three clusters, and cluster 9 is in use
// without an owner. Both lose nothing when dropped, so the analysis sets a flag instead of
// throwing.
TEST(FatAnalysis, RepairsInMemoryWhatItCan) {
  SmallVolume volume;
  volume.SetEntry(5, 6);  // the chain goes on behind the file's end
  volume.SetEntry(6, 0xfff);
  volume.SetEntry(9, 0xfff);  // belongs to nothing
  volume.SetEntry(10, 0xff7);
  PartitionInfo info = Place(*volume.disk);
  AnalyzePartition(info);
  EXPECT_EQ(info.analysis_flags, PartitionInfo::kNeedsRepair);
  EXPECT_EQ(info.bad_blocks, 1u);
  EXPECT_EQ(info.total_file_bytes, 1500u);

  FatImage copy(2 * kMiB);
  RecordingDisk target(copy.path());
  PartitionInfo made = Place(target);
  // The source is placed anew, so the copy gets none of the figures found above except the kind
  // and has to cope with the damage itself.
  CopyPartition(made, Place(*volume.disk), {.kind = info.kind});
  copy.ExpectSound();
  // One cluster for the folder and three for the file: the surplus cluster 6, the ownerless 9 and
  // the bad 10 of the source take up nothing in the copy.
  EXPECT_EQ(made.block_count - made.free_blocks, 4u);
}

TEST(FatAnalysis, TellsWhatItCannotRepair) {
  struct Case {
    const char* name;
    std::function<void(SmallVolume&)> damage;
    uint32_t error;
  };
  using fat::entry::kAttributes, fat::entry::kClusterLow, fat::entry::kSize;
  // Turns a change to the 32 bytes of the file's entry into damage to a volume, so that both sorts
  // of cases fit one table.
  const auto entry = [](std::function<void(uint8_t*)> change) {
    return [change](SmallVolume& volume) { volume.ChangeEntryOfFile(change); };
  };
  const Case cases[] = {
      {"chain too short", [](auto& volume) { volume.SetEntry(4, 0xfff); }, 0x7000f},
      {"chain into nothing", [](auto& volume) { volume.SetEntry(4, 0); }, 0x7000b},
      {"chain back to its start", [](auto& volume) { volume.SetEntry(4, 3); }, 0x7000b},
      {"file in its folder", entry([](uint8_t* file) { kClusterLow.Set(file, 2); }), 0x7000b},
      {"folder that is its own parent", entry([](uint8_t* file) {
         kAttributes.Set(file, fat::kDirectory);
         kSize.Set(file, 0);
         // Cluster 2 is `sub` itself, so following this entry would lead down into the same folder
         // without end.
         kClusterLow.Set(file, 2);
       }),
       0x7000b},
      {"folder with a size", entry([](uint8_t* file) { kAttributes.Set(file, fat::kDirectory); }),
       0x7000e},
      {"folder without a beginning", entry([](uint8_t* file) {
         // The first cluster stays 3, which holds zeros from the file, so the folder has clusters
         // but lacks the entries . and .. at its start.
         kAttributes.Set(file, fat::kDirectory);
         kSize.Set(file, 0);
       }),
       0x7000e},
      {"behind the end", entry([](uint8_t* file) { kClusterLow.Set(file, 0xff00); }), 0x7000e},
  };
  for (const Case& each : cases) {
    SCOPED_TRACE(each.name);
    SmallVolume volume;
    each.damage(volume);
    PartitionInfo info = Place(*volume.disk);
    // Stays 0 if nothing is thrown, which matches no case and so fails the test.
    uint32_t error = 0;
    try {
      AnalyzePartition(info);
    } catch (const Common::Error& thrown) {
      error = thrown.Code();
    }
    EXPECT_EQ(error, each.error);
  }
}

TEST(FatAnalysis, RootDirectoryWithinItselfIsRefused) {
  FatImage image(40 * kMiB);
  image.Make("-F 32 -s 1");
  ASSERT_TRUE(image.Run("mmd -i $img ::/sub"));
  RecordingDisk disk(image.path());
  PartitionInfo info = Record(disk);
  // The first root entry is that of `sub`. Cluster 2 is where the root starts, and 0 is how a ..
  // entry names the root, so both lead back to it.
  for (const uint16_t cluster : {0, 2}) {
    std::vector<uint8_t> root = disk.Read(GetFatDataStart(info), 1);
    fat::entry::kClusterLow.Set(root.data(), cluster);
    disk.Write(GetFatDataStart(info), root);
    PartitionInfo place = Place(disk);
    EXPECT_THROW(AnalyzePartition(place), CorruptFAT);
  }
}

TEST(FatAnalysis, SetsTheLabel) {
  for (const char* format : {"-F 16 -s 2", "-F 32 -s 1 -n OLD"}) {
    SCOPED_TRACE(format);
    FatImage image(36 * kMiB);
    image.Make(format);
    image.Fill();
    const std::string list = image.List();
    RecordingDisk disk(image.path());
    PartitionInfo info = Place(disk);
    // The map sorts its keys, so the empty label comes first, then the one with the leading space,
    // then NEW. On the second format this removes OLD before a label is created again. The same
    // info serves all three rounds.
    for (const auto& [wanted, label] : std::map<std::u16string, std::u16string>{
             {u"NEW", u"NEW"}, {u" a.b?\u65e5", u"a_b__"}, {u"", u""}}) {
      ResizeParameters parameters;
      parameters.set_label = true;
      parameters.label = wanted;
      SetVolumeLabel(info, parameters);
      EXPECT_EQ(info.label, label);
      image.ExpectSound();
      EXPECT_TRUE(image.Run("mlabel -s -i $img ::"));
      EXPECT_EQ(image.output().find("has no label") != std::string::npos, label.empty());
      EXPECT_EQ(image.List(), list);
    }
  }
}

// Whatever is damaged: an error or a result, and no write outside the partition.
TEST(FatAnalysis, DamagedVolumesEndInAnErrorOrStayInBounds) {
  std::mt19937 random(5);
  constexpr uint64_t kSectors = 5000;
  constexpr int kRounds = 40;
  for (const auto& [format, kind] :
       std::map<const char*, FileSystemKind>{{"-F 12 -s 2", FileSystemKind::kFat16},
                                             {"-F 16 -s 1", FileSystemKind::kFat16},
                                             {"-F 16 -s 1 -f 1", FileSystemKind::kFat32}}) {
    SCOPED_TRACE(format);
    FatImage image(kSectors * 512);
    image.Make(format);
    ASSERT_TRUE(image.Run(
        "mmd -i $img ::/sub ::/sub/two; for i in 1 2 3 4 5; do head -c ${i}000 /dev/urandom > f$i;"
        "done; mcopy -i $img f1 f2 f3 ::/sub/two; mcopy -i $img f4 f5 ::/"));
    RecordingDisk original(image.path()), disk(kSectors);
    // 5000 sectors give far fewer clusters than FAT32 normally requires, so the last format needs
    // allow_small_fat32.
    ResizeParameters parameters{.kind = kind, .cluster_size = 1, .allow_small_fat32 = true};
    PartitionInfo first = Place(disk);
    CopyPartition(first, Place(original), parameters);
    const std::vector<uint8_t> sound = disk.Read(0, kSectors);
    const PartitionInfo info = Record(disk);
    const uint64_t data = GetFatDataStart(info);
    // Random bytes all over the volume would mostly hit file contents. These ranges are the start
    // of the boot sector, of the table, of the root directory area and of the clusters.
    const struct {
      uint64_t from, length;  // bytes
    } structures[] = {{0, 64},
                      {info.fat.reserved_sectors * 512, 40},
                      {(data - info.fat.root_directory_sectors) * 512, 200},
                      {data * 512, 1500}};
    RecordingDisk target(2 * kSectors);
    uint32_t copied = 0;
    for (int round = 0; round < kRounds; ++round) {
      std::vector<uint8_t> damaged = sound;
      for (uint32_t flips = 1 + random() % 4; flips > 0; --flips) {
        const auto& structure = structures[random() % std::size(structures)];
        damaged[structure.from + random() % structure.length] = random();
      }
      disk.Write(0, damaged);
      PartitionInfo place = Place(disk);
      place.kind = info.kind;
      Bitmap kept(200);
      for (int i = 0; i < 100; ++i) kept.Set(random() % 200);
      // Only Common::Error counts as a proper refusal; anything else that is thrown escapes and
      // fails the test.
      const auto attempt = [](auto operation) {
        try {
          operation();
          return true;
        } catch (const Common::Error&) {
          return false;
        }
      };
      parameters.cluster_size = 1u << random() % 4;
      copied += attempt([&] {
        PartitionInfo made = Place(target);
        CopyPartition(made, place, parameters);
      });
      attempt([&] { FixupPartitionWithExclusions(place, ForMount(info.kind), kept); });
      // The fixup may have written to the disk, so the same damage is put back before the volume
      // is copied onto itself.
      disk.Write(0, damaged);
      attempt([&] {
        PartitionInfo made = place;
        CopyPartition(made, place, parameters);
      });
    }
    // At least 5 of the 40 rounds must get through the copy, or the test would pass on early
    // refusals alone.
    EXPECT_GT(copied, kRounds / 10u);
    EXPECT_TRUE(disk.WroteOnlyWithin({{0, kSectors}}));
  }
}

}  // namespace
}  // namespace resizer
