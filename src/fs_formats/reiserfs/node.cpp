#include "fs_formats/reiserfs/node.h"

#include "kernel/bytes.h"

namespace reiserfs {

namespace {

constexpr size_t kKey = 16;
constexpr size_t kChild = 8;  // its first 4 bytes are the block

enum class ItemType { kStatus, kBlockList, kOther };

ItemType TypeOf(const uint8_t* head) {
  constexpr uint32_t kOldBlockList = 0xfffffffe;
  if ((item::kVersion.Get(head) & 0xfff) != 0) {
    const uint64_t type = item::kOffset.Get(head) >> 60;
    return type == 0 ? ItemType::kStatus : type == 1 ? ItemType::kBlockList : ItemType::kOther;
  }
  const uint32_t type = item::kOldType.Get(head);
  if (type == 0) return ItemType::kStatus;
  return type == kOldBlockList ? ItemType::kBlockList : ItemType::kOther;
}

BlockUse UseOfListed(const uint8_t* head) {
  const bool is_bad = item::kDirectoryId.Get(head) == 1 && item::kObjectId.Get(head) == 0xffffffff;
  return is_bad ? BlockUse::kBad : BlockUse::kData;
}

// By its length: that of 3.5 is shorter.
bool ReadStatus(const uint8_t* body, uint32_t length, FileStatus& status) {
  status.mode = LoadLe<uint16_t>(body);
  if (length == 32) {
    status.links = LoadLe<uint16_t>(body + 2);
    status.size = LoadLe<uint32_t>(body + 8);
    return true;
  }
  if (length != 44) return false;
  status.links = LoadLe<uint32_t>(body + 4);
  status.size = LoadLe<uint64_t>(body + 8);
  return true;
}

bool VisitItem(uint8_t* block, const uint8_t* head, const NodeVisitor& visitor) {
  uint8_t* body = block + item::kLocation.Get(head);
  const uint32_t length = item::kLength.Get(head);
  switch (TypeOf(head)) {
    case ItemType::kStatus: {
      FileStatus status;
      if (length < 32 || !ReadStatus(body, length, status)) return false;
      if (visitor.file) visitor.file(status);
      return true;
    }
    case ItemType::kBlockList:
      if (length % 4 != 0) return false;
      for (uint32_t i = 0; i < length; i += 4) {
        if (LoadLe<uint32_t>(body + i) != 0) visitor.pointer(body + i, UseOfListed(head));
      }
      return true;
    default:
      return true;
  }
}

}  // namespace

bool VisitNode(uint8_t* block, uint32_t block_size, const NodeVisitor& visitor) {
  const uint32_t level = node::kLevel.Get(block);
  const uint32_t items = node::kItems.Get(block);
  if (level == 0 || level > kHighestLevel) return false;
  if (level > 1) {
    if (items > (block_size - kNodeHead - kChild) / (kKey + kChild)) return false;
    uint8_t* children = block + kNodeHead + items * kKey;
    for (uint32_t i = 0; i <= items; ++i) visitor.pointer(children + i * kChild, BlockUse::kNode);
    return true;
  }
  if (items > (block_size - kNodeHead) / item::kHead) return false;
  const uint32_t heads_end = kNodeHead + items * item::kHead;
  uint32_t end = block_size;  // each item lies right in front of the one before
  for (uint32_t i = 0; i < items; ++i) {
    const uint8_t* head = block + kNodeHead + i * item::kHead;
    const uint32_t location = item::kLocation.Get(head);
    if (location < heads_end || location + item::kLength.Get(head) != end) return false;
    end = location;
    if (!VisitItem(block, head, visitor)) return false;
  }
  return true;
}

}  // namespace reiserfs
