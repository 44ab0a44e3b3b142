/*
 * Computes the MD5-crypt digest in three stages: an inner hash, a first digest that mixes it in,
 * and a thousand rounds over that digest.
 */
#include "encryption/ciphers/md5_crypt.h"

#include <algorithm>
#include <array>

namespace {

constexpr std::array<uint8_t, 3> kMagic = {'$', '1', '$'};

}  // namespace

Md5::Digest Md5CryptDigest(std::span<const uint8_t, 4> salt, std::span<const uint8_t> password) {
  const Md5::Digest inner = Md5().Update(password).Update(salt).Update(password).Finish();

  Md5 first;
  first.Update(password).Update(kMagic).Update(salt);
  // Takes as many bytes of the inner digest as the password has, repeating it: 20 bytes are 16 and
  // 4.
  for (size_t left = password.size(); left > 0; left -= std::min(left, inner.size())) {
    first.Update(std::span(inner).first(std::min(left, inner.size())));
  }
  const std::array<uint8_t, 1> zero = {0};
  // Goes through the bits of the length from the lowest: length 5 adds zero, first character,
  // zero. An empty password skips the loop, so first(1) is in range.
  for (size_t bits = password.size(); bits != 0; bits >>= 1) {
    first.Update(bits % 2 ? std::span<const uint8_t>(zero) : password.first(1));
  }
  Md5::Digest digest = first.Finish();

  for (int round = 0; round < 1000; ++round) {
    const bool odd = round % 2 != 0;
    const std::span<const uint8_t> last = digest;
    Md5 next;
    next.Update(odd ? password : last);
    if (round % 3 != 0) next.Update(salt);
    if (round % 7 != 0) next.Update(password);
    next.Update(odd ? last : password);
    digest = next.Finish();
  }
  return digest;
}
