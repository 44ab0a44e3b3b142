// Writes an archive stream enciphered, for OpenFileDecryptor to read.
//
// Data is written in segments: OpenSegmentRequest opens one and tells how many bytes it puts in
// front of the data, CloseSegmentRequest fills up its last cipher block. A segment opened elsewhere
// than where the last data ended drops what that segment still held. A failed write ends the
// segment: the writer goes on by opening another one. Data of a segment that was not closed is lost
// with the encryptor.
//
// Beside those two, it answers DataClassRequest and OutputBufferRequest; the stream below gets all
// others.
#pragma once

#include <memory>

#include "encryption/key_blob.h"
#include "file_access/streams.h"

// `stream` outlives the encryptor, which stays null when the key's scheme enciphers nothing.
Common::Error OpenFileEncryptor(o_file* stream, const EncryptionKeyBlob& key,
                                std::unique_ptr<o_file>& encryptor);
