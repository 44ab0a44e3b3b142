// Looks through all memory that is given back for secrets that were not wiped.
#include <gtest/gtest.h>
#include <malloc.h>

#include <cstdlib>
#include <cstring>
#include <new>

#include "encryption/create_protection.h"
#include "encryption/decryptor.h"
#include "encryption/key_recovery.h"
#include "tests/encryption/tools.h"
#include "tests/fixtures/memory_file.h"

namespace {

// While `watch` points here, Free looks for each of these byte strings in the blocks that the
// replaced operator delete gets.
struct Watch {
  std::vector<Bytes> secrets;
  int found = 0;
};
Watch* watch = nullptr;

void Free(void* memory) {
  if (memory && watch) {
    // The usable size may exceed what was asked for, so the search also covers the slack at the
    // end of the block. It has to come before std::free, after which the memory must not be read.
    const size_t size = malloc_usable_size(memory);
    for (const Bytes& secret : watch->secrets) {
      if (memmem(memory, size, secret.data(), secret.size())) ++watch->found;
    }
  }
  std::free(memory);
}

}  // namespace

void* operator new(size_t size) {
  // A request for no bytes must still give a pointer that is not null, so it takes one.
  void* memory = std::malloc(size ? size : 1);
  if (!memory) throw std::bad_alloc();
  return memory;
}
void operator delete(void* memory) noexcept { Free(memory); }
void operator delete(void* memory, size_t) noexcept { Free(memory); }

namespace {

TEST(Secrets, AreWipedFromMemoryThatIsGivenBack) {
  const std::u16string_view password = u"Correct Horse Bättery";
  std::string narrow = "Correct Horse B";
  Watch secrets;
  // The same 15 letters as single bytes and as 30 bytes of UTF-16; both stop in front of the ä.
  secrets.secrets = {AsBytes(narrow),
                     {reinterpret_cast<const uint8_t*>(password.data()),
                      reinterpret_cast<const uint8_t*>(password.data() + 15)}};
  for (const uint32_t method : {0, 2, 4}) {
    EncryptionKeyBlob expected;
    Bytes info;
    std::vector<EncryptionRecipient> recipients{{{}, {password.begin(), password.end()}}};
    ASSERT_FALSE(CreateProtectionHeader({method, recipients}, expected, info));
    secrets.secrets.emplace_back(expected.begin() + 1, expected.begin() + 13);

    watch = &secrets;
    {
      // What is made here dies inside this block, while the watch is still on.
      EncryptionKeyBlob created;
      EXPECT_FALSE(CreateProtectionHeader({method, recipients}, created, info));
      EXPECT_FALSE(WriteProtectionInfo({method, recipients}, expected, info));
      std::unique_ptr<Crypto::RecoverKeyProcessor> processor;
      EXPECT_FALSE(CreateRecoverKeyProcessor(info, processor));
      EXPECT_FALSE(processor->UnlockWithPassword(password));
      EncryptionKeyBlob key;
      EXPECT_FALSE(processor->GetKeyBlob(key));
      EXPECT_EQ(key, expected);
      fixtures::MemoryFile file;
      std::unique_ptr<ri_file> decryptor;
      EXPECT_FALSE(OpenFileDecryptor(&file, key, decryptor));
      recipients.clear();
    }
    watch = nullptr;
    EXPECT_EQ(secrets.found, 0) << method;
  }

  // The watch does find what is left behind.
  watch = &secrets;
  { const std::string forgotten = narrow + narrow; }
  // Doubled, the text has 30 letters and needs a heap block, which the string has just given back
  // unwiped.
  watch = nullptr;
  EXPECT_GT(secrets.found, 0);
}

}  // namespace
