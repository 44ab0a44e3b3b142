#include "fs_drivers/ext/inode.h"

#include <algorithm>

#include "file_access/windows/file_times.h"
#include "fs_drivers/ext/ext_driver.h"
#include "fs_drivers/ext/failure.h"
#include "fs_formats/ext/attribute_block.h"
#include "fs_formats/ext/extent_tree.h"

namespace extfs {

namespace inode = ext::inode;

namespace {

constexpr uint32_t kUncountedLinks = 1;  // of a directory that has too many

// What inodes inherit from the directory where they are made.
constexpr uint32_t kInheritedByFiles = 0xc4ff;
constexpr uint32_t kInheritedByDirectories = 0x1c4ff;
constexpr uint32_t kInheritedByOthers = 0xc0;

// The first number of a device's block map; 0 when the second one has it in the newer form.
constexpr fs_formats::Field<uint32_t> kOldDevice{inode::kBlockMap};
constexpr fs_formats::Field<uint32_t> kDevice{inode::kBlockMap + 4};

struct KindForms {
  object_kind kind;
  uint16_t type;  // in a mode; the index is that in a directory entry
};
constexpr KindForms kKinds[] = {
    {object_kind::other_drive, 0},
    {object_kind::file, inode::kRegularFile},
    {object_kind::folder, inode::kDirectory},
    {object_kind::character_device, inode::kCharacterDevice},
    {object_kind::block_device, inode::kBlockDevice},
    {object_kind::fifo, inode::kFifo},
    {object_kind::socket, inode::kSocket},
    {object_kind::file_symlink, inode::kSymbolicLink},
};

uint16_t UsualPermissions(object_kind kind) {
  return kind == object_kind::folder ? 0755 : kind == object_kind::file_symlink ? 0777 : 0644;
}

bool IsDevice(uint16_t type) {
  return type == inode::kCharacterDevice || type == inode::kBlockDevice;
}

// The block of the table that holds an inode, and where in it.
struct TablePlace {
  uint64_t block;
  uint32_t offset;
};
TablePlace PlaceOf(ExtfsDriver& driver, uint32_t index) {
  const ext::Geometry& geometry = driver.geometry();
  const uint32_t in_group = index % geometry.inodes_per_group;
  const uint64_t table =
      driver.descriptors().Get(index / geometry.inodes_per_group, ext::descriptor::kInodeTable);
  return {table + in_group / geometry.InodesPerBlock(),
          in_group % geometry.InodesPerBlock() * geometry.inode_size};
}

}  // namespace

object_kind KindOfEntryType(uint8_t type) {
  return kKinds[type < std::size(kKinds) ? type : 0].kind;
}

uint16_t ModeOfKind(object_kind kind) {
  const auto* const found = std::ranges::find(kKinds, kind, &KindForms::kind);
  if (found == std::end(kKinds) || found->type == 0) Fail(Here(), file_errors::kNotSupported);
  return found->type;
}

ExtfsInode::ExtfsInode(ExtfsDriver& driver, uint32_t index) : driver_(driver), index_(index) {
  RequireSound(index < driver.geometry().InodeCount() && !driver.IsFilteredOut(index), Here());
  const TablePlace place = PlaceOf(driver, index);
  const BlockRef block = driver.GetBlock(place.block);
  const auto record = block.bytes().subspan(place.offset, driver.geometry().inode_size);
  record_.assign(record.begin(), record.end());
  if (Get(inode::kLinkCount) == 0) Fail(Here(), file_errors::kOpenFailed);
  location_ = MakeLocationProcessor(*this);
}

ExtfsInode::ExtfsInode(ExtfsDriver& driver, uint32_t index, const NewInode& wanted)
    : driver_(driver), index_(index), record_(driver.geometry().inode_size) {
  const uint16_t type = ModeOfKind(wanted.kind);
  const uint16_t permissions = wanted.mode == NewInode::kUsualMode
                                   ? UsualPermissions(wanted.kind)
                                   : wanted.mode & ~inode::kTypeMask;
  Set(inode::kMode, static_cast<uint16_t>(type | permissions));
  const bool has_content = type == inode::kRegularFile || type == inode::kDirectory;
  const uint32_t inherited = type == inode::kRegularFile ? kInheritedByFiles
                             : type == inode::kDirectory ? kInheritedByDirectories
                                                         : kInheritedByOthers;
  const bool has_extents = has_content && driver.superblock().Has(ext::kExtents);
  Set(inode::kFlags, (wanted.parent_flags & inherited) | (has_extents ? inode::kHasExtents : 0));
  if (record_.size() > inode::kSmallestSize) Set(inode::kExtraSize, driver.GetNewInodeExtraSize());
  if (IsDevice(type)) {
    if (wanted.major < 256 && wanted.minor < 256) {
      Set(kOldDevice, wanted.major << 8 | wanted.minor);
    } else {
      Set(kDevice, (wanted.minor & 0xff) | wanted.major << 8 | wanted.minor >> 8 << 20);
    }
  }
  if (has_extents) ext::ExtentNode::Format(ChangeBlockMap(), 0);
  location_ = MakeLocationProcessor(*this);
}

std::span<uint8_t> ExtfsInode::ForChange() {
  driver_.RequireWritable();
  changed_ = true;
  return record_;
}

std::span<uint8_t> ExtfsInode::ChangeBlockMap() {
  return ForChange().subspan(inode::kBlockMap, inode::kBlockMapSize);
}

void ExtfsInode::WriteBack() {
  location_->Store();
  if (!changed_) return;
  const TablePlace place = PlaceOf(driver_, index_);
  const BlockRef block = driver_.GetBlock(place.block);
  driver_.PrepareBlockWrite(block);
  std::ranges::copy(record_, block.bytes().begin() + place.offset);
  block.MarkDirty();
  changed_ = false;
}

// --- Fields -------------------------------------------------------------------------------------

object_kind ExtfsInode::GetKind() const {
  const uint16_t type = GetType();
  const auto* const found = std::ranges::find(kKinds, type, &KindForms::type);
  RequireSound(type != 0 && found != std::end(kKinds), Here());
  return found->kind;
}

void ExtfsInode::SetMode(uint32_t mode) {
  Set(inode::kMode, static_cast<uint16_t>(GetType() | (mode & ~uint32_t{inode::kTypeMask})));
  Touch({ext::kChanged, ext::kAccessed});
}

void ExtfsInode::SetOwner(uint32_t user, uint32_t group) {
  Set(inode::kUid, user);
  Set(inode::kGid, group);
  Touch({ext::kChanged, ext::kAccessed});
}

uint32_t ExtfsInode::GetDeviceMajor() const {
  if (!IsDevice(GetType())) return 0;
  const uint32_t old = Get(kOldDevice);
  return old != 0 ? old >> 8 & 0xff : Get(kDevice) >> 8 & 0xfff;
}

uint32_t ExtfsInode::GetDeviceMinor() const {
  if (!IsDevice(GetType())) return 0;
  const uint32_t old = Get(kOldDevice);
  const uint32_t device = Get(kDevice);
  return old != 0 ? old & 0xff : (device & 0xff) | (device >> 12 & 0xfff00);
}

void ExtfsInode::SetTime(ext::TimeField field, int64_t milliseconds) {
  ext::SetTime(ForChange(), field, milliseconds);
}

FileTimes ExtfsInode::GetTimes() const {
  return {GetTime(ext::kModified), GetTime(ext::kCreated), GetTime(ext::kAccessed)};
}

void ExtfsInode::SetTimes(const FileTimes& times) {
  SetTime(ext::kModified, times.modified);
  SetTime(ext::kCreated, times.created);
  SetTime(ext::kAccessed, times.accessed);
}

void ExtfsInode::Touch(std::initializer_list<ext::TimeField> fields) {
  const int64_t now = CurrentTimeMilliseconds();
  for (const ext::TimeField& field : fields) SetTime(field, now);
}

// --- Names --------------------------------------------------------------------------------------

uint32_t ExtfsInode::GetLinkCount() const {
  const uint32_t links = Get(inode::kLinkCount);
  if (!IsDirectory() || links != kUncountedLinks) return links;
  RequireSound(driver_.superblock().Has(ext::kManySubdirectories), Here());
  return 0xffff;
}

void ExtfsInode::AddLink() {
  const uint32_t most = driver_.GetMaxLinkCount();
  const bool is_directory = IsDirectory();
  uint32_t links = Get(inode::kLinkCount);
  if (is_directory && links + 1 >= most && driver_.EnableFeature(ext::kManySubdirectories)) {
    links = kUncountedLinks;
  }
  if (links >= most) Fail(Here(), file_errors::kCreateFailed);
  if (links == 0) {
    Set(inode::kDeletionTime, 0u);
    Touch({ext::kModified, ext::kCreated, ext::kAccessed});
    links = is_directory ? 2 : 1;  // a directory has its name, and "."
  } else if (!is_directory || links != kUncountedLinks) {
    links += 1;
  }
  Set(inode::kLinkCount, static_cast<uint16_t>(links));
  Touch({ext::kChanged});
}

void ExtfsInode::DropLink() {
  const uint32_t links = GetLinkCount();
  RequireSound(links > 0, Here());
  if (links != 0xffff || !IsDirectory()) {
    const bool is_last = IsDirectory() && links == 2;
    Set(inode::kLinkCount, static_cast<uint16_t>(is_last ? 0 : links - 1));
  }
  Touch({ext::kChanged});
}

void ExtfsInode::RequireDeletable() const {
  const uint32_t links = GetLinkCount();
  if (IsDirectory() && links != 2 && links != 0xffff) Fail(Here(), file_errors::kDeleteFailed);
}

void ExtfsInode::Unlink() {
  if (!IsDirectory()) {
    DropLink();
    if (Get(inode::kLinkCount) > 0) return;
  }
  Discard();
}

// What stays in the inode table tells others that the inode was deleted.
void ExtfsInode::Discard() {
  const object_kind kind = GetKind();
  Set(inode::kLinkCount, uint16_t{0});
  FreeContent();
  Set(inode::kDeletionTime, static_cast<uint32_t>(CurrentTimeMilliseconds() / 1000));
  WriteBack();
  driver_.inode_allocator().Free(index_, kind);
  driver_.inodes().Forget(index_);
}

// --- Content ------------------------------------------------------------------------------------

uint64_t ExtfsInode::GetSize() const {
  return inode::kFileSize.Get(record_.data(), GetType() == inode::kRegularFile);
}

void ExtfsInode::SetSize(uint64_t size) {
  const uint16_t type = GetType();
  if (type == inode::kRegularFile) {
    constexpr uint64_t kLarge = uint64_t{1} << 31;
    RequireSound(size < kLarge || driver_.EnableFeature(ext::kLargeFiles), Here());
  } else {
    const uint64_t block_size = driver_.block_size();
    RequireSound((type == inode::kDirectory && size % block_size == 0 && size >> 32 == 0) ||
                     (type == inode::kSymbolicLink && size <= block_size),
                 Here());
  }
  inode::kFileSize.Set(ForChange().data(), size, type == inode::kRegularFile);
}

uint64_t ExtfsInode::SizeInBlocks(uint64_t bytes) const {
  return bytes / driver_.block_size() + (bytes % driver_.block_size() != 0);
}

void ExtfsInode::Resize(uint64_t size) {
  const uint64_t old_size = GetSize();
  if (size == old_size) return;
  const bool grows = size > old_size;
  if (grows) {
    if (SizeInBlocks(size) > location_->GetMaxBlocks()) Fail(Here(), file_errors::kSeekFailed);
    ClearBehindEnd(size);
  } else {
    // So that nothing of it comes back when the file grows again, whoever lets it.
    ZeroWithin(size, SizeInBlocks(size) * driver_.block_size());
  }
  SetSize(size);
  if (!grows) location_->FreeFrom(SizeInBlocks(size));
  Touch({ext::kModified, ext::kAccessed});
}

void ExtfsInode::ClearBehindEnd(uint64_t end) {
  const uint64_t block_size = driver_.block_size();
  const uint64_t size = GetSize();
  if (end <= size) return;
  const uint64_t next = SizeInBlocks(size);
  ZeroWithin(size, std::min(end, next * block_size));
  for (uint64_t logical = next; logical < SizeInBlocks(end);) {
    const BlockRun run = MapBlock(logical);
    const uint64_t count = std::min(run.count, SizeInBlocks(end) - logical);
    if (run.HasData()) driver_.ZeroBlocks(run.physical, count);
    logical += count;
  }
}

// Both places lie in one block.
void ExtfsInode::ZeroWithin(uint64_t from, uint64_t to) {
  if (from >= to) return;
  const uint64_t block_size = driver_.block_size();
  const BlockRun run = MapBlock(from / block_size);
  if (!run.HasData()) return;
  const BlockRef block = driver_.GetBlock(run.physical);
  driver_.PrepareBlockWrite(block);
  std::ranges::fill(block.bytes().subspan(from % block_size, to - from), 0);
  block.MarkDirty();
}

// It is stored in units of 512 bytes, or of blocks when that number would be too large.
uint64_t ExtfsInode::GetBlockCount() const {
  const bool has_huge_files = driver_.superblock().Has(ext::kHugeFiles);
  const bool is_huge = (Get(inode::kFlags) & inode::kHugeFile) != 0;
  RequireSound(has_huge_files || !is_huge, Here());
  uint64_t count = inode::kBlockCount.Get(record_.data(), has_huge_files);
  if (!is_huge) {
    const uint32_t units = driver_.block_size() / 512;
    RequireSound(count % units == 0, Here());
    count /= units;
  }
  RequireSound(count < driver_.geometry().block_count, Here());
  return count;
}

void ExtfsInode::ChangeBlockCount(int64_t difference) {
  const uint64_t count = GetBlockCount() + difference;
  RequireSound(count < driver_.geometry().block_count, Here());
  uint64_t stored = count * (driver_.block_size() / 512);
  const bool needs_high = stored >> 32 != 0;
  if (needs_high && !driver_.EnableFeature(ext::kHugeFiles)) {
    Fail(Here(), file_errors::kNotSupported);
  }
  const bool is_huge = stored >> 48 != 0;
  if (is_huge) stored = count;
  const uint32_t flags = Get(inode::kFlags);
  Set(inode::kFlags, is_huge ? flags | inode::kHugeFile : flags & ~inode::kHugeFile);
  inode::kBlockCount.Set(ForChange().data(), stored, driver_.superblock().Has(ext::kHugeFiles));
}

uint64_t ExtfsInode::GetAttributeBlock() const {
  return inode::kAttributeBlock.Get(record_.data(), driver_.superblock().Has(ext::k64Bit));
}

std::span<const uint8_t> ExtfsInode::GetExtraArea() const {
  if (record_.size() <= inode::kSmallestSize) return {};
  const size_t start = inode::kSmallestSize + Get(inode::kExtraSize);
  return std::span(record_).subspan(start <= record_.size() ? start : inode::kSmallestSize);
}

bool ExtfsInode::HasBlockMap() const {
  switch (GetType()) {
    case inode::kRegularFile:
    case inode::kDirectory:
      return true;
    case inode::kSymbolicLink:
      return GetBlockCount() > (GetAttributeBlock() != 0 ? 1 : 0);
    default:
      return false;
  }
}

BlockRun ExtfsInode::MapBlock(uint64_t logical) const {
  if (logical >= location_->GetMaxBlocks()) Fail(Here(), file_errors::kSeekFailed);
  return location_->MapBlock(logical);
}

void ExtfsInode::FreeContent() {
  if (HasBlockMap()) {
    location_->FreeFrom(0);
    SetSize(0);
  }
  FreeAttributeBlock();
}

// Inodes with the same attributes may share it.
void ExtfsInode::FreeAttributeBlock() {
  namespace attributes = ext::attribute_block;
  const uint64_t number = GetAttributeBlock();
  if (number == 0) return;
  const BlockRef block = driver_.GetBlock(number);
  RequireSound(attributes::IsValid(block.bytes()), Here());
  ChangeBlockCount(-1);
  inode::kAttributeBlock.Set(ForChange().data(), 0, driver_.superblock().Has(ext::k64Bit));
  const uint32_t users = attributes::kReferenceCount.Get(block.bytes().data());
  if (users > 1) {
    driver_.PrepareBlockWrite(block);
    attributes::kReferenceCount.Set(block.bytes().data(), users - 1);
    block.MarkDirty();
  } else {
    driver_.block_allocator().Free({number, 1});
  }
}

// --- Symbolic links -----------------------------------------------------------------------------

std::string ExtfsInode::GetLinkTarget() const {
  if (GetType() != inode::kSymbolicLink) return {};
  const uint64_t size = GetSize();
  const auto text = [&](std::span<const uint8_t> bytes) {
    // The last byte there is stays a zero.
    RequireSound(size > 0 && size <= bytes.size(), Here());
    const std::string target(reinterpret_cast<const char*>(bytes.data()),
                             std::min<uint64_t>(size, bytes.size() - 1));
    return target.substr(0, target.find('\0'));
  };
  if (!HasBlockMap())
    return text(std::span(record_).subspan(inode::kBlockMap, inode::kBlockMapSize));
  const BlockRun run = MapBlock(0);
  RequireSound(run.HasData(), Here());
  return text(driver_.GetBlock(run.physical).bytes());
}

// A short target lies in place of the block map.
void ExtfsInode::SetLinkTarget(const std::string& target) {
  RequireSound(GetType() == inode::kSymbolicLink && !target.empty(), Here());
  if (target.size() >= driver_.block_size()) Fail(Here(), file_errors::kCreateFailed);
  const bool is_short = target.size() < inode::kBlockMapSize;
  std::optional<BlockHolder> block;
  if (!is_short) {
    block.emplace(driver_, 1);
    std::ranges::copy(target, driver_.MakeBlock(block->first()).bytes().begin());
  }
  if (HasBlockMap()) location_->FreeFrom(0);
  Set(inode::kFlags, Get(inode::kFlags) & ~inode::kHasExtents);
  location_ = MakeLocationProcessor(*this);
  const std::span<uint8_t> map = ChangeBlockMap();
  std::ranges::fill(map, 0);
  if (is_short) {
    std::ranges::copy(target, map.begin());
  } else {
    location_->MapWritten(0, block->first(), 1);
    block->Release(1);
  }
  SetSize(target.size());
  Touch({ext::kModified, ext::kAccessed});
}

}  // namespace extfs
