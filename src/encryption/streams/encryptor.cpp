#include "encryption/encryptor.h"

#include <algorithm>
#include <array>
#include <utility>
#include <vector>

#include "encryption/segment_requests.h"
#include "encryption/streams/stream_wrapper.h"
#include "kernel/random.h"

namespace {

constexpr uint32_t kDefaultBufferSize = 16384;

// Of an open segment, between one and two cipher blocks are always held back: only the data that
// follows, or the segment's end, completes them. The class of the data is held back with them.
class FileEncryptor final : public o_file {
 public:
  FileEncryptor(o_file& stream, const Crypto::CryptEngine& engine, std::span<const uint8_t> key)
      : stream_(stream),
        block_size_(engine.block_size()),
        cipher_(engine.SetKey(key)),
        buffer_(kDefaultBufferSize) {
    TakeErrorFrom(stream_, *this);
  }

  void write(const void* data, uint64_t count, uint64_t& done) override;
  void flush() override;
  void control(control_request& request) override;

 private:
  void Answer(OpenSegmentRequest& request);
  void Answer(CloseSegmentRequest& request);
  void Answer(DataClassRequest& request);
  void Answer(const OutputBufferRequest& request);

  void WriteStaged(const uint8_t* data, uint64_t count, uint64_t& done);
  void WriteBulk(const uint8_t* data, uint64_t count, uint64_t& done);
  void Stage(const uint8_t* data, uint64_t count, uint64_t& done);
  bool FlushStaged(uint64_t count);
  bool SendDataClass();
  bool StartSegment(OpenSegmentRequest& request);
  bool TakeErrorButNotSupported();

  bool IsOpen() const { return staged_ != 0; }
  uint64_t ToBlockEnd(uint64_t value) const {
    return (block_size_ - value % block_size_) % block_size_;
  }
  void RecordInvalidUsage(ErrorSiteId site) {
    set_error(Common::Error(site, file_errors::kInvalidUsage));
  }

  o_file& stream_;
  const uint64_t block_size_;
  const std::unique_ptr<Crypto::CbcCipher> cipher_;
  std::array<uint8_t, Crypto::CryptEngine::kMaxBlockSize> chain_;
  std::vector<uint8_t> buffer_;  // ciphertext on its way to the stream

  std::array<uint8_t, 2 * Crypto::CryptEngine::kMaxBlockSize> staging_;
  uint64_t staged_ = 0;    // none: no segment is open
  uint64_t position_ = 0;  // in the stream, of the first staged byte

