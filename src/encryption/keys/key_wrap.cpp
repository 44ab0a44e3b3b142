/*
 * Enciphers an archive's key with a cipher keyed from password and salt, undoes that, and makes
 * the proof that tells the right key from others. UnwrapKey reports no wrong password: it answers
 * another key, which the caller puts to PassesKeyCheck. Sizes are not tested here, so callers must
 * do that first.
 */
#include "encryption/keys/key_wrap.h"

#include <algorithm>

#include "kernel/rounding.h"
namespace Crypto {
namespace {

constexpr size_t kProofSize = 4;

using Block = uint8_t[CryptEngine::kMaxBlockSize];

std::unique_ptr<CbcCipher> PasswordCipher(const CryptEngine& engine,
                                          std::span<const uint8_t> password,
                                          std::span<const uint8_t> salt) {
  const SecretBytes key = engine.DeriveKey(password, salt);
  // The cipher's key is as long as the key it wraps, because the salt is: a 24-byte key is wrapped
  // with the first 24 derived bytes.
  return engine.SetKey(std::span(key).first(salt.size()));
}

// The chaining value of a wrapped key is the block in front of it.
void LoadChain(std::span<const uint8_t> salt, size_t block_size, uint8_t* chain) {
  std::ranges::copy(salt.last(block_size), chain);
}

}  // namespace

// A key that ends inside a block gets no padding: its last two blocks of ciphertext change places
// and the one that is last now is cut (ciphertext stealing).
std::vector<uint8_t> WrapKey(const CryptEngine& engine, std::span<const uint8_t> key,
                             std::span<const uint8_t> password, std::span<const uint8_t> salt) {
  const size_t block_size = engine.block_size();
  SecretBytes text(key.begin(), key.end());
  // The new bytes are zeros, and UnwrapKey relies on that. With blocks of 16, a key of 24 grows to
  // 32.
  text.resize(RoundUp(key.size(), block_size));
  Block chain;
  LoadChain(salt, block_size, chain);
  PasswordCipher(engine, password, salt)->Encrypt(text.data(), text.data(), text.size(), chain);
  if (text.size() != key.size()) {
    const auto last = text.end() - block_size;
    // With a key of 24 the blocks C1 C2 become C2 C1, and the cut below drops the last 8 bytes of
    // C1.
    std::swap_ranges(last - block_size, last, last);
  }

  std::vector<uint8_t> wrapped(salt.begin(), salt.end());
  wrapped.insert(wrapped.end(), text.begin(), text.begin() + key.size());
  return wrapped;
}

SecretBytes UnwrapKey(const CryptEngine& engine, std::span<const uint8_t> wrapped,
                      std::span<const uint8_t> password) {
  const size_t block_size = engine.block_size();
  const size_t key_size = wrapped.size() / 2;
  const std::span<const uint8_t> salt = wrapped.first(key_size);
  const std::unique_ptr<CbcCipher> cipher = PasswordCipher(engine, password, salt);

  SecretBytes text(wrapped.begin() + key_size, wrapped.end());
  if (const size_t rest = key_size % block_size) {
    // The bytes that were cut off are those by which the padding's zeros were hidden.
    Block zeros{};
    SecretBytes cut(block_size);
    const auto last = text.end() - rest;
    // For a key of 24, `rest` is 8. Decrypted alone, C2 gives its text XORed with C1; the text's
    // last 8 bytes were zeros, so the missing bytes of C1 appear there.
    cipher->Decrypt(&*(last - block_size), cut.data(), block_size, zeros);
    text.insert(text.end(), cut.begin() + rest, cut.end());
    const auto end = text.end();
    std::swap_ranges(end - 2 * block_size, end - block_size, end - block_size);
  }
  Block chain;
  LoadChain(salt, block_size, chain);
  cipher->Decrypt(text.data(), text.data(), text.size(), chain);
  text.resize(key_size);
  return text;
}

std::vector<uint8_t> MakeKeyCheck(const CryptEngine& engine, std::span<const uint8_t> key,
                                  std::span<const uint8_t> challenge) {
  Block zeros{};
  SecretBytes answer(challenge.size());
  engine.SetKey(key)->Encrypt(challenge.data(), answer.data(), answer.size(), zeros);
  // Only the first four bytes go into the check, so neither the key nor the enciphered challenge
  // stands in the header.
  const SecretBytes proof = engine.DeriveKey(answer, challenge);

  std::vector<uint8_t> check(challenge.begin(), challenge.end());
  check.insert(check.end(), proof.begin(), proof.begin() + kProofSize);
  return check;
}

size_t KeyCheckSize(const CryptEngine& engine) { return engine.block_size() + kProofSize; }

bool PassesKeyCheck(const CryptEngine& engine, std::span<const uint8_t> key,
                    std::span<const uint8_t> check) {
  // The check is made again from the challenge at its front and compared whole, so `check` must
  // hold at least one block.
  return std::ranges::equal(MakeKeyCheck(engine, key, check.first(engine.block_size())), check);
}

}  // namespace Crypto
