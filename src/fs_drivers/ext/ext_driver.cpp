/*
 * Mounts an ext2, ext3 or ext4 volume and gives its directories, files and allocators access to
 * blocks, group descriptors and the superblock. Mounting goes from the superblock to the geometry
 * and from there to the descriptors, as each step needs the figures of the one before. Changes are
 * made to the descriptors and the superblock in memory, noted as pending, and later copied into
 * cached blocks. Descriptors are copied at both ends of a change, so that the blocks can serve to
 * take them back when a change is undone.
 */
#include "fs_drivers/ext/ext_driver.h"

#include <algorithm>
#include <cstring>

#include "fs_drivers/ext/ext_directory.h"
#include "fs_drivers/ext/ext_file.h"
#include "fs_drivers/failure.h"
#include "fs_formats/bitmap.h"
#include "fs_formats/ext/inode.h"
#include "fs_processors/partition_operation.h"
#include "kernel/text/utf.h"

namespace extfs {

namespace superblock = ext::superblock;
using ext::Feature;

namespace {

// Clears each known bit and looks at what remains: a word of 0110 with 0010 known leaves 0100, so
// the answer is false. The features must belong to the given word, since only their bits are
// compared.
bool HasOnly(const ext::Superblock& superblock, fs_formats::Field<uint32_t> word,
             std::initializer_list<Feature> known) {
  uint32_t rest = superblock.Get(word);
  for (const Feature& feature : known) rest &= ~feature.bit;
  return rest == 0;
}

bool HasAny(const ext::Superblock& superblock, std::initializer_list<Feature> features) {
  return std::ranges::any_of(features, [&](Feature feature) { return superblock.Has(feature); });
}

// Touches only the clean bit, so whatever else the state records outlasts both marking the volume
// as in use and closing it.
void SetClean(ext::Superblock& superblock, bool is_clean) {
  const uint32_t others = superblock.Get(superblock::kState) & ~superblock::kClean;
  superblock.Set(superblock::kState,
                 static_cast<uint16_t>(others | (is_clean ? superblock::kClean : 0)));
}

}  // namespace

// A driver that never marked the volume leaves the superblock alone. That includes a volume that
// was not clean at mount: it must stay so, since its earlier trouble has not been checked. Nothing
// may be thrown out of here.
ExtfsDriver::~ExtfsDriver() {
  Close();
  if (!marked_in_use_) return;
  try {
    Flush();  // nothing is left, unless it failed before
    // Comes after Flush() because the mark vouches for everything written before it. If Flush()
    // throws, this is skipped and the volume stays marked as in use.
    SetClean(superblock_, true);
    // Flush() has just cleared this, and without it StoreSuperblock() would return at once.
    superblock_changed_ = true;
    StoreSuperblock();
    FlushCache();
  } catch (...) {  // the volume will be checked
  }
}

// --- Mount --------------------------------------------------------------------------------------

ExtfsDriver::ExtfsDriver(const DriverVolume& volume)
    : FileSystemDriverPosix(volume),
      filter_(volume.filter.bytes.begin(), volume.filter.bytes.end()),
      filter_bits_(volume.filter.bit_count),
      read_only_(volume.filter.bit_count > 0) {
  LoadSuperblock(volume);
  LoadGroupDescriptors();
  try {
    folder_moves_.FindUnfinished();
  } catch (const Common::Error&) {
    read_only_ = true;  // it can still be read
  }
}

void ExtfsDriver::LoadSuperblock(const DriverVolume& volume) {
  ReadSuperblock();
  if (superblock_.Has(ext::kNeedsRecovery)) {
    // From here on reads go through the replay, so the superblock is read again to get it as the
    // journal leaves it. The flag is then cleared in memory only, without noting a change, so that
    // mounting alone does not cause a write.
    RecoverJournal(volume);
    ReadSuperblock();
    superblock_.Set(ext::kNeedsRecovery, false);
  }
  CheckFeatures();

  const auto geometry = ext::ReadGeometry(superblock_);
  RequireSound(geometry.has_value(), Here());
  geometry_ = *geometry;
  // The first test also protects the second: with sectors of 4096 bytes and blocks of 1024,
  // BlockSectors() would be 0 and the division would fail. With 512-byte sectors and 4096-byte
  // blocks, 1,000,000 sectors allow for up to 125,000 blocks.
  RequireSound(geometry_.block_size % SectorSize() == 0 &&
                   geometry_.block_count <= SectorCount() / BlockSectors(),
               Here());
  CheckFigures();
  SetUnits(BlockSectors());

  const bool has_ext4_feature =
      HasAny(superblock_, {ext::kHugeFiles, ext::kDescriptorChecksums, ext::kManySubdirectories,
                           ext::kExtraInodeSize, ext::kExtents, ext::k64Bit, ext::kFlexibleGroups});
  // Any of the ext4 features decides before the journal does, and so do blocks of 16 KiB or more.
  // The kind is more than a name: it sets the limit of links and which features EnableFeature()
  // may turn on.
  kind_ = has_ext4_feature || block_size() >= 16384 ? Kind::kExt4
          : superblock_.Has(ext::kJournal)          ? Kind::kExt3
                                                    : Kind::kExt2;
}

// Counts in sectors, as the block size is not known until this has been read. The superblock is
// 1024 bytes at byte 1024: sectors of 512 bytes give first 2, offset 0, count 2; sectors of 4096
// give first 0, offset 1024, count 1.
void ExtfsDriver::ReadSuperblock() {
  const uint64_t first = ext::Superblock::kPosition / SectorSize();
  const uint64_t offset = ext::Superblock::kPosition % SectorSize();
  const uint64_t count = (offset + ext::Superblock::kSize - 1) / SectorSize() + 1;
  std::vector<uint8_t> sectors(count * SectorSize());
  ReadSectors(sectors.data(), first, count);
  std::memcpy(superblock_.bytes.data(), &sectors[offset], ext::Superblock::kSize);
  RequireSound(superblock_.Get(superblock::kMagic) == superblock::kMagicValue, Here());
}

// Unlike damaged descriptors, a journal that cannot be replayed fails the mount, since the blocks
// on the device may be older than what the journal holds. The replay is handed over to the base
// class.
void ExtfsDriver::RecoverJournal(const DriverVolume& volume) {
  PartitionPlace place;
  place.drive = &volume.device;
  place.sector_size = SectorSize();
  place.start_sector = volume.first_sector;
  place.sector_count = volume.sector_count;
  std::unique_ptr<resizer::BlockRemapDisk> replay;
  try {
    replay = resizer::GetExtReplayDisk(place);
  } catch (const Common::Error& cause) {
    Fail(Here(), file_errors::kFileCorrupted, cause);
  }
  // Without a replay, what the journal holds would be lost.
  RequireSound(replay != nullptr, Here());
  ReadThrough(std::move(replay));
}

// By the names that mke2fs gives them: bigalloc, casefold, ea_inode, encrypt, inline_data,
// large_dir and mmp are refused; metadata_csum, project, quota and verity volumes are only read.
void ExtfsDriver::CheckFeatures() {
  constexpr uint32_t kLinux = 0;
  const bool is_known =
      HasOnly(superblock_, superblock::kIncompatibleFeatures,
              {ext::kFileTypes, ext::kNeedsRecovery, ext::kMetaGroups, ext::kExtents, ext::k64Bit,
               ext::kFlexibleGroups, ext::kChecksumSeed}) &&
      superblock_.Get(superblock::kRevision) <= 1 &&
      superblock_.Get(superblock::kCreatorOs) == kLinux;
  if (!is_known) Fail(Here(), file_errors::kNotSupported);
  // An unlisted bit in this word still lets the volume be read, whereas one in the incompatible
  // word was refused above. The checksum seed is on that other list, so it needs a test of its
  // own. The |= keeps what a filter decided in the constructor.
  read_only_ |=
      superblock_.Has(ext::kChecksumSeed) ||
      !HasOnly(superblock_, superblock::kReadOnlyFeatures,
               {ext::kSparseCopies, ext::kLargeFiles, ext::kHugeFiles, ext::kDescriptorChecksums,
                ext::kManySubdirectories, ext::kExtraInodeSize});
}

void ExtfsDriver::CheckFigures() const {
  // With blocks of 1024 bytes the superblock fills block 1, so the data starts there; larger
  // blocks hold it inside block 0. Clusters must be single blocks, because the driver counts in
  // blocks throughout.
  const bool has_usual_layout =
      geometry_.first_data_block == (block_size() == 1024 ? 1 : 0) &&
      superblock_.Get(superblock::kLogClusterSize) == superblock_.Get(superblock::kLogBlockSize) &&
      superblock_.Get(superblock::kClustersPerGroup) == geometry_.blocks_per_group;
  if (!has_usual_layout) Fail(Here(), file_errors::kNotSupported);

  // A volume smaller than one group is limited by its own size: 5,000 blocks with 32,768 per group
  // give 5,000.
  const uint64_t smallest_group =
      std::min<uint64_t>(geometry_.blocks_per_group, geometry_.block_count);
  RequireSound(
      std::max(geometry_.descriptor_blocks, geometry_.InodeTableBlocks() + 4) < smallest_group,
      Here());
  // What is free, the groups tell: the superblock's sums are wrong after many a crash.
  RequireSound(superblock_.Get(superblock::kReservedBlocks) < geometry_.block_count, Here());
  RequireSound(superblock_.Has(ext::kResizeInode) ||
                   superblock_.Get(superblock::kReservedDescriptorBlocks) == 0,
               Here());
  if (superblock_.Has(ext::kExtraInodeSize)) {
    const uint32_t wanted = superblock_.Get(superblock::kWantedExtraInodeSize);
    // GetNewInodeExtraSize() hands this figure out without another test. Inodes of 256 bytes with
    // a smallest size of 128 leave room for at most 128 more.
    RequireSound(superblock_.Get(superblock::kLeastExtraInodeSize) <= wanted &&
                     wanted + ext::inode::kSmallestSize <= geometry_.inode_size,
                 Here());
  }
}

void ExtfsDriver::LoadGroupDescriptors() {
  descriptors_ = ReadGroupDescriptors(0);
  try {
    descriptors_.Verify();
    system_blocks_.emplace(geometry_, descriptors_);
  } catch (const Common::Error&) {
    read_only_ = true;  // what sound groups hold can still be read
    // Needed even without usable descriptors, because AreFileBlocks() and system_blocks()
    // dereference it without asking whether it is there.
    system_blocks_.emplace(geometry_);
    FindStrayInodes();
  }
}

// Those that everybody reads, or the copy of each block of them that lies so many groups behind it.
resizer::GroupDescriptors ExtfsDriver::ReadGroupDescriptors(uint32_t groups_behind) {
  resizer::GroupDescriptors descriptors(superblock_, geometry_);
  for (uint32_t group = 0; group < geometry_.group_count;) {
    // If each block describes 128 groups and groups_behind is 1, the holders are groups 1, 129 and
    // 257. A volume of 129 groups has no group 129 to hold the second copy, so this fails and
    // FindStrayInodes() falls back on comparing tables.
    const uint32_t holder = group + groups_behind;
    RequireSound(holder < geometry_.group_count, Here());
    const ext::GroupHead head = geometry_.Head(holder);
    const uint64_t first = geometry_.GroupStart(holder) + head.has_superblock;
    // A head without descriptor blocks would also keep the loop from advancing.
    RequireSound(head.descriptor_blocks > 0 && AreInside(first, head.descriptor_blocks), Here());
    ReadBytes(first * block_size(), descriptors.In(head));
    // The next ones are told by the first group that these do not describe.
    group = head.first_described_group + head.descriptor_blocks * geometry_.DescriptorsPerBlock();
  }
  return descriptors;
}

// A damaged descriptor may name inodes of another group. The copy tells which one does; without a
// sound copy, none of those is believed that name the same inodes.
void ExtfsDriver::FindStrayInodes() {
  const auto table_of = [](const resizer::GroupDescriptors& descriptors, uint32_t group) {
    return descriptors.Get(group, ext::descriptor::kInodeTable);
  };
  try {
    const resizer::GroupDescriptors copy = ReadGroupDescriptors(1);
    copy.Verify();
    // Not used afterwards: building it puts the copy through the same checks that the first
    // descriptors had to pass, before any group is judged by it.
    const SystemBlocks sound(geometry_, copy);
    for (uint32_t group = 0; group < geometry_.group_count; ++group) {
      if (table_of(copy, group) != table_of(descriptors_, group)) stray_inodes_.insert(group);
    }
    return;
  } catch (const Common::Error&) {
  }
  std::vector<std::pair<uint64_t, uint32_t>> tables;
  for (uint32_t group = 0; group < geometry_.group_count; ++group) {
    tables.emplace_back(table_of(descriptors_, group), group);
  }
  // Once sorted, neighbours are enough, as all tables have the same length. With tables of 512
  // blocks at 1000, 1300 and 1812, the first two are 300 apart and both their groups are noted;
  // the third is 512 from the second and is not.
  std::ranges::sort(tables);
  for (size_t i = 1; i < tables.size(); ++i) {
    if (tables[i].first - tables[i - 1].first >= geometry_.InodeTableBlocks()) continue;
    stray_inodes_.insert({tables[i - 1].second, tables[i].second});
  }
}

// --- What the volume is -------------------------------------------------------------------------

std::string_view ExtfsDriver::GetName() const {
  return kind_ == Kind::kExt4 ? "Ext4" : kind_ == Kind::kExt3 ? "Ext3" : "Ext2";
}

i_dir::space ExtfsDriver::GetSpaceInfo() {
  uint64_t free_blocks = 0;
  for (uint32_t group = 0; group < geometry_.group_count; ++group) {
    free_blocks += descriptors_.Get(group, ext::descriptor::kFreeBlocks);
  }
  const uint64_t free_space = free_blocks * block_size();
  // Blocks reserved in the superblock are not taken off either of the free figures.
  return {geometry_.block_count * block_size(), free_space, free_space};
}

std::u16string ExtfsDriver::GetVolumeLabel() {
  const auto name = superblock_.VolumeName();
  return Utf8ToWide({reinterpret_cast<const char*>(name.data()), name.size()});
}

bool ExtfsDriver::IsFilteredOut(uint32_t inode) const {
  // A filter shows the inodes whose bits are set and hides those past its end: with 100 bits,
  // inode 100 is hidden without a look at the bytes. No bits at all means no filter.
  return filter_bits_ > 0 && (inode >= filter_bits_ || !TestBit(filter_.data(), inode));
}

bool ExtfsDriver::EnableFeature(Feature feature) {
  if (superblock_.Has(feature)) return true;
  const bool is_possible = feature.bit == ext::kLargeFiles.bit ||
                           (IsExt4() && (feature.bit == ext::kHugeFiles.bit ||
                                         feature.bit == ext::kManySubdirectories.bit));
  if (!is_possible) return false;
  superblock_.Set(feature, true);
  superblock_changed_ = true;
  return true;
}

uint16_t ExtfsDriver::GetNewInodeExtraSize() const {
  constexpr uint16_t kUsual = 28;
  // The smallest inodes have no room for extra fields.
  if (geometry_.inode_size == ext::inode::kSmallestSize || !IsExt4()) return 0;
  return superblock_.Has(ext::kExtraInodeSize) ? superblock_.Get(superblock::kWantedExtraInodeSize)
                                               : kUsual;
}

std::shared_ptr<FileSystemDriver::DirectoryObject> ExtfsDriver::OpenObject(uint64_t id) {
  return std::make_shared<ExtfsDirectory>(*this, id);
}

std::shared_ptr<ExtfsFile> ExtfsDriver::OpenFile(const InodeRef& inode) {
  return open_files_.Get(inode->index(), [&] { return std::make_shared<ExtfsFile>(*this, inode); });
}

std::shared_ptr<ExtfsFile> ExtfsDriver::FindOpenFile(const ExtfsInode& inode) const {
  return open_files_.Find(inode.index());
}

// --- Blocks -------------------------------------------------------------------------------------

bool ExtfsDriver::AreInside(uint64_t first, uint64_t count) const {
  // Subtracts instead of adding, so that huge values from a damaged volume cannot wrap around.
  // With 1,000 blocks, first 990 and count 20, the test is 20 <= 10 and fails.
  return first <= geometry_.block_count && count <= geometry_.block_count - first;
}

bool ExtfsDriver::AreFileBlocks(uint64_t first, uint64_t count) const {
  return AreInside(first, count) && !system_blocks_->Overlap(first, count);
}

BlockRef ExtfsDriver::GetBlock(uint64_t block, Fill fill) {
  RequireSound(AreInside(block, 1), Here());
  return FileSystemDriverPosix::GetBlock(block * BlockSectors(), BlockSectors(), fill);
}

BlockRef ExtfsDriver::GetFileBlock(uint64_t block, Fill fill) {
  RequireSound(AreFileBlocks(block, 1), Here());
  return GetBlock(block, fill);
}

BlockRef ExtfsDriver::MakeBlock(uint64_t block) {
  BlockRef made = GetFileBlock(block, Fill::kNone);
  // Has to come before the bytes change, as it does wherever this driver writes to a cached block.
  PrepareBlockWrite(made);
  std::ranges::fill(made.bytes(), 0);
  made.MarkDirty();
  return made;
}

void ExtfsDriver::ZeroBlocks(uint64_t first, uint64_t count) {
  // Asks only that the blocks exist, so system blocks can be zeroed too, and the caller answers
  // for the range.
  RequireSound(AreInside(first, count), Here());
  constexpr uint64_t kAtOnce = 128 << 10;
  // Holds at least one block, or the loop would make no progress. With blocks of 4096 bytes, 32 go
  // at once, and 100 blocks take writes of 32, 32, 32 and 4.
  const std::vector<uint8_t> zeros(std::max<uint64_t>(kAtOnce, block_size()));
  for (const uint64_t most = zeros.size() / block_size(); count > 0;) {
    const uint64_t now = std::min(count, most);
    WriteSectors(zeros.data(), first * BlockSectors(), now * BlockSectors());
    first += now;
    count -= now;
  }
}

// --- Changes ------------------------------------------------------------------------------------

void ExtfsDriver::RequireWritable() const {
  if (read_only_) Fail(Here(), file_errors::kReadOnly);
}

void ExtfsDriver::Commit() {
  RequireWritable();
  FileSystemDriverPosix::Commit();
  MarkInUse();
}

void ExtfsDriver::MarkInUse() {
  // On a volume that was not clean, marked_in_use_ stays false, which keeps the destructor from
  // calling it clean.
  if (marked_in_use_ || !superblock_.IsClean()) return;
  // Works on a copy, so that a failed write leaves superblock_ clean and the next Commit() tries
  // again.
  ext::Superblock marked = superblock_;
  SetClean(marked, false);
  const uint64_t first = ext::Superblock::kPosition / SectorSize();
  const uint64_t offset = ext::Superblock::kPosition % SectorSize();
  std::vector<uint8_t> sectors(std::max<size_t>(SectorSize(), ext::Superblock::kSize));
  // Whole sectors are written back, so what surrounds the superblock in a large sector has to be
  // read first.
  ReadSectors(sectors.data(), first, sectors.size() / SectorSize());
  std::ranges::copy(marked.bytes, sectors.begin() + static_cast<ptrdiff_t>(offset));
  WriteDevice(sectors.data(), first, sectors.size() / SectorSize());
  superblock_ = marked;
  marked_in_use_ = true;
}

// Only the descriptors that everybody reads: the copies in other groups stay as they were made.
resizer::GroupDescriptors& ExtfsDriver::ChangeDescriptor(uint32_t group) {
  const uint32_t per_block = geometry_.DescriptorsPerBlock();
  const uint32_t index = group / per_block;
  const uint32_t first = index * per_block;
  if (!descriptor_blocks_.contains(first)) {
    // With 128 descriptors per block, group 300 has index 2 and first 256. In the common table
    // that is the third block after the superblock of group 0; in a meta group it is at the start
    // of group 256, behind a superblock copy if there is one.
    const bool is_apart = index >= geometry_.descriptor_blocks;  // in a meta group
    const ext::GroupHead head = is_apart ? geometry_.Head(first) : ext::GroupHead{true, 1, first};
    const uint64_t block =
        geometry_.GroupStart(is_apart ? first : 0) + head.has_superblock + (is_apart ? 0 : index);
    descriptor_blocks_[first] = {head, GetBlock(block)};
  }
  changed_descriptors_.insert(first);
  // The superblock's free counts are sums over the descriptors, so they have to be stored again as
  // well.
  superblock_changed_ = true;
  return descriptors_;
}

void ExtfsDriver::StoreDescriptors() {
  while (!changed_descriptors_.empty()) {
    const DescriptorBlock& stored = descriptor_blocks_.at(*changed_descriptors_.begin());
    PrepareBlockWrite(stored.block);
    std::ranges::copy(descriptors_.In(stored.head), stored.block.bytes().begin());
    stored.block.MarkDirty();
    // Forgotten only once it is in its block, so a failure leaves this one and the rest still
    // pending.
    changed_descriptors_.erase(changed_descriptors_.begin());
  }
}

// AfterChange() takes descriptors back from their blocks. If an outer change were still only in
// memory when an inner one is undone, its descriptors would be lost along with the inner ones.
void ExtfsDriver::PrepareChange() {
  folder_moves_.FinishMove();
  StoreDescriptors();  // what an outer change did so far
}

void ExtfsDriver::AfterChange(bool kept) noexcept {
  if (kept) return;
  // Goes through all the blocks ever changed, not just the pending ones, as CompleteChange() may
  // have emptied that set before the change failed. The blocks must hold their old bytes again by
  // now.
  for (const auto& [group, stored] : descriptor_blocks_) {
    const std::span<uint8_t> known = descriptors_.In(stored.head);
    std::copy_n(stored.block.bytes().begin(), known.size(), known.begin());
  }
  changed_descriptors_.clear();
}

ExtfsBlockAllocator& ExtfsDriver::block_allocator() {
  RequireWritable();
  if (!block_allocator_) block_allocator_.emplace(*this);
  return *block_allocator_;
}

ExtfsInodeAllocator& ExtfsDriver::inode_allocator() {
  RequireWritable();
  if (!inode_allocator_) inode_allocator_.emplace(*this);
  return *inode_allocator_;
}

void ExtfsDriver::Flush() {
  Attempts attempts;
  // Comes first because it only fills a cached block, which the base class then writes. The other
  // blocks get their attempt even if this fails.
  attempts.Try([&] { StoreSuperblock(); });
  attempts.Try([&] { FileSystemDriverPosix::Flush(); });
  attempts.ThrowFailure();
}

void ExtfsDriver::StoreSuperblock() {
  if (!superblock_changed_) return;
  uint64_t free_blocks = 0;
  uint32_t free_inodes = 0;
  for (uint32_t group = 0; group < geometry_.group_count; ++group) {
    free_blocks += descriptors_.Get(group, ext::descriptor::kFreeBlocks);
    free_inodes += descriptors_.Get(group, ext::descriptor::kFreeInodes);
  }
  superblock_.Set(superblock::kFreeBlocks, free_blocks);
  superblock_.Set(superblock::kFreeInodes, free_inodes);

  // Blocks of 1024 bytes give block 1 at offset 0, blocks of 4096 give block 0 at offset 1024.
  const BlockRef block = GetBlock(ext::Superblock::kPosition / block_size());
  PrepareBlockWrite(block);
  std::ranges::copy(superblock_.bytes,
                    block.bytes().begin() + ext::Superblock::kPosition % block_size());
  block.MarkDirty();
  superblock_changed_ = false;
}

void ExtfsDriver::NoteMove(const ext::FolderMove& move) {
  superblock_.SetLastMove(move);
  superblock_changed_ = true;
  // Stored at once, so that the note belongs to the same change as the move it describes. Undoing
  // that change restores the block but not superblock_, so the two may differ until the next
  // store.
  StoreSuperblock();
  superblock_changed_ = true;  // what was stored may be undone
}

}  // namespace extfs
