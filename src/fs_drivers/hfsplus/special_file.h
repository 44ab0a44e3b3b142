// One of the volume's own files: the bitmap of used blocks, or a B-tree. The volume header
// describes it.
#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <vector>

#include "fs_formats/hfsplus/extents.h"

namespace hfsplus {

class HFSPlusMetadata;

class SpecialFile {
 public:
  // `fork` is the place of its record in the volume header.
  SpecialFile(HFSPlusMetadata& metadata, uint32_t id, size_t fork);

  // Reads the extents that the header has no room for. Until then only the first ones can be read.
  void CompleteExtents();

  uint64_t size() const;
  bool empty() const { return size() == 0 || extents_.empty(); }
  const ExtentsDescriptorArray& extents() const { return extents_; }

  // Through the staged blocks. Bytes outside the file are "corrupted".
  void Read(uint64_t position, std::span<uint8_t> bytes);
  void Write(uint64_t position, std::span<const uint8_t> bytes);

  // See StagedBlocks.
  void SetTurn(uint64_t position, size_t size, uint32_t turn);

  // Adds room for at least one more `unit`, a power of two, filled with zeros. Answers how many
  // bytes.
  uint64_t Grow(uint32_t unit);

  // Copies what has changed to free blocks, in multiples of `unit`, and stages that the file lies
  // there with these parts. Throws when there is no room.
  void StoreCopies(uint32_t unit);

  void Accept() { before_.reset(); }  // the changes since the last call
  void Undo();

 private:
  template <typename Byte, typename Access>
  void ForEachPart(uint64_t position, std::span<Byte> bytes, Access access);
  std::vector<Extent> FindChanges(uint32_t granule) const;
  bool TryExtend(uint32_t blocks, uint32_t granule);
  void MoveElsewhere(uint32_t more_blocks, uint32_t granule);
  void StoreExtents(const ExtentsDescriptorArray& before);
  void FillWithZeros(uint32_t from_block);

  HFSPlusMetadata& metadata_;
  const uint32_t id_;
  const size_t fork_;
  ExtentsDescriptorArray extents_;
  std::optional<ExtentsDescriptorArray> before_;  // an unfinished change
};

}  // namespace hfsplus
