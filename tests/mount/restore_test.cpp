// Partitions of archives from the independent writer, restored to disks; the system's own tools
// judge what is there afterwards.
#include <gtest/gtest.h>

#include "tests/fixtures/recording_disk.h"
#include "tests/mount/backup.h"
#include "tests/mount/prepared_partition.h"

namespace {

using fixtures::RecordingDisk;

// One file system to test, as shell commands. `make` builds the image `part` with the files of the
// folder `tree`; `judge` checks `out.img` and extracts its files to `out`.
struct Source {
  const char* name;
  const char* make;
  const char* judge;
};

// The test names are built from what this prints, so `name` has to be unique and made of letters
// and digits.
std::ostream& operator<<(std::ostream& out, const Source& source) { return out << source.name; }

// The checkers run in their modes that change nothing, so they judge the restored image and do not
// mend it. The NTFS tools copy single files, hence the loops over names, which must hold no
// spaces. The ext3 case removes lost+found, which `tree` does not have and the later diff would
// report.
const Source kSources[] = {
    {"Fat", "truncate -s 20M part && mkfs.fat -F16 -s2 part && mcopy -s -i part tree ::",
     "fsck.fat -n out.img && mcopy -s -i out.img ::/tree out"},
    {"Ntfs",
     "truncate -s $((32769 * 512)) part && mkntfs -FQ -p 2048 -H 16 -S 63 part &&"
     " for name in $(ls tree); do ntfscp -f part tree/$name $name || exit; done",
     "ntfsfix -n out.img && ntfsresize -if out.img && mkdir out &&"
     " for name in $(ls tree); do ntfscat -f out.img $name >out/$name; done"},
    {"Ext3", "truncate -s 16M part && mke2fs -q -t ext3 -b 1024 -d tree part",
     "e2fsck -fn out.img && mkdir out && debugfs -R 'rdump / out' out.img && rm -r out/lost+found"},
};

class Restore : public testing::TestWithParam<Source> {};
INSTANTIATE_TEST_SUITE_P(Archive, Restore, testing::ValuesIn(kSources),
                         testing::PrintToStringParamName());

// A blank image file of the wanted size, together with the description of the place that a restore
// writes to. `info` points to the disk that this object owns and must not be used after it.
class RestoreTarget {
 public:
  // The old image and the extracted files go first, so nothing from an earlier case can pass for a
  // result. A failure is noted with EXPECT because ASSERT cannot return from a constructor.
  RestoreTarget(Backup& backup, uint64_t sectors) {
    EXPECT_TRUE(backup.Run("rm -rf out out.img && truncate -s " + std::to_string(sectors * 512) +
                           " out.img"));
    disk = std::make_unique<RecordingDisk>(backup.Path("out.img"));
    info.drive = disk.get();
    info.sector_size = 512;
    info.sector_count = sectors;
  }

