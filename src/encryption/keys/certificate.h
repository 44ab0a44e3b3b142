// Recipients who hold a certificate: data enciphered with its public key and, in front of it, the
// certificate's thumbprint, by which its owner finds the data.
#pragma once

#include <array>
#include <cstdint>
#include <memory>
#include <span>
#include <vector>

#include "encryption/secret.h"
#include "kernel/errors/error.h"

// `certificate` is X.509 in DER form, with an RSA key.
Common::Error EncryptForCertificate(std::span<const uint8_t> certificate,
                                    std::span<const uint8_t> data, std::vector<uint8_t>& result);

// A certificate with its private key.
class PrivateCertificate {
 public:
  PrivateCertificate();
  ~PrivateCertificate();

  // `container` is a PKCS #12 file, `password` its own password in UTF-8.
  Common::Error Open(std::span<const uint8_t> container, std::span<const uint8_t> password);

  // Undoes EncryptForCertificate. Empty when the data is meant for somebody else or damaged.
  SecretBytes Decrypt(std::span<const uint8_t> data) const;

 private:
  struct Keys;
  std::unique_ptr<Keys> keys_;
};
