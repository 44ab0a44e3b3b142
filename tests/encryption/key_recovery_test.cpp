#include "encryption/key_recovery.h"

#include <gtest/gtest.h>
#include <zlib.h>

#include <filesystem>
#include <fstream>
#include <memory>

#include "encryption/create_protection.h"
#include "encryption/keys/protection_header.h"
#include "tests/encryption/tools.h"

namespace {

using Crypto::RecoverKeyProcessor;

constexpr uint32_t kCorrupted = file_errors::kFileCorrupted.code;
constexpr uint32_t kDenied = file_errors::kAccessDenied.code;
constexpr uint32_t kUnsupported = file_errors::kNotSupported.code;

std::unique_ptr<RecoverKeyProcessor> Load(const Bytes& info) {
  std::unique_ptr<RecoverKeyProcessor> processor;
  EXPECT_EQ(CreateRecoverKeyProcessor(info, processor).Code(), 0u);
  return processor;
}

// The key blob in hexadecimal; nothing when there is none.
std::string KeyOfProcessor(const RecoverKeyProcessor& processor) {
  EncryptionKeyBlob key;
  return processor.GetKeyBlob(key) ? "" : ToHex(key);
}

SecretText Password(std::u16string_view text) { return {text.begin(), text.end()}; }

TEST(RecoverKeyProcessor, OpensHeadersOfAnIndependentWriter) {
  for (const uint32_t method : {1, 2, 3, 4}) {
    const Bytes key = Counting(method == 4 ? 32 : 8 + 8 * method, 0x40);
    const Bytes header = RunFixture("header " + std::to_string(method) + " " + ToHex(key) +
                                    " first 'zweites Pässwort'");
    for (const auto* password : {u"first", u"zweites Pässwort"}) {
      const auto processor = Load(header);
      EXPECT_EQ(processor->GetStrength(), method);
      EXPECT_TRUE(processor->CanUnlockWithPassword());
      EXPECT_FALSE(processor->CanUnlockWithCertificate());
      EXPECT_EQ(processor->UnlockWithPassword(u"First").Code(), kDenied);
      EXPECT_EQ(KeyOfProcessor(*processor), "");

      EXPECT_EQ(processor->UnlockWithPassword(password).Code(), 0u);
      EXPECT_EQ(KeyOfProcessor(*processor), (method == 4 ? "03" : "01") + ToHex(key));
      EXPECT_FALSE(processor->CanUnlockWithPassword());
      EXPECT_EQ(processor->GetStrength(), method);
    }
    Bytes kept;
    EXPECT_FALSE(Load(header)->GetProtectionInfo(kept));
    EXPECT_EQ(kept, header);
  }
}

// Gives a header that was changed the checksum that it must have.
void Seal(Bytes& header) {
  const uint32_t patch = ~static_cast<uint32_t>(crc32_z(0, header.data(), header.size()));
  for (int i = 0; i < 4; ++i) header.push_back(static_cast<uint8_t>(patch >> 8 * i));
}

TEST(RecoverKeyProcessor, RefusesDamagedHeaders) {
  const Bytes header = RunFixture("header 1 " + ToHex(Counting(16)) + " secret");
  std::unique_ptr<RecoverKeyProcessor> processor;
  for (size_t i = 1; i < header.size(); ++i) {
    Bytes damaged = header;
    damaged[i] ^= 0x10;
    EXPECT_EQ(CreateRecoverKeyProcessor(damaged, processor).Code(), kCorrupted) << i;
    damaged = Bytes(header.begin(), header.begin() + i);
    EXPECT_EQ(CreateRecoverKeyProcessor(damaged, processor).Code(), kCorrupted) << i;
    // With a good checksum only the items can tell that something is missing.
    Seal(damaged);
    if (CreateRecoverKeyProcessor(damaged, processor).Code() == 0) {
      EXPECT_EQ(processor->UnlockWithPassword(u"wrong").Code(), kDenied);
    }
  }
  for (const char* info : {"", "00", "02", "03ffffffff", "04", "01ff", "ff00000000000000"}) {
    EXPECT_EQ(CreateRecoverKeyProcessor(FromHex(info), processor).Code(), kCorrupted) << info;
    EXPECT_FALSE(processor);
  }
}

TEST(RecoverKeyProcessor, ChecksPasswordsOfArchivesInTheClear) {
  // MD5-crypt of "test", and of the low bytes of a password outside Latin-1.
  const Bytes md5 = FromHex("00616263649dd79cd544fbe17aa39e29061f1651ae");
  for (const auto* password : {u"test", u"\u0174\u0265\u0373\u0474"}) {
    const auto processor = Load(md5);
    EXPECT_TRUE(processor->CanUnlockWithPassword());
    EXPECT_EQ(processor->UnlockWithPassword(u"Test").Code(), kDenied);
    EXPECT_EQ(processor->UnlockWithPassword(password).Code(), 0u);
    EXPECT_EQ(KeyOfProcessor(*processor), "0074657374");
    EXPECT_EQ(processor->UnlockWithCertificate({}, u"").Code(), kUnsupported);
  }

  const Bytes crc32 = FromHex("025f4615f5");  // of "ab" in UTF-16
  const auto processor = Load(crc32);
  EXPECT_EQ(processor->UnlockWithPassword(u"ba").Code(), kDenied);
  EXPECT_EQ(processor->UnlockWithPassword(u"ab").Code(), 0u);
  EXPECT_EQ(KeyOfProcessor(*processor), "0261006200");
}

TEST(KeyBlob, IsCheckedByItselfAndAgainstProtectionInfo) {
  const std::string md5 = "00616263649dd79cd544fbe17aa39e29061f1651ae";
  const std::string key16 = ToHex(Counting(16));
  const std::string key32 = ToHex(Counting(32));
  const struct {
    std::string info, blob;
    uint32_t validated, verified;
  } cases[] = {
      {md5, "", kCorrupted, kCorrupted},
      {md5, "0074657374", 0, 0},
      {md5, "00", 0, kDenied},
      {md5.substr(2), "0074657374", 0, kCorrupted},
      {md5.substr(0, 40), "0074657374", 0, kCorrupted},
      {"025f4615f5", "0261006200", 0, 0},
      {"025f4615f5", "0262006100", 0, kDenied},
      {"025f4615", "0261006200", 0, kCorrupted},
      {"01", "01" + key16, 0, 0},  // whether the key is right shows only in the data
      {"01", "01" + key32, 0, 0},
      {"01", "01" + key16 + "00000000", kCorrupted, kCorrupted},
      {"01", "03" + key32, 0, kCorrupted},
      {"03", "03" + key16, kCorrupted, kCorrupted},
      {"04", "04" + key32, kCorrupted, kCorrupted},
      {"", "01" + key16, 0, kCorrupted},
  };
  for (const auto& [info, text, validated, verified] : cases) {
    const Bytes bytes = FromHex(text);
    const EncryptionKeyBlob blob(bytes.begin(), bytes.end());
    EXPECT_EQ(ValidateKeyBlob(blob).Code(), validated) << text;
    EXPECT_EQ(VerifyKeyBlob(FromHex(info), blob).Code(), verified) << info << ", " << text;
  }
}

TEST(CreateProtectionHeader, MakesWhatEachPasswordOpens) {
  for (const uint32_t method : {0, 1, 2, 3, 4}) {
    EncryptionParameters parameters{method, {{{}, Password(u"Geheimnis €")}}};
    if (method != 0) parameters.recipients.push_back({{}, Password(u"zwei")});
    EncryptionKeyBlob key, second_key;
    Bytes info, second_info;
    ASSERT_EQ(CreateProtectionHeader(parameters, key, info).Code(), 0u) << method;
    ASSERT_EQ(CreateProtectionHeader(parameters, second_key, second_info).Code(), 0u);
    EXPECT_NE(info, second_info);
    EXPECT_EQ(key == second_key, method == 0);

    for (const EncryptionRecipient& recipient : parameters.recipients) {
      const auto processor = Load(info);
      EXPECT_EQ(
          processor->UnlockWithPassword({recipient.password.data(), recipient.password.size()})
              .Code(),
          0u);
      EXPECT_EQ(KeyOfProcessor(*processor), ToHex(key));
    }
  }
}

TEST(CreateProtectionHeader, RefusesWhatItCannotProtect) {
  const EncryptionRecipient password{{}, Password(u"a")};
  const EncryptionRecipient certificate{FromHex("3000"), {}};
  const struct {
    uint32_t method;
    std::vector<EncryptionRecipient> recipients;
    uint32_t expected;
  } cases[] = {
      {0, {}, kUnsupported},
      {0, {password, password}, kUnsupported},
      {0, {certificate}, kUnsupported},
      {0, {{}}, kUnsupported},
      {1, {}, kUnsupported},
      {1, {password, {}}, kUnsupported},
      {1, {certificate}, kCorrupted},
      {5, {password}, kUnsupported},
      {0xffffffff, {password}, kUnsupported},
  };
  for (const auto& [method, recipients, expected] : cases) {
    EncryptionKeyBlob key;
    Bytes info;
    EXPECT_EQ(CreateProtectionHeader({method, recipients}, key, info).Code(), expected) << method;
  }
}

// Certificates and containers that the openssl program makes.
class Certificates : public testing::Test {
 protected:
  void SetUp() override {
    folder_ = testing::TempDir() + "certificates" + std::to_string(::getpid());
    std::filesystem::create_directory(folder_);
  }
  void TearDown() override { std::filesystem::remove_all(folder_); }

