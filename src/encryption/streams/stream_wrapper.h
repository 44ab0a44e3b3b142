// What the streams that encipher and decipher share: how they are made.
#pragma once

#include <memory>

#include "encryption/key_blob.h"
#include "file_access/file_object.h"
#include "kernel/errors/borders.h"

// Puts a `Wrapper` for the key over `stream`; none when the key's scheme enciphers nothing.
template <typename Wrapper, typename Stream, typename Interface>
Common::Error OpenWrapper(Stream* stream, const EncryptionKeyBlob& key,
                          std::unique_ptr<Interface>& wrapper) {
  wrapper.reset();
  if (!stream) return Common::Error(Here(), file_errors::kOpenFailed);
  if (Common::Error error = ValidateKeyBlob(key)) return error;
  const Crypto::CryptEngine* engine = Crypto::CryptEngine::Find(SchemeOf(key));
  if (!engine) return {};
  return AnswerErrors([&] { wrapper = std::make_unique<Wrapper>(*stream, *engine, KeyOf(key)); });
}
