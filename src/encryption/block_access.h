// Blocks that are enciphered each on its own, so that any of them can be rewritten in place.
//
// The ciphertext has the size and the layout of the plaintext. Reads and writes are whole blocks at
// block positions; other ones are "not supported". A transfer that ends early counts whole blocks
// and leaves the stream at the first one that is missing.
#pragma once

#include <cstdint>
#include <memory>

#include "encryption/key_blob.h"
#include "file_access/streams.h"

class BlockAccessWrapper : public rio_file {
 public:
  // Comes before any read or write. The size must be a multiple of the cipher's block, 16 or 8.
  virtual void SetBlockSize(uint32_t size) = 0;
};

// `stream` outlives the wrapper, which stays null when the key's scheme enciphers nothing.
Common::Error OpenBlockAccessWrapper(rio_file* stream, const EncryptionKeyBlob& key,
                                     std::unique_ptr<BlockAccessWrapper>& wrapper);

// SetBlockSize with its outcome.
Common::Error SetBlockAccessBlockSize(BlockAccessWrapper* wrapper, uint32_t size);
