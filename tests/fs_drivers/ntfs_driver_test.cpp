/*
 * Compares what the NTFS driver reads and writes with what other programs find in the same image.
 * List walks a mounted volume into sorted lines of names, sizes and hashes, which must equal the
 * lines that NtfsImage gives. Two tests run once for each of three cluster sizes; the others share
 * a fixture that formats an image, mounts it and checks it with ExpectSound. After the driver has
 * written, it must let go of the image before other programs judge it.
 */
#include "fs_drivers/ntfs/ntfs_driver.h"

#include <gtest/gtest.h>
#include <openssl/evp.h>

#include "fs_drivers/open_driver.h"
#include "kernel/text/utf.h"
#include "tests/fixtures/recording_disk.h"
#include "tests/fixtures/volume_model.h"
#include "tests/fs_processors/ntfs_image.h"

namespace {

using resizer::NtfsImage;

// A volume in use through the driver; other programs may look at the image when it is gone.
struct Mounted {
  // Fields are initialised in the order of their declaration, so the driver finds disk ready and
  // root finds the driver ready. Without a driver, root is null.
  explicit Mounted(const NtfsImage& image, uint32_t sector_size = 512)
      : disk(image.path(), sector_size),
        driver(OpenFileSystemDriver({.device = disk,
                                     .first_sector = 0,
                                     .sector_count = Fdisk::SectorCount(disk),
                                     .boot_sector = {},
                                     .filter = {}})),
        root(driver ? driver->OpenRootDirectory() : nullptr) {}

