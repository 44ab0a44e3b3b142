// The file of a container archive, as reading sees it: opened, locked, and opened again after a
// failure, when the archive's owner wants another try.
//
// Everything throws Common::Error.
#pragma once

#include <cstdint>
#include <memory>
#include <span>
#include <string>
#include <vector>

#include "archive_media/archive_callback.h"
#include "archive_media/container/block_map.h"
#include "archive_media/container/header_block.h"
#include "archive_media/volume_header.h"
#include "file_access/folders.h"

namespace backupmedia {

class ContainerFile : public BlockMap::Source {
 public:
  // `name` is an entry of `folder`. `callback` may be null. With `exclusive` nobody may write the
  // file meanwhile, so the header is read without a lock.
  ContainerFile(std::unique_ptr<ri_dir> folder, std::u16string name,
                std::unique_ptr<ArchiveCallback> callback, bool exclusive);

  // Opens the file for the first time; answers its current header block.
  std::vector<uint8_t> Open();

  uint32_t block_size() const { return volume_.data_offset; }
  const ContainerHeader& header() const { return header_; }

  // Reads `bytes.size()` bytes from `offset` bytes behind the start of `block` on. `done` grows
  // with what arrives, also when the rest fails.
  void Read(uint64_t block, uint64_t offset, std::span<uint8_t> bytes, uint64_t& done);
  void ReadBlock(uint64_t block, std::span<uint8_t> page) override;

 protected:
  // A failure of the file itself: it may work after the next opening.
  struct FileFailure : Common::Error {
    explicit FileFailure(Common::Error error) : Common::Error(std::move(error)) {}
  };

  struct LoadedHeader {
    ContainerHeader header;
    std::vector<uint8_t> block;
    bool in_first_copy;
  };

  // Byte 511 is locked by everybody who shares the file for reading, byte 510 by the one who writes
  // or who lets nobody write.
  static constexpr uint64_t kReaderLock = 511;
  static constexpr uint64_t kWriterLock = 510;

  static void ThrowFileError(file_object& file);
  uint64_t PositionOf(uint64_t block, uint64_t offset) const;

  // Opens and locks the file.
  virtual std::unique_ptr<ri_file> OpenFile();
  // Refuses a file that, opened again, is no longer what the maps in memory describe.
  virtual void CheckReopened(const LoadedHeader& loaded);

  void EnsureOpen();
  // Asks the owner after a failure; returns when the operation shall be tried again.
  void AskOwner(const Common::Error& failure, bool writing);

  const std::unique_ptr<ri_dir> folder_;
  const std::u16string name_;
  const bool exclusive_;
  bool retry_reads_ = true;
  std::unique_ptr<ri_file> file_;  // null after a failure
  VolumeHeader volume_;            // of block 0
  ContainerHeader header_;
  bool in_first_copy_ = true;  // where header_ lies
  uint32_t write_count_ = 0;

 private:
  static void ReadAt(ri_file& file, uint64_t position, std::span<uint8_t> bytes);
  LoadedHeader LoadHeader(ri_file& file);
  void LoadVolume(ri_file& file);

  const std::unique_ptr<ArchiveCallback> callback_;
  uint32_t read_count_ = 0;
};

}  // namespace backupmedia
