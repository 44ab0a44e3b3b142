// An image whose partitions are prepared for writing.
//
// Everything new goes behind what the image holds; nothing of that changes. Commit makes it a point
// in time of its own, and what comes after a Commit belongs to the next one.
//
// A partition is handed out once at a time, but stays here until Commit, which also commits what
// was written to devices that are gone. Those that are still there can only be read from then on.
#pragma once

#include <cstdint>
#include <list>
#include <map>
#include <memory>
#include <optional>
#include <string_view>
#include <vector>

#include "image_engine/image_file_writer.h"
#include "image_engine/mounter/pending_items.h"
#include "image_engine/mounter/shadow_list.h"
#include "image_engine/random_access/random_access_stream.h"
#include "image_engine/reader/image_base.h"
#include "image_engine/streams/chunk_index.h"

namespace resizer {

class BackupImageMounterImp final : public ImageBase<BackupImageMounter, rio_file> {
 public:
  explicit BackupImageMounterImp(std::unique_ptr<rio_file> stream);

  Parameters GetParameters() const override { return parameters_; }
  void SetParameters(const Parameters& parameters) override { parameters_ = parameters; }
  Common::Error SetText(std::u16string_view name) override;

  // Only for a new image: what is there already would become unreadable.
  Common::Error SetEncryptionParameters(const EncryptionParameters& parameters) override;

  Common::Error OpenPartitionDisk(uint32_t item,
                                  std::unique_ptr<VirtualPartitionImage>& disk) override;
  uint64_t GetDataSize() override;

  Common::Error AddDiskItem(const DiskDescriptor& descriptor) override;
  Common::Error AddGroupItem(const GroupDescriptor& descriptor) override;
  Common::Error AddPartitionItem(const PartitionInfo& info,
                                 const PartitionDescriptor& descriptor) override;
  Common::Error AddExtraFileItem(const ExtraFileDescriptor& descriptor) override;

  Common::Error DeletePit(uint32_t item) override;
  Common::Error Commit() override;

 protected:
  void SetKey(const EncryptionKeyBlob& key) override;

 private:
  // The point in time that is being made.
  struct Addition {
    uint64_t start_offset;
    std::optional<uint32_t> point;             // its place in the list, once it has one
    PendingItems copies;                       // of older items; they join the list with Commit
    std::optional<FreeBlockList> free_blocks;  // once a partition was prepared
    RandomAccessStream::DataSizes sizes;       // of its partitions
    std::map<uint32_t, std::shared_ptr<RandomAccessStream>> partitions;  // that were handed out
  };

  template <typename Action>
  Common::Error Change(const Action& action) {
    return CatchErrors([&] {
      CriticalSectionGuard guard(lock_);
      BeginChange();
      action();
      changed_ = true;
    });
  }
  void BeginChange();
  Common::Error AddItem(ImageItem item);

  Addition& addition() { return additions_.back(); }
  uint64_t StreamSize();
  ri_file& input() { return decryptor_ ? *decryptor_ : list_.stream(); }
  void StartPointInTime(uint64_t cumulative_data_size = 0);
  ImageStreamInfo MakeNextInfo(ImageStreamInfo info);
  void Preserve();
  void CommitPartitions();
  void StoreShadowList(const ImageStreamInfo& info);
  bool ReadsFrom(const ImageItem& item, ImageRange data);
  void DeleteVolumes(ImageRange range);

  // Partitions: prepare_partition.cpp
  std::unique_ptr<RandomAccessStream> PreparePartition(uint32_t item);
  void ResumePointInTime(uint32_t item);
  bool CanChange(uint64_t position);
  void PrepareBlocks();
  std::unique_ptr<RandomAccessStream> TakeOver(uint32_t item);
  std::unique_ptr<RandomAccessStream> Create(PartitionItem& partition);
  std::unique_ptr<RandomAccessStream> Reopen(PartitionItem& partition);
  std::unique_ptr<RandomAccessStream> Resume(const PartitionItem& partition);
  ChunkIndex ReadRewritableIndex(const PartitionItem& partition);
  RandomAccessStream::Source SourceOf(const PartitionItem& partition);
  RandomAccessStream::Writing Writing();

  Parameters parameters_;
  ImageFileWriter writer_;
  ShadowList shadow_list_;
  std::unique_ptr<ri_file> decryptor_;   // of an image that was encrypted here
  std::list<Addition> additions_;        // partitions use their own to the end
  std::vector<ImageRange> unused_data_;  // of deleted points in time
  bool changed_ = false;
  bool preserving_ = false;
};

}  // namespace resizer
