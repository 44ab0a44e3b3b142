/*
 * Appends bytes to an output, through an encryptor once a key is set, and tracks where the next
 * byte will lie. BeginAppend or BeginAt sets that position, OpenSegment must come before Write,
 * and CloseSegment ends the stretch. Requests sent along the way tell the output what kind of data
 * follows and may report bytes added, which move the position too.
 */
#include "image_engine/image_file_writer.h"

#include <vector>

#include "archive_media/archive_requests.h"
#include "encryption/encryptor.h"
#include "encryption/segment_requests.h"
#include "fs_processors/errors.h"
#include "image_engine/image_io.h"
#include "kernel/random.h"

namespace resizer {

ImageFileWriter::ImageFileWriter(o_file& output) : output_(output) {}
ImageFileWriter::~ImageFileWriter() = default;

void ImageFileWriter::SetEncryption(const EncryptionKeyBlob& key) {
  encryptor_.reset();
  // Makes the next Write wait for an OpenSegment, which then goes to the new encryptor.
  segment_ = Segment::kClosed;
  Common::Error error = OpenFileEncryptor(&output_, key, encryptor_);
  if (error) throw EncryptionError(Here(), std::move(error));
}

void ImageFileWriter::BeginAppend(raccess_file& stream) {
  const uint64_t end = stream.seek_end(0);
  ThrowIfWriteFailed(Here(), stream);
  BeginAt(end);
}

void ImageFileWriter::BeginAt(uint64_t position) {
  position_ = position;
  segment_ = Segment::kClosed;
}

void ImageFileWriter::Announce(const Identifier& point, const Identifier* base) {
  PointInTimeRequest request;
  request.point = point;
  if (base) request.base = *base;
  SendOptionalRequest(Here(), current(), request, resizer_errors::kWriteFailed);
}

bool ImageFileWriter::WantsOneList() {
  OutputKindRequest request;
  // An output that leaves the kind unset counts as a no.
  return SendOptionalRequest(Here(), current(), request, resizer_errors::kWriteFailed) &&
         request.kind && *request.kind == OutputKindRequest::kOneList;
}

void ImageFileWriter::OpenSegment() {
  // kAskAgain does not return here, so the request is sent again for each record.
  if (segment_ == Segment::kOpen) return;
  SetDataClass(DataClass::kChunks);
  OpenSegmentRequest request;
  request.position = position_;
  SendOptionalRequest(Here(), current(), request, resizer_errors::kWriteFailed);
  position_ += request.added;
  alignment_ = request.alignment;
  segment_ = request.ask_again ? Segment::kAskAgain : Segment::kOpen;
}

void ImageFileWriter::Write(std::span<const uint8_t> data, DataClass data_class) {
  if (segment_ == Segment::kClosed) {
    ThrowInternalError(Here(), "Internal error: padding not written");
  }
  SetDataClass(data_class);
  WriteTo(current(), data);
}

uint64_t ImageFileWriter::CloseSegment() {
  segment_ = Segment::kClosed;
  // Without an encryptor there is no cipher block to fill, but the segment is closed all the same.
  if (!encryptor_) return 0;
  CloseSegmentRequest request;
  SendOptionalRequest(Here(), *encryptor_, request, resizer_errors::kWriteFailed);
  position_ += request.added;
  total_ += request.added;
  return request.added;
}

void ImageFileWriter::OpenRaw() {
  SetDataClass(DataClass::kChunks);
  OpenSegmentRequest request;
  request.position = position_;
  // Goes to the output itself, past the encryptor, because the raw bytes that follow take the same
  // way.
  SendOptionalRequest(Here(), output_, request, resizer_errors::kWriteFailed);
  position_ += request.added;
}

void ImageFileWriter::WriteRaw(std::span<const uint8_t> data) {
  SetDataClass(DataClass::kMetadata);
  WriteTo(output_, data);
}

void ImageFileWriter::PadToMultiple(uint32_t alignment) {
  const uint64_t excess = position_ % alignment;
  if (excess == 0) return;
  // At position 1000 with alignment 512 the excess is 488, so 24 bytes lead to 1024. The vector
  // starts as zeros, which stay when nothing is enciphered.
  std::vector<uint8_t> padding(alignment - excess);
  if (encryptor_) GenerateRandom(padding, false);
  WriteRaw(padding);
}

void ImageFileWriter::Finish() {
  SetDataClass(DataClass::kChunks);
  current().flush();
  ThrowIfWriteFailed(Here(), current());
  segment_ = Segment::kClosed;
}

void ImageFileWriter::SetDataClass(DataClass data_class) {
  // Only a change is sent. The new class is remembered after the request went through, so a failed
  // one is sent again next time.
  if (data_class == data_class_) return;
  DataClassRequest request;
  request.data_class = static_cast<uint32_t>(data_class);
  SendOptionalRequest(Here(), current(), request, resizer_errors::kWriteFailed);
  data_class_ = data_class;
}

void ImageFileWriter::WriteTo(o_file& output, std::span<const uint8_t> data) {
  uint64_t done = 0;
  output.write(data.data(), data.size(), done);
  // Counts what was taken before any throw, so the position is right even after a partial write.
  position_ += done;
  total_ += done;
  ThrowIfWriteFailed(Here(), output);
  // A short write without a stream error is taken as a full disk.
  if (done < data.size()) throw DiskFull(Here());
}

}  // namespace resizer
