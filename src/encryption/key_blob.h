// The key that opens an archive, as it travels from the host to the streams: one byte that names
// the scheme, then the key itself or, for schemes that only check a password, the password.
#pragma once

#include <cstdint>
#include <span>

#include "encryption/crypt_engine.h"
#include "encryption/secret.h"
#include "kernel/errors/error.h"

using EncryptionKeyBlob = SecretBytes;

EncryptionKeyBlob MakeKeyBlob(ProtectionScheme scheme, std::span<const uint8_t> key);

// Of a valid blob.
inline ProtectionScheme SchemeOf(const EncryptionKeyBlob& blob) {
  return static_cast<ProtectionScheme>(blob[0]);
}
inline std::span<const uint8_t> KeyOf(const EncryptionKeyBlob& blob) {
  return std::span(blob).subspan(1);
}

// Whether the blob is well formed: a known scheme and a key of a size that it takes.
Common::Error ValidateKeyBlob(const EncryptionKeyBlob& blob);

// Whether the blob fits an archive, given the archive's protection info. Checks passwords; of a
// cipher's key only the size, so a wrong one shows only in what it deciphers.
Common::Error VerifyKeyBlob(std::span<const uint8_t> info, const EncryptionKeyBlob& blob);
