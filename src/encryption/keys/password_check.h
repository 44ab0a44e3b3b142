// The protection info of archives whose data is in the clear: a record that proves a password.
#pragma once

#include <cstdint>
#include <span>
#include <string_view>
#include <vector>

#include "encryption/crypt_engine.h"
#include "encryption/secret.h"

bool IsPasswordCheckScheme(ProtectionScheme scheme);

// Whether `info` is a record of such a scheme and has its size.
bool IsPasswordCheck(std::span<const uint8_t> info);

// `info` must be such a record.
bool PassesPasswordCheck(std::span<const uint8_t> info, std::span<const uint8_t> password);

// The record of a new archive, with a salt of its own.
std::vector<uint8_t> MakePasswordCheck(std::span<const uint8_t> password);

// The form in which all schemes but kCrc32Password take a password. It ends at the first NUL.
SecretBytes PasswordToUtf8(std::u16string_view password);
