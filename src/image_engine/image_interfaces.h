// Images as the rest of the library sees them: one that is read, and one whose partitions are
// prepared for writing.
//
//   std::unique_ptr<BackupImageReader> image;
//   if (auto error = CreateBackupImageReader(std::move(stream), image)) ...
//   if (image->IsEncrypted()) image->OpenWithKey(key);
//   image->OpenPartitionDisk(item, disk);
//
// Items are named by their index in the image's list. An operation that can fail answers its error
// and throws nothing. Devices that an image hands out must go before it does.
#pragma once

#include <cstdint>
#include <memory>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "encryption/encrypted_object.h"
#include "file_access/streams.h"
#include "fs_formats/bitmap.h"
#include "fs_formats/sector_device.h"
#include "fs_processors/file_filter.h"
#include "fs_processors/partition_info.h"
#include "image_engine/change_block_tracker.h"
#include "image_engine/chunk_transformer.h"
#include "image_engine/compressor.h"
#include "image_engine/image_file_writer.h"
#include "image_engine/image_list.h"

// A partition of an image. Any thread may use it; all that come from one image take turns.
class VirtualPartitionImage : public Fdisk::SimpleDisk {
 public:
  // Of a partition that was stored without some of its files: a set bit for each file record (FAT:
  // cluster) that was kept. Without bits when all were.
  virtual const Bitmap& GetKeptFiles() const = 0;

  // About where a sector lies in the archive, for callers that want to read in that order; 0 when
  // it is not stored.
  virtual uint64_t GetPhysicalPosition(uint64_t sector) = 0;
};

class BackupImageReaderBase : public virtual Crypto::EncryptedObject {
 public:
  virtual uint32_t GetItemCount() const = 0;
  virtual resizer::ImageItemKind GetItemKind(uint32_t item) const = 0;  // kNone behind the last

  virtual Common::Error GetPartition(uint32_t item, PartitionInfo& info,
                                     resizer::PartitionDescriptor& descriptor) = 0;
  virtual Common::Error OpenPartitionDisk(uint32_t item,
                                          std::unique_ptr<VirtualPartitionImage>& disk) = 0;
  virtual uint64_t GetDataSize() = 0;  // where the data in its stream ends
};

// How a long operation is followed and ended. All may be null.
struct WorkControl {
  const CancelFlag* cancel = nullptr;
  resizer::ProgressCallback* progress = nullptr;
  uint64_t* progress_counter = nullptr;
};

// One of the files that an archive consists of.
struct ArchiveVolume {
  uint64_t start;  // in the archive's data
  uint64_t size;
  uint32_t number;  // from 0

  bool operator==(const ArchiveVolume&) const = default;
};

// What a backup noted of one of a partition's files.
struct StoredFileNote {
  std::u16string first_text;
  std::u16string second_text;
  std::vector<uint8_t> data;

  bool operator==(const StoredFileNote&) const = default;
};

// A new image, or one that grows by points in time of another.
struct CloneTarget {
  resizer::ImageFileWriter& writer;  // appends to `output`; has the image's key, if there is one
  raccess_file& output;
  resizer::ImageStreamInfo& info;  // what the image says so far

  // The same image in the clear, when it holds points in time already: chunks that it has are not
  // written again.
  ri_file* stored = nullptr;

  uint32_t compression = resizer::compression::kFast;  // of chunks that are compressed anew
  uint32_t first_type = resizer::PointInTime::kLater;  // when there are points in time already
  uint64_t size_quota = INT64_MAX;                     // bytes of the whole image
};

struct CloneOptions {
  WorkControl control{};
  resizer::ChunkTransformer* transformer = nullptr;  // not owned
  bool new_identifiers = false;
};

// While an operation reads the image, all others of the image wait, devices included.
class BackupImageReader : public BackupImageReaderBase {
 public:
  virtual std::u16string_view GetName() const = 0;  // empty: none

