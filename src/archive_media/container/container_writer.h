// A container archive opened for writing at any place.
//
// Nothing changes for readers until flush() has succeeded; what was written since the last flush is
// lost with the stream. Written blocks wait in a cache, so that they get places side by side.
#pragma once

#include <cstdint>
#include <memory>
#include <span>
#include <string_view>
#include <vector>

#include "archive_media/archive_callback.h"
#include "archive_media/container/block_allocator.h"
#include "archive_media/container/container_archive.h"
#include "archive_media/container/writable_container_file.h"
#include "file_access/folders.h"

namespace backupmedia {

class ContainerWriter : public ContainerArchive, public rio_file {
 public:
  // `header_block` is what `file` answered when it was opened. Throws Common::Error.
  ContainerWriter(std::unique_ptr<WritableContainerFile> file, std::span<uint8_t> header_block);

  void write(const void* buffer, uint64_t count, uint64_t& done) override;
  void flush() override;
  void set_size(uint64_t size) override;

  // Also answers DiscardRangeRequest.
  void control(control_request& request) override;

 private:
  void ReadRange(uint64_t position, std::span<uint8_t> bytes, uint64_t& done) override;
  std::vector<AllocatedRange> FindAllocated(uint64_t position, uint64_t length) override;

  uint64_t cache_start() const { return cache_first_ * block_size_; }
  uint64_t cache_end() const { return (cache_first_ + cache_count_) * block_size_; }
  std::span<uint8_t> CacheFor(uint64_t position, uint64_t length);
  void LoadBlock(uint64_t block, std::span<uint8_t> place);
  void FlushCache();

  void Place(uint64_t first, uint64_t physical, uint64_t count);
  void Resize(uint64_t size);
  void Discard(uint64_t offset, uint64_t length);
  void Commit();

  WritableContainerFile& writable_;
  BlockAllocator allocator_;

  // The logical blocks from cache_first_ on, newer than those in the file.
  std::vector<uint8_t> cache_;
  uint64_t cache_first_ = 0;
  uint64_t cache_count_ = 0;
};

// Opens an existing container archive for reading and writing. With `exclusive` nobody else may
// have the file open. After a failure `archive` is null.
Common::Error OpenContainerWriter(rio_dir& folder, std::u16string_view name,
                                  std::unique_ptr<ArchiveCallback> callback, bool exclusive,
                                  std::unique_ptr<rio_file>& archive);

}  // namespace backupmedia
