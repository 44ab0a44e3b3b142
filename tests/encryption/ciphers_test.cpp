#include <gtest/gtest.h>

#include <algorithm>

#include "encryption/ciphers/gost_cipher.h"
#include "encryption/ciphers/gost_hash.h"
#include "encryption/ciphers/md5_crypt.h"
#include "encryption/crypt_engine.h"
#include "tests/encryption/tools.h"

namespace {

using Crypto::GostSbox;
using Crypto::GostSboxRows;

GostSbox ParseSbox(const std::array<std::string_view, 8>& text) {
  GostSboxRows rows;
  for (size_t i = 0; i < rows.size(); ++i) {
    for (size_t j = 0; j < 16; ++j)
      rows[i][j] = std::string_view("0123456789abcdef").find(text[i][j]);
  }
  return GostSbox(rows);
}

// RFC 8891 writes key words and blocks with the highest byte first.
TEST(GostCipher, AgreesWithRfc8891) {
  const GostSbox sbox =
      ParseSbox({"c462a5b9e8d703f1", "68239a5c1e47bd0f", "b3582fade174c960", "c821d4f670a53e9b",
                 "7f5a816d093eb42c", "5df692cab78143e0", "8e25691cf4b0da37", "17ed05834fa69cb2"});
  Bytes key = FromHex("ffeeddccbbaa99887766554433221100f0f1f2f3f4f5f6f7f8f9fafbfcfdfeff");
  for (size_t i = 0; i < key.size(); i += 4) std::reverse(&key[i], &key[i] + 4);
  Bytes block = FromHex("fedcba9876543210");
  std::ranges::reverse(block);

  const std::span<const uint8_t> key_bytes = key;
  const Crypto::GostCipher cipher(key_bytes.first<32>(), sbox);
  cipher.EncryptBlock(block.data(), block.data());
  std::ranges::reverse(block);
  EXPECT_EQ(ToHex(block), "4ee901e5c2d8ca3d");
  std::ranges::reverse(block);
  cipher.DecryptBlock(block.data(), block.data());
  std::ranges::reverse(block);
  EXPECT_EQ(ToHex(block), "fedcba9876543210");
}

// The examples of RFC 5831 and the known hashes of the same boxes.
TEST(GostHash, AgreesWithRfc5831) {
  const GostSbox sbox =
      ParseSbox({"4a92d80e6b1c7f53", "eb4c6dfa23810759", "581da342efc7609b", "7da1089fe46cb253",
                 "6c715fd84a9e03b2", "4ba0721d36859cfe", "db413f590ae7682c", "1fd057a4923e6b8c"});
  const std::pair<std::string_view, std::string_view> cases[] = {
      {"", "ce85b99cc46752fffee35cab9a7b0278abb4c2d2055cff685af4912c49490f8d"},
      {"abc", "f3134348c44fb1b2a277729e2285ebb5cb5e0f29c975bc753b70497c06a4d51d"},
      {"This is message, length=32 bytes",
       "b1c466d37519b82e8319819ff32595e047a28cb6f83eff1c6916a815a637fffa"},
      {"Suppose the original message has length = 50 bytes",
       "471aba57a60a770d3a76130635c1fbea4ef14de51f78b4ae57dd893b62f55208"},
  };
  for (const auto& [message, expected] : cases) {
    const Bytes bytes = AsBytes(message);
    for (const size_t piece : {1, 7, 64}) {
      Crypto::GostHash hash(sbox);
      for (size_t i = 0; i < bytes.size(); i += piece) {
        hash.Update(std::span(bytes).subspan(i, std::min(piece, bytes.size() - i)));
      }
      std::array<uint8_t, 32> digest;
      hash.Finish(digest);
      EXPECT_EQ(ToHex(digest), expected) << message << " in pieces of " << piece;
    }
  }
}

// AES: the examples of NIST SP 800-38A. GOST with the archives' boxes: an independent library.
TEST(CbcCipher, AgreesWithPublishedVectors) {
  const std::string text =
      "6bc1bee22e409f96e93d7e117393172aae2d8a571e03ac9c9eb76fac45af8e51"
      "30c81c46a35ce411e5fbc1191a0a52eff69f2445df4f9b17ad2b417be66c3710";
  const struct {
    const Crypto::CryptEngine& engine;
    std::string key, chain, text, expected;
  } cases[] = {
      {Crypto::CryptEngineAES(), "2b7e151628aed2a6abf7158809cf4f3c",
       "000102030405060708090a0b0c0d0e0f", text,
       "7649abac8119b246cee98e9b12e9197d5086cb9b507219ee95db113a917678b2"
       "73bed6b8e3c1743b7116e69e222295163ff1caa1681fac09120eca307586e1a7"},
      {Crypto::CryptEngineAES(), "8e73b0f7da0e6452c810f32b809079e562f8ead2522c6b7b",
       "000102030405060708090a0b0c0d0e0f", text,
       "4f021db243bc633d7178183a9fa071e8b4d9ada9ad7dedf4e5e738763f69145a"
       "571b242012fb7ae07fa9baac3df102e008b0e27988598881d920a9e64f5615cd"},
      {Crypto::CryptEngineAES(), "603deb1015ca71be2b73aef0857d77811f352c073b6108d72d9810a30914dff4",
       "000102030405060708090a0b0c0d0e0f", text,
       "f58c4c04d6e5f1ba779eabfb5f7bfbd69cfc4e967edb808d679f777bc6702c7d"
       "39f23369a9d9bacfa530e26304231461b2eb05e2c39be9fcda6c19078c6a9d1b"},
      {Crypto::CryptEngineGOST(),
       "000102030405060708090a0b0c0d0e0f101112131415161718191a1b1c1d1e1f", "0102030405060708",
       "000102030405060708090a0b0c0d0e0f1011121314151617",
       "be1de5b448738583db410f54efa02a3710c5a14f28e5181f"},
  };
  for (const auto& [engine, key, chain, plain, expected] : cases) {
    const auto cipher = engine.SetKey(FromHex(key));
    const size_t first = engine.block_size();
    Bytes bytes = FromHex(plain);

    // In place and in two calls that continue one another.
    Bytes value = FromHex(chain);
    cipher->Encrypt(bytes.data(), bytes.data(), first, value.data());
    cipher->Encrypt(&bytes[first], &bytes[first], bytes.size() - first, value.data());
    EXPECT_EQ(ToHex(bytes), expected);

    value = FromHex(chain);
    cipher->Decrypt(bytes.data(), bytes.data(), first, value.data());
    cipher->Decrypt(&bytes[first], &bytes[first], bytes.size() - first, value.data());
    EXPECT_EQ(ToHex(bytes), plain);
  }
}

// Expected values: hashlib, and the cipher of an independent library under the hash's definition.
TEST(CryptEngine, DerivesKeysFromPasswords) {
  const Bytes password = AsBytes("p\xc3\xa4ssword");
  const Bytes salt = Counting(32);
  EXPECT_EQ(ToHex(Crypto::CryptEngineAES().DeriveKey(password, salt)),
            "1ea113622178ee566f85f8c76d87bb2a0224a9069edff26433b3933938c21c63");
  EXPECT_EQ(ToHex(Crypto::CryptEngineAES().DeriveKey({}, {})),
            "0dc9b0e0900f0ce71f36c359cbcf968d6366f2762f5699a2f5ea5fdccb70f0c8");
  EXPECT_EQ(ToHex(Crypto::CryptEngineGOST().DeriveKey(password, salt)),
            "7667744fd94ac9d4c99223df2cc510de02f5820146c9e6a94fe9c8a93bd1f20c");
}

// Expected values: `openssl passwd -1 -salt abcd`, decoded.
TEST(Md5CryptDigest, AgreesWithOpenSsl) {
  const std::pair<std::string_view, std::string_view> cases[] = {
      {"", "36cb5b32ffdf7f9d48b1971f0e0f06fb"},
      {"test", "9dd79cd544fbe17aa39e29061f1651ae"},
      {"a much longer password, forty-one letters", "be408ec45874a200fdcfe86bfb1d0424"},
  };
  const Bytes salt = AsBytes("abcd");
  for (const auto& [password, expected] : cases) {
    EXPECT_EQ(ToHex(Md5CryptDigest(std::span(salt).first<4>(), AsBytes(password))), expected);
  }
}

}  // namespace
