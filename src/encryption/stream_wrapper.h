// What the streams that encipher and decipher share: how they are made, and how errors reach them.
#pragma once

#include <memory>

#include "encryption/key_blob.h"
#include "encryption/no_memory.h"
#include "file_access/file_object.h"

// Takes the error of the stream below, which is usable again then. The wrapper's own comes first.
inline void TakeErrorFrom(file_object& stream, file_object& wrapper) {
  Common::Error error = stream.take_error();
  if (error && !wrapper.has_error()) wrapper.set_error(std::move(error));
}

// Runs `operation` and records on `object` that memory ran out.
template <typename Operation>
void RecordNoMemory(file_object& object, const Operation& operation) {
  Common::Error error = ReportNoMemory([&] {
    operation();
    return Common::Error();
  });
  if (error) object.set_error(std::move(error));
}

// Puts a `Wrapper` for the key over `stream`; none when the key's scheme enciphers nothing.
template <typename Wrapper, typename Stream, typename Interface>
Common::Error OpenWrapper(Stream* stream, const EncryptionKeyBlob& key,
                          std::unique_ptr<Interface>& wrapper) {
  wrapper.reset();
  if (!stream) return Common::Error(Here(), file_errors::kOpenFailed);
  if (Common::Error error = ValidateKeyBlob(key)) return error;
  const Crypto::CryptEngine* engine = Crypto::CryptEngine::Find(SchemeOf(key));
  if (!engine) return {};
  return ReportNoMemory([&] {
    wrapper = std::make_unique<Wrapper>(*stream, *engine, KeyOf(key));
    return Common::Error();
  });
}
