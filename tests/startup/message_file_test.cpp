/*
 * Checks how a message file is loaded into the process-wide message table. MakeFile builds a small
 * valid file by hand, and the tests resize it or overwrite single fields. The file holds an entry
 * count, a pool size, one four-byte offset per entry and then the pool of NUL-terminated UTF-16
 * texts, all little-endian.
 */
#include "startup/message_file.h"

#include <gtest/gtest.h>

#include <vector>

#include "kernel/bytes.h"
#include "kernel/errors/message_table.h"

namespace {

constexpr size_t kHeadSize = 8;
constexpr size_t kPoolStart = kHeadSize + 4 * MessageTable::kEntryCount;

// All messages but the first are "b".
std::vector<uint8_t> MakeFile() {
  // The zeros matter: they give each entry offset 0, which is "b", and end both texts. Only entry
  // 0 is then pointed at byte 4, which is "a".
  std::vector<uint8_t> file(kPoolStart + 8);
  StoreLe<uint32_t>(&file[0], MessageTable::kEntryCount);
  StoreLe<uint32_t>(&file[4], 8);
  StoreLe<uint32_t>(&file[kHeadSize], 4);
  file[kPoolStart] = 'b';
  file[kPoolStart + 4] = 'a';
  return file;
}

bool Load(const std::vector<uint8_t>& file) {
  return LoadMessageFile({reinterpret_cast<const char*>(file.data()), file.size()});
}

class MessageFile : public testing::Test {
 protected:
  // The table outlasts a test, and the next one may expect it to be empty.
  ~MessageFile() override { MessageTable::Clear(); }
};

TEST_F(MessageFile, EveryMessageFollowsItsOwnOffset) {
  EXPECT_EQ(MessageTable::Text(0).data(), nullptr);
  ASSERT_TRUE(Load(MakeFile()));
  EXPECT_EQ(MessageTable::Text(0), u"a");
  EXPECT_EQ(MessageTable::Text(1500), u"b");
  EXPECT_TRUE(MessageTable::Holds(MessageTable::Text(0)));
}

// Other builds fill all indices, with texts that lie far behind the first 64 KiB.
TEST_F(MessageFile, HasRoomForATextAtEveryIndex) {
  std::vector<uint8_t> file = MakeFile();
  constexpr uint32_t kSize = 162752;
  file.resize(kPoolStart + kSize);
  StoreLe<uint32_t>(&file[4], kSize);
  // This is the offset of the last entry, index 1500. It points to byte 162748, which 16 bits
  // could not hold and which leaves room for just "z" and its NUL.
  StoreLe<uint32_t>(&file[kPoolStart - 4], kSize - 4);
  file[kPoolStart + kSize - 4] = 'z';
  ASSERT_TRUE(Load(file));
  EXPECT_EQ(MessageTable::Text(0), u"a");
  EXPECT_EQ(MessageTable::Text(1500), u"z");
}

TEST_F(MessageFile, DamageLeavesTheTableEmpty) {
  const std::vector<uint8_t> whole = MakeFile();
  // Each shorter length is tried, from the empty file to one that lacks only the last byte.
  for (size_t length = 0; length < whole.size(); ++length) {
    ASSERT_FALSE(Load({whole.begin(), whole.begin() + length})) << length;
  }

  // Each row overwrites four bytes of a whole file. The size 0xfffffffe would wrap around if the
  // head were added to it in 32 bits, and the last row replaces the final text and its NUL with
  // two letters.
  struct {
    size_t position;
    uint32_t value;
  } const damages[] = {
      {0, 1500},
      {0, 1502},  // messages
      {4, 0},
      {4, 7},  // pool size
      {4, 0xfffffffe},
      {kHeadSize, 3},                // offsets: odd
      {kHeadSize, 8},                // behind the pool
      {kPoolStart + 4, 0x00610061},  // no NUL at the end
  };
  for (const auto& damage : damages) {
    std::vector<uint8_t> file = whole;
    StoreLe(&file[damage.position], damage.value);
    EXPECT_FALSE(Load(file)) << damage.position << ": " << damage.value;
  }
  EXPECT_EQ(MessageTable::Text(0).data(), nullptr);
}

}  // namespace
