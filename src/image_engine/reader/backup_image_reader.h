// An image that is only read.
#pragma once

#include <memory>
#include <string_view>

#include "image_engine/reader/image_base.h"

namespace resizer {

class BackupImageReaderImp final : public ImageBase<BackupImageReader, ri_file> {
 public:
  // Throws CorruptImage for an image without items, also for a protected one.
  explicit BackupImageReaderImp(std::unique_ptr<ri_file> stream);

  Common::Error SetEncryptionParameters(const EncryptionParameters& parameters) override;

  Common::Error OpenPartitionDisk(uint32_t item,
                                  std::unique_ptr<VirtualPartitionImage>& disk) override;
  uint64_t GetDataSize() override { return data_size_; }

  std::u16string_view GetName() const override { return info_.name; }

  uint32_t GetLastPitType() const override;
  uint32_t GetPitType(uint32_t item) const override;
  std::u16string_view GetPitName(uint32_t item) const override;
  uint32_t GetLastPitTime() const override;
  uint32_t GetPitTime(uint32_t item) const override;
  const Identifier* GetLastPitIdentifier() const override;
  const Identifier* GetPitIdentifier(uint32_t item) const override;
  const Identifier* GetPitSecondIdentifier(uint32_t item) const override;
  uint64_t GetLastPitStoredBytes() const override { return info_.newest.data_size; }
  uint64_t GetLastPitLength() const override { return info_.newest.length; }
  uint64_t GetLastPitCumulativeBytes() const override { return info_.newest.cumulative_data_size; }
  bool LastPitHasFlaggedPartition() const override;
  uint64_t GetPitStoredBytes(uint32_t item) const override;
  uint64_t GetPitLength(uint32_t item) const override;
  uint64_t GetPitCumulativeBytes(uint32_t item) const override;

  Common::Error GetDiskDescriptor(uint32_t item, DiskDescriptor& out) const override;
  Common::Error GetGroupDescriptor(uint32_t item, GroupDescriptor& out) const override;
  Common::Error GetExtraFileDescriptor(uint32_t item, ExtraFileDescriptor& out) const override;

  Common::Error Dismount() override;
  bool Preload(uint32_t item) override;
  void SetDeduplicationResolver(DeduplicationResolver* resolver) override { resolver_ = resolver; }

 private:
  const PointInTime* GetLastPit() const;

  uint64_t data_size_ = 0;  // the list lies behind the data
  DeduplicationResolver* resolver_ = nullptr;
};

}  // namespace resizer
