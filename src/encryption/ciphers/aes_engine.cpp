/*
 * Runs AES in CBC mode and derives keys with SHA-256, both through OpenSSL's EVP interface.
 * CryptEngineAES hands out one shared engine, whose SetKey makes an AesCipher with one EVP context
 * for each direction. The chaining value stays with the caller, so a cipher carries nothing but
 * its key from one call to the next. A failing cipher or digest call ends in std::bad_alloc.
 */
#include <openssl/evp.h>

#include <algorithm>
#include <new>

#include "encryption/ciphers/key_derivation.h"
#include "encryption/crypt_engine.h"
#include "encryption/openssl_start.h"

namespace Crypto {
namespace {

constexpr size_t kBlockSize = 16;

// With valid arguments these calls fail only when memory runs out.
void Check(int result) {
  if (result != 1) throw std::bad_alloc();
}

// One direction of the cipher. The key stays set up; each call gives it its chaining value.
class Direction {
 public:
  Direction(std::span<const uint8_t> key, bool encrypt) : context_(EVP_CIPHER_CTX_new()) {
    if (!context_) throw std::bad_alloc();
    // The key goes in without a chaining value, which Run supplies on each call.
    Check(EVP_CipherInit_ex2(context_.get(), CipherFor(key.size()), key.data(), nullptr, encrypt,
                             nullptr));
    // With padding on, decryption would hold back the last block until a final call, which Run
    // does not make.
    Check(EVP_CIPHER_CTX_set_padding(context_.get(), 0));
  }

  void Run(const uint8_t* in, uint8_t* out, uint64_t size, const uint8_t* chain) {
    if (size == 0) return;
    // Null for cipher and key keeps both, and -1 keeps the direction. Only the chaining value is
    // replaced, so nothing is left of the previous call.
    Check(EVP_CipherInit_ex2(context_.get(), nullptr, nullptr, chain, -1, nullptr));
    while (size > 0) {
      // EVP_CipherUpdate takes its length as an int, so large sizes go in pieces. 1 << 30 is a
      // multiple of 16, which keeps pieces on block boundaries: 2.5 GiB goes as 1, 1 and 0.5 GiB,
      // and the context chains them.
      const int piece = static_cast<int>(std::min<uint64_t>(size, 1 << 30));
      int done = 0;
      Check(EVP_CipherUpdate(context_.get(), out, &done, in, piece));
      in += piece;
      out += piece;
      size -= piece;
    }
  }

 private:
  struct Free {
    void operator()(EVP_CIPHER_CTX* context) const { EVP_CIPHER_CTX_free(context); }
  };

  static const EVP_CIPHER* CipherFor(size_t key_size) {
    switch (key_size) {
      case 16:
        return EVP_aes_128_cbc();
      case 24:
        return EVP_aes_192_cbc();
      default:
        return EVP_aes_256_cbc();
    }
  }

  std::unique_ptr<EVP_CIPHER_CTX, Free> context_;
};

class AesCipher final : public CbcCipher {
 public:
  explicit AesCipher(std::span<const uint8_t> key) : encrypt_(key, true), decrypt_(key, false) {}

  void Encrypt(const uint8_t* in, uint8_t* out, uint64_t size, uint8_t* chain) override {
    encrypt_.Run(in, out, size, chain);
    // For size 0 the source would lie before `out`, and the chain has to stay as it is.
    if (size > 0) std::copy_n(out + size - kBlockSize, kBlockSize, chain);
  }

  void Decrypt(const uint8_t* in, uint8_t* out, uint64_t size, uint8_t* chain) override {
    if (size == 0) return;
    uint8_t last[kBlockSize];  // `out` may take its place
    // The next chaining value is the last block of the input, which has to be saved before Run
    // overwrites it in place.
    std::copy_n(in + size - kBlockSize, kBlockSize, last);
    decrypt_.Run(in, out, size, chain);
    std::copy_n(last, kBlockSize, chain);
  }

 private:
  Direction encrypt_;
  Direction decrypt_;
};

class AesEngine final : public CryptEngine {
 public:
  // Otherwise OpenSSL takes its memory apart when the process ends, under calls that still run. It
  // heeds this only when the host has not used it before.
  AesEngine() {
    OPENSSL_init_crypto(OPENSSL_INIT_NO_ATEXIT, nullptr);
    RequireOpenSsl();
  }

  ProtectionScheme scheme() const override { return ProtectionScheme::kAes; }
  size_t block_size() const override { return kBlockSize; }

  bool IsValidKeySize(size_t size) const override { return StrengthForKeySize(size) != 0; }

  size_t KeySizeForStrength(uint32_t strength) const override {
    // 1, 2 and 3 give 16, 24 and 32 bytes; StrengthForKeySize is the inverse.
    return strength >= 1 && strength <= 3 ? 8 + 8 * strength : 0;
  }
  uint32_t StrengthForKeySize(size_t size) const override {
    return size == 16 ? 1 : size == 24 ? 2 : size == 32 ? 3 : 0;
  }

  std::unique_ptr<CbcCipher> SetKey(std::span<const uint8_t> key) const override {
    return std::make_unique<AesCipher>(key);
  }

  SecretBytes DeriveKey(std::span<const uint8_t> password,
                        std::span<const uint8_t> salt) const override {
    struct Free {
      void operator()(EVP_MD_CTX* context) const { EVP_MD_CTX_free(context); }
    };
    const std::unique_ptr<EVP_MD_CTX, Free> context(EVP_MD_CTX_new());
    if (!context) throw std::bad_alloc();
    return StretchPassword(password, salt, [&](auto first, auto second, auto digest) {
      // Starts the one context afresh for each hash. `first` and `digest` may be the same memory,
      // because the digest is written only after both inputs are taken in.
      Check(EVP_DigestInit_ex2(context.get(), EVP_sha256(), nullptr));
      Check(EVP_DigestUpdate(context.get(), first.data(), first.size()));
      Check(EVP_DigestUpdate(context.get(), second.data(), second.size()));
      Check(EVP_DigestFinal_ex(context.get(), digest.data(), nullptr));
    });
  }
};

}  // namespace

const CryptEngine& CryptEngineAES() {
  static const AesEngine engine;
  return engine;
}

}  // namespace Crypto
