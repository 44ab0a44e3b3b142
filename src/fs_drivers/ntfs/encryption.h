// Files that Windows has encrypted for some of its users. A key of its own encrypts each file; it
// lies beside the data, once for every user's certificate.
#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <vector>

namespace ntfs {

class BaseFileRecord;

// The certificates of this user with their private keys.
class CertificateStore {
 public:
  virtual ~CertificateStore() = default;

  // What was encrypted for the certificate with this thumbprint; nothing without such a one.
  virtual std::optional<std::vector<uint8_t>> Decrypt(std::span<const uint8_t> thumbprint,
                                                      std::span<const uint8_t> encrypted) = 0;

  // This system keeps no such certificates, so its store is empty.
  static CertificateStore& System();
};

class FileCipher {
 public:
  // Throws "access denied" when no certificate opens the file's key.
  FileCipher(CertificateStore& certificates, BaseFileRecord& file);
  ~FileCipher();
  FileCipher(const FileCipher&) = delete;
  FileCipher& operator=(const FileCipher&) = delete;

  // Whole blocks, in place. `position` is that of the first one in the file.
  void Decrypt(std::span<uint8_t> blocks, uint64_t position, uint32_t block_size);

 private:
  uint32_t algorithm_ = 0;
  std::vector<uint8_t> key_;
};

}  // namespace ntfs
