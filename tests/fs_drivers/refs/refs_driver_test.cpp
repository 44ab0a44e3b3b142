/*
 * Checks the ReFS driver, which reads but does not write, on volumes that a Python script builds.
 * One volume is made for the whole run, and the fixture copies it for each test, so a test may
 * damage its copy. Tests call Mount themselves, often after SpoilPage or before telling the disk
 * to fail a read. They then compare names, contents, places and errors with what the script is
 * known to have stored.
 */
#include "fs_drivers/refs/refs_driver.h"

#include <gtest/gtest.h>

#include "fs_drivers/open_driver.h"
#include "fs_drivers/refs/checksums.h"
#include "kernel/text/utf.h"
#include "tests/fixtures/disk_image.h"
#include "tests/fixtures/recording_disk.h"

namespace {

class ReFS : public testing::Test {
 protected:
  // Made once; each test has a copy.
  static const std::string& Volume() {
    // Both statics are set up at the first call and kept to the end of the run. The result is kept
    // too, so a script that failed is reported by each test that asks for the volume.
    static fixtures::DiskImage volume(0);
    static const bool made = volume.Run("python3 -B '" ZAR_TESTS "/fixtures/refs.py' $img");
    EXPECT_TRUE(made) << volume.output();
    static const std::string path = volume.path();
    return path;
  }

  // The volume spans 512 MiB; --sparse=always turns its long runs of zeros into holes, which keeps
  // a copy for each test cheap.
  ReFS() { EXPECT_TRUE(image.Run("cp --sparse=always '" + Volume() + "' $img")); }

  // Returns false when no file system is recognised or opened, which some tests expect.
  bool Mount() {
    disk = std::make_unique<fixtures::RecordingDisk>(image.path());
    root = TryMountFileSystem(*disk, 0, Fdisk::SectorCount(*disk));
    return root != nullptr;
  }
  // A page is 32 sectors of 512 bytes, 16 KiB. One flipped bit in its first sector is enough for a
  // checksum to disagree; flipping it a second time would restore the page.
  void SpoilPage(uint64_t page) {
    fixtures::RecordingDisk spoiled(image.path());
    std::vector<uint8_t> bytes = spoiled.Read(page * 32, 1);
    bytes[70] ^= 1;
    spoiled.Write(page * 32, bytes);
  }

  // Failures come back as text, such as "error 262161", so that a comparison shows the code at
  // once.
  std::string Read(std::u16string_view path) {
    const std::unique_ptr<ri_file> file(root->open_file(path, true));
    if (!file) return "error " + std::to_string(root->take_error().Code());
    std::string text(file->size(), 'x');
    uint64_t done = 0, more = 0;
    // Two reads, the first a third of the size: for 100000 bytes the second begins at 33333,
    // inside a sector.
    file->read(text.data(), text.size() / 3, done);
    file->read(text.data() + done, text.size(), more);
    if (file->has_error()) return "error " + std::to_string(file->take_error().Code());
    EXPECT_EQ(done + more, text.size());
    return text;
  }
  // Repeats the name and cuts it: Content("file 37", 10) is "file 37fil". The name must not be
  // empty, or the loop would not end.
  static std::string Content(const std::string& name, size_t size) {
    std::string text;
    while (text.size() < size) text += name;
    return text.substr(0, size);
  }

  // 32768 pages of 16 KiB make 512 MiB. Tests count back from here to reach pages near the end.
  static constexpr uint64_t kPages = 32768;

