/*
 * Enciphers and deciphers a stream in blocks of one size that can be read and written in any
 * order, since a block's chain depends on nothing but where the block lies. SetBlockSize has to
 * succeed before the first transfer. The wrapper keeps no position of its own: reads and writes
 * ask the stream where it stands, and seeks go straight through. Errors move up from the stream
 * after the calls on it, and while one is recorded, transfers do nothing.
 */
#include "encryption/block_access.h"

#include <optional>
#include <vector>

#include "encryption/streams/stream_wrapper.h"
#include "kernel/bytes.h"

namespace {

// Nothing but a block's position starts its chain.
struct PositionChain {
  // The array is zeroed before this body runs, so the bytes behind the position are the same on
  // writing and reading.
  explicit PositionChain(uint64_t position) { StoreLe(bytes, position); }

  uint8_t bytes[Crypto::CryptEngine::kMaxBlockSize] = {};
};

class BlockAccessWrapperImpl final : public BlockAccessWrapper {
 public:
  BlockAccessWrapperImpl(rio_file& stream, const Crypto::CryptEngine& engine,
                         std::span<const uint8_t> key)
      : stream_(stream), cipher_block_size_(engine.block_size()), cipher_(engine.SetKey(key)) {
    TakeErrorFrom(stream_, *this);
  }

  void SetBlockSize(uint32_t size) override {
    // With cipher blocks of 16 bytes, 4096 is accepted, while 0 and 100 are refused and leave the
    // earlier size in force.
    if (size != 0 && size % cipher_block_size_ == 0) {
      block_size_ = size;
      buffer_ = {};
    } else if (!has_error()) {
      set_error(Common::Error(Here(), file_errors::kNotSupported));
    }
  }

  void read(void* buffer, uint64_t count, uint64_t& done) override {
    done = 0;
    const std::optional<uint64_t> position = CheckAccess(count);
    if (!position) return;
    RecordErrors(*this, [&] {
      uint64_t come = 0;
      stream_.read(buffer, count, come);
      TakeErrorFrom(stream_, *this);
      // Only whole blocks are delivered. With blocks of 512, a read that yields 1300 bytes counts
      // as 1024, and the stream goes back to 1024 behind the start, so that the next transfer
      // begins on a boundary.
      if (come % block_size_ != 0) {
        come -= come % block_size_;
        stream_.seek_set(*position + come);
        TakeErrorFrom(stream_, *this);
      }
      auto* const bytes = static_cast<uint8_t*>(buffer);
      for (; done < come; done += block_size_) {
        // The chain starts anew for each block, just as WriteBlock did it.
        PositionChain chain(*position + done);
        cipher_->Decrypt(bytes + done, bytes + done, block_size_, chain.bytes);
      }
    });
  }

  void write(const void* data, uint64_t count, uint64_t& done) override {
    done = 0;
    const std::optional<uint64_t> position = CheckAccess(count);
    if (!position) return;
    const auto* const bytes = static_cast<const uint8_t*>(data);
    RecordErrors(*this, [&] {
      buffer_.resize(block_size_);
      while (done < count && WriteBlock(*position + done, bytes + done)) done += block_size_;
    });
  }

  void flush() override {
    if (has_error()) return;
    stream_.flush();
    TakeErrorFrom(stream_, *this);
  }

  void set_size(uint64_t size) override {
    if (has_error()) return;
    stream_.set_size(size);
    TakeErrorFrom(stream_, *this);
  }

  uint64_t seek_set(uint64_t position) override { return Sought(stream_.seek_set(position)); }
  uint64_t seek_cur(int64_t delta) override { return Sought(stream_.seek_cur(delta)); }
  uint64_t seek_end(int64_t delta) override { return Sought(stream_.seek_end(delta)); }

  void control(control_request& request) override {
    stream_.control(request);
    TakeErrorFrom(stream_, *this);
  }

 private:
  // The position that a transfer of `count` bytes starts at; none when it must not take place.
  std::optional<uint64_t> CheckAccess(uint64_t count) {
    if (has_error()) return std::nullopt;
    if (block_size_ != 0 && count % block_size_ == 0) {
      const uint64_t position = stream_.seek_cur(0);
      TakeErrorFrom(stream_, *this);
      if (has_error()) return std::nullopt;
      // A count of zero also answers none, but records no error.
      if (position % block_size_ == 0) return count ? std::optional(position) : std::nullopt;
    }
    set_error(Common::Error(Here(), file_errors::kNotSupported));
    return std::nullopt;
  }

  bool WriteBlock(uint64_t position, const uint8_t* data) {
    PositionChain chain(position);
    // The ciphertext goes to a buffer because the caller's data is const.
    cipher_->Encrypt(data, buffer_.data(), block_size_, chain.bytes);
    uint64_t accepted = 0;
    stream_.write(buffer_.data(), block_size_, accepted);
    TakeErrorFrom(stream_, *this);
    if (!has_error() && accepted == block_size_) return true;
    // A block that was taken in part is not counted in `done`. Going back to its start keeps the
    // stream on a boundary, where the block can be written again.
    if (accepted > 0) {
      stream_.seek_set(position);
      TakeErrorFrom(stream_, *this);
    }
    return false;
  }

  uint64_t Sought(uint64_t position) {
    TakeErrorFrom(stream_, *this);
    return position;
  }

  // Not owned: the stream has to outlive the wrapper.
  rio_file& stream_;
  const size_t cipher_block_size_;
  const std::unique_ptr<Crypto::CbcCipher> cipher_;
  uint32_t block_size_ = 0;
  std::vector<uint8_t> buffer_;  // one block on its way to the stream
};

}  // namespace

Common::Error OpenBlockAccessWrapper(rio_file* stream, const EncryptionKeyBlob& key,
                                     std::unique_ptr<BlockAccessWrapper>& wrapper) {
  return OpenWrapper<BlockAccessWrapperImpl>(stream, key, wrapper);
}

Common::Error SetBlockAccessBlockSize(BlockAccessWrapper* wrapper, uint32_t size) {
  if (file_object::failed(wrapper)) return Common::Error(Here(), file_errors::kOpenFailed);
  wrapper->SetBlockSize(size);
  // Taking the error clears it, so a refused size does not block later transfers.
  return wrapper->take_error();
}
