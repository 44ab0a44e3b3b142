// Images in archives of several volumes whose partitions are prepared for writing, for the tests of
// the mounter. What an archive holds is read back by an object of its own.
#pragma once

#include <gtest/gtest.h>

#include "archive_media/archive_media.h"
#include "encryption/create_protection.h"
#include "fs_processors/processor_factory.h"
#include "image_engine/image_interfaces.h"
#include "image_engine/list/image_list_writer.h"
#include "tests/archive_media/multi_file/archives.h"
#include "tests/fixtures/disk_image.h"
#include "tests/fixtures/memory_dir.h"
#include "tests/fixtures/recording_disk.h"
#include "tests/fixtures/stored_partition.h"

namespace resizer::mounted_images {

using Bytes = std::vector<uint8_t>;
using Fdisk::IoOperation;
using fixtures::MemoryDir;
using Files = MemoryDir::FileMap;
using Parameters = BackupImageBuilderBase::Parameters;

inline constexpr char16_t kName[] = u"a.ext";
inline constexpr uint32_t kSector = 512;
inline constexpr uint64_t kSectors = 300;

// The items of each backup.
inline constexpr uint32_t kFat = 2, kRaw = 3, kLast = 5, kCount = 6;

struct Partition {
  PartitionInfo info;
  Bytes sectors;
};

// With a difference between its two allocation tables, which a mounter has to repair.
struct FatPartition : Partition {
  // Formats an image file as FAT12 with one sector per cluster, takes its description and all of
  // its sectors, then damages a copy in memory.
  FatPartition() {
    fixtures::DiskImage image(kSectors * kSector);
    EXPECT_TRUE(image.Run("mkfs.fat -F 12 -s 1 $img")) << image.output();
    fixtures::RecordingDisk disk(image.path());
    PartitionInfo place;
    PartitionInfoFromSnapshotDrive(place, &disk);
    info = OpenProcessor(place, FileSystemKind::kFat16)->GetInfo();
    // The disk is a local that ends with this constructor, while the info lives on in a static
    // object, so no pointer to a drive may stay in it.
    info.drive = nullptr;
    repaired = disk.Read(0, info.file_system_sectors);
    sectors = repaired;
    // The second table follows the reserved sectors and the first table. With 1 reserved sector
    // and 1 sector per table, for instance, it begins at sector 2, and byte 2 * 512 + 9 = 1033 is
    // changed. The XOR alters the byte whatever it was, and the first table stays as it was
    // formatted.
    const uint32_t second = info.fat.reserved_sectors + info.fat.sectors_per_fat;
    sectors[second * kSector + 9] ^= 0x55;
  }

