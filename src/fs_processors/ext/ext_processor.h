// ext2, ext3 and ext4: one file system, which grew by features. A partition is of the first kind
// that knows all of its features.
//
// Whatever works on the partition reads its superblock first and goes by that. The figures of a
// partition record are only passed on: a wrong one cannot make a fix-up write in the wrong place.
#pragma once

#include "fs_processors/ext/ext_kinds.h"
#include "fs_processors/ext/group_descriptors.h"
#include "fs_processors/fs_processor.h"

namespace resizer {

class ExtProcessor : public FSProcessor {
 public:
  FileSystemKind GetKind() const override { return kind_; }
  void Load() override;

  // Writes the superblock and the group descriptors anew, with all their copies. A journal stays as
  // it is, to be replayed at the next mount.
  void FixupInPlace(const ResizeParameters& parameters) override;

  // UnfinishedTransactions when a journal waits to be replayed: it might bring the old label back.
  void SetVolumeLabel(const ResizeParameters& parameters) override;

  // UnsupportedFS when there is something to replay.
  std::unique_ptr<BlockRemapDisk> GetJournalReplayDisk() override;

 protected:
  explicit ExtProcessor(FileSystemKind kind) : kind_(kind) {}

 private:
  void ReadSuperblock();
  const ExtKind& CheckKind() const;
  void CheckGeometry(const ExtKind& kind);
  void CheckJournal() const;
  void CheckVersion() const;
  void CheckFreeCounts() const;
  void TakeFigures();

  void ReadBlocks(uint64_t first, uint64_t count, void* buffer);
  void LoadGroupDescriptors();
  void WriteGroupHead(uint32_t group, std::span<uint8_t> buffer);

  const FileSystemKind kind_;

  // Since Load.
  std::array<uint8_t, ext::Superblock::kPosition> boot_block_{};
  ext::Superblock superblock_;
  ext::Geometry geometry_;
  GroupDescriptors descriptors_;  // since LoadGroupDescriptors
};

class Ext2fsProcessor : public ExtProcessor {
 public:
  Ext2fsProcessor() : ExtProcessor(FileSystemKind::kExt2) {}
};

class Ext3fsProcessor : public ExtProcessor {
 public:
  Ext3fsProcessor() : ExtProcessor(FileSystemKind::kExt3) {}
};

class Ext4fsProcessor : public ExtProcessor {
 public:
  Ext4fsProcessor() : ExtProcessor(FileSystemKind::kExt4) {}
};

}  // namespace resizer
