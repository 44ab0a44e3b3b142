/*
 * Reads the table, then goes through the directories from the root on and claims the clusters of
 * each chain in a bitmap, so that a cluster claimed twice shows as corruption. Directories found
 * on the way wait in a queue sorted by cluster, and their entries are checked, put to the filter
 * if there is one, and recorded as files or directories. Chains are cut in the table where their
 * files end. What nobody has claimed at the end gets an invalid link, after a quick walk has
 * counted the chains that it did not reach.
 */
#include "fs_processors/fat/fat_walk.h"

#include <algorithm>
#include <map>

#include "fs_processors/errors.h"
#include "fs_processors/fat/fat_file_info.h"
#include "fs_processors/system_files.h"
#include "kernel/rounding.h"

namespace resizer {

namespace {

using Verdict = FileFilter::Verdict;

// The largest size that the 32-bit field of an entry can tell. With clusters of 4096 bytes that
// allows 1048575 whole clusters.
constexpr uint64_t kLargestChain = 0xffffffff;  // bytes
constexpr size_t kLongestPath = 0x7fff;         // units

constexpr fat::ShortName NameOf(const char (&text)[12]) {
  fat::ShortName name{};
  std::copy_n(text, name.size(), name.begin());
  return name;
}
constexpr fat::ShortName kOldSwapFile = NameOf("WIN386  SWP");
constexpr fat::ShortName kRecoveryConsole = NameOf("CMDCONS    ");
constexpr fat::ShortName kBootSectorInRoot = NameOf("BOOTSECTDOS");
constexpr fat::ShortName kBootSectorInConsole = NameOf("BOOTSECTDAT");

// Good for one run, since Run moves the contents out. The table is changed in place, so the volume
// keeps the shortened chains afterwards.
class Walk {
 public:
  Walk(FatVolume& volume, const FatWalkOptions& options)
      : volume_(volume),
        table_(volume.table),
        options_(options),
        info_(volume.partition().info()) {}

  FatContents Run();

 private:
  // Stands for the parent of the root, and for a console directory that has not been found.
  static constexpr uint32_t kNone = ~0u;

  struct Directory {
    // An index and not a pointer, because directories_ grows while the walk goes on. The root has
    // place 0.
    uint32_t parent = kNone;  // its place in directories_
    uint32_t first = 0;       // cluster, or kFixedRoot
    Verdict verdict = Verdict::kKeep;
    // 0 before the directory is read and again after it is recorded; anything else means that it
    // still waits for something below it to be kept.
    uint32_t pending_entries = 0;  // counted once it is known that the directory is kept
    std::u16string path{};         // for the filter only
  };

  // What is going on in the directory that is being looked at.
  struct Visit {
    uint32_t directory;
    const DirectoryPlace& place;
    uint32_t used_entries;
    bool kept;

    bool in_root() const { return directory == 0; }
  };

  void ReadTable();
  void Queue(uint32_t first, uint32_t parent, Verdict verdict, std::u16string path = {});
  uint32_t TakeNearest();
  void ProcessDirectory(uint32_t index);
  void CheckDots(const Directory& directory, std::span<const uint8_t> contents) const;
  void ProcessEntry(const fat::Entry& entry, Visit& visit);
  void ProcessFile(const fat::Entry& entry, uint32_t first, const Visit& visit);
  void ProcessSubdirectory(const fat::Entry& entry, uint32_t first, const Visit& visit,
                           Verdict verdict, std::u16string path);
  void PassOver(const fat::Entry& entry, const Visit& visit);
  Verdict AskFilter(const fat::Entry& entry, uint32_t first, const Visit& visit,
                    std::u16string& path);

  uint32_t RankOfFirst(uint32_t cluster) const;
  uint64_t CheckFileChain(uint32_t rank, uint64_t size, bool may_be_short);
  uint64_t CountDirectoryClusters(uint32_t rank) const;
  void RecordFile(uint32_t rank, uint64_t size);
  void RecordDirectory(uint32_t first, uint32_t entries);
  void Count(uint64_t bytes);
  void AddFileDigest(const fat::Entry& entry, uint32_t first, const Visit& visit);
  void AddDirectoryDigest(std::span<const uint8_t> contents, const DirectoryPlace& place);

