/*
 * Deciphers a chained stream for reading at any position. A block needs the ciphertext of the
 * block in front of it, so the last one read is kept, and reading on in sequence fetches nothing
 * twice. Positions are those of the stream below, and the first block only serves to start the
 * chain. Requests about ranges and sizes are translated to whole blocks on their way through. An
 * answer about open volumes also leaves a seam, which lets a later read that starts in front of
 * them take their part first.
 */
#include "encryption/decryptor.h"

#include <algorithm>
#include <array>
#include <optional>

#include "archive_media/archive_requests.h"
#include "encryption/streams/stream_wrapper.h"

namespace {

using Block = std::array<uint8_t, Crypto::CryptEngine::kMaxBlockSize>;

// The start of the volumes that are open, and of the data in them that needs no other volume.
struct Seam {
  // May lie inside a cipher block.
  uint64_t volume_start;
  // A block boundary with a whole block of the open volumes in front of it. With blocks of 16 and
  // a volume start of 1000, it is 1008 + 16 = 1024.
  uint64_t data_start;
};

class FileDecryptor final : public ri_file {
 public:
  FileDecryptor(ri_file& stream, const Crypto::CryptEngine& engine, std::span<const uint8_t> key)
      : stream_(stream), block_size_(engine.block_size()), cipher_(engine.SetKey(key)) {
    TakeErrorFrom(stream_, *this);
  }

  void read(void* buffer, uint64_t count, uint64_t& done) override;
  uint64_t seek_set(uint64_t position) override { return Sought(stream_.seek_set(position)); }
  uint64_t seek_cur(int64_t delta) override { return Sought(stream_.seek_cur(delta)); }
  uint64_t seek_end(int64_t delta) override { return Sought(stream_.seek_end(delta)); }
  void control(control_request& request) override;

 private:
  uint64_t DecryptRange(uint64_t position, uint8_t* out, uint64_t count);
  uint64_t ReadAcrossSeam(const Seam& seam, uint64_t position, uint8_t* out, uint64_t count);

  bool LoadChain(uint64_t position);
  bool DecryptNextBlock();
  uint64_t DecryptWholeBlocks(uint8_t* out, uint64_t count);
  uint64_t ReadAt(uint64_t position, uint8_t* out, uint64_t count);

  void Answer(OpenVolumesRequest& request);
  void Answer(NextFileRequest& request);
  void Answer(AvailableSizeRequest& request);
  template <typename Request>
  void PassWidened(const Request& request);

  uint64_t RoundDown(uint64_t value) const { return value - value % block_size_; }
  uint64_t RoundUp(uint64_t value) const { return RoundDown(value + block_size_ - 1); }

  uint64_t Sought(uint64_t position) {
    TakeErrorFrom(stream_, *this);
    return position;
  }

  ri_file& stream_;
  const uint64_t block_size_;
  const std::unique_ptr<Crypto::CbcCipher> cipher_;

  // The last block that was read: its ciphertext, which deciphers the next one, and, when reading
  // ended inside it, its plaintext.
  std::optional<uint64_t> chain_position_;
  // Meaningful only while `chain_position_` is set.
  Block chain_;
  // When set, `plain_` is the plaintext of the block at `chain_position_`.
  bool plain_valid_ = false;
  Block plain_;