  // Data classes. Of two that meet in one block, the block takes the higher.
  int32_t sent_class_ = 0;
  int32_t first_class_ = 0;   // of the first staged block
  int32_t second_class_ = 0;  // of the second
  int32_t newest_class_ = 0;  // of the data that is written next
};

void FileEncryptor::write(const void* data, uint64_t count, uint64_t& done) {
  done = 0;
  if (has_error() || count == 0) return;
  if (!IsOpen()) return RecordInvalidUsage(Here());
  if (staged_ < 2 * block_size_) first_class_ = std::max(first_class_, newest_class_);
  if (staged_ <= block_size_ || second_class_ < newest_class_) second_class_ = newest_class_;
  RecordErrors(*this, [&] { WriteStaged(static_cast<const uint8_t*>(data), count, done); });
}

void FileEncryptor::WriteStaged(const uint8_t* data, uint64_t count, uint64_t& done) {
  for (;;) {
    Stage(data, count, done);
    const uint64_t left = count - done;
    if (left == 0 || !SendDataClass()) return;
    if (first_class_ != second_class_ || left < block_size_) {
      if (!FlushStaged(block_size_)) return;
      first_class_ = second_class_;
      second_class_ = newest_class_;
    } else if (first_class_ == newest_class_ && left >= 2 * block_size_) {
      return WriteBulk(data, count, done);
    } else {
      if (!FlushStaged(2 * block_size_)) return;
      first_class_ = second_class_ = newest_class_;
    }
  }
}

// With both blocks staged and at least two more to come: enciphers straight from the caller's data.
void FileEncryptor::WriteBulk(const uint8_t* data, uint64_t count, uint64_t& done) {
  uint64_t used = std::exchange(staged_, 0);
  cipher_->Encrypt(staging_.data(), buffer_.data(), used, chain_.data());
  const uint64_t held_back = block_size_ + (count - done) % block_size_;
  while (count - done > held_back) {
    const uint64_t size = std::min(buffer_.size() - used, count - done - held_back);
    cipher_->Encrypt(data + done, buffer_.data() + used, size, chain_.data());
    WriteExact(stream_, buffer_.data(), used + size);
    TakeErrorFrom(stream_, *this);
    if (has_error()) return;
    done += size;
    position_ += used + size;
    used = 0;
  }
  Stage(data, count, done);
}

void FileEncryptor::Stage(const uint8_t* data, uint64_t count, uint64_t& done) {
  const uint64_t size = std::min(2 * block_size_ - staged_, count - done);
  std::copy_n(data + done, size, staging_.begin() + staged_);
  staged_ += size;
  done += size;
}

// After a failure nobody knows where the stream stands, and the chain has gone on: the segment ends
// there, so that what follows is refused instead of written for nobody to decipher.
bool FileEncryptor::FlushStaged(uint64_t count) {
  const uint64_t staged = std::exchange(staged_, 0);
  cipher_->Encrypt(staging_.data(), buffer_.data(), count, chain_.data());
  WriteExact(stream_, buffer_.data(), count);
  TakeErrorFrom(stream_, *this);
  if (has_error()) return false;
  position_ += count;
  staged_ = staged - count;
  std::copy_n(staging_.begin() + count, staged_, staging_.begin());
  return true;
}

// Tells the stream the class of the first staged block. Most streams do not want to know.
bool FileEncryptor::SendDataClass() {
  if (sent_class_ == first_class_) return true;
  DataClassRequest request;
  request.data_class = static_cast<uint32_t>(first_class_);
  stream_.control(request);
  if (!TakeErrorButNotSupported()) return false;
  sent_class_ = first_class_;
  return true;
}

// After a request that a stream may leave unanswered. False when it failed.
bool FileEncryptor::TakeErrorButNotSupported() {
  Common::Error error = stream_.take_error();
  if (!error || error.Is(file_errors::kNotSupported)) return true;
  set_error(std::move(error));
  return false;
}

void FileEncryptor::flush() {
  if (has_error()) return;
  if (IsOpen()) return RecordInvalidUsage(Here());
  stream_.flush();
  TakeErrorFrom(stream_, *this);
}

void FileEncryptor::control(control_request& request) {
  const auto answer = [this](auto& known) { RecordErrors(*this, [&] { Answer(known); }); };
  if (auto* open = request.As<OpenSegmentRequest>()) {
    answer(*open);
  } else if (auto* close = request.As<CloseSegmentRequest>()) {
    answer(*close);
  } else if (auto* data_class = request.As<DataClassRequest>()) {
    answer(*data_class);
  } else if (auto* buffer = request.As<OutputBufferRequest>()) {
    answer(*buffer);
  } else {
    stream_.control(request);
    TakeErrorFrom(stream_, *this);
  }
}

void FileEncryptor::Answer(OpenSegmentRequest& request) {
  if (IsOpen() && request.position == position_ + staged_) {
    request.added = 0;  // the data goes on
  } else if (!StartSegment(request)) {
    return;
  }
  request.alignment = static_cast<uint32_t>(block_size_);
  request.ask_again = false;
}

bool FileEncryptor::StartSegment(OpenSegmentRequest& request) {
  stream_.control(request);  // may pad for itself
  if (!TakeErrorButNotSupported()) return false;
  staged_ = 0;
  position_ = request.position + request.added;

  std::array<uint8_t, Crypto::CryptEngine::kMaxBlockSize> fill;
  const uint64_t fill_size = ToBlockEnd(position_);
  if (fill_size > 0) {
    GenerateRandom(std::span(fill).first(fill_size), false);
    WriteExact(stream_, fill.data(), fill_size);
    TakeErrorFrom(stream_, *this);
    if (has_error()) return false;
    position_ += fill_size;
  }

  // The segment's first block is random. Its ciphertext starts the chain of the data behind it.
  GenerateRandom(std::span(staging_).first(block_size_), false);
  staged_ = block_size_;
  chain_.fill(0);
  first_class_ = second_class_ = 0;
  request.added += fill_size + block_size_;
  return true;
}

void FileEncryptor::Answer(CloseSegmentRequest& request) {
  if (!IsOpen()) return;
  request.added = ToBlockEnd(staged_);
  std::fill_n(staging_.begin() + staged_, request.added, 0);
  staged_ += request.added;

  if (!SendDataClass()) return;
  if (first_class_ != second_class_ && staged_ == 2 * block_size_) {
    if (!FlushStaged(block_size_)) return;
    first_class_ = second_class_;
    if (!SendDataClass()) return;
  }
  if (!FlushStaged(staged_)) return;
  first_class_ = second_class_ = newest_class_;
  SendDataClass();
}

void FileEncryptor::Answer(DataClassRequest& request) {
  const auto data_class = static_cast<int32_t>(request.data_class);
  if (IsOpen()) {
    newest_class_ = data_class;  // sent with the data
    return;
  }
  stream_.control(request);
  TakeErrorFrom(stream_, *this);
  if (!has_error()) sent_class_ = first_class_ = second_class_ = newest_class_ = data_class;
}

void FileEncryptor::Answer(const OutputBufferRequest& request) {
  if (request.size < 2 * block_size_) return RecordInvalidUsage(Here());
  buffer_ = std::vector<uint8_t>(request.size - request.size % block_size_);
}

}  // namespace

Common::Error OpenFileEncryptor(o_file* stream, const EncryptionKeyBlob& key,
                                std::unique_ptr<o_file>& encryptor) {
  return OpenWrapper<FileEncryptor>(stream, key, encryptor);
}
