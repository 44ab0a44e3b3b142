/*
 * Walks a sequence of backup streams once per run and hands each to the data or the metadata
 * consumer, header first, then name and data in parts. position_ starts at zero with every run
 * while delivered_, deferred_ and deferred_put_ stay, so comparing the first two tells what a
 * later run must pass over. Object id streams collect in memory and are put once the input has
 * ended.
 */
#include "file_access/backup/backup_stream_copy.h"

#include <algorithm>
#include <cstring>

namespace {

using platform::BackupStream;

constexpr uint64_t kPartSize = 65536;

Common::Error Fail(ErrorSiteId site, CodedMessage message, Common::Error cause = {}) {
  return Common::Error(site, message).CausedBy(std::move(cause));
}

// A sparse block's place in the file is read and written like a part of the name.
uint64_t NameSize(const platform::BackupStreamId& header) {
  return uint64_t{header.name_size} + (header.id == BackupStream::sparse_block ? 8 : 0);
}

// Keeps the sum of name and data size within int64_t, which DeliverStream and SkipStream rely on
// when they add and cast. A sparse block's size includes the 8 bytes of its place, so it cannot be
// smaller.
bool IsSound(const platform::BackupStreamId& header) {
  const bool is_block = header.id == BackupStream::sparse_block;
  return header.size <= uint64_t{INT64_MAX} - header.name_size && (!is_block || header.size >= 8);
}

}  // namespace

Common::Error BackupStreamCopy::Run(ri_file& input) {
  position_ = 0;
  Common::Error error = CopyStreams(input);
  return error ? Fail(Here(), file_errors::kReadFailed, std::move(error)) : error;
}

Common::Error BackupStreamCopy::CopyStreams(ri_file& input) {
  for (;;) {
    uint8_t bytes[Header::kSize];
    uint64_t count = 0;
    input.read(bytes, sizeof(bytes), count);
    if (input.has_error()) return Fail(Here(), file_errors::kReadFailed, input.take_error());
    // The input may end only between streams: no bytes at all is the regular end, part of a header
    // is corruption.
    if (count == 0) return PutDeferred();
    if (count != sizeof(bytes)) return Fail(Here(), file_errors::kFileCorrupted);

    const Header header = Header::FromBytes(bytes);
    if (!IsSound(header)) return Fail(Here(), file_errors::kFileCorrupted);
    const bool is_data = header.id == BackupStream::data || header.id == BackupStream::sparse_block;
    file_backup_stream* const target = is_data ? data_ : metadata_;
    position_ += sizeof(bytes);
    Common::Error error = target ? DeliverStream(*target, input, header)
                                 : SkipStream(input, header, header.name_size + header.size);
    if (error) return error;
  }
}

Common::Error BackupStreamCopy::DeliverStream(file_backup_stream& target, ri_file& input,
                                              const Header& header) {
  const bool defer = header.id == BackupStream::object_id;
  // A header that an earlier run delivered left delivered_ at or beyond position_, so it is not
  // sent again.
  if (delivered_ < position_) {
    auto part = target.create(Header::kSize);
    if (!part) return Fail(Here(), file_errors::kNoMemory, target.take_error());
    std::memcpy(part->data(), header.ToBytes().data(), Header::kSize);
    if (Common::Error error = Deliver(target, std::move(part), defer)) return error;
  }

  uint64_t left = header.name_size + header.size;
  // Resumes inside the stream. With 200000 bytes after the header and two parts of 65536
  // delivered, 131072 are passed over and the other 68928 go out as 65536 and 3392.
  if (delivered_ > position_) {
    const uint64_t skipped = std::min(left, delivered_ - position_);
    if (Common::Error error = SkipStream(input, header, skipped)) return error;
    left -= skipped;
  }
  while (left > 0) {
    const uint64_t size = std::min(left, kPartSize);
    if (Common::Error error = DeliverPart(target, input, size, defer)) return error;
    left -= size;
  }
  return {};
}

Common::Error BackupStreamCopy::SkipStream(ri_file& input, const Header& header, uint64_t count) {
  // Name bytes have to be read, as the input seeks only within a stream's data; what count has
  // beyond them is seeked over.
  uint64_t in_name = std::min(count, NameSize(header));
  const uint64_t in_data = count - in_name;
  position_ += count;
  while (in_name > 0) {
    uint8_t ignored[1024];
    const uint64_t size = std::min<uint64_t>(in_name, sizeof(ignored));
    ReadExact(input, ignored, size);
    if (input.has_error()) return Fail(Here(), file_errors::kReadFailed, input.take_error());
    in_name -= size;
  }
  if (in_data == 0) return {};
  const uint64_t reached = input.seek_cur(static_cast<int64_t>(in_data));
  if (input.has_error()) return Fail(Here(), file_errors::kSeekFailed, input.take_error());
  // After a seek that stops short, the next read would take data for a header, so the input's
  // position has to match ours.
  return reached == position_ ? Common::Error() : Fail(Here(), file_errors::kSeekFailed);
}

Common::Error BackupStreamCopy::DeliverPart(file_backup_stream& target, ri_file& input,
                                            uint64_t size, bool defer) {
  auto part = target.create(size);
  if (!part) return Fail(Here(), file_errors::kNoMemory, target.take_error());
  ReadExact(input, part->data(), size);
  if (input.has_error()) return Fail(Here(), file_errors::kReadFailed, input.take_error());
  position_ += size;
  return Deliver(target, std::move(part), defer);
}

Common::Error BackupStreamCopy::Deliver(file_backup_stream& target, std::unique_ptr<raw_data> part,
                                        bool defer) {
  const uint64_t size = part->size();
  if (defer) {
    deferred_.insert(deferred_.end(), part->data(), part->data() + size);
  } else {
    target.put(std::move(part));
    if (target.has_error()) return Fail(Here(), file_errors::kWriteFailed, target.take_error());
  }
  // Set only once the part is put or kept, so the next run repeats a failed put, and ahead of the
  // callback, so a part is not sent again after a cancel.
  delivered_ = position_;
  const bool goes_on = !callback_ || callback_->chunk(size);
  return goes_on ? Common::Error() : Fail(Here(), file_errors::kCanceled);
}

// Only streams bound for a non-null metadata_ fill deferred_, so the loop does not run without
// one. deferred_put_ moves after each good put, which lets a later run go on from there. The
// callback already counted these bytes when they were deferred.
Common::Error BackupStreamCopy::PutDeferred() {
  while (deferred_put_ < deferred_.size()) {
    const size_t size = std::min<size_t>(deferred_.size() - deferred_put_, kPartSize);
    auto part = metadata_->create(size);
    if (!part) return Fail(Here(), file_errors::kNoMemory, metadata_->take_error());
    std::memcpy(part->data(), deferred_.data() + deferred_put_, size);
    metadata_->put(std::move(part));
    if (metadata_->has_error()) {
      return Fail(Here(), file_errors::kWriteFailed, metadata_->take_error());
    }
    deferred_put_ += size;
  }
  return {};
}
