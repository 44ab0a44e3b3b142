// Appends to an image, in the clear or enciphered.
//
//   writer.BeginAppend(stream);
//   writer.OpenSegment();
//   const uint64_t start = writer.position();
//   writer.Write(data, DataClass::kMetadata);
//   writer.CloseSegment();
//
// The stream's cursor is shared with everybody who reads the image or writes its blocks, so each
// stretch of appending begins with BeginAppend. Every failure is thrown.
#pragma once

#include <atomic>
#include <cstdint>
#include <memory>
#include <span>

#include "encryption/key_blob.h"
#include "file_access/streams.h"
#include "image_engine/item_descriptors.h"

namespace resizer {

// What an archive is told about the data that comes.
enum class DataClass : uint32_t {
  kChunks = 0,
  kMetadataChunks = 1,  // of file systems, and extra files
  kPartitionIndex = 2,  // and what else is stored beside a partition's chunks
  kMetadata = 3,
};

class ImageFileWriter {
 public:
  explicit ImageFileWriter(o_file& output);  // outlives the writer
  ~ImageFileWriter();

  // Enciphers from the next segment on, in place of any earlier key.
  void SetEncryption(const EncryptionKeyBlob& key);

  // Goes to the end of `stream`, which is the output, and forgets the open segment.
  void BeginAppend(raccess_file& stream);
  // The same for an output without positions: says where its next byte will lie.
  void BeginAt(uint64_t position);

  // Tells the archive which point in time begins, and which one it builds on; null: none.
  void Announce(const Identifier& point, const Identifier* base);

  // Whether the output takes an image's list only when everything is written.
  bool WantsOneList();

  // Comes before Write. An enciphering output puts bytes in front of the data here, so where the
  // data lies is only known afterwards. Does nothing while the segment is open.
  void OpenSegment();
  void Write(std::span<const uint8_t> data, DataClass data_class);
  // Fills up the segment's last cipher block and answers how many bytes that took; 0 when nothing
  // is enciphered. Comes before WriteRaw, PadToMultiple and Finish.
  uint64_t CloseSegment();

  // In the clear, whatever the key. OpenRaw lets the archive pad in front of it.
  void OpenRaw();
  void WriteRaw(std::span<const uint8_t> data);
  // Up to a position that is a multiple of `alignment`, at least 1: zeros, or random bytes when the
  // image is enciphered.
  void PadToMultiple(uint32_t alignment);

  // Makes the archive complete on disk.
  void Finish();

  uint64_t position() const { return position_; }    // of the next byte
  uint32_t alignment() const { return alignment_; }  // of segment ends, as OpenSegment learnt it

  // Bytes written so far. For any thread.
  uint64_t GetTotalWritten() const { return total_; }

 private:
  // kAskAgain: open, and the output wants to know of each record that starts.
  enum class Segment { kClosed, kAskAgain, kOpen };

  o_file& current() { return encryptor_ ? *encryptor_ : output_; }
  void SetDataClass(DataClass data_class);
  void WriteTo(o_file& output, std::span<const uint8_t> data);

  o_file& output_;
  std::unique_ptr<o_file> encryptor_;
  uint64_t position_ = 0;
  Segment segment_ = Segment::kClosed;
  uint32_t alignment_ = 1;
  DataClass data_class_ = DataClass::kChunks;
  std::atomic<uint64_t> total_ = 0;
};

}  // namespace resizer
