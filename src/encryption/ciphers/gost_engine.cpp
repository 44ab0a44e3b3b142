/*
 * Runs GOST 28147-89 in CBC mode, block by block on GostCipher, and derives keys with GostHash.
 * CryptEngineGOST hands out one shared engine, whose SetKey makes a GostCbcCipher for each key.
 * The chaining value is kept in the caller's buffer, so a cipher object does not change between
 * calls.
 */
#include <algorithm>

#include "encryption/ciphers/gost_cipher.h"
#include "encryption/ciphers/gost_hash.h"
#include "encryption/ciphers/key_derivation.h"
#include "encryption/crypt_engine.h"

namespace Crypto {
namespace {

constexpr size_t kBlockSize = GostCipher::kBlockSize;

class GostCbcCipher final : public CbcCipher {
 public:
  explicit GostCbcCipher(std::span<const uint8_t, GostCipher::kKeySize> key)
      : cipher_(key, kGostSboxA) {}

  void Encrypt(const uint8_t* in, uint8_t* out, uint64_t size, uint8_t* chain) override {
    for (uint64_t done = 0; done < size; done += kBlockSize) {
      // `chain` is also the working block: it takes in the plaintext, is enciphered in place and
      // stays behind as the ciphertext, which the next block or call needs. The input is read
      // before `out` is written, so both may be the same buffer.
      for (size_t i = 0; i < kBlockSize; ++i) chain[i] ^= in[done + i];
      cipher_.EncryptBlock(chain, chain);
      std::copy_n(chain, kBlockSize, out + done);
    }
  }

  void Decrypt(const uint8_t* in, uint8_t* out, uint64_t size, uint8_t* chain) override {
    for (uint64_t done = 0; done < size; done += kBlockSize) {
      uint8_t block[kBlockSize];  // `out` may take its place
      std::copy_n(in + done, kBlockSize, block);
      cipher_.DecryptBlock(block, out + done);
      for (size_t i = 0; i < kBlockSize; ++i) out[done + i] ^= chain[i];
      // The saved ciphertext, not the plaintext now in `out`, chains the next block.
      std::copy_n(block, kBlockSize, chain);
    }
  }

 private:
  GostCipher cipher_;
};

class GostEngine final : public CryptEngine {
 public:
  ProtectionScheme scheme() const override { return ProtectionScheme::kGost; }
  size_t block_size() const override { return kBlockSize; }

  bool IsValidKeySize(size_t size) const override { return size == GostCipher::kKeySize; }
  size_t KeySizeForStrength(uint32_t) const override { return GostCipher::kKeySize; }
  // There is one key size and one method for it, so the argument does not matter here or in
  // KeySizeForStrength.
  uint32_t StrengthForKeySize(size_t) const override { return 4; }

  std::unique_ptr<CbcCipher> SetKey(std::span<const uint8_t> key) const override {
    // The key must have at least 32 bytes; first() does not check that.
    return std::make_unique<GostCbcCipher>(key.first<GostCipher::kKeySize>());
  }

  // The hash takes the cipher's boxes here, not those that are usual for hashing.
  SecretBytes DeriveKey(std::span<const uint8_t> password,
                        std::span<const uint8_t> salt) const override {
    return StretchPassword(password, salt, [](auto first, auto second, auto digest) {
      GostHash hash(kGostSboxA);
      hash.Update(first);
      hash.Update(second);
      hash.Finish(digest);
    });
  }
};

}  // namespace

const CryptEngine& CryptEngineGOST() {
  static const GostEngine engine;
  return engine;
}

}  // namespace Crypto
