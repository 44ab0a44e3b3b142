// An archive's key, enciphered with a password, and the proof that a key is the archive's.
//
// Both are payloads of items in the protection header. Keys must be of a size that the engine
// takes.
#pragma once

#include <cstdint>
#include <span>
#include <vector>

#include "encryption/crypt_engine.h"

namespace Crypto {

// The salt, as long as the key, and the enciphered key.
std::vector<uint8_t> WrapKey(const CryptEngine& engine, std::span<const uint8_t> key,
                             std::span<const uint8_t> password, std::span<const uint8_t> salt);

// The key that WrapKey was given, or another one when the password is not the same.
SecretBytes UnwrapKey(const CryptEngine& engine, std::span<const uint8_t> wrapped,
                      std::span<const uint8_t> password);

// `challenge` is one random block.
std::vector<uint8_t> MakeKeyCheck(const CryptEngine& engine, std::span<const uint8_t> key,
                                  std::span<const uint8_t> challenge);

size_t KeyCheckSize(const CryptEngine& engine);
bool PassesKeyCheck(const CryptEngine& engine, std::span<const uint8_t> key,
                    std::span<const uint8_t> check);

}  // namespace Crypto
