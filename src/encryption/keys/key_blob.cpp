/*
 * Packs a key behind its scheme's byte into one blob and tests such blobs, first for themselves
 * and then against an archive's protection info.
 */
#include "encryption/key_blob.h"

#include "encryption/keys/password_check.h"

EncryptionKeyBlob MakeKeyBlob(ProtectionScheme scheme, std::span<const uint8_t> key) {
  EncryptionKeyBlob blob;
  blob.reserve(1 + key.size());
  blob.push_back(static_cast<uint8_t>(scheme));
  blob.insert(blob.end(), key.begin(), key.end());
  return blob;
}

Common::Error ValidateKeyBlob(const EncryptionKeyBlob& blob) {
  if (blob.empty()) return Common::Error(Here(), file_errors::kFileCorrupted);
  const ProtectionScheme scheme = SchemeOf(blob);
  // Here the key is a password, which may have any length, even none.
  if (IsPasswordCheckScheme(scheme)) return {};
  const Crypto::CryptEngine* engine = Crypto::CryptEngine::Find(scheme);
  if (engine && engine->IsValidKeySize(KeyOf(blob).size())) return {};
  return Common::Error(Here(), file_errors::kFileCorrupted);
}

Common::Error VerifyKeyBlob(std::span<const uint8_t> info, const EncryptionKeyBlob& blob) {
  if (Common::Error error = ValidateKeyBlob(blob)) return error;
  if (info.empty() || info[0] != blob[0]) return Common::Error(Here(), file_errors::kFileCorrupted);
  // For a cipher, scheme and key size are all that is compared; only a password record is tested
  // against the key itself.
  if (!IsPasswordCheckScheme(SchemeOf(blob))) return {};
  if (!IsPasswordCheck(info)) return Common::Error(Here(), file_errors::kFileCorrupted);
  if (!PassesPasswordCheck(info, KeyOf(blob))) {
    return Common::Error(Here(), file_errors::kAccessDenied);
  }
  return {};
}
