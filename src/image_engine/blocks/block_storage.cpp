/*
 * Turns block numbers into offsets, number times block size, and moves whole blocks between
 * buffers and the image's stream. Block contents go through stream(), which is the cipher wrapper
 * once SetKey has made one; the size, the filling of gaps and the archive requests use raw_
 * directly. A stream that only reads is put behind ReadOnlyStream, so the rest of the class knows
 * a single stream type.
 */
#include "image_engine/blocks/block_storage.h"

#include <vector>

#include "archive_media/archive_requests.h"
#include "fs_processors/errors.h"
#include "image_engine/blocks/read_only_stream.h"
#include "image_engine/image_io.h"
#include "kernel/rounding.h"

namespace resizer {

namespace {

// Slots use this value as kSequentialChunk and the bit above it as kSharedBlock.
constexpr uint32_t kBlockLimit = 0x7ffffffe;  // numbers from here on mean something else
constexpr int kWriteAttempts = 3;

void Write(rio_file& stream, uint64_t position, std::span<const uint8_t> data) {
  stream.seek_set(position);
  WriteExact(stream, data.data(), data.size());
  ThrowIfWriteFailed(Here(), stream);
}

}  // namespace

BlockStorage::BlockStorage(ri_file& stream)
    : read_only_(std::make_unique<ReadOnlyStream>(stream)), raw_(*read_only_) {}

BlockStorage::BlockStorage(rio_file& stream) : raw_(stream) {}

BlockStorage::~BlockStorage() = default;

void BlockStorage::SetBlockSize(uint32_t size) {
  if (!IsBlockSize(size)) throw CorruptImage(Here());
  block_size_ = size;
  if (wrapper_) wrapper_->SetBlockSize(size);
}

void BlockStorage::SetKey(const EncryptionKeyBlob& key) {
  wrapper_.reset();
  if (Common::Error error = OpenBlockAccessWrapper(&raw_, key, wrapper_)) {
    ThrowImageIoError(Here(), resizer_errors::kReadFailed, std::move(error));
  }
  // The key and the block size may be set in either order, as each call hands the size to the
  // wrapper.
  if (wrapper_ && block_size_ != 0) wrapper_->SetBlockSize(block_size_);
}

uint64_t BlockStorage::GetBlockCount() {
  const uint64_t end = raw_.size();
  ThrowIfReadFailed(Here(), raw_);
  return DivideUp(end, block_size_);
}

uint32_t BlockStorage::NextBlock() {
  const uint64_t block = GetBlockCount();
  if (block >= kBlockLimit) throw DiskFull(Here());
  // Archives take nothing behind their end, which a write that failed may have left inside a block.
  const uint64_t end = raw_.size();
  ThrowIfReadFailed(Here(), raw_);
  // With blocks of 4096 bytes and an end at 10000, block is 3 and gap is 12288 - 10000 = 2288
  // zeros.
  const uint64_t gap = block * block_size_ - end;
  if (gap != 0) Write(raw_, end, std::vector<uint8_t>(gap));
  return static_cast<uint32_t>(block);
}

void BlockStorage::ReadBlock(uint32_t block, std::span<uint8_t> buffer) {
  stream().seek_set(uint64_t{block} * block_size_);
  ReadExact(stream(), buffer.data(), buffer.size());
  ThrowIfReadFailed(Here(), stream());
}

void BlockStorage::WriteBlock(uint32_t block, std::span<const uint8_t> buffer) {
  for (int attempt = 1;; ++attempt) {
    try {
      return Write(stream(), uint64_t{block} * block_size_, buffer);
    } catch (const Common::Error& error) {
      // More attempts would not help a full disk. Each attempt seeks anew, so it starts at the
      // block's first byte again.
      if (attempt == kWriteAttempts || error.Is(resizer_errors::kDiskFull)) throw;
    }
  }
}

uint32_t BlockStorage::AppendBlock() {
  const uint32_t block = NextBlock();
  WriteBlock(block, std::vector<uint8_t>(block_size_));
  return block;
}

void BlockStorage::Preserve() {
  PreserveRequest request;
  raw_.control(request);
  ThrowIfWriteFailed(Here(), raw_);
}

void BlockStorage::Commit() {
  CommitRequest request;
  raw_.control(request);
  ThrowIfWriteFailed(Here(), raw_);
}

}  // namespace resizer
