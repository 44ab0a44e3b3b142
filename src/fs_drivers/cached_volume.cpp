/*
 * Keeps runs of a volume's sectors in memory and decides in which order changed ones reach the
 * device. Blocks lie in a map by first sector and do not overlap; each is also in one of two
 * lists, by whether a BlockRef holds it, and idle ones are dropped when memory exceeds the budget.
 * Bytes are altered between PrepareBlockWrite() and MarkDirty(). Writing goes by turns, with new
 * units marked in the allocation maps before the blocks that may refer to them, and freed ones
 * cleared afterwards. A change log lets a group of writes be undone, also on the device.
 */
#include "fs_drivers/cached_volume.h"

#include <algorithm>
#include <cstring>
#include <utility>

#include "fs_drivers/failure.h"
#include "kernel/rounding.h"

namespace {

// Makes `to` as long as `bits` and sets in it each bit that is set there. An empty `to` becomes a
// copy.
void AddBits(std::span<const uint8_t> bits, std::vector<uint8_t>& to) {
  to.resize(bits.size());
  uint8_t* const bytes = to.data();
  for (size_t i = 0; i < bits.size(); ++i) bytes[i] |= bits[i];
}

}  // namespace

// --- Blocks -------------------------------------------------------------------------------------

BlockRef::BlockRef(CachedBlock& block) noexcept : block_(&block) {
  CachedVolume& volume = block.volume;
  // The first reference moves the block out of reach of ForgetIdleBlocks(). Splicing allocates
  // nothing and keeps `place` valid.
  if (block.references++ == 0) volume.used_.splice(volume.used_.end(), volume.idle_, block.place);
}

BlockRef::BlockRef(const BlockRef& other) noexcept : block_(other.block_) {
  if (block_) ++block_->references;
}

BlockRef::~BlockRef() {
  if (block_) block_->volume.Release(*block_);
}

std::span<uint8_t> BlockRef::bytes() const { return {block_->memory.get(), block_->size}; }

std::span<uint8_t> BlockRef::extra() const {
  return {block_->memory.get() + block_->size, block_->extra_size};
}

uint64_t BlockRef::first_sector() const { return block_->first; }

void BlockRef::MarkDirty() const {
  block_->dirty = true;
  block_->units_marked = false;
  block_->last_change = ++block_->volume.time_;
}

void BlockRef::MarkAsAllocationMap(bool is_map) const { block_->is_allocation_map = is_map; }

CachedVolume::CachedVolume(Fdisk::SimpleDisk& device, uint64_t first_sector, uint64_t sector_count,
                           uint32_t block_extra_bytes)
    : device_(device),
      device_start_(first_sector),
      sector_count_(sector_count),
      sector_size_(device.GetSectorSize()),
      block_extra_bytes_(block_extra_bytes) {}

CachedVolume::~CachedVolume() = default;

BlockRef CachedVolume::GetBlock(uint64_t first, uint64_t count, Fill fill) {
  const auto found = blocks_.find(first);
  // A cached block that starts here but is too short does not serve; MakeRoomFor() removes it.
  if (found != blocks_.end() && found->second->count >= count) return BlockRef(*found->second);
  RequireInside(first, count);
  MakeRoomFor(first, count);
  auto made = std::make_unique<CachedBlock>(*this, first, count, sector_size_, block_extra_bytes_);
  // A change must be able to bring back what was there.
  if (fill == Fill::kRead || log_.active()) ReadDevice(made->memory.get(), first, count);

  CachedBlock& block = *made;
  block.place = idle_.insert(idle_.end(), &block);
  try {
    blocks_.emplace(first, std::move(made));
  } catch (...) {
    // The map has refused the block, so its list entry, the last one, must not stay behind.
    idle_.pop_back();
    throw;
  }
  memory_ += block.Charge();
  // Referenced first, or the budget check might drop the block just made.
  BlockRef result(block);
  StayWithinBudget();
  return result;
}

void CachedVolume::Release(CachedBlock& block) noexcept {
  if (--block.references > 0) return;
  idle_.splice(idle_.end(), used_, block.place);
  if (memory_ > kBudget && !block.dirty) Erase(block);
}

void CachedVolume::Erase(CachedBlock& block) {
  memory_ -= block.Charge();
  // The list entry goes first, since erasing from the map destroys the block.
  idle_.erase(block.place);
  blocks_.erase(block.first);
}