  // The partition before the damage, with both tables alike. Tests compare with this once a
  // mounter has opened the partition.
  Bytes repaired;
};

// Formatting runs once, on the first call. Later calls get the same object, so comparisons of
// sectors and repaired hold across tests.
inline const FatPartition& Fat() {
  static const FatPartition partition;
  return partition;
}

// Puts a value into every third byte and leaves the rest zero. With seed 3, byte 3000 becomes 3000
// / 1000 * 3 = 9, and the first 1000 bytes stay zero. Results above 255 are cut to their low eight
// bits.
inline Partition RawPartition(uint8_t seed) {
  Partition partition;
  partition.info.sector_size = kSector;
  partition.info.file_system_sectors = partition.info.sector_count = kSectors;
  partition.sectors.resize(kSectors * kSector);
  for (size_t i = 0; i < partition.sectors.size(); i += 3) {
    partition.sectors[i] = static_cast<uint8_t>(i / 1000 * seed);
  }
  return partition;
}

// The blob and the protection info come out of one call and are used as a pair: the writer in
// MakeImage gets the blob, and the list that it writes carries the protection info.
struct Key {
  Key() {
    EncryptionParameters parameters;
    parameters.method = 1;
    parameters.recipients = {{{}, {u'p', u'w'}}};
    EXPECT_FALSE(CreateProtectionHeader(parameters, blob, protection_info));
  }
  EncryptionKeyBlob blob;
  Bytes protection_info;
};

// Made once, so that images are written and opened with the same blob.
inline const Key& TheKey() {
  static const Key key;
  return key;
}

inline DiskDescriptor Disk() {
  DiskDescriptor disk;
  disk.last_sector = 9999;
  disk.sector_size = kSector;
  disk.sectors_per_track = 63;
  disk.highest_head = 254;
  return disk;
}

// A point in time with a disk and three partitions, the last one behind a file.
inline Bytes MakeImage(bool encrypted) {
  // The order of the AppendItem calls fixes the item numbers: point in time 0, disk 1, FAT
  // partition 2, raw partition 3, file 4, raw partition 5. kFat, kRaw, kLast and kCount have to
  // change with it.
  fixtures::MemoryFile file;
  ImageFileWriter writer(file);
  // Set before anything is stored, since the partitions and the list all go through this writer.
  if (encrypted) writer.SetEncryption(TheKey().blob);
  ImageStreamInfo info;
  if (encrypted) info.protection_info = TheKey().protection_info;
  const auto add = [&](const Partition& partition) {
    writer.BeginAppend(file);
    PartitionItem item{partition.info, {}, {}};
    // A chunk has 24 blocks of one sector, so the 300 sectors of a raw partition fill 12 chunks
    // and half of a thirteenth.
    item.ranges[PartitionItem::kChunkIndex] = fixtures::StorePartition(
        writer, {kSector, 1, 24, 0}, compression::kZlib, partition.sectors);
    info.items.AppendItem(ImageItem(std::move(item)));
  };
  PointInTime point;
  point.cumulative_data_size = 1000;
  info.items.AppendItem(ImageItem(point));
  info.items.AppendItem(ImageItem(DiskItem{Disk(), {}}));
  add(Fat());
  add(RawPartition(3));
  info.items.AppendItem(ImageItem(ExtraFileItem{}));
  add(RawPartition(5));
  // The list comes last because it names the places of the chunk indexes, which are known after
  // the partitions are stored.
  writer.BeginAppend(file);
  WriteImageList(writer, info);
  return file.bytes();
}

// Cuts the image at byte 20,000, so that data lies on both sides of a volume's border. The image
// must be at least that long, or the second substr throws.
inline Files MakeArchive(bool encrypted) {
  const Bytes image = MakeImage(encrypted);
  const std::string data(image.begin(), image.end());
  backupmedia::testing::VolumeMaker maker(7);
  return {{kName, maker.Next(data.substr(0, 20'000), false)},
          {u"a2.ext", maker.Next(data.substr(20'000), true)}};
}

// By the first volume that there is.
inline std::unique_ptr<rio_file> OpenArchive(rio_dir& folder, bool reopen_last_append = false) {
  // Names with a dollar sign are passed over. The folder must hold at least one name without it,
  // as nothing else ends the search.
  const std::unique_ptr<i_dir::iterator> first(folder.begin());
  while (first->name().find(u'$') != first->name().npos) first->next();
  std::unique_ptr<rio_file> archive;
  if (Common::Error error =
          CreateArchiveWriter(folder, first->name(), nullptr, std::numeric_limits<int64_t>::max(),
                              reopen_last_append, archive)) {
    throw error;
  }
  return archive;
}

// The resume parameter reaches both the archive, as reopen_last_append, and the mounter, so the
// two agree on whether the last append goes on. The key is given before the parameters, and the
// first error is thrown.
inline std::unique_ptr<BackupImageMounter> Mount(rio_dir& folder, bool encrypted = false,
                                                 const Parameters& parameters = {}) {
  std::unique_ptr<BackupImageMounter> image;
  if (Common::Error error =
          CreateBackupImageMounter(OpenArchive(folder, parameters.resume), image)) {
    throw error;
  }
  if (encrypted) {
    if (Common::Error error = image->OpenWithKey(TheKey().blob)) throw error;
  }
  image->SetParameters(parameters);
  return image;
}

// The size of data decides how many sectors are moved, so it should be a multiple of 512. Errors
// are returned and not thrown, which lets tests expect them.
inline Common::Error Io(Fdisk::SimpleDisk& disk, IoOperation operation, uint64_t sector,
                        Bytes& data) {
  Common::Error status;
  disk.Io(status, operation, sector, data.data(), data.size() / kSector);
  return status;
}

inline void Throw(const Common::Error& error) {
  if (error) throw error;
}

// What somebody finds who opens the image now.
struct Item {
  // Items other than partitions keep source 0 and no sectors, so for them a comparison comes down
  // to the kind.
  ImageItemKind kind;
  uint32_t source = 0;
  Bytes sectors = {};

  bool operator==(const Item&) const = default;
};

inline std::vector<Item> ReadItems(std::unique_ptr<ri_file> archive, bool encrypted) {
  std::unique_ptr<BackupImageReader> image;
  Throw(CreateBackupImageReader(std::move(archive), image));
  if (encrypted) Throw(image->OpenWithKey(TheKey().blob));
  std::vector<Item> items;
  for (uint32_t i = 0; i < image->GetItemCount(); ++i) {
    Item& item = items.emplace_back(Item{image->GetItemKind(i)});
    if (item.kind != ImageItemKind::kPartition) continue;
    PartitionInfo info;
    PartitionDescriptor descriptor;
    Throw(image->GetPartition(i, info, descriptor));
    item.source = descriptor.source_item;
    std::unique_ptr<VirtualPartitionImage> disk;
    Throw(image->OpenPartitionDisk(i, disk));
    // Sized by the opened disk, so that one read covers the whole partition.
    item.sectors.resize(SectorCount(*disk) * kSector);
    Throw(Io(*disk, IoOperation::kRead, 0, item.sectors));
  }
  return items;
}

inline std::vector<Item> ReadItems(const Files& files, bool encrypted = false) {
  MemoryDir folder;
  // Works on a folder of its own, filled from the given files, so the folder under test stays
  // untouched and nothing but the files' content counts.
  folder.Restore(files);
  return ReadItems(OpenArchive(folder), encrypted);
}

}  // namespace resizer::mounted_images
