/*
 * Reads and changes inodes right in the cached blocks of the inode table, so a field set here is
 * at once a change of the volume. Each constructor first finds the record by its index; then the
 * one for lookups refuses an inode without links, and the one for new inodes wipes the record and
 * fills in mode and flags. Writes go through ForChange(), which prepares the block before a byte
 * changes. A new inode has no links until AddLink() gives it the first, and Unlink() ends in
 * Discard(), which gives up content, index and cache entry in this order.
 */
#include "fs_drivers/ext/inode.h"

#include <algorithm>

#include "fs_drivers/ext/ext_driver.h"
#include "fs_drivers/failure.h"
#include "fs_formats/ext/extent_tree.h"
#include "kernel/times.h"

namespace extfs {

namespace inode = ext::inode;

namespace {

constexpr uint32_t kUncountedLinks = 1;  // of a directory that has too many

// What inodes inherit from the directory where they are made.
constexpr uint32_t kInheritedByFiles = 0xc4ff;
constexpr uint32_t kInheritedByDirectories = 0x1c4ff;
constexpr uint32_t kInheritedByOthers = 0xc0;

struct KindForms {
  object_kind kind;
  uint16_t type;  // in a mode; the index is that in a directory entry
};
// The place in this table is the type in a directory entry: 1 is a file, 2 a folder. The first
// line stands for no kind of inode, and its type 0 is what ModeOfKind() and GetKind() refuse.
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

}  // namespace

// The block of the table that holds an inode, and where in it.
struct ExtfsInode::TablePlace {
  uint64_t block;
  uint32_t offset;
};

// The index counts from 0 over all groups. With 8192 inodes to a group and 16 of 256 bytes to a
// block, index 8210 is place 18 in group 1, thus in the second block of that group's table, at
// byte 2 * 256 = 512.
ExtfsInode::TablePlace ExtfsInode::PlaceOf(ExtfsDriver& driver, uint32_t index) {
  const ext::Geometry& geometry = driver.geometry();
  RequireSound(index < geometry.InodeCount(), Here());
  const uint32_t group = index / geometry.inodes_per_group;
  const uint32_t in_group = index % geometry.inodes_per_group;
  RequireSound(!driver.HasStrayInodes(group), Here());
  const uint64_t table = driver.descriptors().Get(group, ext::descriptor::kInodeTable);
  return {table + in_group / geometry.InodesPerBlock(),
          in_group % geometry.InodesPerBlock() * geometry.inode_size};
}

// A type beyond the table, such as 9, counts as the first line: an unknown type is no failure
// here.
object_kind KindOfEntryType(uint8_t type) {
  return kKinds[type < std::size(kKinds) ? type : 0].kind;
}

uint16_t ModeOfKind(object_kind kind) {
  const auto* const found = std::ranges::find(kKinds, kind, &KindForms::kind);
  if (found == std::end(kKinds) || found->type == 0) Fail(Here(), file_errors::kNotSupported);
  return found->type;
}

// Checks nothing of the record, since IsInUse(), Clear() and new inodes need it whatever it holds.
// The record is a view into the block, so the block must be held as long, and be declared before
// it.
ExtfsInode::ExtfsInode(ExtfsDriver& driver, uint32_t index, TablePlace place)
    : driver_(driver),
      index_(index),
      block_(driver.GetBlock(place.block)),
      record_(block_.bytes().subspan(place.offset, driver.geometry().inode_size)),
      undone_(driver.undone()) {}

ExtfsInode::ExtfsInode(ExtfsDriver& driver, uint32_t index)
    : ExtfsInode(driver, index, PlaceOf(driver, index)) {
  RequireSound(!driver.IsFilteredOut(index), Here());
  // A deleted inode keeps its record, with a link count of 0. A new one has that too until
  // AddLink().
  if (Get(inode::kLinkCount) == 0) Fail(Here(), file_errors::kOpenFailed);
}

ExtfsInode::ExtfsInode(ExtfsDriver& driver, uint32_t index, const NewInode& wanted)
    : ExtfsInode(driver, index, PlaceOf(driver, index)) {
  // What an earlier inode left must go first: whatever is not set below has to be 0, the link
  // count included.
  std::ranges::fill(ForChange(), 0);
  const uint16_t type = ModeOfKind(wanted.kind);
  // The kind alone decides the type; type bits in the wanted mode are dropped.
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
  // A record of the smallest size ends before this field, and setting it would write into the next
  // inode.
  if (record_.size() > inode::kSmallestSize) Set(inode::kExtraSize, driver.GetNewInodeExtraSize());
  if (inode::IsDevice(type)) wanted.device.Store(ForChange().data());
  // The flag says that the block map holds a tree, and a map of zeros is none, so the root is
  // written along with it.
  if (has_extents) ext::ExtentNode::Format(ChangeBlockMap(), 0);
}

// Takes the constructor without checks, since the public one throws for just those inodes that
// this has to tell apart.
bool ExtfsInode::IsInUse(ExtfsDriver& driver, uint32_t index) {
  return ExtfsInode(driver, index, PlaceOf(driver, index)).Get(inode::kLinkCount) != 0;
}

void ExtfsInode::Clear(ExtfsDriver& driver, uint32_t index) {
  std::ranges::fill(ExtfsInode(driver, index, PlaceOf(driver, index)).ForChange(), 0);
}

// Throws before anything is touched when the volume cannot be written. The block is prepared while
// it still has its old bytes.
std::span<uint8_t> ExtfsInode::ForChange() {
  driver_.RequireWritable();
  driver_.PrepareBlockWrite(block_);
  block_.MarkDirty();
  return record_;
}

std::span<uint8_t> ExtfsInode::ChangeBlockMap() {
  return ForChange().subspan(inode::kBlockMap, inode::kBlockMapSize);
}

// --- Fields -------------------------------------------------------------------------------------

object_kind ExtfsInode::GetKind() const {
  const uint16_t type = GetType();
  const auto* const found = std::ranges::find(kKinds, type, &KindForms::type);
  // Type 0 would match the first line of the table, so it is excluded by itself.
  RequireSound(type != 0 && found != std::end(kKinds), Here());
  return found->kind;
}

// Keeps the type and takes only permissions: a regular file of mode 0100644 that is given 040755
// becomes 0100755, not a folder.
void ExtfsInode::SetMode(uint32_t mode) {
  Set(inode::kMode, static_cast<uint16_t>(GetType() | (mode & ~uint32_t{inode::kTypeMask})));
  Touch({ext::kChanged, ext::kAccessed});
}

void ExtfsInode::SetOwner(uint32_t user, uint32_t group) {
  Set(inode::kUid, user);
  Set(inode::kGid, group);
  Touch({ext::kChanged, ext::kAccessed});
}

void ExtfsInode::SetTime(ext::TimeField field, int64_t milliseconds) {
  ext::SetTime(ForChange(), field, milliseconds);
}

FileTimes ExtfsInode::GetTimes() const {
  return {GetTime(ext::kModified), GetTime(ext::kCreated), GetTime(ext::kAccessed)};
}

void ExtfsInode::SetTimes(const FileTimes& times) {
  if (times.modified != 0) SetTime(ext::kModified, times.modified);
  if (times.created != 0) SetTime(ext::kCreated, times.created);
  if (times.accessed != 0) SetTime(ext::kAccessed, times.accessed);
}

void ExtfsInode::Touch(std::initializer_list<ext::TimeField> fields) {
  const int64_t now = CurrentTimeMilliseconds();
  for (const ext::TimeField& field : fields) SetTime(field, now);
}

// --- Names --------------------------------------------------------------------------------------

uint32_t ExtfsInode::GetLinkCount() const {
  const uint32_t links = Get(inode::kLinkCount);
  // A directory in use has at least two links, so a stored 1 is free to mean that they are no
  // longer counted.
  if (!IsDirectory() || links != kUncountedLinks) return links;
  RequireSound(driver_.superblock().Has(ext::kManySubdirectories), Here());
  return 0xffff;
}

// Near the limit a directory stops counting instead of failing. If the limit is 65000, one with
// 64999 links gets the stored count 1 and keeps it from then on; where the feature cannot be
// enabled, it gets 65000, and the next call fails. Files always fail at the limit.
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

// A directory goes from 3 to 2 when it loses a subdirectory, but from 2 to 0 when it goes itself,
// as its name and "." end together. One that is no longer counted stays so, since its true number
// is not known.
void ExtfsInode::DropLink() {
  const uint32_t links = GetLinkCount();
  RequireSound(links > 0, Here());
  if (links != 0xffff || !IsDirectory()) {
    const bool is_last = IsDirectory() && links == 2;
    Set(inode::kLinkCount, static_cast<uint16_t>(is_last ? 0 : links - 1));
  }
  Touch({ext::kChanged});
}

// A directory has a single name, so it is discarded whatever its count. The link that its ".."
// gave to the parent is not dropped here.
void ExtfsInode::Unlink() {
  if (!IsDirectory()) {
    DropLink();
    if (Get(inode::kLinkCount) > 0) return;
  }
  Discard();
}

// What stays in the inode table tells others that the inode was deleted.
void ExtfsInode::Discard() {
  // Asked first, so that a damaged mode throws before anything is freed.
  const object_kind kind = GetKind();
  Set(inode::kLinkCount, uint16_t{0});
  FreeContent();
  Set(inode::kDeletionTime, static_cast<uint32_t>(CurrentTimeMilliseconds() / 1000));
  driver_.inode_allocator().Free(index_, kind);
  // Otherwise the cache would refuse to create a new inode with this index. The caller must hold a
  // reference of its own, as the cache gives up its one here.
  driver_.inodes().Forget(index_);
}

}  // namespace extfs