  // Points in time. "Last" is the newest; a protected image answers for it without its key. For an
  // item that is none: 0, no text, or null. Texts and pointers live as long as the image.
  virtual uint32_t GetLastPitType() const = 0;
  virtual uint32_t GetPitType(uint32_t item) const = 0;
  virtual std::u16string_view GetPitName(uint32_t item) const = 0;
  virtual uint32_t GetLastPitTime() const = 0;  // seconds since 1970-01-01 UTC
  virtual uint32_t GetPitTime(uint32_t item) const = 0;
  virtual const resizer::Identifier* GetLastPitIdentifier() const = 0;
  virtual const resizer::Identifier* GetPitIdentifier(uint32_t item) const = 0;
  virtual const resizer::Identifier* GetPitSecondIdentifier(uint32_t item) const = 0;
  virtual uint64_t GetLastPitStoredBytes() const = 0;
  virtual uint64_t GetLastPitLength() const = 0;
  virtual uint64_t GetLastPitCumulativeBytes() const = 0;
  virtual bool LastPitHasFlaggedPartition() const = 0;  // one copied sector by sector
  virtual uint64_t GetPitStoredBytes(uint32_t item) const = 0;
  virtual uint64_t GetPitLength(uint32_t item) const = 0;
  virtual uint64_t GetPitCumulativeBytes(uint32_t item) const = 0;

  virtual Common::Error GetDiskDescriptor(uint32_t item, resizer::DiskDescriptor& out) const = 0;
  virtual Common::Error GetGroupDescriptor(uint32_t item, resizer::GroupDescriptor& out) const = 0;
  virtual Common::Error GetExtraFileDescriptor(uint32_t item,
                                               resizer::ExtraFileDescriptor& out) const = 0;

  // The text that was stored with a point in time, and the volumes that hold nothing but its data.
  virtual Common::Error ReadPitMetadata(uint32_t item, std::string& text) = 0;
  virtual Common::Error GetPitVolumes(uint32_t item, std::vector<ArchiveVolume>& volumes) = 0;
  // What was stored with a partition. The notes are appended.
  virtual Common::Error ReadPartitionFileList(uint32_t item,
                                              std::vector<StoredFileNote>& files) = 0;
  virtual Common::Error ReadPartitionProperty(uint32_t item, std::string& value) = 0;

  // The disk's sectors, as far as they were stored; and a file. Null when that fails.
  virtual std::unique_ptr<Fdisk::SimpleDisk> OpenDisk(uint32_t item) = 0;
  virtual std::unique_ptr<ri_file> OpenExtraFile(uint32_t item) = 0;
  // Opens several partitions and tells the archive what is read of each first: what finds its
  // files. `filter`, which may be null, leaves some of them out there.
  virtual Common::Error OpenPartitionDisks(
      std::span<const uint32_t> items, FileFilter* filter,
      std::vector<std::unique_ptr<VirtualPartitionImage>>& disks) = 0;
  // Tells the archive that this part of the partitions will be read.
  virtual Common::Error PrefetchPartitionMetadata(std::span<const uint32_t> items) = 0;

  // The partition's figures, found by an analysis when the backup did not store them. It happens
  // once; GetPartition has its figures, too, from then on. Of `info`, the cancel flag counts.
  virtual Common::Error AnalyzePartitionItem(uint32_t item, PartitionInfo& info) = 0;
  virtual Common::Error FilterPartitionFiles(uint32_t item, FileFilter* filter,
                                             uint32_t option) = 0;