// A dirty block is dropped as well, and its bytes are not written.
void CachedVolume::DropBlock(uint64_t first) {
  const auto found = blocks_.find(first);
  if (found != blocks_.end() && found->second->references == 0) Erase(*found->second);
}

CachedBlock* CachedVolume::FirstBlockWithin(uint64_t first, uint64_t count) const {
  // Since blocks do not overlap, only the last one that starts at or before `first` can reach in
  // from the left. With blocks of 8 sectors at 0 and 8, asking for 4 sectors from 6 finds the one
  // at 0.
  const auto after = blocks_.upper_bound(first);
  if (after != blocks_.begin()) {
    CachedBlock& before = *std::prev(after)->second;
    if (before.End() > first) return &before;
  }
  return after != blocks_.end() && after->first < first + count ? after->second.get() : nullptr;
}

void CachedVolume::MakeRoomFor(uint64_t first, uint64_t count) {
  while (CachedBlock* block = FirstBlockWithin(first, count)) {
    // Somebody still holds sectors that are now wanted as part of another block, as when two
    // structures of the volume claim the same place.
    if (block->references > 0) Fail(Here(), file_errors::kFileCorrupted);
    if (block->dirty) WriteDirtyBlocks();
    Erase(*block);
  }
}

void CachedVolume::StayWithinBudget() {
  if (ForgetIdleBlocks()) return;
  try {
    WriteDirtyBlocks();
  } catch (const Common::Error& error) {
    // Kept for FlushCache(), since the caller only wanted a block and has got it.
    write_back_error_ = error;
  }
  ForgetIdleBlocks();
}

// Answers false when blocks have to be written first. After a failure the dirty ones stay until
// somebody flushes and hears of it.
bool CachedVolume::ForgetIdleBlocks() {
  for (auto next = idle_.begin(); memory_ > kBudget && next != idle_.end();) {
    CachedBlock& block = **next++;
    if (!block.dirty) {
      Erase(block);
    } else if (!write_back_error_) {
      return false;
    }
  }
  return true;
}

// --- Runs of sectors and bytes ------------------------------------------------------------------

void CachedVolume::ReadSectors(void* buffer, uint64_t first, uint64_t count) {
  if (count == 0) return;
  RequireInside(first, count);
  // With 0 as the least direct size, whole sectors go past the cache except where blocks already
  // hold them.
  Read(first * sector_size_, {static_cast<uint8_t*>(buffer), count * sector_size_}, 0);
}

void CachedVolume::WriteSectors(const void* buffer, uint64_t first, uint64_t count) {
  if (count == 0) return;
  RequireInside(first, count);
  Write(first * sector_size_, {static_cast<const uint8_t*>(buffer), count * sector_size_}, 0,
        Fill::kRead);
}

void CachedVolume::Read(uint64_t position, std::span<uint8_t> bytes, uint64_t least_direct) {
  if (bytes.empty()) return;
  const uint64_t first = position / sector_size_;
  // Counts the sectors touched: with 512 bytes each, 20 bytes at 500 touch two.
  RequireInside(first, DivideUp(position + bytes.size(), sector_size_) - first);
  while (!bytes.empty()) {
    const Piece piece = NextPiece(position, bytes.size(), least_direct, Fill::kRead);
    if (piece.block) {
      std::ranges::copy(piece.bytes, bytes.begin());
    } else {
      ReadDevice(bytes.data(), position / sector_size_, piece.size / sector_size_);
    }
    position += piece.size;
    bytes = bytes.subspan(piece.size);
  }
}

void CachedVolume::Write(uint64_t position, std::span<const uint8_t> bytes, uint64_t least_direct,
                         Fill behind) {
  if (bytes.empty()) return;
  const uint64_t first = position / sector_size_;
  const uint64_t count = DivideUp(position + bytes.size(), sector_size_) - first;
  RequireInside(first, count);
  BeginWriting(first);
  WaitForReleased(first, count);
  while (!bytes.empty()) {
    const Piece piece = NextPiece(position, bytes.size(), least_direct, behind);
    if (piece.block) {
      // Before the copy, as the log and the record of a map need the old bytes.
      PrepareBlockWrite(piece.block);
      std::ranges::copy(bytes.first(piece.size), piece.bytes.begin());
      piece.block.MarkDirty();
    } else {
      WriteDevice(bytes.data(), position / sector_size_, piece.size / sector_size_);
    }
    position += piece.size;
    bytes = bytes.subspan(piece.size);
  }
}

