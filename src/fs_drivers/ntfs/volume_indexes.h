// Two tables of a volume that lead to files: by the identifiers that some have, and by the reparse
// points that others have. Both exist since version 3.
#pragma once

#include <cstdint>
#include <memory>
#include <span>

#include "fs_drivers/ntfs/index.h"

namespace ntfs {

class ObjectIdIndex {
 public:
  explicit ObjectIdIndex(NTFSDriver& driver);
  ~ObjectIdIndex();

  // Within a change. What is unknown changes nothing.
  void Remove(std::span<const uint8_t> id);

 private:
  std::shared_ptr<BaseFileRecord> file_;
  std::unique_ptr<Index> table_;  // null on a volume without one
};

class ReparseIndex {
 public:
  explicit ReparseIndex(NTFSDriver& driver);
  ~ReparseIndex();

  // Within a change. Throws "create failed" on a volume without the table.
  void Add(uint32_t tag, uint64_t reference);
  void Remove(uint32_t tag, uint64_t reference);

 private:
  std::shared_ptr<BaseFileRecord> file_;
  std::unique_ptr<Index> table_;
};

}  // namespace ntfs
