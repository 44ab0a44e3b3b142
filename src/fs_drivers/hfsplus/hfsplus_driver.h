// Reads and writes HFS+ and HFSX volumes.
//
// A volume that others left in the middle of changes, that is locked, or shows only some of its
// objects is read-only. A journal is replayed before the first change, and keeps the volume sound
// after it. Without one the trees are sound at any time, unless the volume is full to its last
// blocks, and the bitmap of used blocks is renewed from them when a driver did not come to its end.
#pragma once

#include <map>
#include <memory>
#include <string>
#include <string_view>

#include "fs_drivers/driver_objects.h"
#include "fs_drivers/hfsplus/journal.h"
#include "fs_drivers/hfsplus/metadata.h"

namespace hfsplus {

class HFSPlusFileObject;

class HFSPlusDriver final : public FileSystemDriverPosix {
 public:
  explicit HFSPlusDriver(const DriverVolume& volume);
  ~HFSPlusDriver() override;

  i_dir::space GetSpaceInfo() override;
  std::u16string GetVolumeLabel() override;
  std::string_view GetName() const override { return "HFS+"; }
  uint64_t GetRootId() override { return kRootFolderId; }
  bool CanBackup() const override { return true; }
  void Flush() override;
  // After a successful request to dismount the volume counts as closed, until the next change.
  void Control(control_request& request) override;

  // --- For its objects ---

  HFSPlusMetadata& metadata() { return *metadata_; }
  CatalogFile& catalog() { return metadata_->catalog(); }

  // The one object of a file, whatever name it was opened by.
  std::shared_ptr<HFSPlusFileObject> OpenFile(const CatalogEntry& entry);
  // Null when nobody has the file open.
  std::shared_ptr<HFSPlusFileObject> FindOpenFile(uint32_t id) { return open_files_.Find(id); }

 private:
  std::shared_ptr<DirectoryObject> OpenObject(uint64_t id) override;
  void Commit() override;

  VolumeHeader ReadHeader(uint64_t position);
  void WriteHeader(uint64_t position, const VolumeHeader& header);
  uint64_t CopyPosition() const;
  bool HasUsableCopy();
  void MarkMounted();
  void MarkUnmounted();

  bool read_only_;
  bool marked_ = false;  // as mounted
  std::optional<HFSPlusMetadata> metadata_;
  UsedObjects<HFSPlusFileObject> open_files_;
};

}  // namespace hfsplus
