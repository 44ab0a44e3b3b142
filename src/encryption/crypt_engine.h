// The two ciphers that protect archives, behind one interface.
#pragma once

#include <cstddef>
#include <cstdint>
#include <memory>
#include <span>

#include "encryption/secret.h"

// How an archive is protected: the first byte of its protection info and of every key blob for it.
enum class ProtectionScheme : uint8_t {
  kMd5Password = 0,  // only a check of the password; the data is in the clear
  kAes = 1,
  kCrc32Password = 2,  // the same in an older form, which is read but no longer made
  kGost = 3,
};

namespace Crypto {

// A cipher with its key, in CBC mode. The sizes are whole blocks. `chain` is one block: the
// chaining value on entry, the last block of ciphertext afterwards, so that calls continue one
// another. `in` may be `out`. Want of memory is the only failure, thrown as std::bad_alloc.
class CbcCipher {
 public:
  virtual ~CbcCipher() = default;  // wipes the key

  virtual void Encrypt(const uint8_t* in, uint8_t* out, uint64_t size, uint8_t* chain) = 0;
  virtual void Decrypt(const uint8_t* in, uint8_t* out, uint64_t size, uint8_t* chain) = 0;
};

class CryptEngine {
 public:
  static constexpr size_t kMaxBlockSize = 16;

  // For schemes that encipher nothing, null.
  static const CryptEngine* Find(ProtectionScheme scheme);

  virtual ProtectionScheme scheme() const = 0;
  virtual size_t block_size() const = 0;

  virtual bool IsValidKeySize(size_t size) const = 0;

  // Strengths are the methods of EncryptionParameters. No key size: 0.
  virtual size_t KeySizeForStrength(uint32_t strength) const = 0;
  virtual uint32_t StrengthForKeySize(size_t size) const = 0;

  // The key's size must be valid.
  virtual std::unique_ptr<CbcCipher> SetKey(std::span<const uint8_t> key) const = 0;

  // Makes 32 bytes of a password; a smaller key is their beginning.
  virtual SecretBytes DeriveKey(std::span<const uint8_t> password,
                                std::span<const uint8_t> salt) const = 0;

 protected:
  ~CryptEngine() = default;
};

const CryptEngine& CryptEngineAES();
const CryptEngine& CryptEngineGOST();

}  // namespace Crypto
