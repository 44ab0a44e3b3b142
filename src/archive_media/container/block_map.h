// A map from block numbers to block numbers, kept as a tree of pages.
//
// The root lies in a region of the container's header block, which the container writes; every
// other page lies in a block of its own. Pages are read on first use. A changed page goes to a new
// block, so the tree that a stored root leads to stays as it was.
//
// Everything throws Common::Error. Not thread-safe: the container serialises its callers.
#pragma once

#include <cstdint>
#include <memory>
#include <span>
#include <vector>

#include "archive_media/container/page_format.h"

namespace backupmedia {

class BlockMap {
 public:
  // Where pages come from.
  class Source {
   public:
    virtual ~Source() = default;
    virtual void ReadBlock(uint64_t block, std::span<uint8_t> page) = 0;
  };

  // Where changed pages go. Allocating and releasing may change this very map.
  class Store {
   public:
    virtual ~Store() = default;
    virtual void WriteBlock(uint64_t block, std::span<const uint8_t> page) = 0;
    virtual uint64_t AllocateBlock() = 0;
    virtual void ReleaseBlock(uint64_t block) = 0;
  };

  struct Run {
    uint64_t physical;  // 0: the blocks are not mapped
    uint64_t count;
  };

  // `root` is the header block's region. `source` outlives the map.
  BlockMap(Source& source, uint32_t block_size, std::span<const uint8_t> root);

  // Where `block` lies, and how many of the `count` blocks from there on lie behind it.
  Run Lookup(uint64_t block, uint64_t count);

  // Physical block 0 unmaps the range.
  void MapRange(uint64_t first, uint64_t physical, uint64_t count);

  // Writes the changed pages below the root. After a failure it can be called again.
  void Flush(Store& store);

  // Only after Flush.
  void StoreRoot(std::span<uint8_t> region) const;

 private:
  enum class State { kClean, kChanged, kPlaced };  // placed: has a new block, is not yet written

  struct Page {
    uint32_t level = 0;  // 0 maps blocks, a higher one leads to pages of the level below
    uint64_t physical = 0;
    State state = State::kClean;
    std::vector<BlockExtent> extents;
    std::vector<std::unique_ptr<Page>> children;  // one for each extent; null until it is read
  };

  static std::unique_ptr<Page> MakePage(uint32_t level, uint64_t physical,
                                        std::vector<BlockExtent> extents);
  Page& Child(Page& parent, size_t index);
  Page& Descend(uint64_t block, uint64_t& count);
  void ForgetPages();

  // The steps of Flush.
  void MarkChanged(Page& page);
  bool NeedsPlace(const Page& page) const;
  void PlaceBelow(Page& parent, Store& store);
  bool Place(Page& parent, size_t index, Store& store);
  void Remove(Page& parent, size_t index);
  void Split(Page& parent, size_t index, std::span<const uint64_t> blocks);
  void FitRoot();
  void WritePlaced(Page& page, Store& store);

  Source* source_;
  uint32_t block_size_;
  uint32_t region_size_;
  std::unique_ptr<Page> root_;
  uint64_t extents_read_ = 0;  // held in pages other than the root
  bool changed_ = false;       // some page is not stored as it is here
  bool settled_ = true;        // no change since the present pass of Flush began
};

}  // namespace backupmedia
