// What images answer about their encryption, and what they are given to encrypt.
#pragma once

#include <cstdint>
#include <vector>

#include "encryption/key_blob.h"

// Somebody who can open an image: with the password, with the certificate's private key, or, when
// both are given, only with both.
struct EncryptionRecipient {
  std::vector<uint8_t> certificate;  // X.509 in DER form
  SecretText password;
};

struct EncryptionParameters {
  // 0: no cipher, only a check of one recipient's password. 1, 2, 3: AES with a key of 16, 24 or 32
  // bytes. 4: GOST 28147-89.
  uint32_t method = 0;
  std::vector<EncryptionRecipient> recipients;
};

namespace Crypto {

class EncryptedObjectCreator {
 public:
  virtual ~EncryptedObjectCreator() = default;

  // Before anything is written. An image that is only read refuses.
  virtual Common::Error SetEncryptionParameters(const EncryptionParameters& parameters) = 0;
};

class EncryptedObjectOpener {
 public:
  virtual ~EncryptedObjectOpener() = default;

  virtual bool IsEncrypted() = 0;

  // What a RecoverKeyProcessor needs to make a key; empty for an image that is not encrypted.
  virtual Common::Error GetProtectionInfo(std::vector<uint8_t>& info) = 0;

  // Everything read from now on is deciphered with `key`. Does nothing without encryption.
  virtual Common::Error OpenWithKey(const EncryptionKeyBlob& key) = 0;
};

// Images derive from it virtually.
class EncryptedObject : public EncryptedObjectCreator, public EncryptedObjectOpener {};

}  // namespace Crypto
