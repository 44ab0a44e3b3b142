// NTFS volumes that the driver uses and other programs judge.
#pragma once

#include <gtest/gtest.h>
#include <openssl/evp.h>

#include <map>
#include <memory>
#include <string>
#include <vector>

#include "fs_drivers/open_driver.h"
#include "kernel/text/utf.h"
#include "tests/fixtures/recording_disk.h"
#include "tests/fs_processors/ntfs/ntfs_image.h"

namespace ntfs_volume {

using resizer::NtfsImage;

// A volume in use through the driver; other programs may look at the image when it is gone.
struct Mounted {
  // A driver or root that can't be had leaves root null instead of stopping here, so whoever makes
  // a Mounted tests root before using it.
  explicit Mounted(const NtfsImage& image, uint32_t sector_size = 512)
      : disk(image.path(), sector_size),
        driver(OpenFileSystemDriver({.device = disk,
                                     .first_sector = 0,
                                     .sector_count = Fdisk::SectorCount(disk),
                                     .boot_sector = {},
                                     .filter = {}})),
        root(driver ? driver->OpenRootDirectory() : nullptr) {}

  // The order of these fields matters: the driver is made over disk and root comes from the
  // driver, and at the end they go in reverse, root first and disk last.
  fixtures::RecordingDisk disk;
  std::shared_ptr<FileSystemDriver> driver;
  std::unique_ptr<rio_dir> root;
};

// The answer is the first 8 of the 32 bytes of a SHA-256, as 16 hex digits. The file is read from
// its current position, which for a file just opened is its start.
inline std::string HashOf(ri_file& file) {
  std::vector<uint8_t> buffer(300'001);  // so that pieces begin anywhere
  EVP_MD_CTX* context = EVP_MD_CTX_new();
  EVP_DigestInit_ex(context, EVP_sha256(), nullptr);
  // done begins at 1 just to enter the loop. A read that gives nothing ends it, after adding no
  // bytes to the hash, so whether that was the end or a failure is asked afterwards.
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
inline void List(rio_dir& folder, const std::string& path, std::string& lines) {
  // The map puts names in the order of their UTF-8 bytes, whatever order the folder gives them in,
  // so that two listings can be compared as plain text.
  std::map<std::string, std::pair<bool, std::string>> entries;
  const std::unique_ptr<i_dir::iterator> entry(folder.begin());
  ASSERT_TRUE(entry) << path << std::hex << folder.take_error().Code();
  // The iterator tells its end as an error too; the check behind the loop accepts kEndOfFile and
  // reports whatever else stopped the walk.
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
  EXPECT_EQ(entry->take_error().Code(), file_errors::kEndOfFile.code) << path;
  for (const auto& [name, found] : entries) {
    lines += path + "/" + name + (found.first ? "/" : " " + found.second) + "\n";
    // A folder's own line comes right before what it holds: "/a/" is followed by lines such as
    // "/a/b 5 ...", since the inner call gets "/a" as its path.
    if (!found.first) continue;
    const std::unique_ptr<rio_dir> inner(folder.open_dir(Utf8ToWide(name)));
    ASSERT_TRUE(inner) << name;
    List(*inner, path + "/" + name, lines);
  }
}

// Needs a volume whose root is not null. An ASSERT that fails inside leaves just that call of
// List, so the lines gathered until then still come back.
inline std::string List(Mounted& volume) {
  std::string lines;
  List(*volume.root, "", lines);
  return lines;
}

// A new volume, and files in it by their names.
class NtfsVolume : public testing::Test {
 protected:
  void Make(uint64_t size, uint32_t cluster_size = 4096) {
    image_ = std::make_unique<NtfsImage>(size);
    // Run has to answer an empty string, so whatever it reports fails the test with that text
    // shown. Geometry and sector size are spelled out instead of being left to mkntfs.
    ASSERT_EQ(image_->Run("mkntfs -F -Q -q -p 0 -H 16 -S 63 -s 512 -c " +
                          std::to_string(cluster_size) + " $img"),
              "");
    Mount();
  }
  void Mount() {
    // Without this line the new Mounted would be built while the old one still had the image open.
    volume_ = nullptr;
    volume_ = std::make_unique<Mounted>(*image_);
    ASSERT_TRUE(volume_->root);
  }
  // The reference dies with volume_, so get it anew after Mount or ExpectSound.
  rio_dir& root() { return *volume_->root; }

  uint32_t TakeError() { return root().take_error().Code(); }

  // Answers how much found room.
  uint64_t Write(const std::u16string& name, uint64_t size, uint8_t seed = 1) {
    const std::unique_ptr<rio_file> file(root().create_file(name, true, nullptr));
    // Zero stands for a file that could not be created as well as for a size of zero.
    if (!file) return 0;
    const std::vector<uint8_t> bytes = Contents(size, seed);
    uint64_t done = 0;
    file->write(bytes.data(), bytes.size(), done);
    return done;
  }
  // Adding i / 251 makes blocks differ that i * seed alone would make equal: with seed 1, byte 0
  // is 0 and byte 4096 is 4096 + 16, which is 16 in eight bits.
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
    // A short read gives a short vector, which then differs from the expected contents by its
    // size.
    bytes.resize(done);
    return bytes;
  }

  // So that a run of each lies between two of the other.
  void AppendInTurn(const char16_t* one, const char16_t* other, int times) {
    // Both files must exist already, and both stay open while they grow.
    const std::unique_ptr<rio_file> files[] = {
        std::unique_ptr<rio_file>(root().open_rw(one, true)),
        std::unique_ptr<rio_file>(root().open_rw(other, true))};
    // One write fills a whole cluster where cluster_size is 512; with 4096, eight writes share
    // one.
    const std::vector<uint8_t> cluster(512, 'x');
    uint64_t done = 0;
    for (int i = 0; i < 2 * times; ++i) {
      files[i % 2]->seek_end(0);
      files[i % 2]->write(cluster.data(), cluster.size(), done);
    }
  }

  // The volume is sound, and other programs read what the driver reads.
  void ExpectSound() {
    // Mounting anew makes the listing come from the image and not from what the old driver held in
    // memory. The volume is then let go before other programs open the image, and mounted again so
    // that the test can go on.
    Mount();
    const std::string listed = List(*volume_);
    volume_ = nullptr;
    EXPECT_EQ(image_->FindFaults(), "");
    EXPECT_EQ(image_->List(), listed);
    Mount();
  }

  // Declared before volume_, so that the image outlives the driver that uses it.
  std::unique_ptr<NtfsImage> image_;
  std::unique_ptr<Mounted> volume_;
};

inline std::u16string Numbered(const char16_t* name, int number) {
  return name + Utf8ToWide(std::to_string(number));
}

}  // namespace ntfs_volume
