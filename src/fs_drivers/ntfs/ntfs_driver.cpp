/*
 * Mounts an NTFS volume and keeps what its files share: the geometry, the tables read at the
 * start, the objects in use and the map of used clusters. The constructor checks the boot sector,
 * opens the MFT and then reads the system files. Files are reached by references, whose sequence
 * numbers tell whether a record still belongs to the same file. PrepareChange() starts each change
 * and has the log reset before the first. Clusters that a change frees wait in given_up_ until the
 * outermost CompleteChange() returns them to the map, while AfterChange() drops those of a change
 * that was undone.
 */
#include "fs_drivers/ntfs/ntfs_driver.h"

#include <algorithm>
#include <cstring>
#include <limits>
#include <utility>

#include "fs_drivers/failure.h"
#include "fs_drivers/ntfs/allocation_bitmap.h"
#include "fs_drivers/ntfs/base_file_record.h"
#include "fs_drivers/ntfs/encryption.h"
#include "fs_drivers/ntfs/log_file.h"
#include "fs_drivers/ntfs/mft.h"
#include "fs_drivers/ntfs/ntfs_directory.h"
#include "fs_drivers/ntfs/ntfs_file.h"
#include "fs_drivers/ntfs/secure_file.h"
#include "fs_drivers/ntfs/volume_indexes.h"
#include "fs_formats/ntfs/attribute_values.h"
#include "fs_formats/ntfs/upcase.h"

