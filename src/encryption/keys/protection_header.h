// The record that an enciphered archive keeps of its key: one item for each recipient, in which the
// key lies enciphered, and one that proves a key. docs/formats/encryption.md has the layout.
#pragma once

#include <cstdint>
#include <span>
#include <vector>

#include "encryption/crypt_engine.h"
#include "kernel/errors/error.h"

struct ProtectionItem {
  static constexpr uint8_t kCertificate = 1;
  static constexpr uint8_t kPassword = 2;
  static constexpr uint8_t kCertificateAndPassword = kCertificate | kPassword;
  static constexpr uint8_t kKeyCheck = 4;

  uint8_t kind;
  std::vector<uint8_t> payload;

  // An item tells its size in steps of four bytes, in one byte.
  static bool CanHold(size_t payload_size) {
    return payload_size >= 4 && payload_size <= 1024 && payload_size % 4 == 0;
  }
};

Common::Error ParseProtectionHeader(std::span<const uint8_t> header,
                                    std::vector<ProtectionItem>& items);

// Every payload must be of a size that an item can hold.
std::vector<uint8_t> BuildProtectionHeader(ProtectionScheme scheme,
                                           std::span<const ProtectionItem> items);