  // Restoring. Blocks that the image does not hold keep what the target has there.
  //
  // Writes a disk's stored sectors to the same places of `target`.
  virtual Common::Error CopyDisk(uint32_t item, Fdisk::SimpleDisk& target,
                                 const WorkControl& control) = 0;
  // Puts a partition where `target` tells, which has its figures afterwards. Without a kind in the
  // parameters its sectors come back as they were, and the file system is then fitted to its new
  // place, if a processor takes it; with one, it is copied, and may be resized. With
  // `incremental_restore`, what the target has already is not written again, as far as that can be
  // told; `tracker` may be null.
  virtual Common::Error RestorePartitionTo(uint32_t item, PartitionInfo& target,
                                           const ResizeParameters& parameters,
                                           Fdisk::ChangeBlockTracker* tracker) = 0;
  // Only the sectors, whatever they hold, also those behind the file system that a backup took; and
  // only those chunks that are not the same in an older item, which the target holds. Of the
  // parameters, the progress counts.
  virtual Common::Error RestorePartitionSectors(uint32_t item, const PartitionPlace& target,
                                                const ResizeParameters& parameters) = 0;
  virtual Common::Error RestorePartitionChanges(uint32_t newer_item, uint32_t older_item,
                                                const PartitionPlace& target,
                                                const ResizeParameters& parameters) = 0;
  // Makes a partition consistent that was restored from the item by its sectors.
  virtual Common::Error FixupRestoredPartition(uint32_t item, const PartitionInfo& target,
                                               const ResizeParameters& parameters) = 0;

  // Read and decompress everything that a restore of the items would need; a point in time stands
  // for all its items. CorruptImage when something is damaged.
  virtual Common::Error CheckItems(std::span<const uint32_t> items, const WorkControl& control) = 0;
  virtual Common::Error CheckArchive(const WorkControl& control) = 0;

  // Copies points in time, with all that they need, to another image. Each is complete there, with
  // the list and a flush of the output, before the next one begins; a failure ends the copying, and
  // what lies behind the last flush means nothing.
  virtual Common::Error ClonePits(const CloneTarget& target, std::span<const uint32_t> items,
                                  const CloneOptions& options) = 0;

  // Closes the archive's files; the next access opens them again.
  virtual Common::Error Dismount() = 0;
  // Has the archive open the volumes of a point in time; false when it could not.
  virtual bool Preload(uint32_t item) = 0;
  // For partitions opened from now on. Not owned; null: deduplicated ones cannot be read.
  virtual void SetDeduplicationResolver(resizer::DeduplicationResolver* resolver) = 0;
};

class BackupImageBuilderBase : public virtual Crypto::EncryptedObject {
 public:
  struct Parameters {
    uint32_t compression = resizer::compression::kFast;
    uint32_t chunk_size = 256 << 10;  // bytes, of partitions that are new in the image
    uint32_t block_size = 16 << 10;   // bytes; less counts as this, more is cut to a power of two
    bool reset_free_blocks = true;    // take no block that the image calls free
    bool preserve = false;  // keep every committed state readable until the next one is complete
    bool resume = false;    // go on in the point in time that the last mount left
  };

  virtual Parameters GetParameters() const = 0;
  virtual void SetParameters(const Parameters& parameters) = 0;
  virtual Common::Error SetText(std::u16string_view name) = 0;  // the image's name
};

// Changes reach the image's list with Commit, and are lost without.
class BackupImageMounter : public BackupImageReaderBase, public BackupImageBuilderBase {
 public:
  // Add an item to the point in time that this mounter makes.
  virtual Common::Error AddDiskItem(const resizer::DiskDescriptor& descriptor) = 0;
  virtual Common::Error AddGroupItem(const resizer::GroupDescriptor& descriptor) = 0;
  virtual Common::Error AddPartitionItem(const PartitionInfo& info,
                                         const resizer::PartitionDescriptor& descriptor) = 0;
  virtual Common::Error AddExtraFileItem(const resizer::ExtraFileDescriptor& descriptor) = 0;

  virtual Common::Error DeletePit(uint32_t item) = 0;
  virtual Common::Error Commit() = 0;
};

// The image owns the stream, which is gone after a failure.
Common::Error CreateBackupImageReader(std::unique_ptr<ri_file> stream,
                                      std::unique_ptr<BackupImageReader>& image);
Common::Error CreateBackupImageMounter(std::unique_ptr<rio_file> stream,
                                       std::unique_ptr<BackupImageMounter>& image);
