// An image that is only read.
#pragma once

#include <map>
#include <memory>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "image_engine/reader/image_base.h"
#include "image_engine/streams/image_stream.h"

namespace resizer {

// Answers questions about an image from the list in info_ and opens streams on its data on demand.
// Items are addressed by their index in the list, and those behind a point in time belong to it
// until the next point. The plain getters look at info_ without taking lock_; operations that read
// the archive or use analyzed_ need it. Streams that are handed out lean on members of this
// object, so they must be gone before it is.
class BackupImageReaderImp final : public ImageBase<BackupImageReader, ri_file> {
 public:
  // Throws CorruptImage for an image without items, also for a protected one.
  explicit BackupImageReaderImp(std::unique_ptr<ri_file> stream);

  Common::Error SetEncryptionParameters(const EncryptionParameters& parameters) override;

  Common::Error OpenPartitionDisk(uint32_t item,
                                  std::unique_ptr<VirtualPartitionImage>& disk) override;
  // Set by the constructor, so it is known before any key is given.
  uint64_t GetDataSize() override { return data_size_; }

  std::u16string_view GetName() const override { return info_.name; }

  uint32_t GetLastPitType() const override;
  uint32_t GetPitType(uint32_t item) const override;
  std::u16string_view GetPitName(uint32_t item) const override;
  uint32_t GetLastPitTime() const override;
  uint32_t GetPitTime(uint32_t item) const override;
  // The identifiers are returned as pointers into info_, not as copies. They belong to the reader,
  // and null means that there is no such point in time.
  const Identifier* GetLastPitIdentifier() const override;
  const Identifier* GetPitIdentifier(uint32_t item) const override;
  const Identifier* GetPitSecondIdentifier(uint32_t item) const override;
  uint64_t GetLastPitStoredBytes() const override { return info_.newest.data_size; }
  uint64_t GetLastPitLength() const override { return info_.newest.length; }
  uint64_t GetLastPitCumulativeBytes() const override { return info_.newest.cumulative_data_size; }
  bool LastPitHasFlaggedPartition() const override;
  // For an item that is not a point in time the result is zero, which cannot be told from a stored
  // zero. GetItemKind tells the two apart.
  uint64_t GetPitStoredBytes(uint32_t item) const override;
  uint64_t GetPitLength(uint32_t item) const override;
  uint64_t GetPitCumulativeBytes(uint32_t item) const override;

  Common::Error GetDiskDescriptor(uint32_t item, DiskDescriptor& out) const override;
  Common::Error GetGroupDescriptor(uint32_t item, GroupDescriptor& out) const override;
  Common::Error GetExtraFileDescriptor(uint32_t item, ExtraFileDescriptor& out) const override;

  // Replaces the base's version to take the lock and to prefer the figures of an earlier analysis
  // over those in the list.
  Common::Error GetPartition(uint32_t item, PartitionInfo& info,
                             PartitionDescriptor& descriptor) override;

  // What lies beside the data: image_queries.cpp
  Common::Error ReadPitMetadata(uint32_t item, std::string& text) override;
  Common::Error GetPitVolumes(uint32_t item, std::vector<ArchiveVolume>& volumes) override;
  Common::Error ReadPartitionFileList(uint32_t item, std::vector<StoredFileNote>& files) override;
  Common::Error ReadPartitionProperty(uint32_t item, std::string& value) override;

  // Streams: open_items.cpp
  std::unique_ptr<Fdisk::SimpleDisk> OpenDisk(uint32_t item) override;
  // Like OpenDisk, returns null on failure and gives no reason, since the error is dropped.
  std::unique_ptr<ri_file> OpenExtraFile(uint32_t item) override;
  // Fills `disks` in the order of `items`. When one item fails, the disks opened before it stay in
  // the vector beside the returned error.
  Common::Error OpenPartitionDisks(
      std::span<const uint32_t> items, FileFilter* filter,
      std::vector<std::unique_ptr<VirtualPartitionImage>>& disks) override;
  Common::Error PrefetchPartitionMetadata(std::span<const uint32_t> items) override;

  // File systems: partition_analysis.cpp
  Common::Error AnalyzePartitionItem(uint32_t item, PartitionInfo& info) override;
  Common::Error FilterPartitionFiles(uint32_t item, FileFilter* filter, uint32_t option) override;

  // restore_operations.cpp
  Common::Error CopyDisk(uint32_t item, Fdisk::SimpleDisk& target,
                         const WorkControl& control) override;
  Common::Error RestorePartitionTo(uint32_t item, PartitionInfo& target,
                                   const ResizeParameters& parameters,
                                   Fdisk::ChangeBlockTracker* tracker) override;
  Common::Error RestorePartitionSectors(uint32_t item, const PartitionPlace& target,
                                        const ResizeParameters& parameters) override;
  Common::Error RestorePartitionChanges(uint32_t newer_item, uint32_t older_item,
                                        const PartitionPlace& target,
                                        const ResizeParameters& parameters) override;
  Common::Error FixupRestoredPartition(uint32_t item, const PartitionInfo& target,
                                       const ResizeParameters& parameters) override;

  Common::Error CheckItems(std::span<const uint32_t> items, const WorkControl& control) override;
  Common::Error CheckArchive(const WorkControl& control) override;

  Common::Error ClonePits(const CloneTarget& target, std::span<const uint32_t> items,
                          const CloneOptions& options) override;

  Common::Error Dismount() override;
  bool Preload(uint32_t item) override;
  // The resolver is not owned and may be null. It has to outlive the streams opened while it is
  // set.
  void SetDeduplicationResolver(DeduplicationResolver* resolver) override { resolver_ = resolver; }

 private:
  // Null when the list has no point in time, for which the callers need a fallback.
  const PointInTime* GetLastPit() const;

  // The item with the figures of an analysis, when there was one.
  PartitionItem GetPartitionRecord(uint32_t item) const;
  // Takes no lock itself although it reads the archive, so it must be called with lock_ held. The
  // same goes for ReadKeptFiles and Analyze.
  std::unique_ptr<ImageStream> OpenPartition(const PartitionItem& partition);
  Bitmap ReadKeptFiles(const PartitionItem& partition);
  // `info` supplies the kind, the cancel flag and the place on the disk, and is overwritten only
  // once the analysis has succeeded.
  void Analyze(const PartitionItem& partition, PartitionInfo& info);

  void RestoreBySectors(uint32_t item, const PartitionItem& partition, PartitionInfo& target,
                        ResizeParameters parameters, Fdisk::ChangeBlockTracker* tracker);
  void RestoreByFiles(const PartitionItem& partition, PartitionInfo& target,
                      const ResizeParameters& parameters);

  uint64_t data_size_ = 0;  // the list lies behind the data
  DeduplicationResolver* resolver_ = nullptr;
  // Holds failed analyses as well as successful ones, so neither is repeated; canceled ones are
  // not entered. Guarded by lock_.
  std::map<uint32_t, PartitionInfo> analyzed_;  // by item
};

}  // namespace resizer