namespace ntfs {

namespace {

// In bytes. A table for all 65536 UTF-16 units takes 131072 of them and fits well.
constexpr uint64_t kLargestTable = 1 << 20;

}  // namespace

// The filter's bit count is cut to the bytes that are there: 20 bits claimed with 2 bytes become
// 16, so IsRecordFiltered() does not read past the end. filter_ must stay declared before
// filter_count_, which is computed from it.
NTFSDriver::NTFSDriver(const DriverVolume& volume)
    : FileSystemDriverWindows(volume),
      volume_id_(16),
      filter_(volume.filter.bytes.begin(), volume.filter.bytes.end()),
      filter_count_(std::min<uint64_t>(volume.filter.bit_count, 8 * filter_.size())),
      certificates_(&CertificateStore::System()) {
  // The sector must be there in full before first() takes it.
  RequireSound(SectorSize() >= 512 && volume.boot_sector.size() >= SectorSize(), Here());
  const auto boot = ParseBootSector(volume.boot_sector.first(SectorSize()));
  if (!boot || boot->ClusterSectors() > SectorCount() ||
      boot->ClusterCount() > std::numeric_limits<uint32_t>::max()) {
    Fail(Here(), file_errors::kFileCorrupted);
  }
  geometry_ = *boot;
  SetUnits(geometry_.cluster_size);
  // The records of all other system files are found through the MFT, so it is opened before any of
  // them.
  mft_ = std::make_unique<Mft>(*this);
  mft_->Open();
  ReadAttributeDefinitions();
  ReadUpcaseTable();
  ReadVersion();
  // Kept as a member because clusters_ goes on working with a stream that belongs to this file.
  bitmap_file_ = OpenRecord(system_record::kBitmap);
  clusters_ = std::make_unique<AllocationBitmap>(*this, bitmap_file_->Require(AttributeType::kData),
                                                 geometry_.ClusterCount());
}

NTFSDriver::~NTFSDriver() {
  // Called here, while the driver's own members and overrides still exist. In the base class's
  // destructor they would be gone.
  Close();
  try {
    FlushCache();  // what closing the last folders has changed
  } catch (...) {
  }
}

void NTFSDriver::ReadVersion() {
  const auto file = OpenRecord(system_record::kVolume);
  uint8_t information[volume_information::kSize];
  Stream& stored = file->Require(AttributeType::kVolumeInformation);
  if (stored.Read(information, 0, sizeof(information)) < sizeof(information)) {
    Fail(Here(), file_errors::kReadFailed);
  }
  // Version 3.1 becomes 0x301 and 1.2 becomes 0x102, so IsVersion3() can compare with 0x300. It
  // must not be asked before this line.
  version_ = volume_information::kMajorVersion.Get(information) << 8 |
             volume_information::kMinorVersion.Get(information);
  Stream* id = IsVersion3() ? file->Open(AttributeType::kObjectId) : nullptr;
  // Without an identifier of full length, volume_id_ keeps its 16 zeros.
  if (id && id->GetSize() >= volume_id_.size()) id->Read(volume_id_.data(), 0, volume_id_.size());
}

void NTFSDriver::ReadAttributeDefinitions() {
  using namespace attribute_definition;
  constexpr uint32_t kResident = 0x40;
  const auto file = OpenRecord(system_record::kAttributeDefinitions);
  const std::vector<uint8_t> table = file->Require(AttributeType::kData).ReadAll(kLargestTable);
  // Whole entries only, so that reading the last one stays within the table.
  RequireSound(table.size() % kSize == 0, Here());
  for (size_t offset = 0; offset < table.size(); offset += kSize) {
    const uint8_t* entry = table.data() + offset;
    const AttributeType type{kType.Get(entry)};
    AttributeDefinition definition{(kFlags.Get(entry) & kResident) != 0, kSmallestSize.Get(entry),
                                   kLargestSize.Get(entry)};
    // A bitmap without a smallest size gets 8, and the largest is raised to match if need be: 0
    // and 0 become 8 and 8.
    if (type == AttributeType::kBitmap && definition.smallest_size == 0) {
      definition.smallest_size = 8;
      definition.largest_size = std::max<uint64_t>(definition.largest_size, 8);
    }
    // If a type comes twice, its first definition stays. The end marker gets an entry as well, and
    // what follows it is not read.
    definitions_.emplace(type, definition);
    if (type == AttributeType::kEnd) break;
  }
}

void NTFSDriver::ReadUpcaseTable() {
  const auto file = OpenRecord(system_record::kUpcase);
  const std::vector<uint8_t> table = file->Require(AttributeType::kData).ReadAll(kLargestTable);
  upcase_.resize(table.size() / 2);
  std::memcpy(upcase_.data(), table.data(), 2 * upcase_.size());
  RequireSound(IsSoundUpcaseTable(upcase_), Here());
}

const AttributeDefinition& NTFSDriver::DefinitionOf(AttributeType type) const {
  const auto definition = definitions_.find(type);
  if (definition == definitions_.end()) {
    Fail(Here(), file_errors::kNotSupported);
  }
  return definition->second;
}

// --- The volume ---------------------------------------------------------------------------------

i_dir::space NTFSDriver::GetSpaceInfo() {
  const uint64_t free = clusters_->CountFree() * ClusterSize();
  return {geometry_.total_sectors * SectorSize(), free, free};
}

std::u16string NTFSDriver::GetVolumeLabel() {
  const auto file = OpenRecord(system_record::kVolume);
  Stream* stored = file->Open(AttributeType::kVolumeName);
  if (!stored) return {};
  std::u16string label(stored->GetSize() / 2, u'\0');
  // Cut to what was really read, so that a short read leaves no null characters at the end.
  label.resize(stored->Read(label.data(), 0, 2 * label.size()) / 2);
  return label;
}

uint64_t NTFSDriver::GetRootId() { return OpenRecord(system_record::kRoot)->reference(); }

int32_t NTFSDriver::CompareNames(const the_identifier& a, const the_identifier& b) {
  const auto order = ntfs::CompareNames(a.name(), b.name(), upcase_);
  // Makes -1, 0 or 1 of the order: for "less" it is 0 - 1.
  return (order > 0) - (order < 0);
}

void NTFSDriver::NormalizeName(std::u16string& name) {
  for (char16_t& unit : name) {
    // Units beyond the end of the table stay as they are.
    if (unit < upcase_.size()) unit = upcase_[unit];
  }
}

void NTFSDriver::Control(control_request& request) {
  if (auto* hiding = request.As<HideSystemFilesRequest>()) {
    // One request serves both ways: with `set` it changes the setting, without it the present one
    // is put into `hide`.
    hiding->set ? void(hides_system_files_ = hiding->hide)
                : void(hiding->hide = hides_system_files_);
  } else {
    FileSystemDriver::Control(request);
  }
}

bool NTFSDriver::IsRecordFiltered(uint64_t record) const {
  if (filter_count_ == 0) return false;
  // Once there is a filter, a record must have its bit set to be seen. With 16 bits, record 20 is
  // filtered because it lies beyond them.
  return record >= filter_count_ || !TestBit(filter_.data(), record);
}

bool NTFSDriver::IsHidden(uint64_t record, uint64_t parent) const {
  return IsRecordFiltered(record) || (hides_system_files_ && IsSystemFile(record, parent));
}

// --- Objects ------------------------------------------------------------------------------------

std::shared_ptr<BaseFileRecord> NTFSDriver::OpenRecord(uint64_t number) {
  return records_.Get(number, [&] { return std::make_shared<BaseFileRecord>(*this, number); });
}

void NTFSDriver::Register(const std::shared_ptr<BaseFileRecord>& record) {
  records_.Add(record->number(), record);
}

std::shared_ptr<BaseFileRecord> NTFSDriver::GetFileRecord(uint64_t reference) {
  std::shared_ptr<BaseFileRecord> record = OpenRecord(RecordNumber(reference));
  // A record that has since been given to another file has a different sequence number, so an
  // outdated reference fails here.
  RequireSound(record->reference() == reference, Here());
  return record;
}

bool NTFSDriver::IsGone(uint64_t reference) {
  const uint64_t number = RecordNumber(reference);
  // Read straight from the MFT, without making an object for a record that may be free.
  std::vector<uint8_t> bytes = mft().Read(number);
  const FileRecord record(bytes);
  return !record.in_use() || MakeReference(number, record.sequence()) != reference;
}

std::shared_ptr<NTFSFile> NTFSDriver::OpenFile(uint64_t reference) {
  std::shared_ptr<BaseFileRecord> record = GetFileRecord(reference);
  return files_.Get(record->number(), [&] { return std::make_shared<NTFSFile>(*this, record); });
}

std::shared_ptr<FileSystemDriver::DirectoryObject> NTFSDriver::OpenObject(uint64_t id) {
  // Id 0 stands for the root. All other ids of system records are refused, whatever their sequence
  // number.
  if (id != 0 && RecordNumber(id) < system_record::kFirstUserFile) {
    Fail(Here(), file_errors::kNotFound);
  }
  return std::make_shared<NTFSDirectory>(
      *this, id, id == 0 ? OpenRecord(system_record::kRoot) : GetFileRecord(id));
}

SecureFile* NTFSDriver::GetSecureFile() {
  if (!secure_file_ && IsVersion3()) secure_file_ = std::make_unique<SecureFile>(*this);
  return secure_file_.get();
}

ObjectIdIndex* NTFSDriver::GetObjectIds() {
  if (!object_ids_ && IsVersion3()) object_ids_ = std::make_unique<ObjectIdIndex>(*this);
  return object_ids_.get();
}

ReparseIndex* NTFSDriver::GetReparsePoints() {
  if (!reparse_points_ && IsVersion3()) reparse_points_ = std::make_unique<ReparseIndex>(*this);
  return reparse_points_.get();
}

// --- Clusters -----------------------------------------------------------------------------------

void NTFSDriver::ReadCluster(uint64_t lcn, uint32_t offset, std::span<uint8_t> bytes) {
  // Blocks are whole clusters, so `offset` and the bytes together must not go beyond one.
  const BlockRef block = GetBlock(lcn * geometry_.cluster_size, geometry_.cluster_size);
  std::ranges::copy(block.bytes().subspan(offset, bytes.size()), bytes.begin());
}

void NTFSDriver::WriteCluster(uint64_t lcn, uint32_t offset, std::span<const uint8_t> bytes,
                              bool keep_rest, bool is_allocation_map) {
  const BlockRef block = GetBlock(lcn * geometry_.cluster_size, geometry_.cluster_size,
                                  keep_rest ? Fill::kRead : Fill::kNone);
  block.MarkAsAllocationMap(is_allocation_map);
  PrepareBlockWrite(block);
  // The block was not read in this case, so whatever its memory held would reach the disk. With
  // clusters of 4096 bytes, 1024 written at offset 0 are followed by 3072 zeros.
  if (!keep_rest) std::ranges::fill(block.bytes(), 0);
  std::ranges::copy(bytes, block.bytes().begin() + offset);
  block.MarkDirty();
}

std::vector<BitRun> NTFSDriver::AllocateClusters(uint64_t count, uint64_t unit) {
  const std::vector<BitRun> runs = clusters_->Allocate(count, unit);
  for (const BitRun& run : runs) {
    // An earlier change may have passed these clusters to ReleaseSectors(). That must be over
    // before new contents go there.
    WaitForReleased(run.from * geometry_.cluster_size, run.length() * geometry_.cluster_size);
  }
  return runs;
}

void NTFSDriver::FreeClusters(const RunList& runs) {
  for (const Run& run : runs.runs()) {
    // Holes have no clusters to give back. The others are only noted, and stay allocated in the
    // map for now.
    if (!run.is_hole()) given_up_.push_back({run.lcn, run.lcn + run.length});
  }
}

void NTFSDriver::ReturnClusters(const RunList& runs) {
  // The runs must have no holes, as none are left out here.
  for (const Run& run : runs.runs()) clusters_->Free({run.lcn, run.lcn + run.length});
}

void NTFSDriver::PrepareChange() {
  PrepareToWrite();
  // Remembers where this change's own runs begin. If the outer change has given up 2 runs, a
  // nested one notes 2. Should it add a third and fail, AfterChange() cuts the list back to 2.
  given_up_before_.push_back(given_up_.size());
  LeaveFirstStep();  // to the contents of files
}

void NTFSDriver::CompleteChange() {
  // This change's own mark is still in the list, so more than one means that it is nested. Its
  // runs then wait for the outermost change, which may yet be undone.
  if (given_up_before_.size() > 1) return;
  for (const BitRun& run : std::exchange(given_up_, {})) {
    clusters_->Free(run);
    ReleaseSectors(run.from * geometry_.cluster_size, run.length() * geometry_.cluster_size);
  }
}

void NTFSDriver::AfterChange(bool kept) noexcept {
  // min() keeps resize() from ever growing the list, which could throw in a method that must not.
  if (!kept) given_up_.resize(std::min(given_up_.size(), given_up_before_.back()));
  given_up_before_.pop_back();
}

void NTFSDriver::PrepareToWrite() {
  if (log_state_ != LogState::kNotReset) return;
  // Should a step below begin a change, it comes back to this method. This state lets it pass
  // instead of starting the reset again.
  log_state_ = LogState::kBeingReset;
  try {
    const auto file = OpenRecord(system_record::kLogFile);
    // It must be on the device before anything else is: an old log would undo the rest.
    if (ResetLogFile(file->Require(AttributeType::kData))) FlushCache();
    mft_->RenewMirror();
  } catch (...) {
    // The next change then tries again, and the present one fails before it has altered anything.
    log_state_ = LogState::kNotReset;
    throw;
  }
  log_state_ = LogState::kReset;
}

}  // namespace ntfs
