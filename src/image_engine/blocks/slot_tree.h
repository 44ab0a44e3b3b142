// The numbers that tell where a partition's chunks lie: each chunk has the same count of slots, one
// behind the other. They are kept in a tree of checksummed blocks, which grows where slots are set.
#pragma once

#include <array>
#include <span>

#include "image_engine/blocks/block_allocator.h"
#include "image_engine/blocks/block_cache.h"

namespace resizer {

// In a slot and in a branch of the tree: the block belongs to an earlier point in time, too, and
// never changes again.
inline constexpr uint32_t kSharedBlock = 0x80000000;

// In the first slot of a chunk: it lies in the image's stream as a sequential image stored it. The
// next three slots are the high and the low half of its position, and its size.
inline constexpr uint32_t kSequentialChunk = 0x7ffffffe;
inline constexpr uint32_t kSequentialSlots = 4;

class SlotTree {
 public:
  // A tree without `allocator` is only read. Storage and allocator outlive it.
  SlotTree(BlockStorage& storage, BlockAllocator* allocator, uint32_t chunk_count,
           uint32_t slots_per_chunk);

  // Takes a stored tree, to be read or to begin a point in time with; without a copy that is
  // kNoBlock. Throws CorruptImage when both are damaged.
  void Open(uint32_t root, uint32_t root_copy);
  // Takes one that is to be changed in its place.
  void Resume(uint32_t root, uint32_t root_copy);

  // Begins a tree of its own: one that shares all blocks with the one that was opened, else one in
  // which every slot is kNoBlock. On disk after a commit.
  void BeginPointInTime();

  // For the partition's header. The copy is there in preserving mode.
  uint32_t root() const { return root_places_[0]; }
  uint32_t root_copy() const { return root_places_[1]; }

  uint32_t Get(uint64_t slot);
  // The first slot from there on that the tree has a place for; it may be kNoBlock, too. All slots
  // between are.
  uint64_t SkipAbsent(uint64_t slot);

  // Both are for slots of one chunk. After Claim, kSharedBlock tells of each of them whether it is
  // shared; before, a branch above may say it for all.
  void Claim(uint64_t first, uint64_t count);
  // Sets all of them, or none and throws.
  void Set(uint64_t first, std::span<const uint32_t> values);

  // In preserving mode the disk holds a sound tree at any time, also after a failure: this one or
  // the one that was committed before.
  void Commit();

 private:
  friend class SlotTreeFiller;

  bool ReadRoot(uint32_t block);
  ChecksummedBlock* FindLeaf(uint64_t slot, bool change);
  void MakeOwn(ChecksummedBlock& parent, uint32_t index, bool is_leaf, uint64_t first_slot);
  uint32_t CountOverhang(uint64_t first_slot);

  BlockStorage& storage_;
  BlockAllocator* const allocator_;
  const uint32_t slots_per_chunk_;
  const uint32_t fanout_;   // numbers in a block
  uint64_t root_span_ = 1;  // slots below each number of the root
  BlockCache cache_;        // of all blocks but the root
  ChecksummedBlock root_;
  std::array<uint32_t, 2> root_places_{kNoBlock, kNoBlock};
};

}  // namespace resizer
