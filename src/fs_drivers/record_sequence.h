// The backup records of one object, from parts that follow each other: bytes that are known, and
// ranges of its contents, which are read when their turn comes.
#pragma once

#include <deque>
#include <functional>
#include <string_view>

#include "fs_drivers/driver_objects.h"
#include "platform/backup_stream_id.h"

class RecordSequence : public FileSystemDriver::BackupObject {
 public:
  using Bytes = std::vector<uint8_t>;
  // Reads the contents from an offset on, as many bytes as there is room for, or throws.
  using Reader = std::function<void(uint64_t offset, std::span<uint8_t> bytes)>;

  void Add(backup_record_kind record, Bytes bytes);
  void AddRange(backup_record_kind record, uint64_t offset, uint64_t length, Reader read);
  // Contents of which only some ranges are stored, as backup data.
  void AddSparseBlocks(std::u16string_view name, uint64_t size, std::vector<AllocatedRange> ranges,
                       const Reader& read);

  static Bytes StreamHeader(platform::BackupStream id, uint32_t attributes, uint64_t size,
                            std::u16string_view name = {});

  uint64_t Fetch(std::span<uint8_t> buffer) override;

 protected:
  // Called when all parts were fetched: adds the next ones, if there are any.
  virtual void AddMore() {}

 private:
  struct Part {
    backup_record_kind record;
    uint64_t offset;
    uint64_t length;
    Reader read;
  };

  void Announce();

  std::deque<Part> parts_;
};