  void CountLostChains();
  void DropUnreached();

  FatVolume& volume_;
  FatTable& table_;
  const FatWalkOptions& options_;
  PartitionInfo& info_;
  FatContents contents_;
  Bitmap visited_;  // by rank
  std::vector<Directory> directories_;
  // A first cluster cannot occur twice, because Queue refuses clusters that were visited before.
  std::map<uint32_t, uint32_t> queue_;  // places in directories_, by first cluster
  uint32_t last_read_ = 0;
  uint32_t console_ = kNone;  // the first cluster of the recovery console's directory
};

FatContents Walk::Run() {
  ReadTable();
  const uint32_t root = volume_.Root();
  if (root == FatVolume::kFixedRoot) {
    // The fixed root has no chain that Queue could claim, so it is processed at once. Either way
    // the root becomes the first element of directories_.
    directories_.push_back({.first = root});
    ProcessDirectory(0);
  } else {
    Queue(root, kNone, Verdict::kKeep);
  }
  while (!queue_.empty()) ProcessDirectory(TakeNearest());
  // Has to come before DropUnreached, which would otherwise invalidate the chains that a quick
  // walk leaves unread.
  if (options_.quick) CountLostChains();
  DropUnreached();
  return std::move(contents_);
}

void Walk::ReadTable() {
  constexpr uint32_t kFindings = PartitionInfo::kNeedsRepair | PartitionInfo::kFatCopiesDiffer |
                                 PartitionInfo::kInvalidLongNames;
  // Findings of an earlier walk must not outlive it. kFatTooShort is not among them, as it comes
  // from the boot sector and would not be found again here.
  info_.analysis_flags &= ~kFindings;
  info_.analysis_flags |= table_.Read(volume_.partition(), volume_.layout, options_.compare_copies);
  const std::vector<uint32_t>& links = table_.links();
  // The table holds a link for each cluster in use, bad ones included, and the rest is free.
  info_.free_blocks = volume_.layout.cluster_count - links.size();
  info_.bad_blocks = 0;
  info_.file_count = info_.directory_count = info_.total_file_bytes = 0;
  info_.record_count = 0;
  info_.fat.needed_clusters.fill(0);

  visited_.Init(links.size());
  for (size_t rank = 0; rank < links.size(); ++rank) {
    if (links[rank] != FatTable::kBad) continue;
    // Counting as visited, a bad cluster stops any chain that runs into it, and DropUnreached
    // leaves its mark alone.
    visited_.Set(rank);
    ++info_.bad_blocks;
  }
}

uint32_t Walk::RankOfFirst(uint32_t cluster) const {
  // This also catches kNoCluster, kNotACluster and kFixedRoot, which are all larger than any
  // cluster number. The rank is asked for only once the cluster is known to be in use.
  if (cluster >= volume_.layout.cluster_count) throw CorruptDirectory(Here());
  if (!table_.used_clusters().Test(cluster)) throw CorruptFAT(Here());
  return table_.RankOf(cluster);
}

// Each cluster of a directory is visited here, so that no directory is read twice.
void Walk::Queue(uint32_t first, uint32_t parent, Verdict verdict, std::u16string path) {
  const uint64_t most = kLargestChain / volume_.ClusterBytes();
  uint64_t clusters = 0;
  for (uint32_t rank = RankOfFirst(first);;) {
    // A chain that loops meets its own clusters here, and one that crosses another meets those of
    // the other.
    if (visited_.Test(rank) || ++clusters > most) throw CorruptFAT(Here());
    visited_.Set(rank);
    const uint32_t link = table_.links()[rank];
    if (link == FatTable::kEnd) break;
    // Links from kFirstLink on hold the rank of the next cluster plus that offset. Smaller ones
    // other than kEnd lead nowhere.
    if (link < FatTable::kFirstLink) throw CorruptFAT(Here());
    rank = link - FatTable::kFirstLink;
  }
  // The size is taken before the element is added, so it is the place that the new directory will
  // get.
  queue_.emplace(first, directories_.size());
  directories_.push_back(
      {.parent = parent, .first = first, .verdict = verdict, .path = std::move(path)});
}

// The next one on the way up, so that a disk's head moves little.
uint32_t Walk::TakeNearest() {
  // If the last cluster read was 50 and directories at 10, 60 and 90 wait, 60 is next; when
  // nothing lies ahead, the search starts again from the lowest. The queue must not be empty.
  auto nearest = queue_.lower_bound(last_read_);
  if (nearest == queue_.end()) nearest = queue_.begin();
  const uint32_t index = nearest->second;
  queue_.erase(nearest);
  return index;
}

void Walk::ProcessDirectory(uint32_t index) {
  const uint32_t first = directories_[index].first;
  const DirectoryPlace place = volume_.PlaceOfDirectory(first);
  const AlignedBuffer contents = volume_.ReadDirectory(place);
  if (!place.empty()) last_read_ = static_cast<uint32_t>(place.back());
  if (options_.digests && !place.empty()) AddDirectoryDigest(contents, place);

  const bool is_root = index == 0;
  if (!is_root) CheckDots(directories_[index], contents);
  // Only a directory with kKeepIfNotEmpty starts as not kept. ProcessEntry turns that round as
  // soon as an entry is sure to be kept.
  Visit visit{.directory = index,
              .place = place,
              .used_entries = is_root ? 1u : 2u,  // a label, or the directory and its parent
              .kept = directories_[index].verdict != Verdict::kKeepIfNotEmpty};
  fat::DirectoryReader reader(contents, is_root ? 0 : 2);
  while (const std::optional<fat::Entry> entry = reader.Next()) ProcessEntry(*entry, visit);
  if (reader.skipped_long_names()) info_.analysis_flags |= PartitionInfo::kInvalidLongNames;

  // Subdirectories were queued with full paths of their own, so this one has served its purpose.
  directories_[index].path = {};
  // Stored even if the directory is not kept yet, because a directory below it may still bring it
  // in later.
  directories_[index].pending_entries = visit.used_entries;
  if (!visit.kept) return;
  // Records this directory and those above it that were waiting. If /a and /a/b both wait and
  // /a/b/c holds a kept file, c, b and a are recorded in turn, and the climb ends at the root,
  // which was recorded before.
  for (uint32_t each = index; each != kNone && directories_[each].pending_entries != 0;
       each = directories_[each].parent) {
    RecordDirectory(directories_[each].first, directories_[each].pending_entries);
    directories_[each].pending_entries = 0;
  }
}

void Walk::CheckDots(const Directory& directory, std::span<const uint8_t> contents) const {
  // The first entry must name the directory itself and the second its parent. For a parent that is
  // the root, FirstClusterOf turns the 0 on the disk into the same value that the root was stored
  // with.
  if (!fat::BeginsWithDots(contents) || volume_.FirstClusterOf(&contents[0]) != directory.first ||
      volume_.FirstClusterOf(&contents[fat::kEntrySize]) != directories_[directory.parent].first) {
    throw CorruptDirectory(Here());
  }
}

void Walk::ProcessEntry(const fat::Entry& entry, Visit& visit) {
  const uint8_t attributes = fat::entry::kAttributes.Get(entry.data);
  if ((attributes & fat::kLabel) != 0) {
    if (visit.in_root()) {
      contents_.label = fat::GetName(entry.data);  // its room is counted already
    } else {
      ++visit.used_entries;
    }
    return;
  }

  const bool is_directory = (attributes & fat::kDirectory) != 0;
  const uint32_t size = fat::entry::kSize.Get(entry.data);
  const uint32_t first = volume_.FirstClusterOf(entry.data);
  if (is_directory && size != 0) throw CorruptDirectory(Here());
  const bool has_clusters = is_directory || size != 0;
  if (has_clusters) {
    // Called for its checks alone: whatever has contents must begin in a cluster that is in use.
    RankOfFirst(first);
    // Comes before the filter and the counting, so an entry that is passed over is neither asked
    // about nor given room.
    if (!IsKept(options_.kept_files, first)) return PassOver(entry, visit);
  } else if (first != FatVolume::kNoCluster) {
    // An empty file should name no cluster. This is noted and does not end the walk.
    info_.analysis_flags |= PartitionInfo::kNeedsRepair;
  }

  Verdict verdict = Verdict::kKeepWhole;
  std::u16string path;
  if (options_.filter) {
    verdict = AskFilter(entry, first, visit, path);
    // A file has nothing below it that could keep it, so for files kKeepIfNotEmpty means leaving
    // them out. Their clusters stay unvisited and are dropped at the end.
    const bool left_out =
        verdict == Verdict::kLeaveOut || (verdict == Verdict::kKeepIfNotEmpty && !is_directory);
    if (left_out) return;
    visit.kept = visit.kept || verdict != Verdict::kKeepIfNotEmpty;
  }
  visit.used_entries += entry.size();
  if (is_directory) {
    ProcessSubdirectory(entry, first, visit, verdict, std::move(path));
  } else if (size != 0) {
    ProcessFile(entry, first, visit);
  } else {
    // An empty file has no chain, so it is missing from contents_.files and only counted.
    ++info_.file_count;
  }
}

void Walk::PassOver(const fat::Entry& entry, const Visit& visit) {
  // The entries of a long name stand right before the entry itself: index 9 with two of them gives
  // 7, 8 and 9. Each position is looked up by itself, because the clusters of the directory need
  // not be adjacent.
  for (size_t index = entry.index - entry.long_entries; index <= entry.index; ++index) {
    contents_.passed_over.push_back(volume_.PositionOfEntry(visit.place, index));
  }
}

Verdict Walk::AskFilter(const fat::Entry& entry, uint32_t first, const Visit& visit,
                        std::u16string& path) {
  const Directory& directory = directories_[visit.directory];
  const uint64_t size = fat::entry::kSize.Get(entry.data);
  const bool is_directory = (fat::entry::kAttributes.Get(entry.data) & fat::kDirectory) != 0;
  // A directory's entry has size 0, so its chain has to be followed. A file of 5000 bytes takes
  // two clusters of 4096 and counts as 8192 bytes.
  const uint64_t clusters = is_directory ? CountDirectoryClusters(RankOfFirst(first))
                                         : DivideUp(size, volume_.ClusterBytes());
  FatFileInfo info(entry, directory.path,
                   {.position = volume_.PositionOfEntry(visit.place, entry.index),
                    .allocated = clusters * volume_.ClusterBytes(),
                    .entry_number = options_.entry_number});
  path = info.GetEntryPath();
  if (path.size() > kLongestPath) throw CorruptDirectory(Here());

  // Looked at before the verdict on the directory, so these files are left out even where
  // everything else is kept whole.
  if (options_.find_page_files && IsExcludedSystemFile(info.name(), visit.in_root())) {
    return Verdict::kLeaveOut;
  }
  // The verdict is handed on to subdirectories this way, and the filter is not asked again
  // anywhere below.
  if (directory.verdict == Verdict::kKeepWhole) return Verdict::kKeepWhole;
  const Verdict verdict = options_.filter->Filter(info);
  // The answer may be any number, and the valid ones run from 0 to 4 without a gap.
  if (verdict < Verdict::kKeepOnlyEntry || verdict > Verdict::kKeepIfNotEmpty) {
    throw Canceled(Here());
  }
  return verdict;
}

uint64_t Walk::CountDirectoryClusters(uint32_t rank) const {
  // Nothing is marked as visited here, since the filter may still leave the directory out. The
  // bound is therefore what ends a chain that loops: it cannot have more clusters than the table
  // has links.
  const uint64_t most =
      std::min<uint64_t>(kLargestChain / volume_.ClusterBytes(), table_.links().size());
  for (uint64_t count = 1; count <= most; ++count) {
    const uint32_t link = table_.links()[rank];
    if (link == FatTable::kEnd) return count;
    if (link < FatTable::kFirstLink) break;
    rank = link - FatTable::kFirstLink;
  }
  throw CorruptFAT(Here());
}

void Walk::ProcessSubdirectory(const fat::Entry& entry, uint32_t first, const Visit& visit,
                               Verdict verdict, std::u16string path) {
  // The root is processed completely before any other directory is taken from the queue, so this
  // is known by the time the console's files are seen.
  if (visit.in_root() && fat::GetName(entry.data) == kRecoveryConsole) console_ = first;
  if (verdict == Verdict::kKeepOnlyEntry) {
    // The size of a directory is unknown, so the largest number stands for it and the chain may
    // end anywhere. The clusters are claimed, but only the two dot entries are counted as
    // contents.
    CheckFileChain(RankOfFirst(first), ~uint64_t{0}, true);
    return RecordDirectory(first, 2);
  }
  // A quick walk goes one level down when it looks for page files and otherwise stays in the root.
  const bool wanted = !options_.quick || (options_.find_page_files && visit.in_root());
  if (wanted) Queue(first, visit.directory, verdict, std::move(path));
}

void Walk::ProcessFile(const fat::Entry& entry, uint32_t first, const Visit& visit) {
  const uint32_t rank = RankOfFirst(first);
  const fat::ShortName name = fat::GetName(entry.data);
  // With a filter these files never get here, as AskFilter has left them out already.
  const bool is_page_file = options_.find_page_files && !options_.filter &&
                            IsExcludedSystemFile(fat::DisplayName(entry.data), visit.in_root());
  if (is_page_file) contents_.page_files.push_back(rank);

  const uint32_t size = fat::entry::kSize.Get(entry.data);
  if (size == volume_.layout.sector_size) {
    const bool in_console = console_ != kNone && directories_[visit.directory].first == console_;
    if ((visit.in_root() && name == kBootSectorInRoot) ||
        (in_console && name == kBootSectorInConsole)) {
      // Clusters are listed here, while page_files takes ranks.
      contents_.boot_sector_copies.push_back(first);
    }
  }
  // Must run before the digest is made, because it cuts the chain whose clusters the digest takes
  // in. Only the old swap file may have fewer clusters than its size calls for.
  const uint64_t walked = CheckFileChain(rank, size, name == kOldSwapFile);
  if (options_.digests && !is_page_file) AddFileDigest(entry, first, visit);
  RecordFile(rank, walked);
}

// Ends the chain where the file ends. The answer is how much of `size` the chain holds, which may
// be less only with `may_be_short`.
uint64_t Walk::CheckFileChain(uint32_t rank, uint64_t size, bool may_be_short) {
  for (uint64_t bytes = volume_.ClusterBytes();; bytes += volume_.ClusterBytes()) {
    if (visited_.Test(rank)) throw CorruptFAT(Here());  // in two chains, or twice in one
    visited_.Set(rank);
    uint32_t& link = table_.links()[rank];
    // `bytes` is where the current cluster ends. A file of 5000 bytes with clusters of 4096 goes
    // on at 4096 and stops at 8192. Clusters linked behind that point stay unvisited, so
    // DropUnreached invalidates them.
    if (bytes >= size) {
      if (link != FatTable::kEnd) info_.analysis_flags |= PartitionInfo::kNeedsRepair;
      link = FatTable::kEnd;
      return size;
    }
    if (link == FatTable::kEnd) {
      // The chain is too short for the file. If no damage has been noted so far, the size is
      // blamed, otherwise the table.
      const bool was_sound = (info_.analysis_flags & PartitionInfo::kNeedsRepair) == 0;
      if (!may_be_short && was_sound) throw InvalidFileSize(Here());
      if (!may_be_short) throw CorruptFAT(Here());
      // The largest number means that the size was not known, so an early end is no finding then.
      if (size != ~uint64_t{0}) info_.analysis_flags |= PartitionInfo::kNeedsRepair;
      return bytes;
    }
    if (link < FatTable::kFirstLink) throw CorruptFAT(Here());
    rank = link - FatTable::kFirstLink;
  }
}

void Walk::RecordFile(uint32_t rank, uint64_t size) {
  const uint32_t sector_size = volume_.layout.sector_size;
  contents_.files.push_back({rank, static_cast<uint32_t>(DivideUp(size, sector_size))});
  ++info_.file_count;
  info_.total_file_bytes += size;
  Count(size);
}

void Walk::RecordDirectory(uint32_t first, uint32_t entries) {
  if (first == volume_.Root()) info_.record_count = entries;
  // The fixed root has no rank and keeps its special value.
  const uint32_t chain = first == FatVolume::kFixedRoot ? first : table_.RankOf(first);
  contents_.directories.push_back({chain, entries});
  ++info_.directory_count;
  Count(uint64_t{entries} * fat::kEntrySize);
}

// Adds to the clusters that everything would take, for each size that a cluster may have.
void Walk::Count(uint64_t bytes) {
  // The first element is for clusters of one sector, and each further one for clusters twice as
  // large. 5000 bytes in sectors of 512 add 10, 5, 3, 2, 1 and so on; halving with rounding up
  // gives the same as dividing anew.
  uint64_t clusters = DivideUp(bytes, volume_.layout.sector_size);
  for (uint32_t& needed : info_.fat.needed_clusters) {
    needed += clusters;
    clusters = (clusters + 1) / 2;
  }
}

// Of what tells that a file has changed: its entry, but for the date of the last access, and where
// it lies.
void Walk::AddFileDigest(const fat::Entry& entry, uint32_t first, const Visit& visit) {
  const uint64_t position = volume_.PositionOfEntry(visit.place, entry.index);
  // The list has to be sorted for this search.
  if (std::ranges::binary_search(options_.without_digest, position)) return;
  std::array<uint8_t, fat::kEntrySize> bytes;
  std::copy_n(entry.data, bytes.size(), bytes.begin());
  // Reading a file may change this date, and that must not make the file look changed.
  fat::entry::kAccessDate.Set(bytes.data(), 0);
  const std::vector<uint64_t> clusters = table_.ClustersOfChain(table_.RankOf(first));
  // The first cluster is left out, since the entry that was hashed above names it already. The
  // chain has at least one cluster, so the iterator stays in range.
  const std::vector<uint32_t> list(clusters.begin() + 1, clusters.end());
  contents_.digests.push_back(
      {first, Md5()
                  .Update(bytes)
                  .Update({reinterpret_cast<const uint8_t*>(list.data()), list.size() * 4})
                  .Finish()});
}

void Walk::AddDirectoryDigest(std::span<const uint8_t> contents, const DirectoryPlace& place) {
  // Needs a place that is not empty, which ProcessDirectory sees to. The numbers are narrowed to
  // 32 bits because the digest covers four bytes for each.
  const std::vector<uint32_t> list(place.begin(), place.end());
  contents_.digests.push_back(
      {list[0], Md5()
                    .Update(contents)
                    .Update({reinterpret_cast<const uint8_t*>(list.data()), list.size() * 4})
                    .Finish()});
}

void Walk::CountLostChains() {
  const std::vector<uint32_t>& links = table_.links();
  // A chain starts at a cluster that no link leads to. A closed loop has no such cluster, so it is
  // not counted and is left to DropUnreached.
  Bitmap is_linked_to(links.size());
  for (const uint32_t link : links) {
    if (link >= FatTable::kFirstLink) is_linked_to.Set(link - FatTable::kFirstLink);
  }
  const uint64_t longest_file = kLargestChain / volume_.ClusterBytes();
  for (uint32_t head = 0; head < links.size(); ++head) {
    if (is_linked_to.Test(head)) continue;
    uint64_t clusters = 0;
    for (uint32_t rank = head; !visited_.Test(rank);) {
      visited_.Set(rank);
      const uint32_t link = links[rank];
      const bool ends = link < FatTable::kFirstLink || visited_.Test(link - FatTable::kFirstLink);
      // A chain longer than a file can be is counted in several pieces. It ends at a link that
      // leads nowhere or into clusters that were visited before.
      if (++clusters == longest_file || ends) {
        RecordFile(rank, clusters * volume_.ClusterBytes());
        clusters = 0;
      }
      if (ends) break;
      rank = link - FatTable::kFirstLink;
    }
  }
}

void Walk::DropUnreached() {
  bool found = false;
  for (uint32_t rank = 0; rank < table_.links().size(); ++rank) {
    if (visited_.Test(rank)) continue;
    table_.links()[rank] = FatTable::kInvalid;
    found = true;
  }
  // With a filter or a list of kept files, unreached clusters are to be expected. Without either
  // they belong to nothing, and the volume needs repair.
  if (found && !options_.filter && KeepsAll(options_.kept_files)) {
    info_.analysis_flags |= PartitionInfo::kNeedsRepair;
  }
}

}  // namespace

// The volume must be loaded, since reading the table depends on its layout.
FatContents WalkFat(FatVolume& volume, const FatWalkOptions& options) {
  return Walk(volume, options).Run();
}

}  // namespace resizer
