// What comes before the first use of OpenSSL.
#pragma once

#include <openssl/crypto.h>

#include <new>

namespace Crypto {

// OpenSSL starts once in a process. When memory runs out at that moment, it never has the context
// that most of its functions then read without looking. Throws std::bad_alloc instead.
inline void RequireOpenSsl() {
  if (!OSSL_LIB_CTX_get0_global_default()) throw std::bad_alloc();
}

}  // namespace Crypto