  void Make(const std::string& name, const std::string& key) {
    OpenSsl("req -x509 -nodes -subj /CN=" + name + " -newkey " + key + " -keyout " + name +
            ".key -out " + name + ".pem 2>/dev/null");
    OpenSsl("x509 -in " + name + ".pem -outform DER -out " + name + ".der");
  }
  std::string OpenSsl(const std::string& arguments) {
    return ::Run("cd '" + folder_ + "' && openssl " + arguments);
  }
  Bytes ReadFile(const std::string& name) const {
    std::ifstream file(folder_ + "/" + name, std::ios::binary);
    return Bytes(std::istreambuf_iterator<char>(file), {});
  }
  void WriteFile(const std::string& name, std::span<const uint8_t> bytes) const {
    std::ofstream(folder_ + "/" + name, std::ios::binary)
        .write(reinterpret_cast<const char*>(bytes.data()), bytes.size());
  }

  std::string folder_;
};

TEST_F(Certificates, OpenWhatIsProtectedForThem) {
  Make("alice", "rsa:2048");
  Make("bob", "rsa:4096");
  Make("eve", "rsa:1024");
  OpenSsl("pkcs12 -export -inkey alice.key -in alice.pem -passout pass: -out alice.p12");
  OpenSsl("pkcs12 -export -legacy -inkey bob.key -in bob.pem -passout 'pass:Büchse' -out bob.p12");
  OpenSsl("pkcs12 -export -inkey eve.key -in eve.pem -passout pass:eve -out eve.p12");

  EncryptionParameters parameters{
      2, {{ReadFile("alice.der"), {}}, {ReadFile("bob.der"), Password(u"bob's own")}}};
  EncryptionKeyBlob key;
  Bytes info;
  ASSERT_EQ(CreateProtectionHeader(parameters, key, info).Code(), 0u);

  // The program finds the key where the format says.
  std::vector<ProtectionItem> items;
  ASSERT_FALSE(ParseProtectionHeader(info, items));
  ASSERT_EQ(items.size(), 3u);
  const std::string thumbprint = OpenSsl("dgst -sha1 -r alice.der").substr(0, 40);
  EXPECT_EQ(ToHex(std::span(items[0].payload).first(20)), thumbprint);
  WriteFile("item", std::span(items[0].payload).subspan(20));
  EXPECT_EQ(ToHex(AsBytes(OpenSsl("pkeyutl -decrypt -inkey alice.key -in item"))),
            ToHex(KeyOf(key)));

  const auto processor = Load(info);
  EXPECT_TRUE(processor->CanUnlockWithCertificate());
  EXPECT_EQ(processor->UnlockWithCertificate(ReadFile("eve.p12"), u"eve").Code(), kDenied);
  EXPECT_EQ(processor->UnlockWithCertificate(ReadFile("alice.p12"), u"?").Code(), kCorrupted);
  EXPECT_EQ(processor->UnlockWithCertificate(ReadFile("alice.der"), u"").Code(), kCorrupted);
  EXPECT_FALSE(processor->HasKey());
  EXPECT_EQ(processor->UnlockWithCertificate(ReadFile("alice.p12"), u"").Code(), 0u);
  EXPECT_EQ(KeyOfProcessor(*processor), ToHex(key));

  // Bob needs his password as well.
  const auto second = Load(info);
  EXPECT_FALSE(second->CanUnlockWithPassword());
  EXPECT_EQ(second->UnlockWithPassword(u"bob's own").Code(), kDenied);
  EXPECT_EQ(second->UnlockWithCertificate(ReadFile("bob.p12"), u"Büchse").Code(), 0u);
  EXPECT_FALSE(second->HasKey());
  EXPECT_TRUE(second->CanUnlockWithPassword());
  EXPECT_EQ(second->UnlockWithPassword(u"bob's own").Code(), 0u);
  EXPECT_EQ(KeyOfProcessor(*second), ToHex(key));
}

TEST_F(Certificates, AreRefusedWhenTheyCannotEncipherAKey) {
  Make("curve", "ec -pkeyopt ec_paramgen_curve:prime256v1");
  Make("small", "rsa:512");  // too small for a password item's 64 bytes
  for (const char* name : {"curve.der", "small.der"}) {
    EncryptionKeyBlob key;
    Bytes info;
    EncryptionParameters parameters{3, {{ReadFile(name), Password(u"a")}}};
    EXPECT_EQ(CreateProtectionHeader(parameters, key, info).Code(), kCorrupted) << name;
  }
}

}  // namespace
