/*
 * Opens the key of an encrypted file and decrypts the file's blocks with it. The constructor reads
 * the stream of encrypted keys, walks the users' list and then the recovery list, and stops at the
 * first entry that the certificate store can open. It accepts the key only if it fits a row of
 * kAlgorithms, so Decrypt() can look that row up again without a test.
 */
#include "fs_drivers/ntfs/encryption.h"

#include <openssl/crypto.h>
#include <openssl/evp.h>

#include <algorithm>
#include <memory>

#include "encryption/openssl_start.h"
#include "fs_drivers/failure.h"
#include "fs_drivers/ntfs/base_file_record.h"
#include "fs_formats/fields.h"
#include "fs_formats/ntfs/attribute_values.h"

namespace ntfs {

namespace {

using fs_formats::Field;
using Bytes = std::vector<uint8_t>;

constexpr Field<uint32_t> kLength{0x00};
constexpr Field<uint32_t> kUserKeys{0x40};  // where the list begins; 0 for none
constexpr Field<uint32_t> kRecoveryKeys{0x44};
constexpr uint32_t kHeader = 0x48;
constexpr uint64_t kLargestStream = 1 << 20;

// Of an entry in a list of keys, behind the number of entries.
constexpr Field<uint32_t> kEntryLength{0x00};
constexpr Field<uint32_t> kCredential{0x04};
constexpr Field<uint32_t> kKeySize{0x08};
constexpr Field<uint32_t> kKeyOffset{0x0c};
constexpr uint32_t kEntryHeader = 0x10;

// Of a credential, and of the thumbprint in it.
constexpr Field<uint32_t> kCredentialType{0x08};
constexpr Field<uint32_t> kThumbprint{0x10};
constexpr uint32_t kCredentialHeader = 0x14;
constexpr uint32_t kByThumbprint = 3;
constexpr Field<uint32_t> kThumbprintOffset{0x00};
constexpr Field<uint32_t> kThumbprintLength{0x04};
constexpr uint32_t kThumbprintHeader = 0x08;

// Of the opened key.
constexpr Field<uint32_t> kPlainKeyLength{0x00};
constexpr Field<uint32_t> kPlainKeyAlgorithm{0x08};
constexpr uint32_t kPlainKey = 0x10;

constexpr uint32_t kTripleDes = 0x6603;
constexpr uint32_t kAes256 = 0x6610;

struct Algorithm {
  uint32_t id;
  const EVP_CIPHER* (*cipher)();
  uint32_t key_size;
  uint64_t vector[2];  // of the file's first block; each number grows with the position
};
constexpr Algorithm kAlgorithms[] = {
    {kTripleDes, EVP_des_ede3_cbc, 24, {0x169119629891ad13, 0}},
    {kAes256, EVP_aes_256_cbc, 32, {0x5816657be9161312, 0x1989adbe44918961}},
};

// Offsets in the stream are as good as whoever wrote them.
std::span<const uint8_t> Part(std::span<const uint8_t> bytes, uint64_t offset, uint64_t size) {
  // The sum of both could wrap, so the size is compared with what is left: of 100 bytes, offset 90
  // and size 20 fail because 20 > 10. The first test keeps that difference from wrapping.
  if (offset > bytes.size() || size > bytes.size() - offset) {
    Fail(Here(), file_errors::kFileCorrupted);
  }
  return bytes.subspan(offset, size);
}

// Each offset counts from the structure that holds it: a credential at 0x30 of the entry with 0x14
// for its thumbprint puts the thumbprint's header at 0x44, and an offset of 8 there leads to 0x4c.
// Null means that this entry cannot be opened, and the caller tries the next.
std::optional<Bytes> OpenKey(CertificateStore& certificates, std::span<const uint8_t> entry) {
  const uint8_t* header = Part(entry, 0, kEntryHeader).data();
  const auto encrypted = Part(entry, kKeyOffset.Get(header), kKeySize.Get(header));
  const uint32_t place = kCredential.Get(header);
  const uint8_t* credential = Part(entry, place, kCredentialHeader).data();
  if (kCredentialType.Get(credential) != kByThumbprint) return std::nullopt;
  // In 64 bits, as two large 32-bit offsets could wrap to a small one that Part() accepts.
  const uint64_t thumbprint = uint64_t{place} + kThumbprint.Get(credential);
  const uint8_t* print = Part(entry, thumbprint, kThumbprintHeader).data();
  return certificates.Decrypt(
      Part(entry, thumbprint + kThumbprintOffset.Get(print), kThumbprintLength.Get(print)),
      encrypted);
}

std::optional<Bytes> OpenKeyOfList(CertificateStore& certificates, std::span<const uint8_t> list) {
  auto count = LoadLe<uint32_t>(Part(list, 0, 4).data());
  for (uint64_t offset = 4; count > 0; --count) {
    const uint32_t length = kEntryLength.Get(Part(list, offset, kEntryHeader).data());
    // A length of 0 would leave the offset where it is and repeat the same entry as often as the
    // count says.
    RequireSound(length >= kEntryHeader, Here());
    if (auto key = OpenKey(certificates, Part(list, offset, length))) return key;
    offset += length;
  }
  return std::nullopt;
}

class EmptyStore final : public CertificateStore {
 public:
  std::optional<Bytes> Decrypt(std::span<const uint8_t>, std::span<const uint8_t>) override {
    return std::nullopt;
  }
};

}  // namespace

CertificateStore& CertificateStore::System() {
  static EmptyStore store;
  return store;
}

FileCipher::FileCipher(CertificateStore& certificates, BaseFileRecord& file) {
  const Bytes stream =
      file.Require(AttributeType::kLoggedUtilityStream, kEncryptionData).ReadAll(kLargestStream);
  const uint8_t* header = Part(stream, 0, kHeader).data();
  const uint32_t lists[] = {kUserKeys.Get(header), kRecoveryKeys.Get(header)};
  if (kLength.Get(header) != stream.size() || (lists[0] == 0 && lists[1] == 0)) {
    Fail(Here(), file_errors::kFileCorrupted);
  }
  std::optional<Bytes> plain;
  for (const uint32_t list : lists) {
    if (list == 0 || plain) continue;
    // An offset beyond the stream makes the difference wrap, but Part() looks at the offset first
    // and throws.
    plain = OpenKeyOfList(certificates, Part(stream, list, stream.size() - list));
  }
  if (!plain) Fail(Here(), file_errors::kAccessDenied);

  if (plain->size() >= kPlainKey) {
    algorithm_ = kPlainKeyAlgorithm.Get(plain->data());
    key_.assign(plain->begin() + kPlainKey, plain->end());
  }
  const bool is_sound =
      plain->size() >= kPlainKey && kPlainKeyLength.Get(plain->data()) == key_.size();
  OPENSSL_cleanse(plain->data(), plain->size());
  const auto* algorithm = std::ranges::find(kAlgorithms, algorithm_, &Algorithm::id);
  const bool is_known = algorithm != std::end(kAlgorithms);
  // The destructor does not run when a constructor throws, so key_ is wiped by hand here and
  // below.
  if (!is_sound || (is_known && algorithm->key_size != key_.size())) {
    OPENSSL_cleanse(key_.data(), key_.size());
    Fail(Here(), file_errors::kFileCorrupted);
  }
  if (!is_known) {
    OPENSSL_cleanse(key_.data(), key_.size());
    Fail(Here(), file_errors::kNotFound);
  }
}

FileCipher::~FileCipher() { OPENSSL_cleanse(key_.data(), key_.size()); }

// Each block is a CBC chain of its own, whose vector is the algorithm's two numbers plus the
// block's position: for AES at 0x200, the first becomes 0x5816657be9161512. So a block can be read
// without those before it. The length of `blocks` has to be a multiple of block_size.
void FileCipher::Decrypt(std::span<uint8_t> blocks, uint64_t position, uint32_t block_size) {
  Crypto::RequireOpenSsl();
  const Algorithm& algorithm = *std::ranges::find(kAlgorithms, algorithm_, &Algorithm::id);
  const std::unique_ptr<EVP_CIPHER_CTX, void (*)(EVP_CIPHER_CTX*)> context(EVP_CIPHER_CTX_new(),
                                                                           EVP_CIPHER_CTX_free);
  bool ok = context && EVP_DecryptInit_ex(context.get(), algorithm.cipher(), nullptr, key_.data(),
                                          nullptr) == 1;
  for (; ok && !blocks.empty(); blocks = blocks.subspan(block_size), position += block_size) {
    uint8_t vector[16];
    StoreLe(vector, algorithm.vector[0] + position);
    StoreLe(vector + 8, algorithm.vector[1] + position);
    int length = 0;
    // Null for cipher and key keeps those set above and changes only the vector. With padding on,
    // OpenSSL would hold back the last cipher block of each call.
    ok = EVP_DecryptInit_ex(context.get(), nullptr, nullptr, nullptr, vector) == 1 &&
         EVP_CIPHER_CTX_set_padding(context.get(), 0) == 1 &&
         EVP_DecryptUpdate(context.get(), blocks.data(), &length, blocks.data(), block_size) == 1;
  }
  if (!ok) Fail(Here(), file_errors::kDecipherFailed);
}

}  // namespace ntfs
