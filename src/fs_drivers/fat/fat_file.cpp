/*
 * Reads, writes and resizes one file by following its cluster chain and keeping its directory
 * entry in step. The current run of adjoining clusters is cached, and Seek() moves it forward or
 * starts again; all access to data goes through it. Growing links new clusters at once, but the
 * size in the entry follows only with Flush() or a cut. The order of these steps keeps the entry
 * on the device from promising more than the chain holds.
 */
#include "fs_drivers/fat/fat_file.h"

#include <algorithm>
#include <cstring>

#include "fs_drivers/failure.h"
#include "fs_drivers/fat/entry_times.h"
#include "kernel/rounding.h"
#include "kernel/times.h"

namespace entry = fat::entry;

// Holding the directory keeps its entries alive as long as the file is open. The size is a copy
// from here on, and it may run ahead of the entry until Store().
FATDriver::FATFile::FATFile(std::shared_ptr<FATDirectory> directory, uint32_t index)
    : directory_(std::move(directory)),
      driver_(directory_->driver()),
      entry_(index),
      size_(entry::kSize.Get(directory_->entries()[index])) {
  Rewind();
}

FATDriver::FATFile::~FATFile() { directory_->ForgetFile(entry_); }

// --- The chain ----------------------------------------------------------------------------------

uint32_t FATDriver::FATFile::ClustersFor(uint64_t size) const {
  return static_cast<uint32_t>(DivideUp(size, driver_.ClusterBytes()));
}

void FATDriver::FATFile::SetFirstCluster(uint32_t cluster) {
  directory_->entries().BeginChange(entry_);
  driver_.SetFirstCluster(directory_->entries()[entry_], cluster);
}

// Leaves an empty run whose `next` is the first cluster, so the next Advance() fetches the
// beginning of the chain.
void FATDriver::FATFile::Rewind() {
  run_ = {0, 0, FirstCluster()};
  run_index_ = 0;
  undone_ = driver_.undone();
}

// Makes the cached run contain the cluster with this index in the file. Chains lead only forward,
// so an earlier index starts anew, as does an undone change, which may have altered the chain.
// When the chain is too short, the answer is false and the run stays at the chain's last one;
// Grow() relies on that.
bool FATDriver::FATFile::Seek(uint32_t index) {
  if (index < run_index_ || undone_ != driver_.undone()) Rewind();
  while (index >= run_index_ + run_.length()) {
    if (!Advance()) return false;
  }
  return true;
}

bool FATDriver::FATFile::Advance() {
  ClusterRun next = run_;
  if (!driver_.table().GetRun(next)) return false;
  // Adjoining runs are joined, and run_index_ keeps pointing at the start of the joined run.
  // MakeContiguous() can therefore tell from run_index_ 0 that nothing lies apart.
  if (next.first == run_.end) {
    next.first = run_.first;
  } else {
    run_index_ += run_.length();
  }
  run_ = next;
  return true;
}

// Extends the chain to `count` clusters, at least 1, and answers how many there are, which is
// fewer when the volume is full. A chain that is long enough already is left alone. The new
// clusters are chained among themselves first and linked to the file last, so the file never leads
// into an unfinished chain.
uint32_t FATDriver::FATFile::Grow(uint32_t count) {
  if (Seek(count - 1)) return count;
  FATHandler& table = driver_.table();
  // The failed Seek() left the last run here, so this is the length of the chain: run_index_ 2 and
  // a run of 3 make 5 clusters.
  const uint32_t present = run_index_ + run_.length();
  const uint32_t last = present > 0 ? run_.end - 1 : 0;
  uint32_t first = 0, end = 0, length = present;
  driver_.Change([&] {
    bool together = present > 0;
    for (; length < count; ++length) {
      const std::optional<uint32_t> cluster = driver_.FindFreeCluster();
      if (!cluster) break;
      driver_.TakeCluster(*cluster);
      if (end != 0) {
        table.SetEntry(end, *cluster);
      } else {
        first = *cluster;
      }
      end = *cluster;
      together = together && table.AreTogether(last, end);
    }
    if (length == present) return;
    if (!together) driver_.KeepOrder();  // before anything leads there
    if (present > 0) {
      table.SetEntry(last, first);
      if (!together) driver_.StoreSteps();  // so that one entry is enough for Flush()
    } else {
      SetFirstCluster(first);
    }
  });
  if (length == present) return length;
  // The cached run ended at the old end of the chain; now it leads on to the new clusters without
  // a new start.
  run_.next = first;
  new_end_ = end;
  changed_ = true;
  return length;
}

