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
#include <string_view>

#include "encryption/encrypted_object.h"
#include "file_access/streams.h"
#include "fs_formats/bitmap.h"
#include "fs_formats/sector_device.h"
#include "fs_processors/partition_info.h"
#include "image_engine/codec/compressor.h"
#include "image_engine/image_list.h"
#include "image_engine/streams/image_stream.h"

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