// What ends within a sector goes through the block of its last unit from there on, so that files
// that grow by small pieces are not read again and again.
CachedVolume::Piece CachedVolume::NextPiece(uint64_t position, uint64_t size, uint64_t least_direct,
                                            Fill behind) {
  const uint64_t first = position / sector_size_;
  uint64_t end = position + size;
  CachedBlock* const known = FirstBlockWithin(first, DivideUp(end, sector_size_) - first);
  BlockRef block;
  if (known && known->first <= first) {
    block = BlockRef(*known);
  } else {
    if (known) end = known->first * sector_size_;
    // The last unit is left for a block. With sectors of 512 bytes, units of 8 sectors and
    // unit_start_ 0, 10000 bytes from 0 end in sector 19, whose unit starts at 16: 8192 bytes go
    // directly if that is enough for `least_direct`, and the other 1808 through the block.
    if (end % sector_size_ != 0) end = UnitAt(end / sector_size_) * sector_size_;
    if (position % sector_size_ == 0 && position < end && end - position >= least_direct) {
      return {{}, {}, end - position};
    }
    const uint64_t unit = UnitAt(first);
    // Nothing of the unit lies before the written bytes, and the caller has said that what is
    // behind them does not matter.
    const bool is_new = behind == Fill::kNone && position == unit * sector_size_;
    block = GetBlock(unit, std::min(unit_sectors_, sector_count_ - unit),
                     is_new ? Fill::kNone : Fill::kRead);
  }
  auto bytes = block.bytes().subspan(position - block.first_sector() * sector_size_);
  bytes = bytes.first(std::min<uint64_t>(bytes.size(), size));
  return {std::move(block), bytes, bytes.size()};
}

uint64_t CachedVolume::UnitAt(uint64_t sector) const {
  return sector - (sector - unit_start_) % unit_sectors_;
}

void CachedVolume::RequireInside(uint64_t first, uint64_t count) const {
  // Written without first + count, which could overflow. In 100 sectors, a run of 10 may start at
  // 90 at most.
  if (count == 0 || count > sector_count_ || first > sector_count_ - count) {
    Fail(Here(), file_errors::kFileCorrupted);
  }
}

// --- Changes ------------------------------------------------------------------------------------

void CachedVolume::PrepareBlockWrite(const BlockRef& ref) {
  CachedBlock& block = *ref;
  BeginWriting(block.first);
  WaitForReleased(block.first, block.count);
  if (block.is_allocation_map) {
    // What was taken and given back meanwhile may still be referred to by what is written first.
    if (block.dirty) AddBits(ref.bytes(), block.was_in_use);
  } else {
    const uint64_t turn = log_.step();
    // Others wait for the bytes of the earlier turn, so these go to the device before new ones
    // replace them. A dirty block that nobody waits for just moves to the later turn.
    if (block.dirty && block.awaited && block.turn < turn) WriteUpToTurn(block.turn);
    if (!block.dirty) block.awaited = false;
    block.turn = block.dirty ? std::max(block.turn, turn) : turn;
  }
  log_.Remember(ref);
}

void CachedVolume::BeginChange() {
  RestoreDevice();
  PrepareChange();
  try {
    log_.Begin();
  } catch (...) {
    AfterChange(false);
    throw;
  }
}

void CachedVolume::KeepChange() {
  CompleteChange();
  if (log_.is_outermost()) {  // here, since nothing below may throw
    for (const auto& [first, end] : releasing_.ranges()) released_.Insert(first, end - first);
    releasing_.Clear();
  }
  log_.Keep();
  AfterChange(true);
}

// The device is not written here, where nothing may throw; RestoreDevice() does it before the next
// writing.
void CachedVolume::UndoChange() noexcept {
  log_.Undo();
  if (!log_.active()) releasing_.Clear();
  AfterChange(false);
}

// Before anything else is written: the device may still lead to what an undone change had taken.
void CachedVolume::RestoreDevice() {
  // An entry leaves the list only once it is stored, so a failure can be tried again.
  for (auto& writes = log_.undone_writes(); !writes.empty(); writes.pop_front()) {
    StoreBlocks(writes.front().first, writes.front().bytes);
  }
}

uint64_t CachedVolume::LastTurn() const {
  uint64_t last = 0;
  for (const auto& [sector, block] : blocks_) last = std::max(last, block->turn);
  return last;
}

// Until the dirty blocks are written, the device may still refer to these sectors. Within a change
// they wait in releasing_, since undoing it would put them back to use.
void CachedVolume::ReleaseSectors(uint64_t first, uint64_t count) {
  (log_.active() ? releasing_ : released_).Insert(first, count);
}