// Shortens the chain to `count` clusters and frees the rest; a shorter chain stays as it is. Freed
// clusters may be in the cached run, hence the Rewind() at the end.
void FATDriver::FATFile::CutChain(uint32_t count) {
  FATHandler& table = driver_.table();
  if (count == 0) {
    const uint32_t first = FirstCluster();
    if (first == 0) return;
    driver_.Change([&] {
      SetFirstCluster(0);
      driver_.FreeChain(first);
    });
  } else if (Seek(count - 1)) {
    // With run_index_ 2, a run from cluster 20 and `count` 5, the last cluster to keep is 20 + (4
    // - 2) = 22.
    const uint32_t last = run_.first + (count - 1 - run_index_);
    const uint32_t behind = table.GetEntry(last);
    if (!table.IsCluster(behind)) return;
    driver_.Change([&] {
      directory_->entries().BeginChange(entry_);
      driver_.KeepOrder();  // the size is on the device before the chain is shorter
      table.SetEntry(last, table.EndMark());
      driver_.FreeChain(behind);
    });
  }
  Rewind();
}

// --- Data ---------------------------------------------------------------------------------------

FATDriver::FATFile::Place FATDriver::FATFile::Locate(uint64_t offset, uint64_t end) {
  const uint64_t cluster_size = driver_.ClusterBytes();
  if (!Seek(static_cast<uint32_t>(offset / cluster_size))) {
    Fail(Here(), file_errors::kFileCorrupted);
  }
  const uint32_t clusters = ClustersFor(end);
  // Goes on only while the next cluster adjoins, so Advance() joins the runs and `offset` stays
  // inside. The more it joins, the fewer pieces the caller has to transfer.
  while (run_index_ + run_.length() < clusters && run_.next == run_.end && Advance()) {
  }
  // With clusters of 4096 bytes, run_index_ 2 and a run of 3, offset 10000 is 1808 bytes into the
  // run, and at most 10480 bytes follow there.
  const uint64_t skipped = offset - run_index_ * cluster_size;
  return {driver_.SectorOf(run_.first) * driver_.SectorSize() + skipped,
          std::min(end - offset, run_.length() * cluster_size - skipped)};
}

uint64_t FATDriver::FATFile::Read(void* buffer, uint64_t offset, uint64_t size) {
  if (offset >= size_) return 0;
  size = std::min(size, size_ - offset);
  auto* const to = static_cast<uint8_t*>(buffer);
  for (uint64_t done = 0; done < size;) {
    const Place place = Locate(offset + done, offset + size);
    driver_.ReadBytes(place.position, {to + done, place.size});
    done += place.size;
  }
  return size;
}

uint64_t FATDriver::FATFile::Write(const void* buffer, uint64_t offset, uint64_t size) {
  const uint64_t largest = (uint64_t{1} << 32) - driver_.SectorSize();
  if (size == 0) return 0;
  // Fills the gap with zeros. SetSize() calls Write() in turn, but at the end of the file, so it
  // does not come back here.
  if (offset > size_) SetSize(offset);
  // A file that is longer than the limit already can still be overwritten up to its end, but it
  // cannot grow.
  size = std::min(size, std::max(size_, largest) - offset);
  if (size == 0) return 0;

  const uint64_t room = uint64_t{Grow(ClustersFor(offset + size))} * driver_.ClusterBytes();
  if (room <= offset) Fail(Here(), file_errors::kDiskFull);
  // On a full volume the part that fits is written, and the answer is smaller than asked. At
  // offset 4000 with two clusters of 4096 bytes, 4192 bytes fit.
  size = std::min(size, room - offset);
  const auto* const from = static_cast<const uint8_t*>(buffer);
  for (uint64_t done = 0; done < size;) {
    const Place place = Locate(offset + done, offset + size);
    const uint64_t end = offset + done + place.size;
    driver_.WriteBytes(place.position, {from + done, place.size},
                       end < size_ ? Fill::kRead : Fill::kNone);
    if (end > size_) {
      size_ = end;
      changed_ = true;
    }
    done += place.size;
  }
  return size;
}

