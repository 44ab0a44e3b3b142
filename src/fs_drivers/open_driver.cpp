#include "fs_drivers/open_driver.h"

#include <vector>

#include "fs_drivers/ext/ext_driver.h"
#include "fs_drivers/fat/fat_driver.h"
#include "fs_drivers/hfsplus/hfsplus_driver.h"
#include "fs_drivers/ntfs/ntfs_driver.h"
#include "fs_drivers/refs/refs_driver.h"
#include "kernel/errors/status.h"

namespace {

using Probe = std::shared_ptr<FileSystemDriver> (*)(const DriverVolume& volume);

// A driver that does not know the volume, or finds it damaged, throws from its constructor. One
// that lacks memory cannot tell, and no other may take its volume.
template <typename Driver>
std::shared_ptr<FileSystemDriver> ProbeWith(const DriverVolume& volume) {
  try {
    return std::make_shared<Driver>(volume);
  } catch (const Common::Error& error) {
    if (IsOutOfMemory(error)) throw;
    return nullptr;
  }
}

// In the order in which they are asked: FAT, NTFS, ReFS, ext, HFS+.
constexpr std::initializer_list<Probe> kProbes = {
    ProbeWith<FATDriver>,          ProbeWith<ntfs::NTFSDriver>,       ProbeWith<ReFSDriver>,
    ProbeWith<extfs::ExtfsDriver>, ProbeWith<hfsplus::HFSPlusDriver>,
};

}  // namespace

std::shared_ptr<FileSystemDriver> OpenFileSystemDriver(DriverVolume volume) {
  std::vector<uint8_t> boot_sector;
  if (volume.boot_sector.empty()) {
    boot_sector.resize(volume.device.GetSectorSize());
    Common::Error status;
    volume.device.Io(status, Fdisk::IoOperation::kRead, volume.first_sector, boot_sector.data(), 1);
    if (IsOutOfMemory(status)) throw status;
    if (status) return nullptr;
    volume.boot_sector = boot_sector;
  }
  for (const Probe probe : kProbes) {
    if (auto driver = probe(volume)) return driver;
  }
  return nullptr;
}

std::unique_ptr<rio_dir> TryMountFileSystem(Fdisk::SimpleDisk& device, uint64_t first_sector,
                                            uint64_t sector_count) {
  const auto driver = OpenFileSystemDriver({.device = device,
                                            .first_sector = first_sector,
                                            .sector_count = sector_count,
                                            .boot_sector = {},
                                            .filter = {}});
  return driver ? driver->OpenRootDirectory() : nullptr;
}
