// The key and the protection info of a new archive.
#pragma once

#include <cstdint>
#include <vector>

#include "encryption/encrypted_object.h"

// Makes a new key, or for method 0 the password, and what the archive keeps of it. After a failure
// neither result is of use.
Common::Error CreateProtectionHeader(const EncryptionParameters& parameters, EncryptionKeyBlob& key,
                                     std::vector<uint8_t>& info);

// The protection info for a key that exists.
Common::Error WriteProtectionInfo(const EncryptionParameters& parameters,
                                  const EncryptionKeyBlob& key, std::vector<uint8_t>& info);
