// The file of a container archive that is being written.
//
// Readers and one writer share the file, also from different processes: new blocks are written
// where no stored header leads, and only the next header block makes them visible.
#pragma once

#include <cstdint>
#include <memory>
#include <optional>
#include <span>
#include <string>

#include "archive_media/container/container_file.h"

namespace backupmedia {

class WritableContainerFile : public ContainerFile {
 public:
  WritableContainerFile(std::unique_ptr<rio_dir> folder, std::u16string name,
                        std::unique_ptr<ArchiveCallback> callback, bool exclusive);

  // Writes whole blocks. When the disk is full, the owner may make room.
  void WriteBlocks(uint64_t block, std::span<const uint8_t> bytes);

  // Keeps new readers away until the next CommitHeader has ended. False when there are readers.
  bool LockOutReaders();

  // Makes the map roots in `block` current, with the sizes and the cursor of `header`. Everything
  // that they lead to must have been written. `reset` tells that blocks which were free before are
  // free for use now. After a failure the old header or the new one is current, and the next
  // opening goes on from there.
  void CommitHeader(ContainerHeader header, std::span<uint8_t> block, bool reset);

 private:
  std::unique_ptr<ri_file> OpenFile() override;
  void CheckReopened(const LoadedHeader& loaded) override;
  void WriteCopies(const ContainerHeader& header, std::span<const uint8_t> block);
  void WriteCopy(bool first, std::span<const uint8_t> block);
  void FlushFile();

  rio_dir& writable_folder_;
  rio_file* writable_ = nullptr;            // the open file
  std::optional<ContainerHeader> pending_;  // of a commit that failed
  bool readers_locked_out_ = false;
};

}  // namespace backupmedia
