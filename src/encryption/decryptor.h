// Reads an enciphered archive stream as if it were in the clear.
//
// Positions are those of the enciphered stream: the byte at a position is the plaintext of the byte
// there. The first cipher block of a stream, and of each segment that the encryptor started, holds
// no data; reading below the first is "not supported".
//
// PreloadRequest, ReadAheadRequest, OpenVolumesRequest, NextFileRequest and AvailableSizeRequest go
// to the enciphered stream with their ranges fitted to the cipher's blocks, all others as they are.
#pragma once

#include <memory>

#include "encryption/key_blob.h"
#include "file_access/streams.h"

// `stream` outlives the decryptor, which stays null when the key's scheme enciphers nothing.
Common::Error OpenFileDecryptor(ri_file* stream, const EncryptionKeyBlob& key,
                                std::unique_ptr<ri_file>& decryptor);
