// From a password or a certificate to the key of an archive.
//
//   std::unique_ptr<Crypto::RecoverKeyProcessor> processor;
//   if (auto error = CreateRecoverKeyProcessor(info, processor)) ...
//   if (auto error = processor->UnlockWithPassword(password)) ...
//   processor->GetKeyBlob(key);
//
// A recipient who has both a certificate and a password unlocks with the certificate first, which
// makes no key yet, and then with the password.
#pragma once

#include <cstdint>
#include <memory>
#include <span>
#include <string_view>
#include <vector>

#include "encryption/key_blob.h"

namespace Crypto {

class RecoverKeyProcessor {
 public:
  virtual ~RecoverKeyProcessor() = default;

  virtual bool HasKey() const = 0;

  // What could still make a key; all false once there is one.
  virtual bool CanUnlockWithPassword() const = 0;
  virtual bool CanUnlockWithCertificate() const = 0;

  // The method of EncryptionParameters that the archive was made with.
  virtual uint32_t GetStrength() const = 0;

  // A wrong password or a foreign certificate is "access denied" and changes nothing.
  virtual Common::Error UnlockWithPassword(std::u16string_view password) = 0;
  // `container` is a PKCS #12 file with the private key, `password` the file's own.
  virtual Common::Error UnlockWithCertificate(std::span<const uint8_t> container,
                                              std::u16string_view password) = 0;

  // The protection info as it is to be kept: the one given, free of anything unknown behind it.
  virtual Common::Error GetProtectionInfo(std::vector<uint8_t>& info) const = 0;
  virtual Common::Error GetKeyBlob(EncryptionKeyBlob& key) const = 0;
};

}  // namespace Crypto

// `info` comes from an archive as it is.
Common::Error CreateRecoverKeyProcessor(std::span<const uint8_t> info,
                                        std::unique_ptr<Crypto::RecoverKeyProcessor>& processor);
