// The work that a password costs whoever guesses at it.
#pragma once

#include <span>

#include "encryption/secret.h"

namespace Crypto {

// Hashes the password and the salt, and then a thousand times the result and the salt.
// `hash(first, second, digest)` hashes two pieces of data in a row into 32 bytes.
template <typename Hash>
SecretBytes StretchPassword(std::span<const uint8_t> password, std::span<const uint8_t> salt,
                            const Hash& hash) {
  SecretBytes digest(32);
  const std::span<uint8_t, 32> out(digest);
  hash(password, salt, out);
  for (int round = 0; round < 1000; ++round) hash(digest, salt, out);
  return digest;
}

}  // namespace Crypto
