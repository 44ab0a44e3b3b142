// The data of a container archive as one stream, for reading.
//
// The data is cut into logical blocks, which the block map finds in the file; one that was never
// written reads as zeros.
#pragma once

#include <cstdint>
#include <memory>
#include <span>
#include <vector>

#include "archive_media/archive_requests.h"
#include "archive_media/container/block_map.h"
#include "archive_media/container/container_file.h"
#include "file_access/streams.h"

namespace backupmedia {

class ContainerArchive : public virtual ri_file {
 public:
  // `header_block` is what `file` answered when it was opened. Throws Common::Error.
  ContainerArchive(std::unique_ptr<ContainerFile> file, std::span<uint8_t> header_block);

  void read(void* buffer, uint64_t count, uint64_t& done) override;
  uint64_t seek_set(uint64_t position) override;
  uint64_t seek_cur(int64_t delta) override { return seek_set(position_ + delta); }
  uint64_t seek_end(int64_t delta) override { return seek_set(size_ + delta); }
  uint64_t size() override { return size_; }

  // Answers AllocatedRangesRequest, CommittedSizeRequest and MarkCommittedSizeRequest.
  void control(control_request& request) override;

 protected:
  // Both take ranges that lie within the data, and throw. `done` grows with what was read.
  virtual void ReadRange(uint64_t position, std::span<uint8_t> bytes, uint64_t& done);
  virtual std::vector<AllocatedRange> FindAllocated(uint64_t position, uint64_t length);

  const std::unique_ptr<ContainerFile> file_;
  const uint32_t block_size_;
  BlockMap blocks_;
  uint64_t size_;
  uint64_t committed_size_;
  uint64_t position_ = 0;

 private:
  struct Stretch {
    uint64_t physical;  // block; 0 when the bytes were never written
    uint64_t length;    // in bytes
  };

  // The stretch that begins at `position`, cut to `length` bytes.
  Stretch FindStretch(uint64_t position, uint64_t length);
};

}  // namespace backupmedia
