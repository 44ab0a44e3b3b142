#include "fs_drivers/hfsplus/metadata.h"

#include <algorithm>

#include "fs_drivers/failure.h"

namespace hfsplus {

namespace {

// Small enough to be cached by the dozen, and never more than a block of the volume.
constexpr uint32_t kLargestUnit = 8192;

uint32_t UnitSectors(const CachedVolume& volume, uint32_t block_size) {
  return std::max(1u, std::min(block_size, kLargestUnit) / volume.SectorSize());
}

}  // namespace

HFSPlusMetadata::HFSPlusMetadata(CachedVolume& volume, const VolumeHeader& volume_header,
                                 std::vector<Extent> journal)
    : header(volume_header),
      volume_(volume),
      blocks_(volume, UnitSectors(volume, block_size())),
      journal_(std::move(journal)),
      extents_file_(*this, kExtentsFileId, volume_header::kExtentsFork),
      allocation_file_(*this, kAllocationFileId, volume_header::kAllocationFork),
      catalog_file_(*this, kCatalogFileId, volume_header::kCatalogFork),
      attributes_file_(*this, kAttributesFileId, volume_header::kAttributesFork),
      allocation_(*this) {
  extents_overflow_.emplace(*this, extents_file_);
  allocation_file_.CompleteExtents();
  RequireSound(allocation_file_.size() >= (uint64_t{total_blocks()} + 7) / 8, Here());
  catalog_file_.CompleteExtents();
  catalog_.emplace(*this, catalog_file_);
  if (!attributes_file_.empty()) {
    attributes_file_.CompleteExtents();
    attributes_.emplace(*this, attributes_file_);
  }
}

ExtentsDescriptorArray HFSPlusMetadata::ReadFork(const uint8_t* record, uint32_t file_id,
                                                 extents_key::ForkType type) {
  ExtentsDescriptorArray extents;
  RequireSound(extents.AppendGroup(record + fork::kExtents, total_blocks()), Here());
  extents_overflow_->Load(file_id, type, fork::kTotalBlocks.Get(record), extents);
  return extents;
}

// The volume's first change may change the header, too; that stays whatever becomes of the steps.
void HFSPlusMetadata::Begin() {
  const uint64_t any_metadata = uint64_t{catalog_file_.extents().Map(0)->start} * block_size();
  volume_.PrepareBlockWrite(blocks_.GetUnit(any_metadata));
}

void HFSPlusMetadata::Undo(const Before& before) {
  header = before.header;
  retired_.resize(before.retired);
  blocks_.Drop();
  for (SpecialFile* file : AllFiles()) file->Undo();
  extents_overflow_->Undo();
  allocation_.Undo();
  catalog_->Undo();
  if (attributes_) attributes_->Undo();
}

void HFSPlusMetadata::FreeLater(std::span<const Extent> blocks) {
  retired_.insert(retired_.end(), blocks.begin(), blocks.end());
}

void HFSPlusMetadata::FreeRetired() {
  const std::vector<Extent> blocks = std::exchange(retired_, {});
  Change([&] { allocation_.Free(blocks); });
}

std::vector<Extent> HFSPlusMetadata::ReservedBlocks() {
  const uint64_t header_end = volume_header::kPosition + volume_header::kSize;
  std::vector<Extent> reserved = journal_;
  reserved.push_back({0, static_cast<uint32_t>((header_end + block_size() - 1) / block_size())});
  for (const SpecialFile* file : AllFiles()) {
    const auto extents = file->extents().extents();
    reserved.insert(reserved.end(), extents.begin(), extents.end());
  }
  // The header's copy lies at the end of the volume, which its blocks may reach or not.
  const uint64_t volume_end = volume_.SectorCount() * volume_.SectorSize();
  const uint64_t copy = (volume_end - volume_header::kPosition) / block_size();
  if (copy < total_blocks()) {
    reserved.push_back({static_cast<uint32_t>(copy), total_blocks() - static_cast<uint32_t>(copy)});
  }
  return reserved;
}

}  // namespace hfsplus
