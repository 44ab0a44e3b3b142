// What a volume keeps about its files: the volume header, the bitmap of used blocks, and three
// trees.
//
// They are changed together, in steps that happen whole or not at all:
//
//   metadata.Change([&] { metadata.catalog().CreateFile(...); });
#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <vector>

#include "fs_drivers/hfsplus/allocation_file.h"
#include "fs_drivers/hfsplus/attributes_file.h"
#include "fs_drivers/hfsplus/catalog_file.h"
#include "fs_drivers/hfsplus/extents_overflow_file.h"
#include "fs_drivers/hfsplus/journal.h"
#include "fs_drivers/hfsplus/special_file.h"
#include "fs_drivers/hfsplus/staged_blocks.h"
#include "fs_formats/hfsplus/volume_header.h"

namespace hfsplus {

class HFSPlusMetadata {
 public:
  // `volume_header` was checked. Throws when the catalog is damaged or missing.
  HFSPlusMetadata(CachedVolume& volume, const VolumeHeader& volume_header, HFSPlusJournal journal);

  // As it should be on the volume.
  VolumeHeader header;

  uint32_t block_size() const { return volume_header::kBlockSize.Get(&header[0]); }
  uint32_t total_blocks() const { return volume_header::kTotalBlocks.Get(&header[0]); }

  // Of the trees; in bytes.
  uint32_t smallest_node() const { return smallest_node_; }

  // Whoever wrote to the volume before this driver did not come to an end, so that its trees may
  // be unsound.
  bool was_left_in_change() const { return was_left_in_change_; }

  // Something that files can be read without is not sound. Nobody may write then.
  bool is_damaged() const { return is_damaged_; }

  CachedVolume& volume() { return volume_; }
  StagedBlocks& blocks() { return blocks_; }
  SpecialFile& allocation_file() { return allocation_file_; }

  AllocationFile& allocation() { return allocation_; }
  ExtentsOverflowFile& extents_overflow() { return *extents_overflow_; }
  CatalogFile& catalog() { return *catalog_; }
  AttributesFile* attributes() { return attributes_ ? &*attributes_ : nullptr; }  // null: has none

  // Where a fork of a file lies, from its record.
  ExtentsDescriptorArray ReadFork(const uint8_t* record, uint32_t file_id,
                                  extents_key::ForkType type);

  // Runs `steps` and keeps what they changed, unless they throw. Not to be nested.
  template <typename Steps>
  void Change(Steps steps) {
    Begin();
    const VolumeHeader before = header;
    try {
      steps();
      allocation_.Finish();
      blocks_.Apply();
    } catch (...) {
      Undo(before);
      throw;
    }
    for (SpecialFile* file : AllFiles()) file->Accept();
    allocation_.Accept();
    StoreWhenNeeded();
  }

  // Writes all changes to the volume, behind the contents of files. For the trees that happens
  // whole or not at all, unless a volume without a journal is full.
  void Store();
  bool HasJournal() const { return journal_.log != nullptr; }

  // To be called before a change that takes so many blocks.
  void MakeRoomFor(uint64_t blocks) {
    if (allocation_.MustStoreFor(blocks)) Store();
  }

  // Before the first change: a bitmap that is behind the trees, or has not as many free blocks as
  // it should, learns from them what is in use.
  void RenewBitmap();

  // What is never free, whatever the bitmap says.
  std::vector<Extent> ReservedBlocks();
  // The last 1024 bytes of the blocks are kept for the header's copy. It lies at the end of the
  // volume, which may be behind them all, but others cut off files that reach into them even then.
  uint32_t EndForFiles() const;

 private:
  // How the trees stay sound while Store() writes the changes to where they belong. What it has
  // begun must come to its end before anything else changes, though the device fails meanwhile.
  enum class Storing {
    kNothing,
    kLogged,   // the journal holds the changes
    kCopied,   // the header leads to copies of all changed nodes until these are in their place
    kInOrder,  // no room for copies: the order of the blocks has to do
  };

  std::array<SpecialFile*, 4> AllFiles() {
    return {&extents_file_, &allocation_file_, &catalog_file_, &attributes_file_};
  }
  void Begin();
  void Undo(const VolumeHeader& before);
  void StoreWhenNeeded();
  void BeginStoring();
  void EndStoring();
  uint64_t CopyPosition() const {
    return volume_.SectorCount() * volume_.SectorSize() - volume_header::kPosition;
  }
  bool StoreCopies();
  void LeadToCopies();
  void MarkUnsound();
  void StageHeaders(const VolumeHeader& now);

  CachedVolume& volume_;
  const bool was_left_in_change_;
  bool has_old_bitmap_;
  StagedBlocks blocks_;
  Storing storing_ = Storing::kNothing;
  const HFSPlusJournal journal_;
  SpecialFile extents_file_;
  SpecialFile allocation_file_;
  SpecialFile catalog_file_;
  SpecialFile attributes_file_;
  std::optional<ExtentsOverflowFile> extents_overflow_;
  AllocationFile allocation_;
  std::optional<CatalogFile> catalog_;
  std::optional<AttributesFile> attributes_;
  uint32_t smallest_node_;
  bool is_damaged_ = false;
};

}  // namespace hfsplus
