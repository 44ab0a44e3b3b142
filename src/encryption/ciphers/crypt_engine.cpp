/*
 * Maps a protection scheme to its shared engine; schemes that only check a password get null.
 */
#include "encryption/crypt_engine.h"

namespace Crypto {

const CryptEngine* CryptEngine::Find(ProtectionScheme scheme) {
  switch (scheme) {
    case ProtectionScheme::kAes:
      return &CryptEngineAES();
    case ProtectionScheme::kGost:
      return &CryptEngineGOST();
    default:
      return nullptr;
  }
}

}  // namespace Crypto
