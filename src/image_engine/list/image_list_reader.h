// Reads an image's list from the end of its stream (docs/formats/image_list.md).
//
// A protected image has no items until OpenWithKey succeeds. Every failure is thrown: CorruptImage,
// UnsupportedImageVersion, EncryptionError or a read error.
#pragma once

#include <cstdint>
#include <memory>
#include <vector>

#include "encryption/key_blob.h"
#include "file_access/streams.h"
#include "image_engine/image_list.h"
#include "image_engine/list/image_end.h"

namespace resizer {

class ImageListReader {
 public:
  // Reads the list, or, of a protected image, what can be read without its key. A stream without a
  // byte is an image without items. Stream and `info` outlive the reader; `info` is filled here and
  // may be changed by its owner afterwards.
  ImageListReader(ri_file& stream, ImageStreamInfo& info);
  ~ImageListReader();

  // Whether the image still needs its key.
  bool IsEncrypted() const { return !key_check_.empty(); }

  // Whether the image says that it has any item. A protected one tells so much without its key.
  bool HasList() const { return end_.list.length != 0; }

  // What the key is made from; empty when the image needs none.
  const std::vector<uint8_t>& protection_info() const { return key_check_; }

  // Throws EncryptionError when the key cannot be the image's. Changes nothing.
  void VerifyKey(const EncryptionKeyBlob& key) const;

  // Reads the list with a key that VerifyKey let pass. After a failure the image still needs its
  // key, and another one may be tried.
  void OpenWithKey(const EncryptionKeyBlob& key);

  // The image in the clear: what items are read through.
  ri_file& stream() { return decryptor_ ? *decryptor_ : stream_; }

 private:
  void ReadList();

  ri_file& stream_;
  ImageStreamInfo& info_;
  std::unique_ptr<ri_file> decryptor_;
  std::vector<uint8_t> key_check_;
  ImageEnd end_;
};

}  // namespace resizer
