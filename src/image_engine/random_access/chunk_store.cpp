/*
 * Finds the bytes of a chunk through its run of slots in the slot tree, and puts a new version of
 * a chunk in place of the stored one. Reading collects the slots first and then follows one of two
 * layouts: a marker with a range of the input stream, or a list of blocks that are joined in
 * buffer_. Writing goes to blocks alone, so a chunk that lay in the input stream moves to blocks
 * the first time it is rewritten. The tree is changed only after the new blocks hold their data.
 */
#include "image_engine/random_access/chunk_store.h"

#include <algorithm>

#include "fs_processors/errors.h"
#include "image_engine/image_io.h"
#include "kernel/bytes.h"
#include "kernel/rounding.h"

namespace resizer {

namespace {

// A chunk's slots, up to the first one without a block. Their numbers may carry kSharedBlock.
using Slots = std::vector<uint32_t>;

bool IsSequential(const Slots& slots) { return !slots.empty() && slots[0] == kSequentialChunk; }

// The offset is split over two slots, high half first: slots 1, 16, 500 behind the marker give
// offset 2^32 + 16 and 500 bytes.
ImageRange SequentialRange(const Slots& slots) {
  return {uint64_t{slots[1]} << 32 | slots[2], slots[3]};
}

// Whether a slot holds a block of this point in time alone.
bool IsOwn(const Slots& slots, size_t index) {
  // An index past the end counts as not owned, so Write may ask about more blocks than the old
  // chunk had. The slots of a sequential chunk hold an offset and a length, which must not be
  // taken for block numbers.
  return index < slots.size() && !IsSequential(slots) && (slots[index] & kSharedBlock) == 0;
}

}  // namespace

ChunkStore::ChunkStore(ri_file& input, BlockStorage& storage, SlotTree& tree,
                       BlockAllocator* allocator, const RandomAccessHeader& header)
    : input_(input),
      storage_(storage),
      tree_(tree),
      allocator_(allocator),
      chunk_count_(header.chunk_count),
      slots_per_chunk_(header.slots_per_chunk) {}

std::vector<uint32_t> ChunkStore::ReadSlots(uint64_t chunk) {
  Slots slots;
  if (chunk >= chunk_count_) return slots;
  const uint64_t first = chunk * slots_per_chunk_;
  const uint32_t first_value = tree_.Get(first);
  if (first_value == kSequentialChunk) {
    // Taken over unmasked, because the halves of an offset may have any bit set, that of
    // kSharedBlock included.
    for (uint32_t i = 0; i < kSequentialSlots; ++i) slots.push_back(tree_.Get(first + i));
    return slots;
  }
  if ((first_value & ~kSharedBlock) == kNoBlock) return slots;

  const uint64_t block_count = storage_.GetBlockCount();
  for (uint32_t i = 0; i < slots_per_chunk_; ++i) {
    const uint32_t value = tree_.Get(first + i);
    const uint32_t block = value & ~kSharedBlock;
    if (block == kNoBlock) break;
    // With 10 blocks in the storage, block number 10 is refused, and so is an eleventh slot. The
    // second test bounds what ReadBlocks allocates even when slots repeat a block.
    if (block >= block_count || slots.size() == block_count) throw CorruptImage(Here());
    slots.push_back(value);
  }
  return slots;
}

// Bytes of a chunk in so many blocks. The first one begins with how many of them are spare.
uint32_t ChunkStore::FindSize(size_t block_count, const uint8_t* first_block) const {
  // Three blocks of 4096 leave 12284 bytes behind the prefix; with 100 spare ones the chunk has
  // 12184. A spare count equal to the room is refused too, as a size of 0 would look like a chunk
  // that is not stored.
  const uint64_t room = uint64_t{block_count} * storage_.block_size() - kPrefixSize;
  const auto spare = LoadLe<uint32_t>(first_block);
  if (spare >= room) throw CorruptImage(Here());
  return static_cast<uint32_t>(room - spare);
}

void ChunkStore::ReadBlocks(std::span<const uint32_t> slots) {
  const uint32_t block_size = storage_.block_size();
  buffer_.resize(slots.size() * block_size);
  uint8_t* target = buffer_.data();
  for (const uint32_t slot : slots) {
    storage_.ReadBlock(slot & ~kSharedBlock, {target, block_size});
    target += block_size;
  }
}

std::span<const uint8_t> ChunkStore::Read(uint64_t chunk) {
  const Slots slots = ReadSlots(chunk);
  if (slots.empty()) return {};
  // A sequential chunk has no prefix, its exact length is in the slots. The result is kept in
  // buffer_ so that the returned span outlives this call.
  if (IsSequential(slots)) return buffer_ = ReadBytes(input_, SequentialRange(slots));
  ReadBlocks(slots);
  return {buffer_.data() + kPrefixSize, FindSize(slots.size(), buffer_.data())};
}

std::span<const uint8_t> ChunkStore::ReadStart(uint64_t chunk, uint32_t size) {
  const Slots slots = ReadSlots(chunk);
  if (slots.empty()) return {};
  if (IsSequential(slots)) {
    const ImageRange range = SequentialRange(slots);
    if (range.length < size) throw CorruptImage(Here());
    return buffer_ = ReadBytes(input_, {range.offset, size});
  }
  // Reads only the blocks that are needed: 5000 bytes and the prefix make 5004, so two blocks of
  // 4096.
  const size_t count = DivideUp(kPrefixSize + size, storage_.block_size());
  if (count > slots.size()) throw CorruptImage(Here());
  ReadBlocks(std::span(slots).first(count));
  // The spare bytes are counted from the end of the whole chunk, hence the number of all slots and
  // not of the blocks just read.
  if (FindSize(slots.size(), buffer_.data()) < size) throw CorruptImage(Here());
  return {buffer_.data() + kPrefixSize, size};
}

uint64_t ChunkStore::FindStored(uint64_t chunk) {
  while (chunk < chunk_count_) {
    const uint64_t slot = chunk * slots_per_chunk_;
    const uint64_t next = tree_.SkipAbsent(slot);
    if (next == slot && IsStored(chunk)) return chunk;
    // Rounding up is right because a chunk whose first slot is absent is not stored. With 8 slots
    // per chunk, a skip from slot 16 to slot 35 passes slot 32, the first of chunk 4, so the
    // search goes on at chunk 5.
    chunk = next == slot ? chunk + 1 : DivideUp(next, slots_per_chunk_);
  }
  return chunk_count_;
}

uint32_t ChunkStore::GetSize(uint64_t chunk) {
  const Slots slots = ReadSlots(chunk);
  if (slots.empty()) return 0;
  if (IsSequential(slots)) return static_cast<uint32_t>(SequentialRange(slots).length);
  // The first block is enough, as it holds the prefix. This overwrites buffer_, and with it what
  // an earlier Read returned.
  buffer_.resize(storage_.block_size());
  storage_.ReadBlock(slots[0] & ~kSharedBlock, buffer_);
  return FindSize(slots.size(), buffer_.data());
}

uint64_t ChunkStore::GetPosition(uint64_t chunk) {
  const Slots slots = ReadSlots(chunk);
  if (slots.empty()) return 0;
  if (IsSequential(slots)) return SequentialRange(slots).offset;
  // The place of the first block, where the prefix begins; the other blocks need not follow it.
  return uint64_t{slots[0] & ~kSharedBlock} * storage_.block_size();
}

ImageRange ChunkStore::GetSequentialRange(uint64_t chunk) {
  const Slots slots = ReadSlots(chunk);
  return IsSequential(slots) ? SequentialRange(slots) : ImageRange{};
}

void ChunkStore::AddRanges(uint64_t chunk, RangeSet& ranges) {
  const Slots slots = ReadSlots(chunk);
  if (IsSequential(slots)) {
    const ImageRange range = SequentialRange(slots);
    return ranges.Insert(range.offset, range.length);
  }
  // In 64 bits, or the product with a high block number would wrap.
  const uint64_t block_size = storage_.block_size();
  for (const uint32_t slot : slots) ranges.Insert((slot & ~kSharedBlock) * block_size, block_size);
}

void ChunkStore::CheckSlots(const CancelFlag* cancel) {
  for (uint64_t chunk = 0; chunk < chunk_count_; ++chunk) {
    if (cancel && *cancel) throw Canceled(Here());
    // Rounds down, unlike FindStored: a slot that is present in the middle of a chunk is what is
    // looked for here. With 8 slots per chunk, slot 35 leads to chunk 4.
    chunk = std::max(chunk, tree_.SkipAbsent(chunk * slots_per_chunk_) / slots_per_chunk_);
    if (chunk >= chunk_count_) return;
    for (uint64_t i = ReadSlots(chunk).size(); i < slots_per_chunk_; ++i) {
      const uint32_t block = tree_.Get(chunk * slots_per_chunk_ + i) & ~kSharedBlock;
      if (block != kNoBlock) throw CorruptImage(Here());
    }
  }
}

bool ChunkStore::Write(uint64_t chunk, std::vector<uint8_t>& record) {
  const uint32_t block_size = storage_.block_size();
  const size_t count = DivideUp(record.size(), block_size);
  if (count > slots_per_chunk_) throw CorruptImage(Here());
  // Must come before the resize, which hides the real size. A record of 9000 bytes takes three
  // blocks of 4096 and has 3288 spare bytes; FindSize gets 8996 back from that, the record without
  // its prefix.
  StoreLe(record.data(), static_cast<uint32_t>(count * block_size - record.size()));
  record.resize(count * block_size);

  // All blocks are written before a slot changes, and the old ones are released last: whatever
  // fails, the slots never name a block that is not theirs.
  const uint64_t first = chunk * slots_per_chunk_;
  // Long enough to overwrite all old slots, and with an absent slot behind the new blocks where
  // there is room. Going from five blocks to three sets five slots, the last two absent.
  Slots slots(std::max(ReadSlots(chunk).size(), std::min<size_t>(count + 1, slots_per_chunk_)),
              kNoBlock);
  tree_.Claim(first, slots.size());
  // Read again after the claim, so that keeping or replacing a block is decided by the slots as
  // they stand then.
  const Slots old = ReadSlots(chunk);
  const auto stays = [&](size_t i) { return IsOwn(old, i) && allocator_->MayChange(old[i]); };
  std::vector<uint32_t> taken;
  try {
    uint32_t last = kNoBlock;
    for (size_t i = 0; i < count; ++i) {
      const uint32_t block = stays(i) ? old[i] : allocator_->Take(last);
      storage_.WriteBlock(block, std::span(record).subspan(i * block_size, block_size));
      if (!stays(i)) taken.push_back(block);  // one that cannot be written is left alone for good
      slots[i] = last = block;
    }
    tree_.Set(first, slots);
  } catch (...) {
    // Blocks that were kept are not among these, since the unchanged slots still name them.
    for (const uint32_t block : taken) allocator_->Release(block);
    throw;
  }
  for (size_t i = 0; i < old.size(); ++i) {
    // Gives back own blocks that were replaced or lie behind the new end. Shared ones stay, as
    // another point in time uses them.
    if (IsOwn(old, i) && (i >= count || !stays(i))) allocator_->Release(old[i]);
  }
  // The first slot speaks for the whole chunk. False as well when the old chunk was sequential or
  // not stored.
  return IsOwn(old, 0);
}

}  // namespace resizer