  std::unique_ptr<RecordingDisk> disk;
  PartitionInfo info;
};

// Packs each file system once as an encrypted container and once in volumes. Each archive is
// restored sector by sector and then to places of three sizes, with and without the file system's
// kind.
TEST_P(Restore, ToPlacesOfAnySize) {
  Backup backup;
  // One file that compresses well and one that hardly does.
  ASSERT_TRUE(
      backup.Run("mkdir tree; seq 30000 >tree/numbers; head -c 300000 /dev/urandom >tree/noise"));
  ASSERT_TRUE(backup.Run(GetParam().make)) << backup.output();
  for (const bool encrypted_container : {true, false}) {
    SCOPED_TRACE(encrypted_container);
    // Both layouts use the same archive name, so files of the round before must not remain.
    ASSERT_TRUE(backup.Run("rm -f archive/*"));
    const std::string key = "01" + std::string(32, '5');
    ASSERT_TRUE(backup.Pack(encrypted_container ? "--key " + key : "--volumes 3", "part"));
    std::unique_ptr<BackupImageReader> image;
    ASSERT_FALSE(CreateBackupImageReader(
        prepared_partition::Open(backup.Path("archive"), backup.Path("mount"), "backup.zar"),
        image));
    // The same 17 bytes that the packer got as hexadecimal text: 0x01, then sixteen times 0x55.
    EncryptionKeyBlob blob(17, 0x55);
    blob[0] = 1;
    if (encrypted_container) {
      ASSERT_FALSE(image->OpenWithKey(blob));
    }
    EXPECT_FALSE(image->CheckArchive({}));
    PartitionInfo info;
    resizer::PartitionDescriptor descriptor;
    ASSERT_FALSE(image->GetPartition(Backup::kFirstPartition, info, descriptor));
    {
      // The target has exactly the partition's size, so a plain cmp checks the length as well as
      // the bytes.
      RestoreTarget target(backup, info.sector_count);
      EXPECT_FALSE(image->RestorePartitionSectors(Backup::kFirstPartition, target.info, {}));
      EXPECT_TRUE(backup.Run("cmp part out.img")) << backup.output();
    }

    // Kind 0: the file system comes back as large as it was.
    for (const FileSystemKind kind : {FileSystemKind::kNone, info.kind}) {
      // Sizes are rounded down to sectors: 32769 sectors become 42599 at 130 percent and 22938 at
      // 70.
      for (const int percent : {100, 130, 70}) {
        SCOPED_TRACE("kind " + std::to_string(static_cast<int>(kind)) + " to " +
                     std::to_string(percent) + "%");
        RestoreTarget target(backup, info.sector_count * percent / 100);
        ResizeParameters parameters;
        parameters.kind = kind;
        parameters.keep_geometry = true;
        const Common::Error error =
            image->RestorePartitionTo(Backup::kFirstPartition, target.info, parameters, nullptr);
        // A file system that must keep its size does not fit into less room. That has to be found
        // out before the first write, since the target would be ruined otherwise. There is nothing
        // for the judge to look at then.
        if (kind == FileSystemKind::kNone && percent < 100) {
          EXPECT_EQ(error.Code(), resizer_errors::kResizeImpossible.code);
          EXPECT_TRUE(target.disk->writes().empty());
          continue;
        }
        ASSERT_FALSE(error) << std::hex << error.Code();
        EXPECT_TRUE(backup.Run(std::string(GetParam().judge) + " && diff -r tree out"))
            << backup.output();
      }
    }
  }
}

// They come back as they were, wherever that is.
TEST(RestoreBySectors, TakesPartitionsThatNoProcessorTakes) {
  // Each case has the command that makes the partition and the options for packing it. 3000320
  // bytes are 5860 whole sectors.
  const std::pair<const char*, const char*> cases[] = {
      {"mke2fs -q -F -t ext4 part 16M", ""},  // with newer features
      {"head -c 3000320 /dev/urandom >part", "--kind 8"},
  };
  for (const auto& [make, options] : cases) {
    SCOPED_TRACE(make);
    Backup backup;
    ASSERT_TRUE(backup.Run(make)) << backup.output();
    ASSERT_TRUE(backup.Pack(options, "part"));
    std::unique_ptr<BackupImageReader> image;
    ASSERT_FALSE(CreateBackupImageReader(
        prepared_partition::Open(backup.Path("archive"), backup.Path("mount"), "backup.zar"),
        image));
    // Larger than both partitions, the bigger of which has 32768 sectors, so the comparison below
    // stops at the length of `part`.
    RestoreTarget target(backup, 40000);
    const Common::Error error =
        image->RestorePartitionTo(Backup::kFirstPartition, target.info, {}, nullptr);
    EXPECT_FALSE(error) << std::hex << error.Code();
    EXPECT_TRUE(backup.Run("cmp -n $(stat -c %s part) part out.img")) << backup.output();
  }
}

// A backup by sectors also has what lies behind the file system. On NTFS that is the boot sector's
// copy, which only some volumes have right behind their clusters.
TEST(RestoreBySectors, BringsBackWhatLiesBehindTheFileSystem) {
  // The second command gets the file name `back` appended when it runs. The cmp calls already name
  // it once, so they compare the file with itself: its first sector with the copy at byte 3072,
  // which is sector 6. Where byte 65 was changed in the first sector alone, they compare just the
  // 65 bytes before it.
  const std::pair<const char*, const char*> cases[] = {
      {"truncate -s 20M part && mkntfs -FQ -p 2048 -H 16 -S 63 part", "ntfsfix -n"},
      {"truncate -s 40M part && mkfs.fat -F32 -s1 part 39000",
       "fsck.fat -n back && cmp -n 512 -i 0:3072 back"},
      {"truncate -s 40M part && mkfs.fat -F32 -s1 part 39000 &&"
       " printf '\\1' | dd of=part conv=notrunc bs=1 seek=65",  // somebody had mounted it
       "cmp -n 65 -i 0:3072 back"},
      {"truncate -s 9M part && mke2fs -q -F -t ext3 part 8M", "e2fsck -fn"},
  };
  for (const auto& [make, judge] : cases) {
    SCOPED_TRACE(make);
    Backup backup;
    ASSERT_TRUE(backup.Run(make)) << backup.output();
    // The mark starts 600 bytes before the end and so lies in the last sector but one. The very
    // last sector, where NTFS keeps the copy of its boot sector, stays intact.
    ASSERT_TRUE(
        backup.Run("seek=$(($(stat -c %s part) - 600))\n"
                   "printf end | dd of=part conv=notrunc bs=1 seek=$seek"));
    ASSERT_TRUE(backup.Pack("--sector-by-sector", "part"));
    std::unique_ptr<BackupImageReader> image;
    ASSERT_FALSE(CreateBackupImageReader(
        prepared_partition::Open(backup.Path("archive"), backup.Path("mount"), "backup.zar"),
        image));
    PartitionInfo info;
    resizer::PartitionDescriptor descriptor;
    ASSERT_FALSE(image->GetPartition(Backup::kFirstPartition, info, descriptor));
    // A place of the same size, one with room to spare and one that lacks a single sector.
    for (const int more : {0, 1000, -1}) {
      SCOPED_TRACE(more);
      // The sum is unsigned, so -1 wraps around and gives one sector less.
      const uint64_t room = info.sector_count + more;
      // 100 sectors on both sides do not belong to the place, so a write that misses it is seen.
      RestoreTarget target(backup, 100 + room + 100);
      target.info.start_sector = 100;
      target.info.sector_count = room;
      ResizeParameters parameters;
      // With this the boot sector keeps its old values, and the result can be compared with `part`
      // byte for byte.
      parameters.keep_geometry = true;
      const Common::Error error =
          image->RestorePartitionTo(Backup::kFirstPartition, target.info, parameters, nullptr);
      EXPECT_FALSE(error) << std::hex << error.Code();
      EXPECT_TRUE(target.disk->WroteOnlyWithin({{100, room}}));
      // Cuts the restored place out of the image. In the smaller place that is one sector less
      // than the partition had.
      const std::string take_back = "dd if=out.img of=back bs=512 skip=100 count=" +
                                    std::to_string(std::min(room, info.sector_count));
      EXPECT_TRUE(backup.Run(take_back + " && cmp -n $(stat -c %s back) part back"))
          << backup.output();
      // Without its last sector the partition is incomplete, so the judge is not asked.
      if (more < 0) continue;

      // With its new place in the boot sector, and in the copy of that.
      parameters.keep_geometry = false;
      EXPECT_FALSE(
          image->RestorePartitionTo(Backup::kFirstPartition, target.info, parameters, nullptr));
      // The boot sector may now differ from the one in `part`, so the judge decides instead of a
      // comparison with the original.
      EXPECT_TRUE(backup.Run(take_back + " && " + judge + " back")) << backup.output();
    }
  }
}

}  // namespace
