/*
 * Mounts a FAT volume and manages its clusters. The constructor reads the layout and deals with
 * moves left unfinished; after that, directories and files come here to follow, take and free
 * chains. Looking for free clusters claims nothing: a second call takes them and adjusts the
 * cached free count. That count and the cached free run are dropped once a change has been undone.
 * A flush goes from the files to the count and then to the cache, and blocks of the active table
 * are copied to the other tables as they are stored.
 */
#include "fs_drivers/fat/fat_driver.h"

#include <algorithm>

#include "fs_drivers/failure.h"
#include "fs_drivers/fat/fat_directory.h"
#include "fs_drivers/fat/unfinished_move.h"
#include "fs_formats/fat/boot_sector.h"
#include "kernel/text/code_page.h"
#include "kernel/text/letter_case.h"

namespace {

// The 16-bit field for sectors per table is zero only on FAT32, so it decides how the sector is
// parsed; FAT12 goes the way of FAT16. A short sector, an unknown version or a layout larger than
// the volume ends in "corrupted".
fat::Layout ReadLayout(const DriverVolume& volume) {
  const std::span<const uint8_t> sector = volume.boot_sector;
  if (sector.size() >= 512) {
    const bool fat32 = fat::boot_sector::kSectorsPerFat.Get(sector.data()) == 0;
    const auto boot =
        fat::ParseBootSector(fat32 ? FileSystemKind::kFat32 : FileSystemKind::kFat16, sector);
    if (boot && !boot->unknown_version && boot->layout.SectorCount() <= volume.sector_count) {
      return boot->layout;
    }
  }
  Fail(Here(), file_errors::kFileCorrupted);
}

}  // namespace

FATDriver::FATDriver(const DriverVolume& volume)
    : FileSystemDriverWindows(volume),
      layout_(ReadLayout(volume)),
      table_(*this, layout_),
      shown_(volume.filter.bytes.begin(), volume.filter.bytes.end()),
      shown_count_(volume.filter.bit_count) {
  SetUnits(layout_.cluster_size, layout_.DataStart());
  if (IsFat32()) ReadInfoSector(fat::boot_sector::kInfoSector.Get(volume.boot_sector.data()));
  FinishedMoves moves = FinishMoves(*this, volume);
  ReadThrough(std::move(moves.volume));
  // While this is false, Commit() lets no change through unless a new look at the root finds no
  // note.
  moves_read_ = moves.all_read;
}

FATDriver::~FATDriver() { Close(); }

std::string_view FATDriver::GetName() const { return IsFat32() ? "FAT32" : "FAT16"; }

int32_t FATDriver::CompareNames(const the_identifier& a, const the_identifier& b) {
  const auto order = a.blob() <=> b.blob();
  return order < 0 ? -1 : order > 0;
}

void FATDriver::NormalizeName(std::u16string& name) { name = ToUpper(name); }

std::u16string FATDriver::GetVolumeLabel() {
  std::optional<fat::ShortName> label =
      std::static_pointer_cast<FATDirectory>(GetDirectoryObject(0))->entries().FindLabel();
  if (!label) {
    const BlockRef boot = GetBlock(0, 1);
    // kLabel is the offset on FAT32, where more fields come before the label; the other kinds have
    // it kLowerBy bytes earlier.
    const uint32_t place = fat::boot_sector::kLabel - (IsFat32() ? 0 : fat::boot_sector::kLowerBy);
    label = fat::GetName(&boot.bytes()[place]);
  }
  std::u16string text = OemToWide({reinterpret_cast<const char*>(label->data()), label->size()});
  // For a label of blanks alone the search gives npos, and npos + 1 is 0, so the whole text goes.
  text.erase(text.find_last_not_of(u' ') + 1);
  return text;
}

std::shared_ptr<FileSystemDriver::DirectoryObject> FATDriver::OpenObject(uint64_t id) {
  return std::make_shared<FATDirectory>(*this, static_cast<uint32_t>(id));
}

// Bit 0 of the filter belongs to cluster 2, so cluster 10 is looked up as bit 8. Without a filter
// everything is shown. Ids 0 and 1 name no cluster and are shown, too, but an object behind the
// filter's last bit is not.
bool FATDriver::IsShown(uint32_t first_cluster) const {
  if (shown_count_ == 0 || first_cluster < 2) return true;
  const uint32_t object = first_cluster - 2;
  return object < shown_count_ && TestBit(shown_.data(), object);
}

void FATDriver::Control(control_request& request) {
  if (auto* files = request.As<MakeFirstFilesRequest>()) {
    std::static_pointer_cast<FATDirectory>(GetDirectoryObject(0))
        ->MakeFirstFiles(files->first, files->second);
    ClearPathMap();
  } else {
    FileSystemDriverWindows::Control(request);
  }
}

// --- Clusters -----------------------------------------------------------------------------------

