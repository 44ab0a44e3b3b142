// The driver of NTFS volumes: their geometry, and the objects that all files share.
//
// Whatever changes the volume's own structures does so within Change(), which undoes a change whose
// steps do not all succeed. Nothing is changed in memory only: blocks hold it, or it is on disk.
//
// What a killed host may leave, and who passes by it or takes it away:
//
// - Double entries: an index entry that was on its way from one node to another is in both.
//   Index::ReadBelow() and IndexCursor::Next() show it once; a change that meets it leaves one.
// - Lost index records, in use though no node leads there. Other systems list the names in them,
//   too. Index::FreeLostRecords() looks for them before a folder's first change.
// - Stale entries of a folder: others have deleted a file, or one of its names, through one of two
//   such entries. NTFSDirectory::RemoveName() takes them away.
// - Names without an entry in their folder: FolderIndex::Remove() and NTFSFileObject::Update() pass
//   by. More links than names: BaseFileRecord::RemoveFileName() counts anew.
// - Folders with two names: IsLeftOver() hides one, FinishMove() takes it away.
// - Attributes in two records of a file, whose list tells which one counts.
//   BaseFileRecord::DropUnlisted() drops the other.
// - Clusters behind a file's size. Stream::ResizeClusters() uses or frees them.
// - Reparse points and identifiers that the volume's tables lack. volume_indexes.cpp does not mind.
// - Of the first records, those that the MFT was about to get: Mft::AllocateForItself() takes them.
//   Copies that differ from them: Mft::RenewMirror().
// - Half an index record, where it lies in two pages of the disk. Its folder then opens only after
//   a repair. AllocationBitmap::Allocate() avoids such places while there is room; others do not.
// - Clusters, records and whole files to which nothing leads. They stay until another system checks
//   the volume.
#pragma once

#include <map>
#include <memory>
#include <optional>
#include <set>
#include <span>
#include <vector>

#include "fs_drivers/driver_objects.h"
#include "fs_drivers/file_system_driver.h"
#include "fs_formats/bitmap.h"
#include "fs_formats/ntfs/attribute.h"
#include "fs_formats/ntfs/boot_sector.h"
#include "fs_formats/ntfs/file_reference.h"
#include "fs_formats/ntfs/run_list.h"

namespace ntfs {

class AllocationBitmap;
class BaseFileRecord;
class CertificateStore;
class Mft;
class NTFSFile;
class ObjectIdIndex;
class ReparseIndex;
class SecureFile;

// What a volume allows an attribute of some type to be.
struct AttributeDefinition {
  bool must_be_resident = false;
  uint64_t smallest_size = 0;
  uint64_t largest_size = 0;
};

// Asks for and sets whether the system's own files are hidden from who opens files by name. They
// are never listed.
struct HideSystemFilesRequest : ControlRequest<ControlCode("SYPR")> {
  bool set = false;
  bool hide = true;
};

class NTFSDriver final : public FileSystemDriverWindows {
 public:
  explicit NTFSDriver(const DriverVolume& volume);
  ~NTFSDriver() override;

  i_dir::space GetSpaceInfo() override;
  std::u16string GetVolumeLabel() override;
  std::string_view GetName() const override { return "NTFS"; }
  uint64_t GetRootId() override;
  int32_t CompareNames(const the_identifier& a, const the_identifier& b) override;
  void NormalizeName(std::u16string& name) override;
  void Control(control_request& request) override;
  bool CanBackup() const override { return true; }
  bool CanRestore() const override { return true; }

  const BootSector& geometry() const { return geometry_; }
  uint32_t ClusterSize() const { return geometry_.ClusterBytes(); }
  bool IsVersion3() const { return version_ >= 0x300; }
  std::span<const char16_t> upcase() const { return upcase_; }
  std::span<const uint8_t> volume_id() const { return volume_id_; }  // 16 bytes
  // Throws "not supported" for a type that the volume does not know.
  const AttributeDefinition& DefinitionOf(AttributeType type) const;

  Mft& mft() { return *mft_; }
  // Made on first use. Each is null on a volume that has no such file.
  SecureFile* GetSecureFile();
  ObjectIdIndex* GetObjectIds();
  ReparseIndex* GetReparsePoints();

