// Reads and writes ext2, ext3 and ext4 volumes.
//
// A volume that needs recovery reads as if its journal had been replayed, which happens with the
// first change. Changes go past the journal; until the driver goes, the volume is marked as in use,
// so that it will be checked if the driver never gets there. A volume with features that a writer
// would have to know is read-only, as is one with damaged group descriptors, or one that shows only
// some of its objects.
#pragma once

#include <map>
#include <memory>
#include <optional>
#include <set>
#include <string>
#include <string_view>
#include <vector>

#include "fs_drivers/driver_objects.h"
#include "fs_drivers/ext/folder_moves.h"
#include "fs_drivers/ext/inode_cache.h"
#include "fs_drivers/ext/object_allocator.h"
#include "fs_drivers/ext/system_blocks.h"
#include "fs_formats/ext/geometry.h"
#include "fs_formats/ext/superblock.h"
#include "fs_processors/ext_group_descriptors.h"

namespace extfs {

class ExtfsFile;

class ExtfsDriver final : public FileSystemDriverPosix {
 public:
  static constexpr uint32_t kRoot = 1;  // index of its inode

  explicit ExtfsDriver(const DriverVolume& volume);
  ~ExtfsDriver() override;

  i_dir::space GetSpaceInfo() override;
  std::u16string GetVolumeLabel() override;
  std::string_view GetName() const override;
  uint64_t GetRootId() override { return kRoot + 1; }
  bool CanBackup() const override { return true; }
  void Flush() override;

  // --- For its objects; blocks are those of the file system ---

  const ext::Superblock& superblock() const { return superblock_; }
  const ext::Geometry& geometry() const { return geometry_; }
  uint32_t block_size() const { return geometry_.block_size; }
  uint32_t BlockSectors() const { return geometry_.block_size / SectorSize(); }
  const SystemBlocks& system_blocks() const { return *system_blocks_; }

  // Whether these blocks exist and may belong to files.
  bool AreFileBlocks(uint64_t first, uint64_t count) const;
  BlockRef GetBlock(uint64_t block, Fill fill = Fill::kRead);
  // The same for blocks that belong to files. No other ones are read or changed through it,
  // whatever a damaged volume says.
  BlockRef GetFileBlock(uint64_t block, Fill fill = Fill::kRead);
  void ReleaseBlocks(uint64_t first, uint64_t count) {
    ReleaseSectors(first * BlockSectors(), count * BlockSectors());
  }
  // Makes a file's block one of zeros, to be filled and written.
  BlockRef MakeBlock(uint64_t block);
  void ZeroBlocks(uint64_t first, uint64_t count);

  // The contents of new blocks are on the device before what leads to them from here on.
  void KeepContentsFirst(uint64_t first, uint64_t count) {
    KeepOrder(first * BlockSectors(), count * BlockSectors());
  }

  resizer::GroupDescriptors& descriptors() { return descriptors_; }
  // Whether the inodes that the group's descriptor names may be those of another group.
  bool HasStrayInodes(uint32_t group) const { return stray_inodes_.contains(group); }
  // The same, to change that of one group, within a change of the volume.
  resizer::GroupDescriptors& ChangeDescriptor(uint32_t group);
  // Puts what changed so far into blocks. The end of a change does so.
  void StoreDescriptors();

  // False when its last host may have died in the middle of a change.
  bool WasLeftInOrder() const { return marked_in_use_ || superblock_.IsClean(); }

  // Throws "read-only".
  void RequireWritable() const;
  // Both throw it, too.
  ExtfsBlockAllocator& block_allocator();
  ExtfsInodeAllocator& inode_allocator();

  FolderMoves& folder_moves() { return folder_moves_; }
  // Within a change of the volume.
  void NoteMove(const ext::FolderMove& move);

  ExtfsInodeCache& inodes() { return inodes_; }
  bool IsFilteredOut(uint32_t inode) const;

  // The one object of a regular file.
  std::shared_ptr<ExtfsFile> OpenFile(const InodeRef& inode);
  std::shared_ptr<ExtfsFile> FindOpenFile(const ExtfsInode& inode) const;  // null when it is not

  bool IsExt4() const { return kind_ == Kind::kExt4; }
  // Turns on a feature that a file asks for. False where the volume's kind does not have it.
  bool EnableFeature(ext::Feature feature);
  uint32_t GetMaxLinkCount() const { return IsExt4() ? 65000 : 32000; }
  uint16_t GetNewInodeExtraSize() const;

 private:
  enum class Kind { kExt2, kExt3, kExt4 };

  std::shared_ptr<DirectoryObject> OpenObject(uint64_t id) override;
  void Commit() override;
  void PrepareChange() override;
  void CompleteChange() override { StoreDescriptors(); }
  void AfterChange(bool kept) noexcept override;

  void LoadSuperblock(const DriverVolume& volume);
  void ReadSuperblock();
  void RecoverJournal(const DriverVolume& volume);
  void CheckFeatures();
  void CheckFigures() const;
  void LoadGroupDescriptors();
  resizer::GroupDescriptors ReadGroupDescriptors(uint32_t groups_behind);
  void FindStrayInodes();

  bool AreInside(uint64_t first, uint64_t count) const;
  void StoreSuperblock();
  void MarkInUse();

  std::vector<uint8_t> filter_;
  uint64_t filter_bits_ = 0;  // 0: everything is seen
  bool read_only_ = false;
  bool marked_in_use_ = false;
  Kind kind_ = Kind::kExt2;

  ext::Superblock superblock_;
  bool superblock_changed_ = false;
  ext::Geometry geometry_;
  resizer::GroupDescriptors descriptors_;
  std::set<uint32_t> stray_inodes_;  // their groups
  // Blocks of descriptors that were changed, by the first group in them.
  struct DescriptorBlock {
    ext::GroupHead head;
    BlockRef block;
  };
  std::map<uint32_t, DescriptorBlock> descriptor_blocks_;
  std::set<uint32_t> changed_descriptors_;  // that StoreDescriptors() has to store
  std::optional<SystemBlocks> system_blocks_;

  std::optional<ExtfsBlockAllocator> block_allocator_;
  std::optional<ExtfsInodeAllocator> inode_allocator_;
  ExtfsInodeCache inodes_{*this};
  FolderMoves folder_moves_{*this};
  UsedObjects<ExtfsFile> open_files_;  // by inode
};

}  // namespace extfs