BlockRef FATDriver::GetEmptyCluster(uint32_t cluster) {
  BlockRef block = GetBlock(SectorOf(cluster), layout_.cluster_size, Fill::kNone);
  PrepareBlockWrite(block);
  std::ranges::fill(block.bytes(), uint8_t{0});
  block.MarkDirty();
  return block;
}

// Follows the chain run by run and gives up once it has more clusters than the largest directory
// can have, so a loop cannot hold it forever. Damage does not throw: the caller gets the part that
// can be used, and the reason. Errors other than a failed read are passed on.
FATDriver::DirectoryChain FATDriver::GetDirectoryChain(uint32_t first) {
  const uint64_t most = std::max(DirectoryEntries::kMostBytes / ClusterBytes(), 1u);
  DirectoryChain chain;
  std::vector<uint32_t>& clusters = chain.clusters;
  ClusterRun run{0, 0, first};
  try {
    while (clusters.size() <= most && table_.GetRun(run)) {
      for (uint32_t cluster = run.first; cluster < run.end; ++cluster) clusters.push_back(cluster);
    }
    if (clusters.size() <= most) return chain;
    chain.damage = Common::Error(Here(), file_errors::kFileCorrupted);
  } catch (const Common::Error& error) {
    if (!error.Is(file_errors::kReadFailed)) throw;
    clusters.push_back(run.next);  // whatever comes behind it
    chain.damage = error;
  }
  // It may have come to where it was before.
  std::set<uint32_t> known;
  const auto is_known = [&](uint32_t cluster) { return !known.insert(cluster).second; };
  // Cuts at the first cluster that comes a second time: 5, 6, 7, 5, 6 becomes 5, 6, 7. The
  // predicate fills `known` as it goes, so the clusters have to be visited in order, and once.
  clusters.erase(std::ranges::find_if(clusters, is_known), clusters.end());
  if (clusters.size() > most) clusters.resize(most);
  return chain;
}

void FATDriver::SetFirstCluster(uint8_t* entry, uint32_t cluster) const {
  fat::entry::kClusterLow.Set(entry, cluster & 0xffff);
  if (IsFat32()) fat::entry::kClusterHigh.Set(entry, static_cast<uint16_t>(cluster >> 16));
}

// An undone change may have given back clusters or taken them again, so neither cached value can
// be relied on. Whatever uses free_run_ or free_clusters_ has to call this first.
void FATDriver::ForgetUndone() {
  if (undone_ == undone()) return;
  undone_ = undone();
  free_run_ = {};
  free_clusters_.reset();
}

// Reserves nothing: a second call without TakeCluster() in between answers the same cluster. The
// table is searched only when the cached run is used up.
std::optional<uint32_t> FATDriver::FindFreeCluster() {
  ForgetUndone();
  if (free_run_.length() == 0 && !table_.FindFreeRun(free_run_)) return std::nullopt;
  return free_run_.first;
}

void FATDriver::TakeCluster(uint32_t cluster) {
  table_.SetEntry(cluster, table_.EndMark());
  if (cluster == free_run_.first) ++free_run_.first;
  FreeCountChanged(-1);
}

// A chain that loops ends where it was freed already.
void FATDriver::FreeChain(uint32_t first) {
  // What cut the chain off has to be stored before its clusters are free. Otherwise a new owner
  // could get them while the old one still leads there on the device.
  KeepOrder();
  for (uint32_t cluster = first; table_.IsCluster(cluster);) {
    // Read before the entry is cleared, or the rest of the chain would be lost. In a loop 5, 6, 5
    // the second visit to 5 finds 0 and ends it.
    const uint32_t next = table_.GetEntry(cluster);
    if (next == 0) return;
    ReleaseSectors(SectorOf(cluster), layout_.cluster_size);
    table_.SetEntry(cluster, 0);
    FreeCountChanged(+1);
    cluster = next;
  }
}

// Searches from cluster 2 upwards and takes the first stretch that is long enough. The result is
// cut to `count` clusters, which stay free until AllocateRun().
ClusterRun FATDriver::FindFreeSpace(uint32_t count) {
  ClusterRun run{2, 2, 2};
  do {
    ClusterRun more = run;
    const bool found = table_.FindFreeRun(more) && more.first >= run.end;  // else it began anew
    if (!found) Fail(Here(), file_errors::kDiskFull);
    // The table may hand out one free stretch in pieces. With 10 to 13 in hand and 14 to 19 found
    // next, both become one run of ten; a piece that does not adjoin starts the run anew.
    if (more.first == run.end) more.first = run.first;
    run = more;
  } while (run.length() < count);
  run.end = run.first + count;
  return run;
}

// The run 10 to 12 with `next` 40 is chained as 10 to 11, 11 to 12 and 12 to 40. `next` may also
// be an end mark.
void FATDriver::AllocateRun(const ClusterRun& run, uint32_t next) {
  free_run_ = {run.end, run.end, run.end};  // it may have held some of them
  for (uint32_t cluster = run.first; cluster < run.end; ++cluster) {
    table_.SetEntry(cluster, cluster + 1 < run.end ? cluster + 1 : next);
    FreeCountChanged(-1);
  }
}

