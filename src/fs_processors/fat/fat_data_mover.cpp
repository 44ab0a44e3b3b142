/*
 * Copies file data to its new clusters in batches whose order is fixed by the constructor. Run
 * gives each batch to a BlockWriter, which calls back to have the buffer filled from the source.
 * When clusters are joined in place, that callback also saves the unread clusters that the batch
 * is about to overwrite; ReadJoined later takes them from memory instead of the drive. unread_
 * tells what still has to be read and lifted_ holds what was saved, so both must follow the
 * batches in exactly their order.
 */
#include "fs_processors/fat/fat_data_mover.h"

#include <algorithm>
#include <cstring>
#include <set>

#include "fs_processors/errors.h"
#include "kernel/rounding.h"

namespace resizer {

namespace {

// 256 MiB, the limit that CheckMemory sets for saved clusters.
constexpr uint64_t kMostLifted = 256 << 20;  // bytes

}  // namespace

FatDataMover::FatDataMover(const FatVolume& source, const FatVolume& target,
                           const FatPlacement& placement, bool in_place)
    : source_(source),
      target_(target),
      placement_(placement),
      in_place_(in_place),
      joins_(target.layout.cluster_size > source.layout.cluster_size) {
  PlanBatches();
}

// Counted from the start of the drive, so that positions in two partitions that begin at different
// sectors can be compared.
uint64_t FatDataMover::SourcePosition(size_t index) const {
  return source_.partition().info().start_sector +
         placement_.SourceSectorOf(placement_.unit(index));
}

uint64_t FatDataMover::TargetPosition(size_t index) const {
  return target_.partition().info().start_sector + target_.SectorOf(placement_.cluster(index));
}

// When not in place, nothing moves up, and all batches come from the second AddBatches call.
bool FatDataMover::MovesUp(size_t index) const {
  return in_place_ && TargetPosition(index) > SourcePosition(index);
}

void FatDataMover::PlanBatches() {
  if (in_place_) {
    AddBatches(batches_, true);
    // What moves up goes last batch first. If data at 100 and 200 goes to 200 and 300, writing the
    // first would destroy the second before it was read. What moves down is added after the
    // reversal and keeps its order.
    std::ranges::reverse(batches_);
  }
  AddBatches(batches_, false);
}

void FatDataMover::AddBatches(std::vector<Batch>& batches, bool moving_up) const {
  // The stretch, in sectors, that the writer handles at once.
  const uint64_t piece =
      BlockWriter::PieceBytes(target_.partition(), source_.partition().info().drive) /
      target_.layout.sector_size;
  const auto belongs = [&](size_t index) {
    return !placement_.stays(index) && MovesUp(index) == moving_up;
  };
  for (size_t i = 0; i < placement_.data_count();) {
    if (!belongs(i)) {
      ++i;
      continue;
    }
    const size_t from = i++;
    // A batch goes on while the target clusters follow each other, move the same way and start in
    // the same piece of the drive. With pieces of 2048 sectors, a batch from 2000 on ends before a
    // cluster that starts at 2048.
    while (i < placement_.data_count() &&
           TargetPosition(i) / piece == TargetPosition(from) / piece &&
           placement_.cluster(i) == placement_.cluster(i - 1) + 1 && belongs(i)) {
      ++i;
    }
    batches.push_back({from, i});
  }
}

void FatDataMover::Run() {
  // Must come before the first write: afterwards, giving up would leave the file system half
  // moved.
  if (in_place_ && joins_) CheckMemory();
  // At least 1, so that the buffer isn't empty when there are no batches.
  size_t longest = 1;
  for (const Batch& batch : batches_) longest = std::max(longest, batch.to - batch.from);
  BlockWriter writer(target_.partition(), source_.partition().info().drive,
                     longest * target_.ClusterBytes());
  for (const Batch& batch : batches_) {
    writer.WriteSectors(target_.SectorOf(placement_.cluster(batch.from)),
                        (batch.to - batch.from) * target_.layout.cluster_size,
                        [&](std::span<uint8_t> buffer) {
                          Read(batch, buffer.data());
                          // After Read, as the batch may overwrite its own source, and before the
                          // buffer is written, while the clusters in the way are still intact.
                          if (in_place_ && joins_) ClearTheWay(batch);
                        });
  }
  writer.Finish();
}

void FatDataMover::ClearTheWay(const Batch& batch) {
  // What this batch has just read is in the buffer and need not be saved.
  ForgetRead(batch);
  for (const uint32_t rank : FindInTheWay(batch)) {
    AlignedBuffer cluster(source_.ClusterBytes());
    source_.partition().ReadSectors(source_.SectorOf(source_.table.ClusterOf(rank)),
                                    source_.layout.cluster_size, cluster.data());
    lifted_.emplace(rank, std::move(cluster));
    // Its place on the drive is about to be overwritten, so a later batch must not save it again
    // from there.
    unread_.Clear(rank);
  }
}

void FatDataMover::Read(const Batch& batch, uint8_t* buffer) {
  const uint64_t cluster_bytes = target_.ClusterBytes();
  if (joins_) {
    for (size_t i = batch.from; i < batch.to; ++i) {
      ReadJoined(i, buffer + (i - batch.from) * cluster_bytes);
    }
    return;
  }
  const uint32_t size = target_.layout.cluster_size;
  for (size_t from = batch.from; from < batch.to;) {
    // Units that also follow each other in the source are read at once.
    const size_t to = placement_.EndOfSourceRun(from, batch.to);
    source_.partition().ReadSectors(placement_.SourceSectorOf(placement_.unit(from)),
                                    (to - from) * size,
                                    buffer + (from - batch.from) * cluster_bytes);
    from = to;
  }
}

// Fills one target cluster from several source clusters, in the order of the file.
void FatDataMover::ReadJoined(size_t index, uint8_t* buffer) {
  const std::vector<uint32_t> ranks = placement_.RanksOf(placement_.unit(index));
  const uint64_t cluster_bytes = source_.ClusterBytes();
  for (size_t from = 0; from < ranks.size();) {
    const uint64_t first = source_.table.ClusterOf(ranks[from]);
    const auto lifted = lifted_.find(ranks[from]);
    size_t to = from + 1;
    if (lifted != lifted_.end()) {
      std::memcpy(buffer + from * cluster_bytes, lifted->second.data(), cluster_bytes);
      // Each cluster is needed only once, so its memory is given back right away.
      lifted_.erase(lifted);
    } else {
      // Clusters 5, 6 and 9 take two reads. A run also stops at a saved cluster, whose place on
      // the drive may already hold other data.
      while (to < ranks.size() && !lifted_.contains(ranks[to]) &&
             source_.table.ClusterOf(ranks[to]) == first + (to - from)) {
        ++to;
      }
      source_.partition().ReadSectors(source_.SectorOf(first),
                                      (to - from) * source_.layout.cluster_size,
                                      buffer + from * cluster_bytes);
    }
    from = to;
  }
  // The file ends within the cluster.
  std::memset(buffer + ranks.size() * cluster_bytes, 0,
              target_.ClusterBytes() - ranks.size() * cluster_bytes);
}

// Goes through all batches as Run will, without the data.
void FatDataMover::CheckMemory() {
  // Marks only what the batches will read. Clusters that stay in place are in no batch and need no
  // saving.
  unread_.Init(source_.table.links().size());
  for (const Batch& batch : batches_) {
    for (size_t i = batch.from; i < batch.to; ++i) {
      for (const uint32_t rank : placement_.RanksOf(placement_.unit(i))) unread_.Set(rank);
    }
  }
  // The rehearsal uses up unread_, so Run needs the full set back at the end.
  const Bitmap all = unread_;
  std::set<uint32_t> lifted;
  for (const Batch& batch : batches_) {
    ForgetRead(batch);
    // Releases what the batch reads before adding what it displaces, in the same order as Run.
    for (size_t i = batch.from; !lifted.empty() && i < batch.to; ++i) {
      for (const uint32_t rank : placement_.RanksOf(placement_.unit(i))) lifted.erase(rank);
    }
    for (const uint32_t rank : FindInTheWay(batch)) {
      lifted.insert(rank);
      unread_.Clear(rank);
    }
    // With clusters of 4 KiB, 65536 may be held at once.
    if (lifted.size() * source_.ClusterBytes() > kMostLifted) throw ResizeImpossible(Here());
  }
  unread_ = all;
}

void FatDataMover::ForgetRead(const Batch& batch) {
  for (size_t i = batch.from; i < batch.to; ++i) {
    for (const uint32_t rank : placement_.RanksOf(placement_.unit(i))) unread_.Clear(rank);
  }
}

// Finds source clusters that the target range of the batch touches and that are still unread.
std::vector<uint32_t> FatDataMover::FindInTheWay(const Batch& batch) const {
  const uint64_t data = source_.partition().info().start_sector + source_.layout.DataStart();
  const uint32_t size = source_.layout.cluster_size;
  const uint64_t from = TargetPosition(batch.from);
  const uint64_t to = from + (batch.to - batch.from) * target_.layout.cluster_size;
  std::vector<uint32_t> ranks;
  if (to <= data) return ranks;
  // Rounded outwards, as a cluster touched in part is lost, too. With data from sector 1000 on, 8
  // sectors to a cluster and a target of 1012 to 1028, clusters 1 to 3 are in the way.
  const uint64_t end = std::min(DivideUp(to - data, size), source_.layout.cluster_count);
  for (uint64_t cluster = from > data ? (from - data) / size : 0; cluster < end; ++cluster) {
    // Tested first, as only used clusters are looked up by rank.
    if (!source_.table.used_clusters().Test(cluster)) continue;
    const uint32_t rank = source_.table.RankOf(cluster);
    if (unread_.Test(rank)) ranks.push_back(rank);
  }
  return ranks;
}

}  // namespace resizer
