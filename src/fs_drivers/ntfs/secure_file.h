// The security descriptors of a volume since version 3. Files name theirs by a number; equal ones
// are stored once.
#pragma once

#include <cstdint>
#include <memory>
#include <span>
#include <vector>

#include "fs_drivers/ntfs/index.h"

namespace ntfs {

class SecureFile {
 public:
  explicit SecureFile(NTFSDriver& driver);
  ~SecureFile();

  std::vector<uint8_t> GetDescriptor(uint32_t id);
  // Adds a descriptor that the volume does not have yet. None has the number 0. Within a change.
  uint32_t GetSecurityId(std::span<const uint8_t> descriptor);

 private:
  uint64_t Append(std::span<const uint8_t> record);
  std::vector<uint8_t> Read(std::span<const uint8_t> place);

  NTFSDriver& driver_;
  std::shared_ptr<BaseFileRecord> file_;
  Stream& data_;
  Index by_id_;
  Index by_hash_;
  uint32_t next_id_;
};

}  // namespace ntfs