void FATDriver::FATFile::SetSize(uint64_t size) {
  if (size > (uint64_t{1} << 32) - driver_.SectorSize()) {
    Fail(Here(), file_errors::kWriteFailed);
  }
  // Shrinking goes to the entry at once, while growing waits for Flush().
  if (size < size_) Store(size);
  if (size <= size_) return;

  // Taking all clusters first shows a full volume before any zeros are written. Clusters taken in
  // vain go with the next Store(), which cuts the chain to the size.
  if (Grow(ClustersFor(size)) < ClustersFor(size)) {
    Fail(Here(), file_errors::kDiskFull);
  }
  const uint64_t present = size_;
  const std::vector<uint8_t> zeros(std::min<uint64_t>(size - size_, 1 << 20));
  try {
    while (size_ < size) Write(zeros.data(), size_, std::min<uint64_t>(size - size_, zeros.size()));
  } catch (...) {
    size_ = present;
    throw;
  }
}

FileSystemDriver::FileObject::Extent FATDriver::FATFile::GetExtent(uint64_t offset) {
  const uint32_t sector_size = driver_.SectorSize();
  if (offset >= size_ || offset % sector_size != 0) {
    Fail(Here(), file_errors::kEndOfFile);
  }
  // The end is rounded up to a whole cluster because the answer is in whole sectors: 5000 bytes
  // divided by 512 would give 9 and lose the tail.
  const Place place = Locate(offset, RoundUp(size_, driver_.ClusterBytes()));
  return {place.position / sector_size, place.size / sector_size};
}

// --- The entry ----------------------------------------------------------------------------------

void FATDriver::FATFile::Flush() {
  if (changed_) Store(size_);
}

// Writes size and times into the entry, then drops clusters beyond the size. The members change
// only after Change() has succeeded, so a failure leaves the file marked as changed.
void FATDriver::FATFile::Store(uint64_t size) {
  driver_.Change([&] {
    if (new_end_ != 0) {  // the chain is on the device before the size is
      driver_.table().IncludeEntry(new_end_);
      driver_.KeepOrder();
    }
    directory_->entries().BeginChange(entry_);
    uint8_t* data = directory_->entries()[entry_];
    entry::kSize.Set(data, static_cast<uint32_t>(size));
    const int64_t now = CurrentTimeMilliseconds();
    ::SetTimes(data, {.modified = now, .created = 0, .accessed = now});
    CutChain(ClustersFor(size));
  });
  new_end_ = 0;
  size_ = size;
  changed_ = false;
}

void FATDriver::FATFile::SetTimes(const FileTimes& times) {
  // A later Store() would put the current time over the times set here, so pending changes go
  // first.
  Flush();
  directory_->entries().BeginChange(entry_);
  ::SetTimes(directory_->entries()[entry_], times);
}

void FATDriver::FATFile::Control(control_request& request) {
  if (auto* contiguous = request.As<MakeContiguousRequest>()) {
    MakeContiguous(contiguous->size);
  } else {
    FileObject::Control(request);
  }
}

// Moves the clusters of the first `size` bytes to one free stretch; the rest of the chain stays
// where it is. Until the entry points to the copy, the old chain is untouched, so a failed copy
// does the file no harm.
void FATDriver::FATFile::MakeContiguous(uint64_t size) {
  const uint32_t count = ClustersFor(std::min(size, size_));
  if (count == 0) return;
  FATHandler& table = driver_.table();
  Rewind();
  if (!Seek(count - 1)) Fail(Here(), file_errors::kFileCorrupted);
  if (run_index_ == 0) return;

  const uint32_t last = run_.first + (count - 1 - run_index_);
  const uint32_t behind = table.GetEntry(last);

  // The data lies at its new place before anything leads there.
  const ClusterRun place = driver_.FindFreeSpace(count);
  std::vector<uint8_t> data(driver_.ClusterBytes());
  for (uint32_t i = 0; i < count; ++i) {
    if (!Seek(i)) Fail(Here(), file_errors::kFileCorrupted);
    const uint32_t sectors = driver_.layout().cluster_size;
    driver_.ReadSectors(data.data(), driver_.SectorOf(run_.first + (i - run_index_)), sectors);
    driver_.WriteSectors(data.data(), driver_.SectorOf(place.first + i), sectors);
  }
  const uint32_t old_first = FirstCluster();
  driver_.Change([&] {
    // If 10, 11, 30 lead to 50 and the new place is 70 to 72, then 72 leads to 50, the entry to
    // 70, and 30 becomes an end. Without that end, FreeChain() would run on into 50, which the
    // file still uses.
    driver_.AllocateRun(place, behind);
    driver_.KeepOrder();
    SetFirstCluster(place.first);
    driver_.KeepOrder();
    table.SetEntry(last, table.EndMark());
    driver_.FreeChain(old_first);
  });
  Rewind();
}
