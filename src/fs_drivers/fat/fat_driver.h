// Reads and writes FAT12, FAT16 and FAT32 volumes.
//
// Directories and files are clusters that the allocation table chains. A directory's id is its
// first cluster, 0 for the root. What changes in the table reaches every copy of it that the volume
// keeps equal.
#pragma once

#include <memory>
#include <optional>
#include <set>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "fs_drivers/driver_objects.h"
#include "fs_drivers/fat/allocation_table.h"

class FATDriver final : public FileSystemDriverWindows {
 public:
  explicit FATDriver(const DriverVolume& volume);
  ~FATDriver() override;

  i_dir::space GetSpaceInfo() override;
  std::u16string GetVolumeLabel() override;
  std::string_view GetName() const override;  // "FAT16" for FAT12, too
  uint64_t GetRootId() override { return 0; }
  int32_t CompareNames(const the_identifier& a, const the_identifier& b) override;
  void NormalizeName(std::u16string& name) override;
  void Flush() override;
  void Control(control_request& request) override;

  class FATDirectory;
  class FATIterator;
  class FATFile;

  // --- For directories and files ---

  bool IsFat32() const { return layout_.kind == FileSystemKind::kFat32; }
  const fat::Layout& layout() const { return layout_; }
  FATHandler& table() { return table_; }

  uint32_t ClusterBytes() const { return layout_.cluster_size * layout_.sector_size; }
  uint64_t SectorOf(uint32_t cluster) const {
    return layout_.DataStart() + uint64_t{cluster - 2} * layout_.cluster_size;
  }
  BlockRef GetEmptyCluster(uint32_t cluster);  // all zeros, to be written

  // The chain of a directory, as far as it leads, and why that may not be to its end.
  struct DirectoryChain {
    std::vector<uint32_t> clusters;
    Common::Error damage;
  };
  DirectoryChain GetDirectoryChain(uint32_t first);

  // Within a directory entry.
  void SetFirstCluster(uint8_t* entry, uint32_t cluster) const;

  // A free cluster, which stays so; nothing when the volume is full.
  std::optional<uint32_t> FindFreeCluster();
  // Makes it the end of a chain.
  void TakeCluster(uint32_t cluster);
  // To be called when nothing leads there any more, and that is to be on the device before.
  void FreeChain(uint32_t first);

  // Free clusters that follow each other. Throws "disk full" when there are not so many together.
  ClusterRun FindFreeSpace(uint32_t count);
  // Takes free clusters and chains them; the last one leads to `next`.
  void AllocateRun(const ClusterRun& run, uint32_t next);

  // Blocks may be stored in any order, and a directory has many: a name that has left it in one is
  // gone on the device before it comes back in another.
  void NameLeaves(uint32_t directory, std::u16string name);
  void NameComes(uint32_t directory, const std::u16string& name);

  // Whether the volume shows the object that starts at a cluster.
  bool IsShown(uint32_t first_cluster) const;

 private:
  std::shared_ptr<DirectoryObject> OpenObject(uint64_t id) override;
  void Commit() override;
  void PrepareChange() override { LeaveFirstStep(); }  // to the contents of files
  void StoreBlocks(uint64_t first, std::span<const uint8_t> bytes) override;

  void ForgetUndone();
  uint32_t GetFreeClusters();
  void FreeCountChanged(int32_t change);
  void ReadInfoSector(uint16_t sector);
  void StoreFreeCount();

  const fat::Layout layout_;
  FATHandler table_;
  const std::vector<uint8_t> shown_;  // the object filter
  const uint64_t shown_count_;

  bool moves_read_ = true;  // all that a killed host may have left unfinished

  ClusterRun free_run_;                    // where the next clusters come from
  std::optional<uint32_t> free_clusters_;  // when it is known
  uint64_t undone_ = 0;                    // changes of the volume, when both were found out

  std::set<std::pair<uint32_t, std::u16string>> left_names_;  // since the last flush

  uint16_t info_sector_ = 0;       // of FAT32, keeps the count of free clusters; 0: none
  bool free_count_stored_ = true;  // in there, as far as this driver changed it
};
