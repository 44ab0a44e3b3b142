/*
 * Makes and tests the records that prove a password, and brings passwords into the bytes that are
 * tested. A record starts with its scheme; with MD5 a salt of 4 bytes and a digest of 16 follow,
 * with CRC-32 just the checksum. IsPasswordCheck must come before PassesPasswordCheck, which reads
 * these places without a look at the size.
 */
#include "encryption/keys/password_check.h"

#include <zlib.h>

#include <algorithm>

#include "encryption/ciphers/md5_crypt.h"
#include "kernel/bytes.h"
#include "kernel/random.h"
#include "kernel/text/utf.h"

namespace {

constexpr size_t kSaltSize = 4;
constexpr size_t kMd5RecordSize = 1 + kSaltSize + 16;
constexpr size_t kCrc32RecordSize = 1 + 4;

ProtectionScheme SchemeOfInfo(std::span<const uint8_t> info) {
  return static_cast<ProtectionScheme>(info[0]);
}

// Needs just the scheme's byte and the salt, so MakePasswordCheck can call it before the digest is
// there.
std::span<const uint8_t, kSaltSize> SaltOf(std::span<const uint8_t> record) {
  return record.subspan<1, kSaltSize>();
}

}  // namespace

bool IsPasswordCheckScheme(ProtectionScheme scheme) {
  return scheme == ProtectionScheme::kMd5Password || scheme == ProtectionScheme::kCrc32Password;
}

bool IsPasswordCheck(std::span<const uint8_t> info) {
  if (info.empty()) return false;
  switch (SchemeOfInfo(info)) {
    case ProtectionScheme::kMd5Password:
      return info.size() == kMd5RecordSize;
    case ProtectionScheme::kCrc32Password:
      return info.size() == kCrc32RecordSize;
    default:
      return false;
  }
}

bool PassesPasswordCheck(std::span<const uint8_t> info, std::span<const uint8_t> password) {
  if (SchemeOfInfo(info) == ProtectionScheme::kCrc32Password) {
    return crc32_z(0, password.data(), password.size()) == LoadLe<uint32_t>(&info[1]);
  }
  return std::ranges::equal(Md5CryptDigest(SaltOf(info), password), info.subspan(1 + kSaltSize));
}

std::vector<uint8_t> MakePasswordCheck(std::span<const uint8_t> password) {
  std::vector<uint8_t> record(1 + kSaltSize);
  record[0] = static_cast<uint8_t>(ProtectionScheme::kMd5Password);
  // Must come before the digest, which is made from the salt in the record.
  GenerateRandom(std::span(record).subspan(1), false);
  const Md5::Digest digest = Md5CryptDigest(SaltOf(record), password);
  record.insert(record.end(), digest.begin(), digest.end());
  return record;
}

SecretBytes PasswordToUtf8(std::u16string_view password) {
  password = password.substr(0, password.find(u'\0'));
  SecretBytes bytes;
  while (!password.empty()) {
    // Letter by letter, so that no buffer of the conversion keeps the password.
    const bool pair =
        password.size() > 1 && (password[0] & 0xfc00) == 0xd800 && (password[1] & 0xfc00) == 0xdc00;
    // The halves of a surrogate pair must be converted together: d83d de00 is one letter of four
    // bytes. A half without its partner goes in alone, and the loop still moves on.
    const std::string letter = WideToUtf8(password.substr(0, pair ? 2 : 1));
    bytes.insert(bytes.end(), letter.begin(), letter.end());
    password.remove_prefix(pair ? 2 : 1);
  }
  return bytes;
}
