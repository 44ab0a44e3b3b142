// The password check of archives that are protected but not enciphered: the MD5-crypt algorithm of
// the "$1$" scheme, with four raw bytes of salt and the raw digest.
#pragma once

#include <cstdint>
#include <span>

#include "encryption/md5.h"

Md5::Digest Md5CryptDigest(std::span<const uint8_t, 4> salt, std::span<const uint8_t> password);
