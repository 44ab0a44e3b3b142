/*
 * Opens image files, loop devices and names that lead to neither as volumes, and checks sector
 * sizes, bounds, sharing and result codes. A volume reports errors in two ways, thrown on opening
 * and through a status on reading or writing; the fixture's helpers turn both into the number that
 * a host gets, with 0 for success. Each test works on a fresh image. Tests that need loop devices
 * or direct access skip themselves where the system refuses these.
 */
#include "mount/named_volume.h"

#include <fcntl.h>
#include <gtest/gtest.h>
#include <sys/mman.h>

#include "kernel/aligned_buffer.h"
#include "kernel/errors/status.h"
#include "kernel/text/utf.h"
#include "platform/descriptor.h"
#include "tests/fixtures/disk_image.h"

namespace {

using Fdisk::IoOperation;
using Kernel::Zar::Dll::Volume;

class NamedVolumeTest : public testing::Test {
 protected:
  // What a host hears when it names such a volume; 0 when that works.
  static uint32_t Open(const std::u16string& name) {
    try {
      Volume volume(name);
      return 0;
    } catch (const Common::Error& error) {
      return HostResult(error);
    }
  }

  // The count is in sectors and must not exceed 16, the size of the buffer. Its bytes are 7, so
  // that written sectors stand out from zeros.
  static uint32_t Move(Volume& volume, IoOperation operation, uint64_t position, uint64_t count) {
    std::vector<uint8_t> buffer(volume.GetSectorSize() * 16, 7);
    Common::Error status;
    volume.Io(status, operation, position, buffer.data(), count);
    return status ? HostResult(status) : 0;
  }

  // 1000 sectors and 100 bytes that fill no sector, so the last sector is 999.
  fixtures::DiskImage image{1000 * 512 + 100};
  const std::u16string name = Utf8ToWide(image.path());
};

TEST_F(NamedVolumeTest, AnImageFileIsReadAndWrittenInSectors) {
  Volume volume(name);
  EXPECT_EQ(volume.GetSectorSize(), 512);
  EXPECT_EQ(volume.LastSector(), 999);
  EXPECT_EQ(Move(volume, IoOperation::kWrite, 984, 16), 0);
  // tail counts bytes from 1, hence the 1 that is added. The 16 sectors give 8192 bytes that are
  // not zero, and the 100 bytes behind them must add none.
  EXPECT_TRUE(image.Run("[ $(tail -c +$((984 * 512 + 1)) $img | tr -d '\\0' | wc -c) = 8192 ]"));
  EXPECT_NE(Move(volume, IoOperation::kWrite, 985, 16), 0);
  // The position is 2^64 - 15, so adding 16 wraps around to 1, which a check of the plain sum
  // would let through.
  EXPECT_NE(Move(volume, IoOperation::kRead, ~uint64_t{0} - 14, 16), 0);
}

// A disk may count in other sectors than the one that its file system was made on.
TEST_F(NamedVolumeTest, ADeviceIsReadInTheSectorsOfItsFileSystem) {
  struct Case {
    const char* make;
    const char* of_device;
    uint32_t sector_size;
  };
  // The number in quotes is what the device counts in, the last one what the volume must report.
  // The 2 MiB are then 512 sectors of 4096 bytes or 4096 of 512.
  for (const auto& [make, of_device, sector_size] :
       {Case{"mkfs.fat -S 4096 -s 1 $img", "512", 4096}, Case{"mkfs.fat $img", "4096", 512},
        Case{"mke2fs -q -F -b 1024 $img", "4096", 512}}) {
    SCOPED_TRACE(make);
    ASSERT_TRUE(image.Run(std::string("truncate -s 0 $img && truncate -s 2M $img && ") + make));
    if (!image.Run(std::string("losetup --find --show $img --sector-size ") + of_device)) {
      GTEST_SKIP() << image.output();
    }
    const std::string device = image.output().substr(0, image.output().find('\n'));
    {
      // Its scope ends before the device is detached, so that the volume no longer holds it open.
      Volume volume(Utf8ToWide(device));
      EXPECT_EQ(volume.GetSectorSize(), sector_size);
      EXPECT_EQ(SectorCount(volume) * sector_size, 2u << 20);
      EXPECT_EQ(Move(volume, IoOperation::kRead, SectorCount(volume) - 16, 16), 0);
      EXPECT_EQ(Move(volume, IoOperation::kWrite, SectorCount(volume) - 16, 16), 0);
    }
    ASSERT_TRUE(image.Run("losetup --detach " + device));
  }
}

TEST_F(NamedVolumeTest, WhatIsNoVolumeIsToldApart) {
  constexpr uint32_t kNoSuchVolume = 20, kInvalidData = 13;
  // 4294967298 is 2^32 + 2 and would turn into 2 if it were cut to 32 bits.
  for (const char16_t* missing : {u"2", u"0", u"4294967298", u"", u"C:", u"/missing/disk.img"}) {
    EXPECT_EQ(Open(missing), kNoSuchVolume);
  }
  ASSERT_TRUE(image.Run("truncate -s 511 $img"));
  EXPECT_EQ(Open(name), kInvalidData);
}

TEST_F(NamedVolumeTest, WhoWritesIsAlone) {
  Volume volume(name);
  {
    Volume other(name);
    EXPECT_EQ(Move(other, IoOperation::kRead, 0, 1), 0);
    EXPECT_EQ(Move(volume, IoOperation::kWrite, 0, 1), 32) << "the volume is in use";
  }
  // Works as soon as the other volume is closed. The claim outlasts the write: opening the file
  // again is refused while this volume lives.
  EXPECT_EQ(Move(volume, IoOperation::kWrite, 0, 1), 0);
  EXPECT_EQ(Open(name), 32);
}

// The system's cache takes a write page by page, so a host that is killed would leave half of it.
TEST_F(NamedVolumeTest, WritesGoPastTheSystemsCache) {
  const platform::Descriptor file(open(image.path().c_str(), O_RDWR | O_DIRECT));
  if (!file) GTEST_SKIP() << "the file system has no such way";
  AlignedBuffer pages(8192);
  // Writes both pages past the cache. If they are found in it even so, the test could show nothing
  // and is skipped.
  ASSERT_EQ(pwrite(file.get(), pages.data(), pages.size(), 0), 8192);
  void* const view = mmap(nullptr, pages.size(), PROT_READ, MAP_SHARED, file.get(), 0);
  ASSERT_NE(view, MAP_FAILED);
  const auto is_cached = [&] {
    // One entry for each page of 4096 bytes. Only the lowest bit of an entry is defined, hence the
    // mask.
    unsigned char cached[2] = {};
    EXPECT_EQ(mincore(view, pages.size(), cached), 0);
    return (cached[0] | cached[1]) & 1;
  };
  if (is_cached()) GTEST_SKIP() << "the file system is nothing but cache";

  Volume volume(name);
  EXPECT_EQ(Move(volume, IoOperation::kWrite, 0, 16), 0);
  EXPECT_FALSE(is_cached());
  munmap(view, pages.size());
}

}  // namespace
