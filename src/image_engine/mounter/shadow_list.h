// The list that an image would have if its change ended now. The archive keeps it beside its
// volumes, so that an interrupted change leaves a complete image.
#pragma once

#include <cstdint>
#include <vector>

#include "encryption/key_blob.h"
#include "file_access/streams.h"
#include "image_engine/image_file_writer.h"
#include "image_engine/image_list.h"

namespace resizer {

class ShadowList {
 public:
  void SetKey(const EncryptionKeyBlob& key) { writer_.SetEncryption(key); }

  // Replaces the list that was stored last. Throws when the archive does not take it.
  void Store(rio_file& archive, const ImageStreamInfo& info);

 private:
  struct MemoryStream : o_file {
    void write(const void* buffer, uint64_t count, uint64_t& done) override;

    std::vector<uint8_t> bytes;
  };

  MemoryStream memory_;
  ImageFileWriter writer_{memory_};
};

}  // namespace resizer