i_dir::space FATDriver::GetSpaceInfo() {
  const uint64_t free = uint64_t{GetFreeClusters()} * ClusterBytes();
  return {layout_.SectorCount() * layout_.sector_size, free, free};
}

uint32_t FATDriver::GetFreeClusters() {
  ForgetUndone();
  if (!free_clusters_) free_clusters_ = table_.CountFree();
  return *free_clusters_;
}

void FATDriver::FreeCountChanged(int32_t change) {
  ForgetUndone();
  // Set even when the count is unknown, so that StoreFreeCount() counts the table and replaces the
  // old number in the info sector.
  free_count_stored_ = false;
  if (!free_clusters_) return;
  const int64_t count = int64_t{*free_clusters_} + change;
  // A count that cannot be was wrong before.
  if (count < 0 || count > static_cast<int64_t>(layout_.cluster_count)) {
    free_clusters_.reset();
  } else {
    free_clusters_ = static_cast<uint32_t>(count);
  }
}

// Takes the stored count as a start, which spares counting the whole table. A count that is not
// below the number of clusters is ignored, and GetFreeClusters() counts when somebody asks.
void FATDriver::ReadInfoSector(uint16_t sector) {
  if (sector == 0 || sector >= layout_.reserved_sectors) return;
  info_sector_ = sector;
  std::vector<uint8_t> bytes(SectorSize());
  try {
    ReadSectors(bytes.data(), sector, 1);
  } catch (const Common::Error&) {
    return;  // a volume can be read without
  }
  if (!fat::IsInfoSector(bytes.data())) return;
  const uint32_t count = fat::info_sector::kFreeClusters.Get(bytes.data());
  if (count < layout_.cluster_count) free_clusters_ = count;
}

void FATDriver::StoreFreeCount() {
  if (info_sector_ == 0 || free_count_stored_) return;
  const BlockRef block = GetBlock(info_sector_, 1);
  // The sector is checked again here because info_sector_ is set even when reading it failed or it
  // had no valid marks.
  if (!fat::IsInfoSector(block.bytes().data())) return;
  PrepareBlockWrite(block);
  fat::info_sector::kFreeClusters.Set(block.bytes().data(), GetFreeClusters());
  block.MarkDirty();
  free_count_stored_ = true;
}

// --- Writing ------------------------------------------------------------------------------------

void FATDriver::Flush() {
  // Files first: they may still free clusters.
  FileSystemDriverWindows::Flush();
  // The count goes into a cached block, so it has to be set before the cache is flushed. After
  // that, every name that left is gone on the device, too, and none has to be remembered.
  StoreFreeCount();
  FlushCache();
  left_names_.clear();
}

void FATDriver::NameLeaves(uint32_t directory, std::u16string name) {
  left_names_.emplace(directory, std::move(name));
}

// Names are compared exactly, so both calls need the same spelling. The flush covers all names
// that left so far, hence the whole set is cleared.
void FATDriver::NameComes(uint32_t directory, const std::u16string& name) {
  if (!left_names_.contains({directory, name})) return;
  FlushCache();
  left_names_.clear();
}

// Where a file may still have two names, nobody can change it without harm.
void FATDriver::Commit() {
  if (!moves_read_) {  // the root may have been what could not be read, and have no note
    DirectoryEntries root(*this, 0);
    // A fresh look at the root settles it: if it can have no note, changes are allowed from now
    // on, and the question is not asked again.
    moves_read_ = !MayHaveNote(root);
    if (!moves_read_) Fail(Here(), file_errors::kReadOnly);
  }
  FileSystemDriverWindows::Commit();
}

// What lies in the table goes into its copies, too.
void FATDriver::StoreBlocks(uint64_t first, std::span<const uint8_t> bytes) {
  FileSystemDriverWindows::StoreBlocks(first, bytes);
  const uint64_t active = layout_.FatStart(layout_.active_fat);
  const uint64_t from = std::max(first, active);
  const uint64_t to =
      std::min(first + bytes.size() / SectorSize(), active + layout_.sectors_per_fat);
  if (from >= to || !layout_.mirrored) return;
  // Only the part inside the active table is copied. With that table at sector 32, 100 sectors
  // long, and a copy at 132, a write of 8 sectors at 130 overlaps in 130 and 131, which go to 230
  // and 231.
  const auto part = bytes.subspan((from - first) * SectorSize(), (to - from) * SectorSize());
  for (uint32_t copy = 0; copy < layout_.fat_count; ++copy) {
    if (copy == layout_.active_fat) continue;
    FileSystemDriverWindows::StoreBlocks(from - active + layout_.FatStart(copy), part);
  }
}
