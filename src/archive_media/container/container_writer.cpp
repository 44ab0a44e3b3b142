/*
 * Data written here first collects in a cache of consecutive logical blocks and reaches the file
 * only when FlushCache gives them newly allocated physical blocks. Place then points the block map
 * at the new blocks and releases the old ones, so the last committed state stays whole until
 * Commit writes a new header. Whatever reads or changes the map for itself, such as Resize,
 * Discard and FindAllocated, has to empty the cache first. flush() works from the data up to the
 * header: cache, map pages, allocator, commit.
 */
#include "archive_media/container/container_writer.h"

#include <algorithm>
#include <cstring>
#include <limits>
#include <utility>

#include "kernel/errors/borders.h"
#include "kernel/rounding.h"
namespace backupmedia {

namespace {

constexpr uint64_t kCacheSize = 8 << 20;
constexpr uint64_t kSizeLimit = std::numeric_limits<int64_t>::max();

}  // namespace

// The base takes over `file` first, so `writable_` has to be drawn from `file_`; the allocator in
// turn needs `writable_` already bound.
ContainerWriter::ContainerWriter(std::unique_ptr<WritableContainerFile> file,
                                 std::span<uint8_t> header_block)
    : ContainerArchive(std::move(file), header_block),
      writable_(static_cast<WritableContainerFile&>(*file_)),
      allocator_(writable_, header_block),
      cache_(kCacheSize) {}

void ContainerWriter::write(const void* buffer, uint64_t count, uint64_t& done) {
  done = 0;
  // The subtraction cannot wrap because the position was checked before it. A write that would
  // pass the limit stores nothing and leaves `done` at 0.
  if (count == 0 || position_ > kSizeLimit || count > kSizeLimit - position_) return;
  RecordErrors(*this, [&] {
    if (position_ > size_) Resize(position_);
    const auto* bytes = static_cast<const uint8_t*>(buffer);
    while (done < count) {
      const std::span<uint8_t> place = CacheFor(position_, count - done);
      std::memcpy(place.data(), bytes + done, place.size());
      done += place.size();
      position_ += place.size();
      // The size grows with each piece, so that after a failure it covers exactly what the cache
      // has taken.
      size_ = std::max(size_, position_);
    }
  });
}

void ContainerWriter::flush() {
  RecordErrors(*this, [this] {
    // The cache comes first because placing its blocks changes the map. Storing the map uses the
    // allocator, so the allocator's own state follows, and the header comes last because it holds
    // the roots of both.
    FlushCache();
    blocks_.Flush(allocator_);
    allocator_.Flush();
    Commit();
  });
}

void ContainerWriter::set_size(uint64_t size) {
  RecordErrors(*this, [&] {
    if (size > kSizeLimit) throw Common::Error(Here(), file_errors::kDiskFull);
    Resize(size);
    position_ = size;
  });
}

void ContainerWriter::control(control_request& request) {
  if (auto* range = request.As<DiscardRangeRequest>()) {
    RecordErrors(*this, [&] { Discard(range->offset, range->length); });
  } else {
    ContainerArchive::control(request);
  }
}

// Splits the range at the borders of the cache, whose blocks are newer than the file's. With
// blocks of 4096 bytes and blocks 2 and 3 cached, 10000 bytes from 4096 on come as 4096 from the
// file and 5904 from the cache.
void ContainerWriter::ReadRange(uint64_t position, std::span<uint8_t> bytes, uint64_t& done) {
  while (!bytes.empty()) {
    uint64_t length = bytes.size();
    if (cache_count_ > 0 && position >= cache_start() && position < cache_end()) {
      length = std::min(length, cache_end() - position);
      std::memcpy(bytes.data(), &cache_[position - cache_start()], length);
      done += length;
    } else {
      if (cache_count_ > 0 && position < cache_start()) {
        length = std::min(length, cache_start() - position);
      }
      ContainerArchive::ReadRange(position, bytes.first(length), done);
    }
    position += length;
    bytes = bytes.subspan(length);
  }
}

std::vector<AllocatedRange> ContainerWriter::FindAllocated(uint64_t position, uint64_t length) {
  FlushCache();
  return ContainerArchive::FindAllocated(position, length);
}

// The cache's place for the data from `position` on: as much of `length` bytes as it can take.
std::span<uint8_t> ContainerWriter::CacheFor(uint64_t position, uint64_t length) {
  const uint64_t capacity = cache_.size() / block_size_;
  const uint64_t block = position / block_size_;
  const uint64_t offset = position % block_size_;
  const uint64_t end = cache_first_ + cache_count_;
  // The cache can only grow at its end, block by block without a gap; any other place starts it
  // anew.
  if (block < cache_first_ || block > end || (block == end && cache_count_ == capacity)) {
    FlushCache();
    cache_first_ = block;
  }

  const uint64_t index = block - cache_first_;
  if (index == cache_count_) {
    // Blocks that will be overwritten whole need not be read. With 4096-byte blocks and an empty
    // cache, 10000 bytes at 8192 take two blocks unread; the next call loads the third for the
    // last 1808 bytes. The count rises only after loading, so a block that failed to load is not
    // taken for cached.
    const uint64_t whole = offset == 0 ? std::min(length / block_size_, capacity - index) : 0;
    if (whole == 0) LoadBlock(block, std::span(cache_).subspan(index * block_size_, block_size_));
    cache_count_ += std::max<uint64_t>(whole, 1);
  }
  const uint64_t room = (cache_count_ - index) * block_size_ - offset;
  return std::span(cache_).subspan(index * block_size_ + offset, std::min(room, length));
}

// What the block holds now, with zeros behind the end of the data.
void ContainerWriter::LoadBlock(uint64_t block, std::span<uint8_t> place) {
  std::ranges::fill(place, 0);
  const uint64_t start = block * block_size_;
  if (start >= size_) return;
  uint64_t done = 0;
  // The base's version is called by name, since this block is not in the cache yet. Reading stops
  // at the end of the data, so old bytes behind it stay out.
  ContainerArchive::ReadRange(start, place.first(std::min(place.size(), size_ - start)), done);
}

void ContainerWriter::FlushCache() {
  // The allocator may answer shorter runs than asked for. If a write fails, the next flush starts
  // again at the first block and releases the places given in this round.
  for (uint64_t done = 0; done < cache_count_;) {
    const BlockMap::Run run = allocator_.Allocate(cache_count_ - done);
    Place(cache_first_ + done, run.physical, run.count);
    writable_.WriteBlocks(run.physical,
                          std::span(cache_).subspan(done * block_size_, run.count * block_size_));
    done += run.count;
  }
  cache_count_ = 0;  // until here the cache counts, also after a failure
}

// Gives logical blocks new places, or none for physical block 0, and frees the old ones.
void ContainerWriter::Place(uint64_t first, uint64_t physical, uint64_t count) {
  while (count > 0) {
    const BlockMap::Run old = blocks_.Lookup(first, count);
    // The map changes before the old blocks are released, so none is free while still mapped.
    // Placing blocks 10 to 15 at 100, with 10 to 13 at 40 and the rest unmapped, maps four to 100
    // and releases 40 to 43, then maps two to 104.
    if (old.physical != 0 || physical != 0) blocks_.MapRange(first, physical, old.count);
    if (old.physical != 0) allocator_.Release(old.physical, old.count);
    first += old.count;
    if (physical != 0) physical += old.count;
    count -= old.count;
  }
}

void ContainerWriter::Resize(uint64_t size) {
  FlushCache();
  const uint64_t end = DivideUp(size_, block_size_);
  const uint64_t new_end = DivideUp(size, block_size_);
  // Shrinking leaves the last block as it is, so growing must clear its tail. From size 5000 with
  // 4096-byte blocks, block 1 is cached with 904 bytes of data and 3192 zeros.
  if (size > size_ && size_ % block_size_ != 0 && blocks_.Lookup(end - 1, 1).physical != 0) {
    CacheFor(size_, 1);  // clears what an earlier, longer state left behind the end
  }
  if (new_end < end) Place(new_end, 0, end - new_end);
  size_ = size;
}

void ContainerWriter::Discard(uint64_t offset, uint64_t length) {
  FlushCache();
  // Limits the length so that the sum below cannot wrap; an offset above the limit leaves a length
  // of 0.
  length = std::min(length, kSizeLimit - std::min(offset, kSizeLimit));
  // Rounds inwards, because only whole blocks can be unmapped: offset 1000 and length 10000 with
  // 4096-byte blocks free block 1 alone.
  const uint64_t first = DivideUp(offset, block_size_);
  const uint64_t end = (offset + length) / block_size_;
  if (first < end) Place(first, 0, end - first);
}

void ContainerWriter::Commit() {
  ContainerHeader header = writable_.header();
  header.logical_size = size_;
  header.committed_size = committed_size_;
  header.allocation_cursor = allocator_.cursor();

  std::vector<uint8_t> block(block_size_);
  blocks_.StoreRoot(RegionOf(block, header, MapRegion::kBlocks));
  allocator_.StoreRoots(block);

  // Freed blocks can be used again once no reader is left that might lead to them.
  const auto allocated = RegionOf(block, header, MapRegion::kAllocated);
  const auto reserved = RegionOf(block, header, MapRegion::kReserved);
  // The lock is tried only when the two roots differ, that is, when a reset would gain something.
  const bool reset = !std::ranges::equal(allocated, reserved) && writable_.LockOutReaders();
  if (reset) {
    std::ranges::copy(allocated, reserved.begin());
    // The search starts over, because freed blocks may lie before the old cursor.
    header.allocation_cursor = kFirstDataBlock;
  }
  writable_.CommitHeader(header, block, reset);
  // Only after the header is written; if the commit throws, the allocator goes on holding back the
  // freed blocks.
  if (reset) allocator_.Reset(block);
}

Common::Error OpenContainerWriter(rio_dir& folder, std::u16string_view name,
                                  std::unique_ptr<ArchiveCallback> callback, bool exclusive,
                                  std::unique_ptr<rio_file>& archive) {
  archive.reset();
  return AnswerErrors([&] {
    std::unique_ptr<rio_dir> parent(folder.open_parent(name));
    if (!parent) throw folder.take_error();
    auto file = std::make_unique<WritableContainerFile>(std::move(parent), std::u16string(name),
                                                        std::move(callback), exclusive);
    std::vector<uint8_t> header_block = file->Open();
    archive = std::make_unique<ContainerWriter>(std::move(file), header_block);
  });
}

}  // namespace backupmedia
