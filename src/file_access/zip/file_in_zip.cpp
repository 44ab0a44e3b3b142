#include "file_access/zip/file_in_zip.h"

#include <zlib.h>

#include <algorithm>

#include "kernel/bytes.h"

namespace {

constexpr uint16_t kStored = 0;
constexpr uint16_t kDeflated = 8;
constexpr uint32_t kHeaderSignature = 0x04034b50;
constexpr size_t kHeaderSize = 30;
constexpr uint16_t kSizesFollowData = 1 << 3;
constexpr size_t kCompressedPiece = 32768;

}  // namespace

void file_in_zip::EndInflating::operator()(z_stream_s* stream) const {
  inflateEnd(stream);
  delete stream;
}

file_in_zip::file_in_zip(ri_file& input, const ZipEntry& entry)
    : input_(input),
      size_(entry.size),
      expected_crc_(entry.crc),
      left_(entry.size),
      compressed_left_(entry.compressed_size) {
  if (entry.method != kStored && entry.method != kDeflated) {
    set_error(Common::Error(Here(), file_errors::kNotSupported));
    return;
  }
  OpenData(entry);
  if (!has_error() && entry.method == kDeflated) StartInflating();
}

// The member's own header must agree with the directory, and tells where the data begins.
void file_in_zip::OpenData(const ZipEntry& entry) {
  uint8_t header[kHeaderSize];
  if (Common::Error error = ReadZipBytes(input_, entry.header_position, header)) {
    return set_error(std::move(error));
  }
  ByteReader reader(header);
  const auto signature = reader.Read<uint32_t>();
  reader.Skip(2);  // version
  const auto flags = reader.Read<uint16_t>();
  const auto method = reader.Read<uint16_t>();
  reader.Skip(4);  // time and date
  const auto crc = reader.Read<uint32_t>();
  const auto compressed_size = reader.Read<uint32_t>();
  const auto size = reader.Read<uint32_t>();
  const auto name_length = reader.Read<uint16_t>();
  const auto extra_length = reader.Read<uint16_t>();
  const bool sizes_agree =
      crc == entry.crc && compressed_size == entry.compressed_size && size == entry.size;
  if (signature != kHeaderSignature || method != entry.method ||
      !(sizes_agree || (flags & kSizesFollowData))) {
    return set_error(Common::Error(Here(), file_errors::kFileCorrupted));
  }
  data_position_ = entry.header_position + kHeaderSize + name_length + extra_length;
}

void file_in_zip::StartInflating() {
  auto stream = std::make_unique<z_stream>();
  if (inflateInit2(stream.get(), -MAX_WBITS) != Z_OK) {  // negative: deflated data without a header
    return set_error(Common::Error(Here(), file_errors::kNoMemory));
  }
  inflater_.reset(stream.release());
  compressed_.resize(kCompressedPiece);
}

uint64_t file_in_zip::rewind() {
  if (!has_error()) set_error(Common::Error(Here(), file_errors::kNotSupported));
  return 0;
}

void file_in_zip::read(void* buffer, uint64_t count, uint64_t& done) {
  done = 0;
  if (has_error() || count == 0) return;
  auto* bytes = static_cast<uint8_t*>(buffer);
  const auto wanted = static_cast<uint32_t>(std::min<uint64_t>(count, left_));
  if (wanted > 0) {
    const uint32_t read = inflater_ ? Inflate(bytes, wanted) : ReadStored(bytes, wanted);
    crc_ = crc32(crc_, bytes, read);
    left_ -= read;
    done = read;
  }
  const bool damaged = done < wanted || (left_ == 0 && crc_ != expected_crc_);
  if (damaged && !has_error()) set_error(Common::Error(Here(), file_errors::kFileCorrupted));
}

uint32_t file_in_zip::ReadStored(uint8_t* buffer, uint32_t count) {
  count = std::min(count, compressed_left_);
  return Fetch({buffer, count}) ? count : 0;
}

uint32_t file_in_zip::Inflate(uint8_t* buffer, uint32_t count) {
  inflater_->next_out = buffer;
  inflater_->avail_out = count;
  int result = Z_OK;
  while (result == Z_OK && inflater_->avail_out > 0) {
    if (inflater_->avail_in == 0 && !FetchCompressed()) break;
    result = inflate(inflater_.get(), Z_SYNC_FLUSH);
  }
  return count - inflater_->avail_out;
}

bool file_in_zip::FetchCompressed() {
  const size_t size = std::min<size_t>(compressed_left_, compressed_.size());
  inflater_->next_in = compressed_.data();
  if (!Fetch(std::span(compressed_).first(size))) return false;
  inflater_->avail_in = static_cast<uInt>(size);
  return true;
}

bool file_in_zip::Fetch(std::span<uint8_t> bytes) {
  Common::Error error = ReadZipBytes(input_, data_position_, bytes);
  if (error) {
    set_error(std::move(error));
    return false;
  }
  data_position_ += bytes.size();
  compressed_left_ -= static_cast<uint32_t>(bytes.size());
  return true;
}
