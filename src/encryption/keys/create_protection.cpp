/*
 * Makes an archive's key and the record from which its recipients get it back.
 * CreateProtectionHeader first draws or picks the key, then hands it to WriteProtectionInfo, which
 * can also be called alone with a key that exists already. The scheme in the key's first byte
 * decides the record: a cipher gets a header with an item for each recipient, kMd5Password a
 * salted check of the one password. `info` is set as the last step, so an error leaves it as it
 * was.
 */
#include "encryption/create_protection.h"

#include "encryption/keys/certificate.h"
#include "encryption/keys/key_wrap.h"
#include "encryption/keys/password_check.h"
#include "encryption/keys/protection_header.h"
#include "kernel/errors/borders.h"
#include "kernel/random.h"

namespace {

Common::Error NotSupported(ErrorSiteId site) {
  return Common::Error(site, file_errors::kNotSupported);
}

SecretBytes PasswordOf(const EncryptionRecipient& recipient) {
  return PasswordToUtf8({recipient.password.data(), recipient.password.size()});
}

// The only thing that a scheme without a cipher can check is one password.
bool IsOnePassword(const EncryptionParameters& parameters) {
  return parameters.method == 0 && parameters.recipients.size() == 1 &&
         parameters.recipients[0].certificate.empty() && !parameters.recipients[0].password.empty();
}

Common::Error MakeRecipientItem(const Crypto::CryptEngine& engine, std::span<const uint8_t> key,
                                const EncryptionRecipient& recipient, ProtectionItem& item) {
  const bool has_certificate = !recipient.certificate.empty();
  const bool has_password = !recipient.password.empty();
  if (!has_certificate && !has_password) return NotSupported(Here());
  // The kinds are bits: 1 for a certificate, 2 for a password, 3 for a recipient who needs both.
  item.kind = (has_certificate ? ProtectionItem::kCertificate : 0) |
              (has_password ? ProtectionItem::kPassword : 0);

  // The password's layer goes on first and the certificate's around it, so a reader opens the
  // certificate first. Without a password these bytes are the bare key, hence the wiping
  // container.
  SecretBytes secret(key.begin(), key.end());
  if (has_password) {
    // UnwrapKey takes half the payload for the key's size, so the salt must be as long as the key:
    // a key of 32 bytes gives 64.
    std::vector<uint8_t> salt(key.size());
    if (!GenerateRandom(salt, true)) return NotSupported(Here());
    const std::vector<uint8_t> wrapped = Crypto::WrapKey(engine, key, PasswordOf(recipient), salt);
    secret.assign(wrapped.begin(), wrapped.end());
  }
  if (!has_certificate) {
    item.payload.assign(secret.begin(), secret.end());
    return {};
  }
  if (Common::Error error = EncryptForCertificate(recipient.certificate, secret, item.payload)) {
    return error;
  }
  // Very long certificate keys make more than an item can tell the size of.
  if (!ProtectionItem::CanHold(item.payload.size())) {
    return Common::Error(Here(), file_errors::kFileCorrupted);
  }
  return {};
}

Common::Error WriteProtectionHeader(const Crypto::CryptEngine& engine,
                                    const EncryptionParameters& parameters,
                                    std::span<const uint8_t> key, std::vector<uint8_t>& info) {
  // Without recipients no item would carry the key. The size test ties `method` to a key that came
  // from the caller.
  if (parameters.recipients.empty() || key.size() != engine.KeySizeForStrength(parameters.method)) {
    return NotSupported(Here());
  }
  std::vector<ProtectionItem> items;
  bool has_password = false;
  for (const EncryptionRecipient& recipient : parameters.recipients) {
    if (Common::Error error = MakeRecipientItem(engine, key, recipient, items.emplace_back())) {
      return error;
    }
    has_password |= !recipient.password.empty();
  }
  if (has_password) {
    // Unwrapping with a wrong password yields another key and no error, so password items need
    // this check beside them; CryptProcessor refuses passwords without it. One check serves them
    // all.
    std::vector<uint8_t> challenge(engine.block_size());
    if (!GenerateRandom(challenge, true)) return NotSupported(Here());
    items.push_back({ProtectionItem::kKeyCheck, Crypto::MakeKeyCheck(engine, key, challenge)});
  }
  info = BuildProtectionHeader(engine.scheme(), items);
  return {};
}

Common::Error MakeKey(const EncryptionParameters& parameters, EncryptionKeyBlob& key) {
  if (parameters.method == 0) {
    if (!IsOnePassword(parameters)) return NotSupported(Here());
    // There is no cipher, so the password in UTF-8 stands in the key's place.
    key = MakeKeyBlob(ProtectionScheme::kMd5Password, PasswordOf(parameters.recipients[0]));
    return {};
  }
  // 1 to 3 are strengths of AES, 4 is GOST.
  if (parameters.method > 4) return NotSupported(Here());
  const Crypto::CryptEngine& engine =
      parameters.method == 4 ? Crypto::CryptEngineGOST() : Crypto::CryptEngineAES();
  SecretBytes random(engine.KeySizeForStrength(parameters.method));
  if (!GenerateRandom(random, true)) return NotSupported(Here());
  key = MakeKeyBlob(engine.scheme(), random);
  return {};
}

}  // namespace

Common::Error CreateProtectionHeader(const EncryptionParameters& parameters, EncryptionKeyBlob& key,
                                     std::vector<uint8_t>& info) {
  return AnswerErrors([&] {
    // `key` is already set when the second step fails; only a result without an error makes key
    // and info a pair.
    if (Common::Error error = MakeKey(parameters, key)) return error;
    return WriteProtectionInfo(parameters, key, info);
  });
}

Common::Error WriteProtectionInfo(const EncryptionParameters& parameters,
                                  const EncryptionKeyBlob& key, std::vector<uint8_t>& info) {
  return AnswerErrors([&] {
    if (Common::Error error = ValidateKeyBlob(key)) return error;
    if (const Crypto::CryptEngine* engine = Crypto::CryptEngine::Find(SchemeOf(key))) {
      return WriteProtectionHeader(*engine, parameters, KeyOf(key), info);
    }
    // Blobs of kCrc32Password pass ValidateKeyBlob but end here: new records are written with MD5
    // only.
    if (SchemeOf(key) != ProtectionScheme::kMd5Password || !IsOnePassword(parameters)) {
      return NotSupported(Here());
    }
    info = MakePasswordCheck(PasswordOf(parameters.recipients[0]));
    return Common::Error();
  });
}
