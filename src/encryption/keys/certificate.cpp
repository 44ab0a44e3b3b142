/*
 * Wraps a small secret, such as a key, for the holder of a certificate and unwraps it again with
 * RSA. EncryptForCertificate writes the certificate's SHA-1 thumbprint and then the ciphertext.
 * PrivateCertificate::Open takes the private key and the thumbprint from a PKCS #12 container, and
 * Decrypt compares thumbprints before it uses the key. Decrypt needs an Open that succeeded before
 * it, and answers with an empty result when it cannot unwrap the data.
 */
#include "encryption/keys/certificate.h"

#include <openssl/err.h>
#include <openssl/evp.h>
#include <openssl/pkcs12.h>
#include <openssl/provider.h>
#include <openssl/rsa.h>
#include <openssl/x509.h>

#include <algorithm>
#include <new>

#include "encryption/openssl_start.h"

namespace {

template <auto Free>
struct Deleter {
  template <typename T>
  void operator()(T* object) const {
    Free(object);
  }
};
template <typename T, auto Free>
using Owned = std::unique_ptr<T, Deleter<Free>>;

using Thumbprint = std::array<uint8_t, 20>;
using KeyPair = Owned<EVP_PKEY, EVP_PKEY_free>;
using PublicCertificate = Owned<X509, X509_free>;
using KeyContext = Owned<EVP_PKEY_CTX, EVP_PKEY_CTX_free>;

// Keeps this code's failures out of the thread's error queue, which the host may use as well.
class ErrorQueueMark {
 public:
  // Errors queued before the mark stay. The functions declare the mark ahead of their OpenSSL
  // objects, so it is destroyed after them and also drops errors from releasing them.
  ErrorQueueMark() { ERR_set_mark(); }
  ~ErrorQueueMark() { ERR_pop_to_mark(); }
};

Common::Error Corrupted(ErrorSiteId site) {
  return Common::Error(site, file_errors::kFileCorrupted);
}

bool GetThumbprint(const X509* certificate, Thumbprint& thumbprint) {
  return X509_digest(certificate, EVP_sha1(), thumbprint.data(), nullptr) == 1;
}

}  // namespace

Common::Error EncryptForCertificate(std::span<const uint8_t> certificate,
                                    std::span<const uint8_t> data, std::vector<uint8_t>& result) {
  Crypto::RequireOpenSsl();
  const ErrorQueueMark mark;
  // d2i_X509 moves the pointer that it is given, so it gets a copy.
  const uint8_t* bytes = certificate.data();
  const PublicCertificate parsed(d2i_X509(nullptr, &bytes, static_cast<long>(certificate.size())));
  Thumbprint thumbprint;
  if (!parsed || !GetThumbprint(parsed.get(), thumbprint)) return Corrupted(Here());

  EVP_PKEY* key = X509_get0_pubkey(parsed.get());
  if (!key || !EVP_PKEY_is_a(key, "RSA")) return Corrupted(Here());
  const KeyContext context(EVP_PKEY_CTX_new_from_pkey(nullptr, key, nullptr));
  // This is the largest output, 256 bytes for a 2048-bit key, which makes a result of 276 with the
  // thumbprint. The padding takes at least 11 bytes, so such a key has room for 245 bytes of data.
  // EVP_PKEY_encrypt sets the real size.
  size_t size = EVP_PKEY_get_size(key);
  result.assign(thumbprint.begin(), thumbprint.end());
  result.resize(thumbprint.size() + size);
  if (!context || EVP_PKEY_encrypt_init(context.get()) != 1 ||
      EVP_PKEY_CTX_set_rsa_padding(context.get(), RSA_PKCS1_PADDING) != 1 ||
      EVP_PKEY_encrypt(context.get(), &result[thumbprint.size()], &size, data.data(),
                       data.size()) != 1) {
    return Corrupted(Here());
  }
  result.resize(thumbprint.size() + size);
  return {};
}

