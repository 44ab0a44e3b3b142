// Where the MFT's own attributes lie. Its data lead to all records, those that hold more of the MFT
// included: so each of these lies before the first record whose place it tells.
#include <algorithm>

#include "fs_drivers/failure.h"
#include "fs_drivers/ntfs/base_file_record.h"
#include "fs_drivers/ntfs/mft.h"
#include "fs_drivers/ntfs/ntfs_driver.h"

namespace ntfs {

namespace {

bool IsResidentList(Attribute attribute) {
  return attribute.type() == AttributeType::kAttributeList && attribute.resident();
}

}  // namespace

bool BaseFileRecord::Holds(uint64_t record) {
  LoadAll();
  return records_.contains(record);
}

std::optional<Mft::New> BaseFileRecord::AllocateBefore(uint64_t vcn) {
  const BootSector& volume = driver_.geometry();
  // This is the number of the record in which the cluster begins. With clusters of 8 sectors and
  // records of 2, cluster 16 gives 16 * 8 / 2 = 64, so only a record below 64 will do.
  return driver_.mft().AllocateForItself(vcn * volume.cluster_size / volume.record_sectors);
}

Mft::New BaseFileRecord::AllocateForMft(Attribute attribute) {
  // Only pieces of the data tell where records lie. Other types pass kNotFound in place of a
  // bound.
  std::optional<Mft::New> fresh = attribute.type() == AttributeType::kData
                                      ? AllocateBefore(attribute.first_vcn())
                                      : driver_.mft().AllocateForItself(kNotFound);
  if (!fresh) Fail(Here(), file_errors::kDiskFull);
  return std::move(*fresh);
}

// The data stay where they are found.
void BaseFileRecord::MakeRoomInMft(uint64_t record) {
  std::vector<Attribute> others;
  size_t count = 0;
  for (const Attribute each : Record(record).attributes()) {
    ++count;
    const bool may_leave =
        each.type() > AttributeType::kAttributeList && each.type() != AttributeType::kData;
    if (may_leave || IsResidentList(each)) others.push_back(each);
  }
  // Moving a record's only attribute would gain nothing: it would need the same room elsewhere.
  if (others.empty() || count == 1) Fail(Here(), file_errors::kDiskFull);
  const Place longest{record, *std::ranges::max_element(others, {}, &Attribute::length)};
  // The list must stay in the file's first record, so its contents go to clusters instead. Other
  // attributes move to another record as they are.
  IsResidentList(longest.attribute) ? MakeNonResident(longest) : MoveOut(longest);
}

void BaseFileRecord::ShortenMftData(uint32_t needed) {
  const Place place = *Find(AttributeType::kData, {});
  if (HasRoomFor(place, needed) || !IsLarge(place.attribute)) return;
  // The tail can start no later than at the last cluster, so this is the widest bound. The number
  // found then tells SplitMftData() where it may cut.
  std::optional<Mft::New> fresh = AllocateBefore(place.attribute.end_vcn() - 1);
  if (!fresh) return;
  const auto pieces = ntfs::SplitMftData(place.attribute, driver_.geometry(), fresh->number);
  RequireSound(pieces.size() == 2, Here());
  Together([&] {
    AddExtension(std::move(*fresh), {pieces[1]});
    if (!Replace(place, pieces[0])) Fail(Here(), file_errors::kDiskFull);
    Arranged();
  });
}

bool BaseFileRecord::MoveMftData(std::span<const uint8_t> piece) {
  const uint64_t vcn = attribute::kFirstVcn.Get(piece.data());
  const Place present = *Find(AttributeType::kData, {}, vcn);
  // Both refusals come before the piece is touched, so on false it is still where it was.
  if (present.record < system_record::kFirstUserFile) return false;
  std::optional<Mft::New> fresh = AllocateBefore(vcn);
  if (!fresh) return false;
  Together([&] {
    TakeOut(present);
    AddExtension(std::move(*fresh), {{piece.begin(), piece.end()}});
    Arranged();
  });
  return true;
}

}  // namespace ntfs
