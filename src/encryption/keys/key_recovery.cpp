/*
 * Gets an archive's key back from its protection info and a password or certificate.
 * CreateRecoverKeyProcessor chooses a processor by the info's first byte: one that tests a
 * password against a record, or one that opens the items of an enciphered archive's header. Both
 * keep what they find in `key_blob_`, which GetKeyBlob hands out once an unlock has filled it.
 * With a cipher this can take two calls: UnlockWithCertificate may turn an item into one that
 * UnlockWithPassword must then open.
 */
#include "encryption/key_recovery.h"

#include <algorithm>

#include "encryption/keys/certificate.h"
#include "encryption/keys/key_wrap.h"
#include "encryption/keys/password_check.h"
#include "encryption/keys/protection_header.h"
#include "kernel/errors/borders.h"

namespace Crypto {
namespace {

class RecoverKeyProcessorBase : public RecoverKeyProcessor {
 public:
  bool HasKey() const override { return !key_blob_.empty(); }

  Common::Error GetKeyBlob(EncryptionKeyBlob& key) const override {
    if (!HasKey()) return Common::Error(Here(), file_errors::kNotSupported);
    return AnswerErrors([&] { key = key_blob_; });
  }

 protected:
  // Empty until an unlock finds the key. MakeKeyBlob puts the scheme's byte in front, so even an
  // empty password leaves a blob that HasKey sees.
  EncryptionKeyBlob key_blob_;
};

// For archives that only check a password: the key is the password, in the form that passed.
class PasswordCheckProcessor final : public RecoverKeyProcessorBase {
 public:
  // `info` must have passed IsPasswordCheck: the methods read the scheme and the record without
  // looking at the size.
  explicit PasswordCheckProcessor(std::span<const uint8_t> info)
      : info_(info.begin(), info.end()) {}

  bool CanUnlockWithPassword() const override { return !HasKey(); }
  bool CanUnlockWithCertificate() const override { return false; }
  // The method number that means no cipher when an archive is made.
  uint32_t GetStrength() const override { return 0; }

  Common::Error UnlockWithPassword(std::u16string_view password) override {
    return AnswerErrors([&] {
      const auto scheme = static_cast<ProtectionScheme>(info_[0]);
      const bool unlocked =
          scheme == ProtectionScheme::kCrc32Password
              ? Try(scheme, Utf16Form(password))
              : Try(scheme, PasswordToUtf8(password)) || Try(scheme, LowByteForm(password));
      return unlocked ? Common::Error() : Common::Error(Here(), file_errors::kAccessDenied);
    });
  }

  Common::Error UnlockWithCertificate(std::span<const uint8_t>, std::u16string_view) override {
    return Common::Error(Here(), file_errors::kNotSupported);
  }

  Common::Error GetProtectionInfo(std::vector<uint8_t>& info) const override {
    return AnswerErrors([&] { info = info_; });
  }

 private:
  // Low byte first, and a NUL does not end it: "A" gives 41 00.
  static SecretBytes Utf16Form(std::u16string_view password) {
    SecretBytes bytes;
    for (const char16_t unit : password) {
      bytes.push_back(static_cast<uint8_t>(unit));
      bytes.push_back(static_cast<uint8_t>(unit >> 8));
    }
    return bytes;
  }

  // Some archives were made from passwords of which only this was left.
  static SecretBytes LowByteForm(std::u16string_view password) {
    // A unit whose low byte is zero ends the password, be it NUL or U+0100. High bytes are lost:
    // U+0141 gives 41, the same as "A".
    SecretBytes bytes;
    for (const char16_t unit : password) {
      if (static_cast<uint8_t>(unit) == 0) break;
      bytes.push_back(static_cast<uint8_t>(unit));
    }
    return bytes;
  }

  bool Try(ProtectionScheme scheme, const SecretBytes& password) {
    if (!PassesPasswordCheck(info_, password)) return false;
    key_blob_ = MakeKeyBlob(scheme, password);
    return true;
  }

  std::vector<uint8_t> info_;
};

// For archives whose data is enciphered.
class CryptProcessor final : public RecoverKeyProcessorBase {
 public:
  CryptProcessor(const CryptEngine& engine, std::vector<ProtectionItem> items)
      : engine_(engine), items_(std::move(items)) {}

  // An item that needs a certificate as well does not count until UnlockWithCertificate has turned
  // it into a password item.
  bool CanUnlockWithPassword() const override {
    return !HasKey() && FindKeyCheck() &&
           std::ranges::any_of(items_, [this](const auto& item) { return IsPasswordItem(item); });
  }

  bool CanUnlockWithCertificate() const override {
    return !HasKey() && std::ranges::any_of(items_, IsCertificateItem);
  }

