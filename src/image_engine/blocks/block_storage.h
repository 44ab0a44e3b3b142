// The blocks of an image that are found by number and can be rewritten: block n is the n-th stretch
// of the image's stream of the size that the image names.
#pragma once

#include <bit>
#include <cstdint>
#include <memory>
#include <span>

#include "encryption/block_access.h"
#include "file_access/streams.h"
#include "image_engine/image_io.h"

namespace resizer {

// An image with blocks names a power of two. Smaller ones hold no tree, larger ones no machine.
inline constexpr uint32_t kSmallestBlockSize = 512;
inline constexpr uint32_t kLargestBlockSize = 16 << 20;
constexpr bool IsBlockSize(uint32_t size) {
  return std::has_single_bit(size) && size >= kSmallestBlockSize && size <= kLargestBlockSize;
}

// Every failure is thrown: "read error", "write error" or, for a full disk, "disk is full".
class BlockStorage {
 public:
  // The stream outlives the storage.
  explicit BlockStorage(ri_file& stream);   // only reads
  explicit BlockStorage(rio_file& stream);  // reads and writes
  ~BlockStorage();

  // Comes before any access to a block. `size` must pass IsBlockSize, else CorruptImage.
  void SetBlockSize(uint32_t size);
  uint32_t block_size() const { return block_size_; }  // 0 until set

  // Every block is enciphered with the key from now on, in place of any earlier one.
  void SetKey(const EncryptionKeyBlob& key);

  bool writable() const { return !read_only_; }

  // Blocks in the stream. A part of a block counts.
  uint64_t GetBlockCount();

  // The number of the block behind the stream's end, for a caller that writes it at once. DiskFull
  // when numbers run out.
  uint32_t NextBlock();

  // Buffers are one block long. A write that fails is tried again before it is given up.
  void ReadBlock(uint32_t block, std::span<uint8_t> buffer);
  void WriteBlock(uint32_t block, std::span<const uint8_t> buffer);

  // Writes a block of zeros behind the stream's end and answers its number.
  uint32_t AppendBlock();

  void Preserve();  // what is written from now on stays, also without a flush of the archive
  void Commit();    // what was written so far is on disk afterwards

 private:
  rio_file& stream() { return wrapper_ ? *wrapper_ : raw_; }

  std::unique_ptr<rio_file> read_only_;  // over a stream that only reads
  rio_file& raw_;
  std::unique_ptr<BlockAccessWrapper> wrapper_;
  uint32_t block_size_ = 0;
};

}  // namespace resizer