  // Opens the keys of encrypted files; at first the system's.
  CertificateStore& certificates() { return *certificates_; }
  void UseCertificates(CertificateStore& store) { certificates_ = &store; }

  // The one object of a file, by the number of its first record or by its reference, which must be
  // up to date.
  std::shared_ptr<BaseFileRecord> OpenRecord(uint64_t number);
  std::shared_ptr<BaseFileRecord> GetFileRecord(uint64_t reference);
  // Whether the record is free, or another file's, since this one was deleted.
  bool IsGone(uint64_t reference);
  void Register(const std::shared_ptr<BaseFileRecord>& record);

  // The object of a file for its users, shared by all of them.
  std::shared_ptr<NTFSFile> OpenFile(uint64_t reference);

  // Whether nobody may see this record, or open it by a name in this folder. Numbers without their
  // sequence numbers.
  bool IsRecordFiltered(uint64_t record) const;
  bool IsHidden(uint64_t record, uint64_t parent) const;
  static bool IsSystemFile(uint64_t record, uint64_t parent) {
    return record < system_record::kFirstUserFile ||
           (parent < system_record::kFirstUserFile && parent != system_record::kRoot);
  }

  // Clusters. What is written within a change can be undone, but for what WriteSectors writes.
  void ReadCluster(uint64_t lcn, uint32_t offset, std::span<uint8_t> bytes);
  // The rest of a cluster whose old contents do not matter becomes zeros.
  void WriteCluster(uint64_t lcn, uint32_t offset, std::span<const uint8_t> bytes,
                    bool keep_rest = true, bool is_allocation_map = false);
  // In as few runs as the volume offers. Fewer than asked only when it is full. Each `unit`
  // clusters stay together: a structure in them then reaches the device as one. `count` is a
  // multiple of it.
  std::vector<BitRun> AllocateClusters(uint64_t count, uint64_t unit = 1);
  // They can be allocated again when the outermost change is done: until then the device may still
  // lead there.
  void FreeClusters(const RunList& runs);
  // At once: nothing has led there since they were allocated.
  void ReturnClusters(const RunList& runs);

  // Makes the log forget what it would repair, before the first change.
  void PrepareToWrite();

  // Moves with every change of an index, so that positions in one know when to look again.
  uint64_t index_changes() const { return index_changes_ + undone(); }
  void NoteIndexChange() { ++index_changes_; }
  // Answers whether it is the first one since the volume was mounted.
  bool NoteChangeOfFolder(uint64_t number) { return changed_folders_.insert(number).second; }
  // The next one counts as the first again.
  void ForgetChangeOfFolder(uint64_t number) { changed_folders_.erase(number); }

 private:
  void PrepareChange() override;
  void CompleteChange() override;
  void AfterChange(bool kept) noexcept override;

  std::shared_ptr<DirectoryObject> OpenObject(uint64_t id) override;

  void ReadVersion();
  void ReadAttributeDefinitions();
  void ReadUpcaseTable();

  BootSector geometry_;
  uint64_t index_changes_ = 0;
  std::set<uint64_t> changed_folders_;
  std::vector<BitRun> given_up_;         // clusters, by the present change
  std::vector<size_t> given_up_before_;  // how many runs, for each nested change
  enum class LogState { kNotReset, kBeingReset, kReset } log_state_ = LogState::kNotReset;
  bool hides_system_files_ = true;
  uint16_t version_ = 0;
  std::vector<uint8_t> volume_id_;
  std::vector<uint8_t> filter_;
  uint64_t filter_count_ = 0;
  std::map<AttributeType, AttributeDefinition> definitions_;
  std::vector<char16_t> upcase_;

  CertificateStore* certificates_;

  UsedObjects<BaseFileRecord> records_;
  UsedObjects<NTFSFile> files_;
  std::unique_ptr<Mft> mft_;
  std::shared_ptr<BaseFileRecord> bitmap_file_;
  std::unique_ptr<AllocationBitmap> clusters_;
  std::unique_ptr<SecureFile> secure_file_;
  std::unique_ptr<ObjectIdIndex> object_ids_;
  std::unique_ptr<ReparseIndex> reparse_points_;
};

}  // namespace ntfs
