// One ext file system on its partition: superblock, geometry, group descriptors, and its blocks as
// they are once the journal has been replayed. Checks, walks and copies take a reference to it.
//
// Numbers of inodes start at 0 here: bit i of an inode bitmap is inode i, which tools call i + 1.
#pragma once

#include <array>
#include <cstdint>
#include <span>
#include <vector>

#include "fs_formats/ext/geometry.h"
#include "fs_formats/ext/inode.h"
#include "fs_formats/ext/superblock.h"
#include "fs_processors/ext/ext_kinds.h"
#include "fs_processors/ext_group_descriptors.h"
#include "fs_processors/fs_processor.h"
#include "fs_processors/remap_table.h"
#include "kernel/aligned_buffer.h"

namespace resizer {

namespace ext_inodes {
inline constexpr uint32_t kBadBlocks = 0;
inline constexpr uint32_t kRoot = 1;
inline constexpr uint32_t kBootLoader = 4;
inline constexpr uint32_t kResize = 6;
inline constexpr uint32_t kJournal = 7;  // where it usually is
inline constexpr uint32_t kNone = ~0u;
}  // namespace ext_inodes

class ExtVolume {
 public:
  // `partition` outlives the volume and does its reading and writing.
  explicit ExtVolume(FSProcessor& partition) : partition_(partition) {}

  // Reads and checks the superblock, as FSProcessor::Load. Forgets everything known before.
  void Load(FileSystemKind kind, uint64_t partition_sectors);
  // The same for a volume of any kind that is only read here. Damaged group descriptors keep nobody
  // from what the others lead to.
  void LoadForReading(uint64_t partition_sectors);
  bool IsOnlyRead() const { return only_read_; }
  // Makes this a volume that is yet to be written.
  void Create(const ext::Superblock& superblock, const ext::Geometry& geometry);

  // CorruptGroupDescriptor when they cannot be right, unless the volume is only read.
  void LoadGroupDescriptors();

  ext::Superblock& superblock() { return superblock_; }
  const ext::Superblock& superblock() const { return superblock_; }
  const ext::Geometry& geometry() const { return geometry_; }
  GroupDescriptors& descriptors() { return descriptors_; }
  const GroupDescriptors& descriptors() const { return descriptors_; }
  std::array<uint8_t, ext::Superblock::kPosition>& boot_block() { return boot_block_; }
  FSProcessor& partition() { return partition_; }

  uint32_t block_size() const { return geometry_.block_size; }  // bytes
  uint32_t BlockSectors() const { return geometry_.block_size / partition_.info().sector_size; }
  uint32_t JournalInode() const;  // kNone without a journal
  bool IsReserved(uint32_t inode) const { return inode < geometry_.reserved_inodes; }

  // Blocks with a newer copy in the journal are read from there. InvalidBlockList outside the file
  // system. Buffers are aligned to the sector size.
  void ReadBlocks(uint64_t first, uint64_t count, void* buffer);
  void ReadBlockList(std::span<const uint64_t> blocks, void* buffer);
  // Straight to the partition.
  void WriteBlocks(uint64_t first, uint64_t count, const void* buffer);

  // Where the inode's record lies.
  uint64_t InodeBlock(uint32_t inode) const;
  // The record, valid until the next call.
  std::span<const uint8_t> ReadInode(uint32_t inode);
  std::vector<uint8_t> CopyInode(uint32_t inode);  // that stays
  void WriteInode(uint32_t inode, std::span<const uint8_t> record);

  // What a group begins with: copies of superblock and descriptors. The first one has the boot
  // block in front of them.
  void WriteGroupHead(uint32_t group);
  void WriteAllGroupHeads();

  // Of an inode's record. Some fields are larger with certain features.
  uint64_t GetAttributeBlock(const uint8_t* inode) const;
  // In blocks. CorruptInode when it is none, or more than there are.
  uint64_t GetBlockCount(const uint8_t* inode) const;
  void SetAttributeBlock(uint8_t* inode, uint64_t block) const;
  void SetBlockCount(uint8_t* inode, uint64_t blocks) const;

  // What the journal holds, while it has not been written to where it belongs.
  const RemapTable& replay() const { return replay_; }
  void SetReplay(RemapTable table) { replay_ = std::move(table); }
  RemapTable TakeReplay() { return std::exchange(replay_, {}); }

  // Takes the superblock and the descriptors anew, after a replay. UnfinishedTransactions when this
  // would be another file system.
  void ReloadAfterReplay();
  // The same for one that was still in use and now is frozen.
  void Reload();

 private:
  void TakeSuperblock(uint64_t block);
  void ReadSuperblock(uint64_t partition_sectors);
  void CheckSuperblock(const ExtKind& kind, uint64_t partition_sectors);
  void ReadFromPartition(uint64_t first, uint64_t count, void* buffer);

  FSProcessor& partition_;
  bool only_read_ = false;
  std::array<uint8_t, ext::Superblock::kPosition> boot_block_{};
  ext::Superblock superblock_;
  ext::Geometry geometry_;
  GroupDescriptors descriptors_;
  RemapTable replay_;

  AlignedBuffer inodes_;  // the block of an inode table read last
  uint64_t inodes_block_ = 0;
};

}  // namespace resizer