  uint32_t GetStrength() const override {
    if (HasKey()) return engine_.StrengthForKeySize(KeyOf(key_blob_).size());
    // Half the payload is salt: 64 bytes mean a key of 32. The first password item speaks for all,
    // since each wraps the archive's one key.
    const auto item = std::ranges::find(items_, ProtectionItem::kPassword, &ProtectionItem::kind);
    const size_t key_size = item == items_.end() ? 0 : item->payload.size() / 2;
    // Without a password nothing tells an AES key's size; the smallest is certain.
    return std::max(engine_.StrengthForKeySize(key_size), 1u);
  }

  Common::Error UnlockWithPassword(std::u16string_view password) override {
    return AnswerErrors([&] {
      const ProtectionItem* check = FindKeyCheck();
      if (!check) return Common::Error(Here(), file_errors::kAccessDenied);
      const SecretBytes text = PasswordToUtf8(password);
      // UnwrapKey cannot tell a wrong password, so the key check decides for each item whether the
      // password was this one's.
      for (const ProtectionItem& item : items_) {
        if (!IsPasswordItem(item)) continue;
        const SecretBytes key = UnwrapKey(engine_, item.payload, text);
        if (!PassesKeyCheck(engine_, key, check->payload)) continue;
        key_blob_ = MakeKeyBlob(engine_.scheme(), key);
        return Common::Error();
      }
      return Common::Error(Here(), file_errors::kAccessDenied);
    });
  }

  Common::Error UnlockWithCertificate(std::span<const uint8_t> container,
                                      std::u16string_view password) override {
    return AnswerErrors([&] {
      PrivateCertificate certificate;
      // This password opens the container; one that the archive itself asks for is given to
      // UnlockWithPassword afterwards.
      if (Common::Error error = certificate.Open(container, PasswordToUtf8(password))) return error;
      bool unlocked = false;
      // The loop goes on after a success, as one certificate may open several items. Success can
      // leave HasKey false, when only items that also need a password were opened.
      for (ProtectionItem& item : items_) {
        if (IsCertificateItem(item)) unlocked |= Unlock(item, certificate);
      }
      return unlocked ? Common::Error() : Common::Error(Here(), file_errors::kAccessDenied);
    });
  }

  Common::Error GetProtectionInfo(std::vector<uint8_t>& info) const override {
    return AnswerErrors([&] { info = BuildProtectionHeader(engine_.scheme(), items_); });
  }

 private:
  static bool IsCertificateItem(const ProtectionItem& item) {
    return item.kind == ProtectionItem::kCertificate ||
           item.kind == ProtectionItem::kCertificateAndPassword;
  }

  // UnwrapKey splits the payload in half without a test of its own, so sizes that the engine does
  // not take are kept from it here.
  bool IsPasswordItem(const ProtectionItem& item) const {
    return item.kind == ProtectionItem::kPassword &&
           engine_.IsValidKeySize(item.payload.size() / 2);
  }

  // The size must be exact, as PassesKeyCheck takes a whole block from the front; with AES that is
  // 16 + 4 = 20 bytes.
  const ProtectionItem* FindKeyCheck() const {
    const auto item = std::ranges::find_if(items_, [this](const ProtectionItem& candidate) {
      return candidate.kind == ProtectionItem::kKeyCheck &&
             candidate.payload.size() == KeyCheckSize(engine_);
    });
    return item == items_.end() ? nullptr : &*item;
  }

  // A certificate alone gives the key. One with a password gives what the password then opens.
  bool Unlock(ProtectionItem& item, const PrivateCertificate& certificate) {
    const SecretBytes text = certificate.Decrypt(item.payload);
    if (item.kind == ProtectionItem::kCertificateAndPassword) {
      // Decrypt answers empty bytes for somebody else's item, and these fail here too. The size
      // matters because BuildProtectionHeader may have to write the new item.
      if (!ProtectionItem::CanHold(text.size())) return false;
      item = {ProtectionItem::kPassword, {text.begin(), text.end()}};
      return true;
    }
    if (!engine_.IsValidKeySize(text.size())) return false;
    key_blob_ = MakeKeyBlob(engine_.scheme(), text);
    return true;
  }

  const CryptEngine& engine_;
  std::vector<ProtectionItem> items_;
};

}  // namespace
}  // namespace Crypto

Common::Error CreateRecoverKeyProcessor(std::span<const uint8_t> info,
                                        std::unique_ptr<Crypto::RecoverKeyProcessor>& processor) {
  // From here on, an error leaves the caller with no processor.
  processor.reset();
  if (info.empty()) return Common::Error(Here(), file_errors::kFileCorrupted);
  return AnswerErrors([&] {
    const auto scheme = static_cast<ProtectionScheme>(info[0]);
    if (const Crypto::CryptEngine* engine = Crypto::CryptEngine::Find(scheme)) {
      std::vector<ProtectionItem> items;
      if (Common::Error error = ParseProtectionHeader(info, items)) return error;
      processor = std::make_unique<Crypto::CryptProcessor>(*engine, std::move(items));
    } else if (IsPasswordCheck(info)) {
      processor = std::make_unique<Crypto::PasswordCheckProcessor>(info);
    } else {
      return Common::Error(Here(), file_errors::kFileCorrupted);
    }
    return Common::Error();
  });
}
