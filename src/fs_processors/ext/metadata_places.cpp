#include "fs_processors/ext/metadata_places.h"

#include <array>
#include <optional>

#include "fs_processors/errors.h"

namespace resizer {

namespace descriptor = ext::descriptor;

namespace {

// In the order in which they lie.
constexpr std::array kFields = {descriptor::kBlockBitmap, descriptor::kInodeBitmap,
                                descriptor::kInodeTable};

class Placement {
 public:
  explicit Placement(ExtVolume& volume)
      : volume_(volume), geometry_(volume.geometry()), used_(geometry_.block_count) {
    used_.SetRange(0, geometry_.first_data_block, true);
    for (uint32_t group = 0; group < geometry_.group_count; ++group) {
      const uint64_t start = geometry_.GroupStart(group);
      used_.SetRange(start, start + geometry_.Head(group).BlockCount(), true);
    }
  }

  // Answers whether there was room for all groups.
  bool Run(const ExtVolume* model, int64_t shift) {
    std::vector<bool> placed(geometry_.group_count);
    if (model) {
      const uint32_t common = std::min(geometry_.group_count, model->geometry().group_count);
      for (uint32_t group = 0; group < common; ++group) {
        placed[group] = TakeOver(group, *model, shift);
      }
    }
    for (uint32_t group = 0; group < geometry_.group_count; ++group) {
      if (!placed[group] && !PlaceAnew(group)) return false;
    }
    return true;
  }

  Bitmap Take() { return std::move(used_); }

 private:
  uint64_t Length(descriptor::BlockField field) const {
    return field == descriptor::kInodeTable ? geometry_.InodeTableBlocks() : 1;
  }

  bool TakeOver(uint32_t group, const ExtVolume& model, int64_t shift) {
    const bool anywhere = volume_.superblock().Has(ext::kFlexibleGroups);
    const uint64_t start = anywhere ? 0 : geometry_.GroupStart(group);
    const uint64_t end = anywhere ? geometry_.block_count : start + geometry_.GroupSize(group);
    std::array<uint64_t, kFields.size()> places;
    for (size_t i = 0; i < kFields.size(); ++i) {
      places[i] = model.descriptors().Get(group, kFields[i]) + shift;
      const uint64_t length = Length(kFields[i]);
      const bool inside = places[i] >= start && places[i] < end && length <= end - places[i];
      if (!inside || !used_.ClaimRange(places[i], places[i] + length)) {
        while (i-- > 0) used_.SetRange(places[i], places[i] + Length(kFields[i]), false);
        return false;
      }
    }
    for (size_t i = 0; i < kFields.size(); ++i) {
      volume_.descriptors().Set(group, kFields[i], places[i]);
    }
    return true;
  }

  bool PlaceAnew(uint32_t group) {
    const uint64_t start = geometry_.GroupStart(group);
    for (const auto& field : kFields) {
      const uint64_t length = Length(field);
      std::optional<uint64_t> place = FindFree(start, start + geometry_.GroupSize(group), length);
      if (!place && volume_.superblock().Has(ext::kFlexibleGroups)) {
        place = FindFree(0, geometry_.block_count, length);
      }
      if (!place) return false;
      used_.SetRange(*place, *place + length, true);
      volume_.descriptors().Set(group, field, *place);
    }
    return true;
  }

  std::optional<uint64_t> FindFree(uint64_t from, uint64_t to, uint64_t length) const {
    while (from + length <= to) {
      const BitRun taken = used_.FindSetRun(from, from + length);
      if (taken.length() == 0) return from;
      from = taken.to;
    }
    return std::nullopt;
  }

  ExtVolume& volume_;
  const ext::Geometry& geometry_;
  Bitmap used_;
};

bool AreDividedAlike(const ext::Geometry& a, const ext::Geometry& b) {
  return a.block_size == b.block_size && a.first_data_block == b.first_data_block &&
         a.blocks_per_group == b.blocks_per_group && a.InodeTableBlocks() == b.InodeTableBlocks();
}

}  // namespace

Bitmap PlaceMetadata(ExtVolume& volume, const ExtVolume* model, int64_t shift) {
  if (model && AreDividedAlike(volume.geometry(), model->geometry())) {
    Placement placement(volume);
    if (placement.Run(model, shift)) return placement.Take();
  }
  Placement placement(volume);
  if (!placement.Run(nullptr, 0)) {
    ThrowInternalError(Here(), "Internal error: ext2fs parameters are incorrectly calculated");
  }
  return placement.Take();
}

}  // namespace resizer
