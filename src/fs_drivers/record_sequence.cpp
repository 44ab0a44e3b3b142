/*
 * Hands out queued parts piece by piece, always from the front of the queue. Announce publishes
 * the kind and size of the next piece, and Fetch delivers exactly that piece, then announces
 * again. When the queue is empty, AddMore gets a chance to refill it before the end is announced.
 */
#include "fs_drivers/record_sequence.h"

#include <algorithm>

#include "kernel/bytes.h"

using platform::BackupStream;
using platform::BackupStreamId;

namespace {

constexpr uint64_t kPiece = 65536;

}  // namespace

void RecordSequence::Add(backup_record_kind record, Bytes bytes) {
  const uint64_t size = bytes.size();
  // The size was taken above because the bytes move into the reader here, which then owns them
  // until the part is dropped.
  AddRange(record, 0, size, [bytes = std::move(bytes)](uint64_t offset, std::span<uint8_t> piece) {
    std::copy_n(bytes.begin() + offset, piece.size(), piece.begin());
  });
}

void RecordSequence::AddRange(backup_record_kind record, uint64_t offset, uint64_t length,
                              Reader read) {
  // Keeps empty parts out of the queue, so an announced size of 0 can only mean the end.
  if (length == 0) return;
  parts_.push_back({record, offset, length, std::move(read)});
  Announce();
}

void RecordSequence::AddSparseBlocks(std::u16string_view name, uint64_t size,
                                     std::vector<AllocatedRange> ranges, const Reader& read) {
  // An empty block tells how long a file is that ends in a hole.
  if (ranges.empty() || ranges.back().offset + ranges.back().length < size) {
    // Ranges must ascend, since only the last one is checked. With size 200000 and a last range
    // ending at 65536, this adds {200000, 0}: a header and an offset without data.
    ranges.push_back({size, 0});
  }
  for (const AllocatedRange& range : ranges) {
    // The block's size counts the offset that stands before the data.
    Bytes header = StreamHeader(BackupStream::sparse_block, BackupStreamId::kSparse,
                                range.length + sizeof(range.offset), name);
    Append(header, range.offset);
    Add(backup_record_kind::backup_data, std::move(header));
    AddRange(backup_record_kind::backup_data, range.offset, range.length, read);
  }
}

RecordSequence::Bytes RecordSequence::StreamHeader(BackupStream id, uint32_t attributes,
                                                   uint64_t size, std::u16string_view name) {
  Bytes header =
      BackupStreamId{id, attributes, size, static_cast<uint32_t>(2 * name.size())}.ToBytes();
  Append(header, name);
  return header;
}

uint64_t RecordSequence::Fetch(std::span<uint8_t> buffer) {
  // Too small a buffer takes nothing, so the same piece can be asked for again. 100000 bytes come
  // as 65536 and then 34464.
  if (parts_.empty() || buffer.size() < piece_size_) return 0;
  Part& part = parts_.front();
  const uint64_t size = piece_size_;
  // Reading comes before the part advances: if the reader throws, the position is unchanged.
  part.read(part.offset, buffer.first(size));
  part.offset += size;
  part.length -= size;
  if (part.length == 0) parts_.pop_front();
  Announce();
  return size;
}

void RecordSequence::Announce() {
  // AddMore may call Add, which leads back here; the queue is no longer empty then, so it does not
  // recurse further.
  if (parts_.empty()) AddMore();
  record_ = parts_.empty() ? backup_record_kind::none : parts_.front().record;
  piece_size_ = parts_.empty() ? 0 : std::min(parts_.front().length, kPiece);
}