  std::optional<Seam> seam_;
};

void FileDecryptor::read(void* buffer, uint64_t count, uint64_t& done) {
  done = 0;
  if (has_error() || count == 0) return;
  const uint64_t position = seek_cur(0);
  if (has_error()) return;
  // The first block has no ciphertext in front of it to start from.
  if (position < block_size_) {
    set_error(Common::Error(Here(), file_errors::kNotSupported));
    return;
  }
  auto* const out = static_cast<uint8_t*>(buffer);
  RecordErrors(*this, [&] {
    if (seam_ && position < seam_->data_start) {
      // The seam is removed before it is used, so it serves a single read.
      done = ReadAcrossSeam(*std::exchange(seam_, std::nullopt), position, out, count);
    } else {
      done = DecryptRange(position, out, count);
    }
  });
  // Reading whole blocks leaves the stream somewhere else; callers expect it right behind what
  // they got.
  seek_set(position + done);
}

// Deciphers from `position`, which lies behind the first block, and answers how much came.
uint64_t FileDecryptor::DecryptRange(uint64_t position, uint8_t* out, uint64_t count) {
  // With blocks of 16, reading 40 bytes at 100 loads the block at 80 as the chain, takes 12 bytes
  // from the block at 96, deciphers the block at 112 straight into `out`, and takes the last 12
  // from the block at 128.
  uint64_t done = 0;
  const auto take_plain = [&] {
    const uint64_t offset = position + done - *chain_position_;
    const uint64_t size = std::min(block_size_ - offset, count - done);
    std::copy_n(plain_.begin() + offset, size, out + done);
    done += size;
  };

  // The last read may have ended inside this block; its rest needs no access to the stream.
  if (plain_valid_ && RoundDown(position) == chain_position_) take_plain();
  if (done == count || !LoadChain(RoundDown(position + done) - block_size_)) return done;
  if ((position + done) % block_size_ != 0) {
    if (!DecryptNextBlock()) return done;
    take_plain();
  }
  if (const uint64_t whole = RoundDown(count - done)) {
    const uint64_t come = DecryptWholeBlocks(out + done, whole);
    done += come;
    if (come < whole || has_error()) return done;
  }
  if (done < count && DecryptNextBlock()) take_plain();
  return done;
}

// Makes the block at `position` the last one read.
bool FileDecryptor::LoadChain(uint64_t position) {
  if (chain_position_ == position) return true;
  // Forgotten first, because a short read leaves `chain_` partly overwritten.
  chain_position_.reset();
  plain_valid_ = false;
  if (ReadAt(position, chain_.data(), block_size_) < block_size_ || has_error()) return false;
  chain_position_ = position;
  return true;
}

bool FileDecryptor::DecryptNextBlock() {
  plain_valid_ = false;
  const uint64_t position = *chain_position_ + block_size_;
  if (ReadAt(position, plain_.data(), block_size_) < block_size_ || has_error()) return false;
  // Relies on Decrypt leaving the block's ciphertext in `chain_`, which the new `chain_position_`
  // then describes. A failed read returns before this, with the old chain intact.
  cipher_->Decrypt(plain_.data(), plain_.data(), block_size_, chain_.data());
  chain_position_ = position;
  plain_valid_ = true;
  return true;
}

// `count` is whole blocks, and so is the answer.
uint64_t FileDecryptor::DecryptWholeBlocks(uint8_t* out, uint64_t count) {
  // A partial block at the end is dropped. That loses nothing, since later reads seek to their own
  // positions.
  const uint64_t come = RoundDown(ReadAt(*chain_position_ + block_size_, out, count));
  if (come == 0) return 0;
  plain_valid_ = false;
  cipher_->Decrypt(out, out, come, chain_.data());
  *chain_position_ += come;
  return come;
}

uint64_t FileDecryptor::ReadAt(uint64_t position, uint8_t* out, uint64_t count) {
  uint64_t come = 0;
  stream_.seek_set(position);
  stream_.read(out, count, come);
  TakeErrorFrom(stream_, *this);
  return come;
}

// Reads a range that begins in front of the open volumes and ends in them. All that lies in the
// open ones is read before the volume in front, so that removable media are changed once.
uint64_t FileDecryptor::ReadAcrossSeam(const Seam& seam, uint64_t position, uint8_t* out,
                                       uint64_t count) {
  const uint64_t end = position + count;
  const uint64_t start = RoundDown(seam.volume_start);
  // The range ends before the first block that touches the open volumes, so the order of reading
  // does not matter.
  if (end <= start) return DecryptRange(position, out, count);

  // The one or two blocks that need both sides.
  std::array<uint8_t, 2 * Crypto::CryptEngine::kMaxBlockSize> blocks;
  // For a volume start of 1000 and blocks of 16, `start` is 992, `size` 32 and `in_front` 8. For
  // 1008, they are 1008, 16 and 0.
  const uint64_t size = seam.data_start - start;
  const uint64_t in_front = seam.volume_start - start;
  const uint64_t come = ReadAt(seam.volume_start, &blocks[in_front], size - in_front);
  if (has_error()) return 0;
  if (come < size - in_front) return DecryptRange(position, out, count);

  uint64_t tail = 0;
  if (end > seam.data_start) {
    // This last block comes wholly from the open volumes, so the tail can be deciphered without
    // the volume in front. It must be copied before `blocks` is deciphered in place below.
    std::copy_n(&blocks[size - block_size_], block_size_, chain_.begin());
    chain_position_ = seam.data_start - block_size_;
    plain_valid_ = false;
    tail = DecryptRange(seam.data_start, out + (seam.data_start - position), end - seam.data_start);
    if (has_error()) return 0;
  }

  uint64_t done = 0;
  if (position < start) {
    done = DecryptRange(position, out, start - position);
    // The tail is already in `out` but is not counted, as there is a gap before it.
    if (done < start - position) return done;
  }
  if (!LoadChain(start - block_size_)) return done;
  if (in_front > 0 && (ReadAt(start, blocks.data(), in_front) < in_front || has_error()))
    return done;
  plain_valid_ = false;
  cipher_->Decrypt(blocks.data(), blocks.data(), size, chain_.data());
  *chain_position_ += size;

  // Reading 200 bytes at 900 with a volume start of 1000 gives 92 bytes up to 992, then 32 from
  // `blocks`, which makes `wanted` 124; the tail adds 76.
  const uint64_t wanted = std::min(end, seam.data_start) - position;
  std::copy_n(&blocks[position + done - start], wanted - done, out + done);
  return wanted + tail;
}

void FileDecryptor::control(control_request& request) {
  if (auto* preload = request.As<PreloadRequest>()) {
    PassWidened(*preload);
  } else if (auto* read_ahead = request.As<ReadAheadRequest>()) {
    PassWidened(*read_ahead);
  } else if (auto* volumes = request.As<OpenVolumesRequest>()) {
    Answer(*volumes);
  } else if (auto* next_file = request.As<NextFileRequest>()) {
    Answer(*next_file);
  } else if (auto* available = request.As<AvailableSizeRequest>()) {
    Answer(*available);
  } else {
    stream_.control(request);
    TakeErrorFrom(stream_, *this);
  }
}

// Deciphering a range takes its whole blocks and the one in front.
template <typename Request>
void FileDecryptor::PassWidened(const Request& request) {
  if (has_error()) return;
  // A copy is widened, so the caller's request stays as it was. With blocks of 16, offset 100 and
  // length 40 become offset 80 and length 64.
  Request widened = request;
  const uint64_t start = RoundDown(request.offset);
  widened.offset = start < block_size_ ? 0 : start - block_size_;
  widened.length = RoundUp(request.offset + request.length) - widened.offset;
  stream_.control(widened);
  TakeErrorFrom(stream_, *this);
}

// Of the open volumes, answers the part around the position that can be deciphered without another
// one, or the blocks at their start or end that cannot.
void FileDecryptor::Answer(OpenVolumesRequest& request) {
  if (has_error()) return;
  // Dropped before asking, so that a failure leaves no seam from an earlier answer.
  seam_.reset();
  stream_.control(request);
  TakeErrorFrom(stream_, *this);
  if (has_error()) return;

  const uint64_t end = request.start + request.length;
  const uint64_t data_start = RoundUp(request.start) + block_size_;
  const uint64_t data_end = RoundDown(end);
  if (data_start > data_end) return;
  // A start within the first block gets no seam, which also keeps `start - block_size_` in
  // ReadAcrossSeam from wrapping below zero.
  if (request.start >= block_size_) seam_ = {request.start, data_start};

  const uint64_t position = seek_cur(0);
  uint64_t answer_end = data_end;
  // For volumes from 1000 to 2004 and blocks of 16, the answer is 992 to 1024 in front of the
  // data, 1024 to 2000 within it, and 2000 to 2032 behind it.
  if (position < data_start) {
    request.start = RoundDown(request.start);
    answer_end = data_start;
  } else if (position < data_end) {
    request.start = data_start;
  } else {
    request.start = data_end;
    answer_end = RoundUp(end) + block_size_;
  }
  request.length = answer_end - request.start;
}

// The data of a file starts behind the first block of its segment.
void FileDecryptor::Answer(NextFileRequest& request) {
  if (has_error()) return;
  stream_.control(request);
  TakeErrorFrom(stream_, *this);
  if (has_error()) return;
  const uint64_t start = seek_cur(0);
  // Mirrors the encryptor, which fills up to a block boundary and then puts one random block in
  // front of the data.
  if (!has_error()) seek_set(RoundUp(start) + block_size_);
}

void FileDecryptor::Answer(AvailableSizeRequest& request) {
  if (has_error()) return;
  stream_.control(request);
  Common::Error error = stream_.take_error();
  // A stream that cannot tell what is available is asked for its whole size instead.
  if (error.Is(file_errors::kNotSupported)) {
    request.size = stream_.size();
    error = stream_.take_error();
  }
  set_error(std::move(error));
  // A partial block at the end could not be deciphered.
  request.size = RoundDown(request.size);
}

}  // namespace

Common::Error OpenFileDecryptor(ri_file* stream, const EncryptionKeyBlob& key,
                                std::unique_ptr<ri_file>& decryptor) {
  return OpenWrapper<FileDecryptor>(stream, key, decryptor);
}