// Members are destroyed from last to first: the key and the providers go before the library
// context that they belong to, so `library` has to stay in front.
struct PrivateCertificate::Keys {
  // Containers made years ago are enciphered with algorithms that are off by default. They are
  // switched on in a library context of our own, not in the host's.
  Owned<OSSL_LIB_CTX, OSSL_LIB_CTX_free> library{OSSL_LIB_CTX_new()};
  Owned<OSSL_PROVIDER, OSSL_PROVIDER_unload> current;
  Owned<OSSL_PROVIDER, OSSL_PROVIDER_unload> legacy;
  KeyPair key;
  Thumbprint thumbprint;
};

PrivateCertificate::PrivateCertificate() = default;
PrivateCertificate::~PrivateCertificate() = default;

Common::Error PrivateCertificate::Open(std::span<const uint8_t> container,
                                       std::span<const uint8_t> password) {
  Crypto::RequireOpenSsl();
  const ErrorQueueMark mark;
  // After a failure the object holds no key, not even an earlier one.
  keys_.reset();
  auto keys = std::make_unique<Keys>();
  if (!keys->library) throw std::bad_alloc();
  // Loading a provider by hand turns off the automatic loading of the default one, so it has to be
  // loaded as well.
  keys->current.reset(OSSL_PROVIDER_load(keys->library.get(), "default"));
  keys->legacy.reset(OSSL_PROVIDER_load(keys->library.get(), "legacy"));  // may be missing

  const uint8_t* bytes = container.data();
  // The object is made beforehand to tie it to our library context; d2i_PKCS12 would otherwise
  // make one in the default context, without the old algorithms.
  PKCS12* parsed = PKCS12_init_ex(NID_pkcs7_data, keys->library.get(), nullptr);
  if (!parsed) throw std::bad_alloc();
  // A failing call releases the object that it was given.
  const Owned<PKCS12, PKCS12_free> file(
      d2i_PKCS12(&parsed, &bytes, static_cast<long>(container.size())));
  if (!file) return Corrupted(Here());

  // PKCS12_parse wants a string that ends in a zero, which the span does not promise.
  SecretBytes text(password.begin(), password.end());
  text.push_back(0);
  EVP_PKEY* key = nullptr;
  X509* certificate = nullptr;
  const int result =
      PKCS12_parse(file.get(), password.empty() ? nullptr : reinterpret_cast<char*>(text.data()),
                   &key, &certificate, nullptr);
  // Both objects get their owners before the check, so that each return releases them. Parsing can
  // succeed with a key or certificate missing, hence the tests for null.
  keys->key.reset(key);
  const PublicCertificate owner(certificate);
  if (result != 1 || !key || !certificate || !GetThumbprint(certificate, keys->thumbprint)) {
    return Corrupted(Here());
  }
  keys_ = std::move(keys);
  return {};
}

SecretBytes PrivateCertificate::Decrypt(std::span<const uint8_t> data) const {
  const ErrorQueueMark mark;
  const Thumbprint& thumbprint = keys_->thumbprint;
  // The length is tested first, because first() needs 20 bytes to be there; exactly 20 would leave
  // no ciphertext.
  if (data.size() <= thumbprint.size() ||
      !std::ranges::equal(data.first(thumbprint.size()), thumbprint)) {
    return {};
  }
  data = data.subspan(thumbprint.size());

  const KeyContext context(
      EVP_PKEY_CTX_new_from_pkey(keys_->library.get(), keys_->key.get(), nullptr));
  size_t size = EVP_PKEY_get_size(keys_->key.get());
  SecretBytes result(size);
  if (!EVP_PKEY_is_a(keys_->key.get(), "RSA") || !context ||
      EVP_PKEY_decrypt_init(context.get()) != 1 ||
      EVP_PKEY_CTX_set_rsa_padding(context.get(), RSA_PKCS1_PADDING) != 1 ||
      EVP_PKEY_decrypt(context.get(), result.data(), &size, data.data(), data.size()) != 1) {
    return {};
  }
  // EVP_PKEY_decrypt has lowered `size` from the buffer's size to that of the plaintext.
  result.resize(size);
  return result;
}