void CachedVolume::WaitForReleased(uint64_t first, uint64_t count) {
  RestoreDevice();
  // Before such a sector is overwritten, the references to it must be gone from the device;
  // WriteDirtyBlocks() also empties released_.
  if (released_.Overlaps(first, count)) WriteDirtyBlocks();
}

// --- Writing ------------------------------------------------------------------------------------

void CachedVolume::FlushCache() {
  // Taken out first, so that ForgetIdleBlocks() asks for writing again. It is thrown even if this
  // flush works, because the earlier failure was not reported.
  const Common::Error earlier = std::exchange(write_back_error_, {});
  WriteDirtyBlocks();
  if (earlier) throw earlier;
}

void CachedVolume::Sync() {
  Common::Error status;
  device_.Io(status, Fdisk::IoOperation::kCommit, 0, nullptr, 0);
  if (status) Fail(Here(), file_errors::kWriteFailed, std::move(status));
}

// While a change is open, blocks it has touched go out as they were before it, or not at all if
// they were clean then; maps it has touched wait. New units are marked first, then the referring
// blocks are written, then the maps with their freed units. If unit 5 is replaced by unit 9, the
// device's map has both until that last step.
void CachedVolume::WriteDirtyBlocks() {
  RestoreDevice();
  std::vector<Image> images;
  std::vector<BlockRef> maps;
  for (const auto& [sector, cached] : blocks_) {
    CachedBlock& block = *cached;
    if (!block.dirty) continue;
    ChangeLog::Before* const before = log_.Find(block);
    if (block.is_allocation_map) {
      if (!before) maps.emplace_back(block);
    } else if (!before) {
      images.push_back({BlockRef(block),
                        {block.memory.get(), block.size},
                        block.turn,
                        block.last_change,
                        nullptr});
    } else if (before->dirty) {
      images.push_back({BlockRef(block), before->bytes, before->turn, before->last_change, before});
    }
  }
  MarkNewUnits();
  WriteInOrder(std::move(images));
  Attempts attempts;
  for (const BlockRef& map : maps) attempts.Try([&] { StoreMap(map); });
  attempts.ThrowFailure();
  // Reached only if everything above was stored, so that the released sectors need no more
  // waiting.
  released_.Clear();
}

// When a change is the first to write, the device gets what was there before it: undoing leads back
// to that.
void CachedVolume::WriteUpToTurn(uint64_t turn) {
  if (log_.active() && !log_.has_written()) WriteDirtyBlocks();
  RestoreDevice();
  std::vector<Image> images;
  for (const auto& [sector, block] : blocks_) {
    // Maps only get their new bits here; units that became free stay marked until
    // WriteDirtyBlocks().
    if (!block->dirty || block->is_allocation_map || block->turn > turn) continue;
    images.push_back({BlockRef(*block),
                      {block->memory.get(), block->size},
                      block->turn,
                      block->last_change,
                      nullptr});
  }
  MarkNewUnits();
  WriteInOrder(std::move(images));
}

// Units are in use before anything refers to them, and until nothing does.
void CachedVolume::MarkNewUnits() {
  std::vector<BlockRef> maps;  // a clean block may leave with its last reference
  for (const auto& [sector, block] : blocks_) {
    if (block->dirty && block->is_allocation_map && !block->units_marked) maps.emplace_back(*block);
  }
  std::vector<uint8_t> stored, all;
  for (const BlockRef& block : maps) {
    stored.resize(block.bytes().size());
    ReadDevice(stored.data(), block->first, block->count);
    all = stored;
    AddBits(block.bytes(), all);
    // AddBits() with an empty record would cut `all` down to nothing.
    if (!block->was_in_use.empty()) AddBits(block->was_in_use, all);
    // Bits 0011 stored and 0110 present give 0111, which is stored for now while the block stays
    // dirty; 0111 present would be final at once.
    if (std::ranges::equal(all, block.bytes())) {  // nothing became free
      StoreMap(block);
    } else if (all != stored) {
      StoreBlocks(block->first, all);
    }
    block->units_marked = true;
  }
}

void CachedVolume::StoreMap(const BlockRef& map) {
  StoreBlocks(map.first_sector(), map.bytes());
  // Only after storing: a map that failed stays dirty and is tried again.
  map->dirty = false;
  map->was_in_use.clear();
}

