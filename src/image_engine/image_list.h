// What an image holds: its points in time, each followed by the disks, groups, partitions and extra
// files that were stored at that time.
#pragma once

#include <array>
#include <cstdint>
#include <deque>
#include <optional>
#include <string>
#include <utility>
#include <variant>
#include <vector>

#include "fs_processors/partition_info.h"
#include "image_engine/image_io.h"
#include "image_engine/item_descriptors.h"

namespace resizer {

enum class ImageItemKind : uint32_t {
  kNone = 0,  // deleted, or no item at all
  kPointInTime = 1,
  kDisk = 2,
  kGroup = 3,
  kPartition = 4,
  kExtraFile = 5,
};

struct PointInTime {
  static constexpr int32_t kNoBias = 0x7fffffff;

  // Types.
  static constexpr uint32_t kFirst = 0;  // always that of an image's first point in time
  static constexpr uint32_t kLater = 2;
  static constexpr uint32_t kMounted = 3;  // holds what was written to mounted partitions

  uint32_t time = 0;       // seconds since 1970-01-01: UTC, or local time without a bias
  int32_t bias = kNoBias;  // minutes from local time to UTC
  std::u16string name;
  uint32_t type = kFirst;  // 0 to 4
  Identifier identifier{};
  Identifier second_identifier{};
  uint64_t start_offset = 0;          // where its data begins in the image
  uint64_t length = 0;                // of its data
  uint64_t data_size = 0;             // of its chunks, not compressed
  uint64_t cumulative_data_size = 0;  // with those of all earlier points in time
  ImageRange metadata;
  bool metadata_compressed = true;
};

struct DiskItem {
  DiskDescriptor descriptor;
  ImageRange chunk_index;
};

struct PartitionItem {
  // What an image may store of a partition: each is a stretch of the image's stream.
  enum Range {
    kChunkIndex,
    kChunkDigests,
    kKeptFiles,     // of a partition stored without some of its files: a bitmap of the others
    kUnknownRange,  // only carried along
    kMetadataChunks,
    kPresentBlocks,
    kFileList,
    kProperties,
    kRangeCount,
  };

  PartitionInfo info;  // outside input, as all the rest
  PartitionDescriptor descriptor;
  std::array<ImageRange, kRangeCount> ranges{};
};

struct ExtraFileItem {
  ExtraFileDescriptor descriptor;
  ImageRange chunk_index;
};

class ImageItem {
 public:
  using Content =
      std::variant<PointInTime, DiskItem, GroupDescriptor, PartitionItem, ExtraFileItem>;

  template <typename T>
  explicit ImageItem(T content) : content_(std::move(content)) {}

  ImageItemKind kind() const {
    return deleted_ ? ImageItemKind::kNone : static_cast<ImageItemKind>(content_.index() + 1);
  }

  // The item as what it is: `item.As<PartitionItem>()`; null when it is something else.
  template <typename T>
  T* As() {
    return deleted_ ? nullptr : std::get_if<T>(&content_);
  }
  template <typename T>
  const T* As() const {
    return deleted_ ? nullptr : std::get_if<T>(&content_);
  }

  // Keeps its place in the list, so that the indexes of the others stay as they are.
  void MarkDeleted() { deleted_ = true; }

 private:
  Content content_;
  bool deleted_ = false;
};

// Items are named by their index. Appending moves no item.
class ImageList {
 public:
  uint32_t count() const { return static_cast<uint32_t>(items_.size()); }

  // Null behind the end.
  ImageItem* GetItem(uint32_t index) { return index < count() ? &items_[index] : nullptr; }
  const ImageItem* GetItem(uint32_t index) const {
    return index < count() ? &items_[index] : nullptr;
  }
  ImageItemKind GetItemKind(uint32_t index) const {
    const ImageItem* item = GetItem(index);
    return item ? item->kind() : ImageItemKind::kNone;
  }
  // The item, when it is a `T`; else null: `list.Get<PartitionItem>(index)`.
  template <typename T>
  T* Get(uint32_t index) {
    ImageItem* item = GetItem(index);
    return item ? item->As<T>() : nullptr;
  }
  template <typename T>
  const T* Get(uint32_t index) const {
    const ImageItem* item = GetItem(index);
    return item ? item->As<T>() : nullptr;
  }

  ImageItem& AppendItem(ImageItem item) { return items_.emplace_back(std::move(item)); }

  auto begin() const { return items_.begin(); }
  auto end() const { return items_.end(); }
  auto begin() { return items_.begin(); }
  auto end() { return items_.end(); }

 private:
  std::deque<ImageItem> items_;
};

// The newest point in time as an image's end describes it. A protected image says so much without
// its key.
struct NewestPointInTime {
  std::optional<Identifier> identifier;  // none: only the sizes are known
  uint32_t type = PointInTime::kLater;
  uint32_t time = 0;
  int32_t bias = PointInTime::kNoBias;
  bool has_sector_by_sector = false;  // one of its partitions is copied sector by sector
  uint64_t length = 0;
  uint64_t data_size = 0;
  uint64_t cumulative_data_size = 0;
};

// Everything that an image says about itself. Copies are independent.
struct ImageStreamInfo {
  ImageList items;
  std::u16string name;
  uint32_t block_size = 0;               // of its BlockStorage; 0: it has none yet
  uint32_t free_list_start = kNoBlock;   // of its free blocks
  std::vector<uint8_t> protection_info;  // empty: not enciphered
  NewestPointInTime newest;              // as read; writing a list takes it from the items
};

}  // namespace resizer
