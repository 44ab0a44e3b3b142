/*
 * Keeps a volume's header, bitmap and trees in step, and picks how their changes reach the device.
 * Changes gather in blocks_ while `header` holds the values to come; Begin() and Undo() frame the
 * steps of Change(). Store() flushes the cache first, then BeginStoring() settles on the journal,
 * on copies or on a careful order, and EndStoring() carries that through. storing_ remembers the
 * choice until all is done, so that a failed store is taken up again before the next change or
 * store.
 */
#include "fs_drivers/hfsplus/metadata.h"

#include <algorithm>

#include "fs_drivers/failure.h"
#include "fs_formats/hfsplus/date.h"
#include "kernel/rounding.h"
#include "kernel/times.h"

namespace hfsplus {

namespace {

// Small enough to be cached by the dozen, and never more than a block of the volume.
constexpr uint32_t kLargestUnit = 8192;

constexpr uint64_t kMostForTrees = 1 << 20;  // bytes by which they may grow with a change

constexpr uint64_t kMostHeldBack = 2 << 20;  // bytes

// Blocks of 4096 bytes on 512-byte sectors give 8, and blocks of 65536 give 16 because of the
// limit. A block smaller than a sector still gives 1.
uint32_t UnitSectors(const CachedVolume& volume, uint32_t block_size) {
  return std::max(1u, std::min(block_size, kLargestUnit) / volume.SectorSize());
}

}  // namespace

HFSPlusMetadata::HFSPlusMetadata(CachedVolume& volume, const VolumeHeader& volume_header,
                                 HFSPlusJournal journal)
    : header(volume_header),
      volume_(volume),
      was_left_in_change_(GetState(volume_header) == VolumeState::kTreesInChange),
      has_old_bitmap_(GetState(volume_header) == VolumeState::kOldBitmap),
      blocks_(volume, UnitSectors(volume, block_size())),
      journal_(std::move(journal)),
      extents_file_(*this, kExtentsFileId, volume_header::kExtentsFork),
      allocation_file_(*this, kAllocationFileId, volume_header::kAllocationFork),
      catalog_file_(*this, kCatalogFileId, volume_header::kCatalogFork),
      attributes_file_(*this, kAttributesFileId, volume_header::kAttributesFork),
      allocation_(*this) {
  // The other files' further extents are looked up in this tree, so it has to exist before
  // CompleteExtents() is called.
  extents_overflow_.emplace(*this, extents_file_);
  for (SpecialFile* file : {&allocation_file_, &catalog_file_, &attributes_file_}) {
    try {
      if (!file->empty()) file->CompleteExtents();
    } catch (const Common::Error& error) {
      // A catalog that ends too early is better than none, but not one whose nodes are confused.
      const bool may_lack = file != &catalog_file_ || error.Is(file_errors::kReadFailed);
      if (!IsDamage(error) || !may_lack) throw;
      is_damaged_ = true;
    }
  }
  // One bit for each block, rounded up: 100 blocks need 13 bytes.
  is_damaged_ |= allocation_file_.size() < (uint64_t{total_blocks()} + 7) / 8;
  catalog_.emplace(*this, catalog_file_);
  if (!attributes_file_.empty()) attributes_.emplace(*this, attributes_file_);
  smallest_node_ = TreeFile(catalog_file_).node_size();
  for (SpecialFile* file : {&extents_file_, &attributes_file_}) {
    if (file == &attributes_file_ && file->empty()) continue;
    const TreeFile tree(*file);
    is_damaged_ |= tree.IsDamaged();
    if (!tree.IsDamaged()) smallest_node_ = std::min(smallest_node_, tree.node_size());
  }
}

ExtentsDescriptorArray HFSPlusMetadata::ReadFork(const uint8_t* record, uint32_t file_id,
                                                 extents_key::ForkType type) {
  ExtentsDescriptorArray extents;
  RequireSound(extents.AppendGroup(record + fork::kExtents, total_blocks()), Here());
  extents_overflow_->Load(file_id, type, fork::kTotalBlocks.Get(record), extents);
  return extents;
}

// The volume's first change may change the header, too; that stays whatever becomes of the steps.
void HFSPlusMetadata::Begin() {
  // A store that failed halfway must end first, as its journal or copies hold the blocks as they
  // were before this change.
  EndStoring();
  const uint64_t any_metadata = uint64_t{catalog_file_.extents().Map(0)->start} * block_size();
  volume_.PrepareBlockWrite(blocks_.GetUnit(any_metadata));
  MakeRoomFor(kMostForTrees / block_size());
}

void HFSPlusMetadata::RenewBitmap() {
  const uint64_t free_blocks = uint64_t{allocation_.free_blocks()} + allocation_.lendable();
  if (!has_old_bitmap_ && free_blocks == volume_header::kFreeBlocks.Get(&header[0])) return;
  const VolumeHeader before = header;
  try {
    FreeSpace free;
    free.Add({0, total_blocks()});
    for (const Extent& blocks : ReservedBlocks()) free.Remove(blocks);
    const auto remove_group = [&](const uint8_t* group) {
      ExtentsDescriptorArray used;
      RequireSound(used.AppendGroup(group, total_blocks()), Here());
      for (const Extent& blocks : used.extents()) free.Remove(blocks);
    };
    // The startup file is not among AllFiles(), so ReservedBlocks() has left its extents out.
    remove_group(&header[volume_header::kStartupFork + fork::kExtents]);
    extents_overflow_->VisitGroups(remove_group);
    catalog_->VisitGroups(remove_group);
    if (attributes_) attributes_->VisitGroups(remove_group);
    allocation_.Renew(std::move(free), has_old_bitmap_);
    blocks_.Apply();
  } catch (...) {
    Undo(before);
    throw;
  }
  allocation_.Accept();
  // Reached only on success, so that a failed attempt is made again in full.
  has_old_bitmap_ = false;
}

void HFSPlusMetadata::Undo(const VolumeHeader& before) {
  header = before;
  blocks_.Drop();
  for (SpecialFile* file : AllFiles()) file->Undo();
  extents_overflow_->Undo();
  allocation_.Undo();
  catalog_->Undo();
  if (attributes_) attributes_->Undo();
}

void HFSPlusMetadata::Store() {
  EndStoring();
  // This comes before the check for changes, so contents of files are written even when no
  // metadata has changed.
  volume_.FlushCache();
  if (blocks_.changes().empty()) return;
  BeginStoring();
  EndStoring();
}

void HFSPlusMetadata::BeginStoring() {
  volume_header::kModifyDate.Set(&header[0], DateFromMilliseconds(CurrentTimeMilliseconds()));
  StageHeaders(header);
  // When the journal has no room, copies are tried all the same. storing_ is set after the chosen
  // step has succeeded; if one throws, the next Store() chooses anew.
  if (journal_.log && journal_.log->Write(blocks_.changes())) {
    storing_ = Storing::kLogged;
  } else if (StoreCopies()) {
    storing_ = Storing::kCopied;
  } else {
    MarkUnsound();
    storing_ = Storing::kInOrder;
  }
}

// Each step may have failed before, and all of them can be repeated.
void HFSPlusMetadata::EndStoring() {
  if (storing_ == Storing::kNothing) return;
  if (storing_ == Storing::kLogged) journal_.log->Announce();
  if (storing_ == Storing::kCopied) LeadToCopies();
  blocks_.Store();
  if (storing_ == Storing::kLogged) {
    journal_.log->Clear();
  } else {
    // Until here the header on the volume may lead to the copies or carry the mark of a change.
    // The real one may follow only once the trees are in place.
    StageHeaders(header);
    blocks_.Store();
  }
  storing_ = Storing::kNothing;
  // Not sooner: until the final header is stored, the volume may still lead to lent blocks.
  allocation_.Reuse();
}

// Stages a header that leads to copies of all changed nodes. False when there is no room for them.
bool HFSPlusMetadata::StoreCopies() {
  const VolumeHeader before = header;
  const auto give_up = [&] {
    Undo(before);
    allocation_.TakeBack();
  };
  try {
    // The last one tells of the others' further extents.
    for (SpecialFile* file : {&attributes_file_, &catalog_file_, &extents_file_}) {
      if (!file->empty()) file->StoreCopies(TreeFile(*file).node_size());
    }
    // It may have grown with that, and the device will lead to its new blocks.
    allocation_.HoldBack(extents_file_.extents().extents());
    // StoreCopies() of the files has put the copies' extents into `header`. They are kept in
    // `leading`, and Undo() brings the real header back. The state says that the bitmap is behind,
    // so RenewBitmap() rebuilds it from the trees if the volume is next mounted with this header.
    VolumeHeader leading = header;
    Undo(before);
    SetState(leading, VolumeState::kOldBitmap);
    StageHeaders(leading);
    return true;
  } catch (const Common::Error& error) {
    give_up();
    // Lack of room is an answer, and the caller falls back to the order of the blocks. Other
    // errors go on.
    if (!error.Is(file_errors::kDiskFull)) throw;
    return false;
  } catch (...) {
    give_up();
    throw;
  }
}

void HFSPlusMetadata::LeadToCopies() {
  // The headers that were staged are read back and written ahead of the rest, since old nodes may
  // be overwritten only when the header leads away from them.
  for (const uint64_t position : {volume_header::kPosition, CopyPosition()}) {
    VolumeHeader staged;
    blocks_.Read(position, staged);
    blocks_.StoreNow(position, staged);
  }
}

// At once, though all else in the header has its turn.
void HFSPlusMetadata::MarkUnsound() {
  VolumeHeader present;
  const uint64_t place = volume_header::kPosition % blocks_.UnitBytes();
  std::copy_n(&blocks_.GetUnit(volume_header::kPosition).bytes()[place], present.size(),
              present.begin());
  SetState(present, VolumeState::kTreesInChange);
  blocks_.StoreNow(volume_header::kPosition, present);

  // The new header gets the mark as well, so that storing it in its turn does not lift it.
  // EndStoring() does that with `header`, which is not changed here.
  VolumeHeader next = header;
  SetState(next, VolumeState::kTreesInChange);
  StageHeaders(next);
}

void HFSPlusMetadata::StageHeaders(const VolumeHeader& now) {
  // Others find the volume's own files by the header's copy when the header is lost.
  VolumeHeader copy;
  blocks_.Read(CopyPosition(), copy);
  if (TakeForks(copy, now)) blocks_.Write(CopyPosition(), copy);
  blocks_.Write(volume_header::kPosition, now);
  blocks_.SetTurn(volume_header::kPosition, now.size(), StagedBlocks::kHeader);
  blocks_.Apply();
}

// The change has happened, so whoever flushes hears of a failure.
void HFSPlusMetadata::StoreWhenNeeded() {
  // A quarter of the journal leaves room for the lists and for what the next change adds: 4 MiB
  // give a limit of 1 MiB. Without a journal, 1 MiB of changes needs 2 MiB of lendable blocks, or
  // it is stored now.
  const uint64_t most = HasJournal() ? journal_.log->Capacity() / 4 : kMostHeldBack;
  const uint64_t size = blocks_.changes().size() * blocks_.UnitBytes();
  const bool has_room = HasJournal() || 2 * size <= uint64_t{allocation_.lendable()} * block_size();
  if (size < std::min(most, kMostHeldBack) && has_room) return;
  try {
    Store();
  } catch (const Common::Error&) {
  }
}

std::vector<Extent> HFSPlusMetadata::ReservedBlocks() {
  const uint64_t header_end = volume_header::kPosition + volume_header::kSize;
  std::vector<Extent> reserved = journal_.blocks;
  reserved.push_back({0, static_cast<uint32_t>(DivideUp(header_end, block_size()))});
  for (const SpecialFile* file : AllFiles()) {
    const auto extents = file->extents().extents();
    reserved.insert(reserved.end(), extents.begin(), extents.end());
  }
  reserved.push_back({EndForFiles(), total_blocks() - EndForFiles()});
  return reserved;
}

uint32_t HFSPlusMetadata::EndForFiles() const {
  // Rounded up: 1024 bytes are two blocks of 512 or one of 4096. min() keeps a tiny volume from
  // wrapping around and makes the answer 0.
  const auto kept = static_cast<uint32_t>(DivideUp(volume_header::kPosition, block_size()));
  return total_blocks() - std::min(total_blocks(), kept);
}

}  // namespace hfsplus
