/*
 * Tells a backup which clusters of a FAT file system matter: those in use, those of directories,
 * those where chunks start and those unchanged since the previous backup. The methods work on
 * contents_, the result of walking the directories, and on the links of the table. Within the
 * methods clusters go by rank, their index in the links, and the results are by cluster number.
 * TraverseFiles changes the links themselves, so what it drops is also missing from later results.
 */
#include <algorithm>

#include "fs_processors/fat/fat_processor.h"
#include "fs_processors/previous_digests.h"

namespace resizer {

namespace {

// The last cluster sets the size, which relies on cluster numbers rising with the ranks. Clusters
// 3 and 9 give 10 bits; no ranks at all give a single clear bit.
Bitmap ToClusters(const FatTable& table, const Bitmap& ranks) {
  std::vector<uint64_t> clusters;
  for (const uint64_t rank : ranks.Positions()) clusters.push_back(table.ClusterOf(rank));
  Bitmap result(clusters.empty() ? 1 : clusters.back() + 1);
  for (const uint64_t cluster : clusters) result.Set(cluster);
  return result;
}

}  // namespace

void FATProcessor::TraverseFiles(FileFilter& filter, uint32_t option, bool with_hash) {
  FatWalkOptions options{.find_page_files = exclude_page_files_,
                         .kept_files = kept_files_,
                         .filter = &filter,
                         .entry_number = option,
                         .digests = with_hash};
  if (with_hash) options.without_digest = QuerySnapshotHash();
  Walk(options);

  // What the filter saw but did not keep goes, too.
  FatTable& table = volume_.table;
  Bitmap included(table.links().size());
  const auto include = [&](uint32_t first) {
    // The fixed root directory lies outside the clusters and has no chain to follow.
    if (first == FatVolume::kFixedRoot) return;
    table.ForEachInChain(first, [&](uint32_t rank) { included.Set(rank); });
  };
  for (const FatContents::File& file : contents_.files) include(file.first);
  for (const FatContents::Directory& directory : contents_.directories) include(directory.first);
  for (uint32_t rank = 0; rank < included.count(); ++rank) {
    // GetIncrementalHash and GetUsedBlocks look at the links to see what is included, so this is
    // what removes a file from their results.
    if (!included.Test(rank)) table.links()[rank] = FatTable::kInvalid;
  }
}

// Walks at most once for the digests: has_digests_ tells whether they are there already.
void FATProcessor::CollectDigests() {
  if (has_digests_) return;
  Walk({.find_page_files = exclude_page_files_,
        .kept_files = kept_files_,
        .digests = true,
        .without_digest = QuerySnapshotHash()});
}

// Only the first cluster of each file and directory is marked; the chains are not followed.
Bitmap FATProcessor::TakeExclusions() {
  Bitmap firsts(volume_.table.links().size());
  for (const FatContents::File& file : contents_.files) firsts.Set(file.first);
  for (const FatContents::Directory& directory : contents_.directories) {
    if (directory.first != FatVolume::kFixedRoot) firsts.Set(directory.first);
  }
  return ToClusters(volume_.table, firsts);
}

MetadataBitmaps FATProcessor::TakeMetadataBitmaps() {
  CollectDigests();
  const FatTable& table = volume_.table;
  Bitmap directories(table.links().size());
  Bitmap starts(table.links().size());
  const auto add_starts = [&](uint32_t first) {
    // With chunks of one cluster there is nothing to mark, and a size of 0 must not reach the
    // division below.
    if (hash_chunk_size_ < 2) return;
    uint64_t position = 0;
    uint32_t previous = 0;
    table.ForEachInChain(first, [&](uint32_t rank) {
      // A chunk starts after every hash_chunk_size_ clusters of the file and wherever the chain
      // jumps. With chunks of 4, the ranks 10 to 14, 20, 21 give starts at 10, 14 and 20. A jump
      // doesn't restart the count of positions.
      if (position++ % hash_chunk_size_ == 0 || rank != previous + 1) starts.Set(rank);
      previous = rank;
    });
  };
  for (const FatContents::File& file : contents_.files) add_starts(file.first);
  for (const FatContents::Directory& directory : contents_.directories) {
    if (directory.first == FatVolume::kFixedRoot) continue;
    add_starts(directory.first);
    table.ForEachInChain(directory.first, [&](uint32_t rank) { directories.Set(rank); });
  }
  return {.metadata = ToClusters(table, directories), .chunk_starts = ToClusters(table, starts)};
}

// Compares the new digests with those of the previous backup, then replaces the old ones in `hash`
// by the new.
void FATProcessor::GetIncrementalHash(IncrementalHash& hash) {
  CollectDigests();
  const FatTable& table = volume_.table;
  constexpr size_t kDigest = sizeof(Md5::Digest);
  const auto is_included = [&](uint32_t cluster) {
    return table.links()[table.RankOf(cluster)] >= FatTable::kEnd;
  };

  hash.unchanged_blocks.Init(volume_.layout.cluster_count);
  const PreviousDigests previous(hash);
  uint32_t last = 0;
  for (const auto& [cluster, digest] : contents_.digests) {
    if (!is_included(cluster)) continue;
    // Counts unchanged files as well, since their digests are passed on, too.
    last = std::max(last, cluster);
    if (!previous.Has(cluster, digest)) continue;
    // One digest, filed under the first cluster, stands for the file, so a match covers its whole
    // chain.
    for (const uint64_t each : table.ClustersOfChain(table.RankOf(cluster))) {
      hash.unchanged_blocks.Set(each);
    }
  }

  // Until here `hash` held the previous digests as input, so this must not come before the
  // comparison.
  hash.previous_hashed.Init(uint64_t{last} + 1);
  for (const auto& each : contents_.digests) {
    if (is_included(each.cluster)) hash.previous_hashed.Set(each.cluster);
  }
  IndexedBitmap hashed;
  hashed.Build(hash.previous_hashed);
  hash.digests.assign(hash.previous_hashed.CountSetBits() * kDigest, 0);
  for (const auto& [cluster, digest] : contents_.digests) {
    if (!is_included(cluster)) continue;
    // Digests are packed in the order of their clusters. If 5, 9 and 30 have one, that of 30 has
    // two before it and goes to byte 32.
    std::ranges::copy(digest, &hash.digests[hashed.CountSetBits(0, cluster) * kDigest]);
  }
}

// Without page files, bad clusters, and those that belong to nothing.
Bitmap FATProcessor::GetUsedBlocks() {
  if (!has_contents_) Analyze({.trust_copies = true});
  const FatTable& table = volume_.table;
  // A copy, so the table keeps its own record of used clusters.
  Bitmap used = table.used_clusters();
  for (uint32_t rank = 0; rank < table.links().size(); ++rank) {
    if (table.links()[rank] < FatTable::kEnd) used.Clear(table.ClusterOf(rank));
  }
  // Page files have ordinary links and pass the test above, so their chains have to be followed.
  for (const uint32_t first : contents_.page_files) {
    table.ForEachInChain(first, [&](uint32_t rank) { used.Clear(table.ClusterOf(rank)); });
  }
  return used;
}

}  // namespace resizer