  fixtures::RecordingDisk disk;
  std::shared_ptr<FileSystemDriver> driver;
  std::unique_ptr<rio_dir> root;
};

std::string HashOf(ri_file& file) {
  std::vector<uint8_t> buffer(300'001);  // so that pieces begin anywhere
  EVP_MD_CTX* context = EVP_MD_CTX_new();
  EVP_DigestInit_ex(context, EVP_sha256(), nullptr);
  // Reading goes on until a read gives no bytes. Pieces begin at 0, 300001, 600002 and so on, so
  // later ones start inside a sector.
  for (uint64_t done = 1; done > 0;) {
    file.read(buffer.data(), buffer.size(), done);
    EVP_DigestUpdate(context, buffer.data(), done);
  }
  EXPECT_FALSE(file.has_error()) << std::hex << file.take_error().Code();
  uint8_t digest[32];
  EVP_DigestFinal_ex(context, digest, nullptr);
  EVP_MD_CTX_free(context);
  std::string text;
  for (int i = 0; i < 8; ++i) {
    char hex[3];
    std::snprintf(hex, sizeof(hex), "%02x", digest[i]);
    text += hex;
  }
  return text;
}

// In the form of NtfsImage::List().
void List(rio_dir& folder, const std::string& path, std::string& lines) {
  // Folders are noted here and entered once the walk is over, in the order of their names.
  std::map<std::string, std::pair<bool, std::string>> entries;
  const std::unique_ptr<i_dir::iterator> entry(folder.begin());
  ASSERT_TRUE(entry) << path << std::hex << folder.take_error().Code();
  for (; !entry->has_error(); entry->next()) {
    const std::string name = WideToUtf8(entry->name());
    if (IsFolderKind(entry->kind())) {
      entries[name] = {true, ""};
      continue;
    }
    const std::unique_ptr<ri_file> file(folder.open_file(entry.get(), true));
    ASSERT_TRUE(file) << name << std::hex << folder.take_error().Code();
    entries[name] = {false, std::to_string(file->size()) + " " + HashOf(*file)};
  }
  // Reaching the end counts as the one right way to stop; a folder cut short by a different error
  // fails here.
  EXPECT_EQ(entry->take_error().Code(), file_errors::kEndOfFile.code) << path;
  for (const auto& [name, found] : entries) {
    lines += path + "/" + name + (found.first ? "/" : " " + found.second) + "\n";
    if (!found.first) continue;
    const std::unique_ptr<rio_dir> inner(folder.open_dir(Utf8ToWide(name)));
    ASSERT_TRUE(inner) << name;
    List(*inner, path + "/" + name, lines);
  }
}

std::string List(Mounted& volume) {
  std::string lines;
  List(*volume.root, "", lines);
  return lines;
}

// The parameter is the cluster size in bytes.
class NtfsDriverTest : public testing::TestWithParam<uint32_t> {};
INSTANTIATE_TEST_SUITE_P(ClusterSizes, NtfsDriverTest, testing::Values(512, 4096, 65536));

TEST_P(NtfsDriverTest, ReadsWhatOtherProgramsWrote) {
  const auto image = NtfsImage::Filled(GetParam());
  // Other programs list the image before the driver opens it.
  const std::string expected = image->List();
  Mounted volume(*image);
  ASSERT_TRUE(volume.root);
  EXPECT_EQ(List(volume), expected);
  // Opening and reading a volume must not write a single sector.
  EXPECT_TRUE(volume.disk.writes().empty());
}

TEST_P(NtfsDriverTest, ALifeOfChangesAgreesWithTheModelAndOtherPrograms) {
  // 12 MiB are 24576 clusters of 512 bytes but just 192 of 65536, so the same number of changes
  // meets very different amounts of free space.
  NtfsImage image(12 << 20);
  ASSERT_EQ(image.Run("mkntfs -F -Q -q -p 0 -H 16 -S 63 -s 512 -c " + std::to_string(GetParam()) +
                      " $img"),
            "");
  std::string listed;
  {
    Mounted volume(image);
    ASSERT_TRUE(volume.root);
    fixtures::VolumeModel model(*volume.root, GetParam(), 100'000);
    model.Run(600);
    model.Check();
    // The first driver is let go by hand, root before driver, because volume itself lives to the
    // end of the block. The second mount then has to find everything on the disk.
    volume.root = nullptr;
    volume.driver = nullptr;
    Mounted again(image);
    listed = List(again);
  }
  // By now the block has ended and both mounts are gone, so the image can be checked from outside.
  EXPECT_EQ(image.FindFaults(), "");
  EXPECT_EQ(image.List(), listed);
}


// A new volume, and files in it by their names.
class NtfsVolume : public testing::Test {
 protected:
  void Make(uint64_t size, uint32_t cluster_size = 4096) {
    image_ = std::make_unique<NtfsImage>(size);
    // An empty answer from Run is the sign of success here.
    ASSERT_EQ(image_->Run("mkntfs -F -Q -q -p 0 -H 16 -S 63 -s 512 -c " +
                          std::to_string(cluster_size) + " $img"),
              "");
    Mount();
  }
  void Mount() {
    // The old mount goes before the new one is built, so two drivers don't hold the image at once.
    volume_ = nullptr;
    volume_ = std::make_unique<Mounted>(*image_);
    ASSERT_TRUE(volume_->root);
  }
  rio_dir& root() { return *volume_->root; }

  uint32_t TakeError() { return root().take_error().Code(); }

  // Answers how much found room.
  uint64_t Write(const std::u16string& name, uint64_t size, uint8_t seed = 1) {
    const std::unique_ptr<rio_file> file(root().create_file(name, true, nullptr));
    if (!file) return 0;
    const std::vector<uint8_t> bytes = Contents(size, seed);
    uint64_t done = 0;
    file->write(bytes.data(), bytes.size(), done);
    return done;
  }
  // A byte depends on its position and the seed alone, so shorter contents are the beginning of
  // longer ones. Tests use that to check files that were cut or found too little room.
  static std::vector<uint8_t> Contents(uint64_t size, uint8_t seed) {
    std::vector<uint8_t> bytes(size);
    for (uint64_t i = 0; i < size; ++i) bytes[i] = static_cast<uint8_t>(i * seed + i / 251);
    return bytes;
  }
  std::vector<uint8_t> Read(const std::u16string& name) {
    const std::unique_ptr<ri_file> file(root().open_file(name, true));
    if (!file) return {};
    std::vector<uint8_t> bytes(file->size());
    uint64_t done = 0;
    file->read(bytes.data(), bytes.size(), done);
    bytes.resize(done);
    return bytes;
  }

  // The volume is sound, and other programs read what the driver reads.
  void ExpectSound() {
    // The listing comes from a fresh mount, and the checks from outside run while nothing is
    // mounted.
    Mount();
    const std::string listed = List(*volume_);
    volume_ = nullptr;
    EXPECT_EQ(image_->FindFaults(), "");
    EXPECT_EQ(image_->List(), listed);
    Mount();
  }

  // Must stay above volume_, which is destroyed first.
  std::unique_ptr<NtfsImage> image_;
  std::unique_ptr<Mounted> volume_;
};

std::u16string Numbered(const char16_t* name, int number) {
  return name + Utf8ToWide(std::to_string(number));
}

TEST_F(NtfsVolume, AFolderHoldsTenThousandNames) {
  Make(24 << 20);
  root().create_dir(u"many", nullptr);
  constexpr int kCount = 10'000;
  for (int i = 0; i < kCount; ++i) {
    // 7919 shares no factor with 10000, so i * 7919 % kCount meets each number once but in
    // scattered order: 0, 7919, 5838, 3757. Names are thus put in between earlier ones and not
    // just at the end.
    const std::unique_ptr<rio_file> file(
        root().create_file(Numbered(u"many\\name ", i * 7919 % kCount), true, nullptr));
    ASSERT_TRUE(file) << i << std::hex << " " << TakeError();
  }
  // Takes out 3334 names, from 0 to 9999 in steps of three, and the volume must be sound with the
  // rest.
  for (int i = 0; i < kCount; i += 3) root().delete_file(Numbered(u"many\\name ", i));
  EXPECT_FALSE(root().has_error());
  ExpectSound();
  for (int i = 0; i < kCount; ++i) root().delete_file(Numbered(u"many\\name ", i));
  // A third of the names were gone already, and deleting those again leaves an error. It is taken
  // here so that the check below speaks of remove_dir alone.
  root().take_error();
  root().remove_dir(u"many");
  EXPECT_FALSE(root().has_error());
  ExpectSound();
}

// The free space lies in single clusters, so every file that grows, the MFT too, gets thousands of
// runs and needs more than one record for them.
TEST_F(NtfsVolume, FilesHaveThousandsOfRuns) {
  Make(16 << 20, 512);
  // Files are written until one no longer gets its 1000 bytes. With clusters of 512 bytes, 1000
  // bytes take two.
  int count = 0;
  while (Write(Numbered(u"small ", count), 1000, 3) == 1000) ++count;
  root().take_error();
  ASSERT_GT(count, 3000);
  // Deleting every second file leaves gaps between the files that stay.
  for (int i = 0; i < count; i += 2) root().delete_file(Numbered(u"small ", i));
  const uint64_t size = Write(u"large", 3 << 20, 7);
  // Asked for 3 MiB, the file gets what is free. Gaps of 1024 bytes would make this more than a
  // thousand of them.
  EXPECT_GT(size, 1 << 20);
  root().take_error();
  // Half of the remaining files go, numbers 1, 5, 9 and so on. The empty files made next need room
  // for their records, which makes the MFT grow into these gaps.
  for (int i = 1; i < count; i += 4) root().delete_file(Numbered(u"small ", i));
  for (int i = 0; i < count; ++i) Write(Numbered(u"after ", i), 0);
  root().take_error();
  EXPECT_TRUE(Read(u"large") == Contents(size, 7));
  ExpectSound();
  // Opened after ExpectSound, which replaces the mount.
  const std::unique_ptr<rio_file> large(root().open_rw(u"large", true));
  // Cutting to a third has to give up most of the runs and keep the beginning intact.
  large->set_size(size / 3);
  EXPECT_FALSE(large->has_error());
  EXPECT_TRUE(Read(u"large") == Contents(size / 3, 7));
}

}  // namespace
