// A block of numbers that ends in their checksum: slot trees and free lists are made of these.
#pragma once

#include <cstdint>
#include <vector>

#include "image_engine/blocks/block_storage.h"
#include "kernel/bytes.h"

namespace resizer {

class ChecksummedBlock {
 public:
  static constexpr uint32_t CountFor(uint32_t block_size) { return block_size / 4 - 1; }

  explicit ChecksummedBlock(uint32_t block_size) : bytes_(block_size, 0xff) { Clear(); }

  uint32_t count() const { return CountFor(static_cast<uint32_t>(bytes_.size())); }
  uint32_t Get(uint32_t index) const { return LoadLe<uint32_t>(&bytes_[size_t{index} * 4]); }
  void Set(uint32_t index, uint32_t value) {
    StoreLe(&bytes_[size_t{index} * 4], value);
    changed_ = true;
  }
  void Clear();  // every number becomes kNoBlock
  void MarkChanged() { changed_ = true; }

  // Throws CorruptImage when the checksum does not match.
  void Read(BlockStorage& storage, uint32_t block);
  void Write(BlockStorage& storage, uint32_t block);

  bool changed() const { return changed_; }  // since it was last read or written

 private:
  std::span<uint8_t> numbers() { return std::span(bytes_).first(bytes_.size() - 4); }
  uint8_t* checksum() { return &bytes_[bytes_.size() - 4]; }

  std::vector<uint8_t> bytes_;
  bool changed_ = false;
};

}  // namespace resizer