  // The image is declared first and root last, so that root goes first and the disk it reads
  // through is still there.
  fixtures::DiskImage image{0};
  std::unique_ptr<fixtures::RecordingDisk> disk;
  std::unique_ptr<rio_dir> root;
};

TEST(ReFSChecksums, AgreeWithPublishedOnes) {
  // These nine digits are the customary check input for CRCs.
  const std::string_view digits = "123456789";
  const std::span bytes(reinterpret_cast<const uint8_t*>(digits.data()), digits.size());
  EXPECT_EQ(TableChecksum64(bytes), 0xae8b14860a799888);
  EXPECT_EQ(TableChecksum64({}), 0u);
  EXPECT_EQ(ReFSChecksum16(bytes), 0xd16f);
}

TEST_F(ReFS, FilesReadAsTheyWereWritten) {
  ASSERT_TRUE(Mount());
  EXPECT_EQ(root->volume_label(), u"Archive disk");
  EXPECT_EQ(Read(u"checked"), Content("Checked", 100000));
  // Case is ignored letter by letter: a small g finds the capital one, but SS does not find ß.
  EXPECT_EQ(Read(u"GROSSE datei"), "error 262161");
  EXPECT_EQ(Read(u"große datei"), Content("Große Datei", 200000));
  // Just the first 20480 bytes were stored; the other 29520 up to the file's size must read as
  // zeros.
  EXPECT_EQ(Read(u"partly"), Content("partly", 20480) + std::string(50000 - 20480, '\0'));
  EXPECT_EQ(Read(u"empty"), "");
  EXPECT_EQ(Read(u"Folder\\INNER.txt"), Content("inner.txt", 100));
  EXPECT_EQ(Read(u"many\\file 37"), Content("file 37", 10));

  EXPECT_FALSE(root->create_file(u"new", true, nullptr));
  EXPECT_EQ(root->take_error().Code(), file_errors::kReadOnly.code);
}

TEST_F(ReFS, ListingsTellEverything) {
  ASSERT_TRUE(Mount());
  std::vector<std::string> names;
  std::unique_ptr<i_dir::iterator> entry(root->begin());
  for (; !entry->has_error(); entry->next()) {
    // A line is the name, the number of the kind and the link's target, so entries without a
    // target end in a blank. The lines keep the order of the iterator, which ignores case:
    // "folder" comes before "Große Datei".
    names.push_back(WideToUtf8(entry->name()) + " " +
                    std::to_string(static_cast<uint32_t>(entry->kind())) + " " +
                    WideToUtf8(entry->link_target()));
    EXPECT_EQ(entry->modified_time(), entry->name() == u"spoiled" ? 0 : 1234567890000);
  }
  EXPECT_EQ(names,
            (std::vector<std::string>{"Checked 0 ", "empty 0 ", "folder 128 ", "Große Datei 0 ",
                                      "junction 150 C:\\", "link 5 folder\\inner.txt", "many 128 ",
                                      "partly 0 ", "scattered 0 ", "spoiled 0 "}));

  const std::unique_ptr<rio_dir> many(root->open_dir(u"many"));
  size_t count = 0;
  for (entry.reset(many->begin()); !entry->has_error(); entry->next()) ++count;
  EXPECT_EQ(count, 60u);
  const std::unique_ptr<i_dir::iterator> folder(root->find(u"FOLDER"));
  // The shift binds before the or, so 0x701 stays in the low bits and 12 goes into the top six.
  EXPECT_EQ(folder->file_id(), 0x701 | uint64_t{12} << 58);
}

TEST_F(ReFS, PlacesOnTheVolumeAreFound) {
  ASSERT_TRUE(Mount());
  const std::unique_ptr<ri_file> file(root->open_file(u"partly", true));
  VolumeSectorRequest place;
  file->seek_set(512);
  file->control(place);
  // The stored 20480 bytes are 40 sectors; from the second one on, 39 are left.
  EXPECT_EQ(place.count, 39u);
  EXPECT_EQ(disk->Read(place.sector, 1)[0], static_cast<uint8_t>("partly"[512 % 6]));
  file->seek_set(20480);
  file->control(place);
  EXPECT_EQ(place.sector, VolumeSectorRequest::kNoSector);
  // Behind the stored part there is no sector to name, but the length is still told: 29520 bytes
  // round up to 58 sectors.
  EXPECT_EQ(place.count, 58u);
}

TEST_F(ReFS, CopiesOfTheMainStructuresTakeOver) {
  // Losing one of these two pages must not matter; losing both leaves nothing to mount from.
  SpoilPage(kPages - 3);
  EXPECT_TRUE(Mount());
  SpoilPage(kPages - 2);
  EXPECT_FALSE(Mount());
}

// Of the reads that a mount takes, those of the superblock and of the older checkpoint may fail.
TEST_F(ReFS, CopiesTakeOverFromWhatCannotBeRead) {
  fixtures::RecordingDisk sound(image.path());
  // Read before any failure is set, and handed to the driver ready made.
  const std::vector<uint8_t> boot_sector = sound.Read(0, 1);
  int mounted = 0;
  for (uint64_t failing = 0; failing < 8; ++failing) {
    sound.Fail(Fdisk::IoOperation::kRead, failing);
    const DriverVolume volume{sound, 0, Fdisk::SectorCount(sound), boot_sector, {}};
    try {
      // A mount that fails throws and adds nothing. An attempt that did not meet its failing read
      // would be counted as well and spoil the exact 2 below.
      mounted += ReFSDriver(volume).GetVolumeLabel() == u"Archive disk";
    } catch (const Common::Error&) {
    }
  }
  EXPECT_EQ(mounted, 2);
}

TEST_F(ReFS, DamagedPagesAreNoticed) {
  ASSERT_TRUE(Mount());
  VolumeSectorRequest place;
  std::unique_ptr<ri_file>(root->open_file(u"Checked", true))->control(place);
  root = nullptr;
  // Dividing the sector by 32 gives the page that SpoilPage expects. The mount still succeeds, as
  // damage to a file's data shows when that file is read, and other files stay readable.
  SpoilPage(place.sector / 32);
  ASSERT_TRUE(Mount());
  EXPECT_EQ(Read(u"Checked"), "error " + std::to_string(file_errors::kFileCorrupted.code));
  EXPECT_EQ(Read(u"partly").size(), 50000u);
}

TEST_F(ReFS, AFailedReadHarmsNoOther) {
  for (uint64_t failing = 0; failing < 10; ++failing) {
    // A fresh mount for each turn, so that nothing read earlier spares the driver the read that is
    // to fail.
    ASSERT_TRUE(Mount());
    const std::unique_ptr<ri_file> file(root->open_file(u"scattered", true));
    ASSERT_TRUE(file);
    disk->Fail(Fdisk::IoOperation::kRead, failing);
    std::string text(file->size(), 'x');
    int failures = 0;
    for (uint64_t position = 0; position < text.size();) {
      uint64_t done = 0;
      file->seek_set(position);
      file->read(&text[position], std::min<uint64_t>(16384, text.size() - position), done);
      // A failed piece is asked for again at the same position. A second failure ends the test,
      // which also keeps the loop from going on for ever.
      if (file->take_error()) {
        ASSERT_EQ(++failures, 1) << "read " << failing;
      } else {
        position += done;
      }
    }
    // Zero here would mean that a failed read was not reported, or that it did not happen.
    EXPECT_EQ(failures, 1);
    EXPECT_EQ(text, Content("scattered", 80000));
  }
}

// What the calls return is mostly dropped, as surviving them is the point. Damaged tables might
// lead in circles, so a folder is left after 100 entries, and a depth of 3 allows four levels in
// all.
void ReadAll(rio_dir& folder, int depth) {
  const std::unique_ptr<i_dir::iterator> entry(folder.begin());
  for (int count = 0; entry && !entry->has_error() && count < 100; entry->next(), ++count) {
    entry->link_target();
    entry->file_id();
    if (IsFolderKind(entry->kind())) {
      const std::unique_ptr<rio_dir> below(folder.open_dir(entry.get()));
      if (below && depth > 0) ReadAll(*below, depth - 1);
    } else if (const std::unique_ptr<ri_file> file{folder.open_file(entry.get(), true)}) {
      std::vector<uint8_t> bytes(70000);
      // For an empty file, size() - 1 wraps to the largest number, a position far behind the end.
      for (const uint64_t position : {uint64_t{0}, uint64_t{60000}, file->size() - 1}) {
        uint64_t done = 0;
        file->seek_set(position);
        file->read(bytes.data(), bytes.size(), done);
        file->take_error();
      }
    }
  }
}

TEST_F(ReFS, TablesThatBreakTheirRulesDoNoHarm) {
  constexpr int kVolumes = 12;
  ASSERT_TRUE(image.Run("python3 -B '" ZAR_TESTS "/fixtures/refs.py' --damage " +
                        std::to_string(kVolumes) + " $img"))
      << image.output();
  int mounted = 0;
  for (int i = 0; i < kVolumes; ++i) {
    // The script leaves the damaged volumes beside the image, with the endings .0 to .11.
    fixtures::RecordingDisk damaged(image.path() + "." + std::to_string(i));
    const auto volume = TryMountFileSystem(damaged, 0, Fdisk::SectorCount(damaged));
    if (!volume) continue;
    ++mounted;
    ReadAll(*volume, 3);
  }
  // At least 7 of the 12 must mount; otherwise ReadAll would have had too little to try.
  EXPECT_GT(mounted, kVolumes / 2);
}

}  // namespace
