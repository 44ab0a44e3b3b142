// A disk whose reads come from another disk and whose writes land in a side file.
//
// The side file holds the written bytes and, after a commit, a table of what they replace
// (docs/formats/mount_file.md). Whoever mounts the partition lays that over it.
#pragma once

#include <map>
#include <memory>
#include <optional>

#include "file_access/streams.h"
#include "fs_formats/sector_device.h"

namespace Kernel::Zar::Mount {

class SimpleDiskRedirector : public Fdisk::SimpleDisk {
 public:
  // Goes on with what `side_file` holds. One that is no side file is never written to: every
  // operation answers what is wrong with it.
  SimpleDiskRedirector(std::unique_ptr<Fdisk::SimpleDisk> disk,
                       std::unique_ptr<rio_file> side_file);

  // Commits; a caller that must know whether that worked does it first.
  ~SimpleDiskRedirector() override;

  void Io(Common::Error& status, Fdisk::IoOperation operation, uint64_t position, void* buffer,
          uint64_t count) override;

 private:
  // The bytes that replace a range of the disk. Ranges never overlap.
  struct Replacement {
    uint64_t length;
    uint64_t file_position;
  };
  using Replacements = std::map<uint64_t, Replacement>;  // by their first byte on the disk

  Common::Error Read(uint64_t offset, uint8_t* buffer, uint64_t length);
  Common::Error ReadDisk(uint64_t offset, uint8_t* buffer, uint64_t length);
  Common::Error ReadReplaced(uint64_t file_position, uint8_t* buffer, uint64_t length);
  Common::Error Write(uint64_t offset, const uint8_t* buffer, uint64_t length);
  Common::Error CutTable();
  Common::Error CommitMap();
  Common::Error LoadMap();

  // The first replacement that reaches beyond `offset`.
  Replacements::iterator FirstBehind(uint64_t offset);
  void Replace(uint64_t offset, Replacement replacement);

  const std::unique_ptr<Fdisk::SimpleDisk> disk_;
  const std::unique_ptr<rio_file> file_;
  Replacements replacements_;
  std::optional<uint64_t> table_position_;  // none while the file ends with data
  Common::Error load_error_;
};

// Null when the disk's sectors cannot be counted in bytes: its figures come from an archive.
std::unique_ptr<SimpleDiskRedirector> MakeSimpleDiskRedirector(
    std::unique_ptr<Fdisk::SimpleDisk> disk, std::unique_ptr<rio_file> side_file);

}  // namespace Kernel::Zar::Mount