void CachedVolume::WriteInOrder(std::vector<Image> images) {
  constexpr size_t kMostAtOnce = 1 << 20;
  std::ranges::sort(images, {},
                    [](const Image& image) { return std::pair(image.turn, image.last_change); });
  Attempts attempts;
  for (size_t first = 0; first < images.size();) {
    size_t end = first + 1, size = images[first].bytes.size();
    // Blocks of one turn that lie end to end are joined until a run has reached kMostAtOnce; the
    // last one added may take it beyond.
    while (end < images.size() && images[end].turn == images[first].turn &&
           images[end].block->first == images[end - 1].block->End() && size < kMostAtOnce) {
      size += images[end++].bytes.size();
    }
    attempts.Try([&] { Write(std::span(images).subspan(first, end - first)); });
    // A failure does not stop the other blocks of its turn, but no later turn begins after it.
    if (end == images.size() || images[end].turn != images[first].turn) attempts.ThrowFailure();
    first = end;
  }
}

void CachedVolume::Write(std::span<const Image> neighbours) {
  const uint64_t first = neighbours[0].block->first;
  if (log_.active()) NoteWrite(neighbours);
  if (neighbours.size() == 1) {
    StoreBlocks(first, neighbours[0].bytes);
  } else {
    std::vector<uint8_t> together;
    together.reserve((neighbours.back().block->End() - first) * sector_size_);
    for (const Image& image : neighbours) {
      together.insert(together.end(), image.bytes.begin(), image.bytes.end());
    }
    StoreBlocks(first, together);
  }
  // If the bytes from before the change were written, the block itself stays dirty with the newer
  // ones.
  for (const Image& image : neighbours) {
    (image.before ? image.before->dirty : image.block->dirty) = false;
  }
}

// What the present change has not touched, or was there before it, stays when it is undone.
void CachedVolume::NoteWrite(std::span<const Image> neighbours) {
  const bool is_of_change = std::ranges::any_of(
      neighbours, [&](const Image& image) { return !image.before && log_.Find(*image.block); });
  if (!is_of_change) return;
  ChangeLog::Overwritten overwritten{neighbours[0].block->first, {}, {}};
  const uint64_t count = neighbours.back().block->End() - overwritten.first;
  overwritten.bytes.resize(count * sector_size_);
  // Read before the overwriting, since undoing needs the device's own bytes, not those of the
  // cache.
  ReadDevice(overwritten.bytes.data(), overwritten.first, count);
  for (const Image& image : neighbours) overwritten.blocks.push_back(image.block);
  log_.NoteWrite(std::move(overwritten));
}

void CachedVolume::StoreBlocks(uint64_t first, std::span<const uint8_t> bytes) {
  WriteDevice(bytes.data(), first, bytes.size() / sector_size_);
}

// --- The device ---------------------------------------------------------------------------------

void CachedVolume::ReadThrough(std::unique_ptr<resizer::BlockRemapDisk> replay) {
  replay_ = std::move(replay);
}

void CachedVolume::Commit() {
  if (!replay_) return;
  if (Common::Error status = replay_->CommitReplay()) {
    Fail(Here(), file_errors::kWriteFailed, std::move(status));
  }
  // From now on ReadDevice() reads the device itself; after a failed commit it stays with replay_.
  replay_ = nullptr;
}

// The test writes a sector back as it is on the device: the block may already hold what is to
// become of it.
void CachedVolume::BeginWriting(uint64_t sector) {
  if (written_) return;
  Commit();
  std::vector<uint8_t> present(sector_size_);
  ReadDevice(present.data(), sector, 1);
  Common::Error status;
  device_.Io(status, Fdisk::IoOperation::kWrite, device_start_ + sector, present.data(), 1);
  if (status) Fail(Here(), file_errors::kReadOnly, std::move(status));
  // Set only after success, so later attempts test again until one works.
  written_ = true;
}

void CachedVolume::ReadDevice(void* buffer, uint64_t first, uint64_t count) {
  Fdisk::SimpleDisk& device = replay_ ? *replay_ : device_;
  Common::Error status;
  device.Io(status, Fdisk::IoOperation::kRead, device_start_ + first, buffer, count);
  if (status) Fail(Here(), file_errors::kReadFailed, std::move(status));
}

void CachedVolume::WriteDevice(const void* buffer, uint64_t first, uint64_t count) {
  RequireInside(first, count);
  Common::Error status;
  device_.Io(status, Fdisk::IoOperation::kWrite, device_start_ + first, const_cast<void*>(buffer),
             count);
  if (status) Fail(Here(), file_errors::kWriteFailed, std::move(status));
}
