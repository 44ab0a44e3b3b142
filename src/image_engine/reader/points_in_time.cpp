// What an image tells about its points in time and the other items beside partitions.
#include "image_engine/reader/backup_image_reader.h"
#include "kernel/times.h"

namespace resizer {

namespace {

// A missing point yields the zero value of the field's type, so the getters below need no check of
// their own.
template <typename T>
T GetField(const PointInTime* point, T PointInTime::*field) {
  return point ? point->*field : T{};
}

// The result points into the list and shares its lifetime.
const Identifier* GetIdentifier(const PointInTime* point, Identifier PointInTime::*field) {
  return point ? &(point->*field) : nullptr;
}

// A time without a bias is the local time of whoever made the image, taken as that of this machine.
uint32_t ToUtc(uint32_t time, int32_t bias) {
  if (bias != PointInTime::kNoBias) return time;
  // Times are in seconds and the bias in milliseconds. The cast lets a negative bias work by
  // wrapping around: -3600000 becomes -3600, and a time of 10000 turns into 6400.
  return time + static_cast<uint32_t>(TimeZoneBiasMilliseconds() / 1000);
}

// A missing point gives 0 directly; sent through ToUtc it could come out as the bare bias.
uint32_t GetTime(const PointInTime* point) { return point ? ToUtc(point->time, point->bias) : 0; }

}  // namespace

const PointInTime* BackupImageReaderImp::GetLastPit() const {
  // The comparison comes before the decrement, so an empty list ends at once and the body sees the
  // last index down to 0.
  for (uint32_t item = GetItemCount(); item-- > 0;) {
    if (const auto* point = info_.items.Get<PointInTime>(item)) return point;
  }
  return nullptr;
}

// --- The newest one. Only the end of a protected image describes it, and has its identifier ------

uint32_t BackupImageReaderImp::GetLastPitType() const {
  // Whether the newest record has an identifier decides if it is used at all. If not, the last
  // point in the list answers, or zero when there is none.
  return info_.newest.identifier ? info_.newest.type : GetField(GetLastPit(), &PointInTime::type);
}

uint32_t BackupImageReaderImp::GetLastPitTime() const {
  const NewestPointInTime& newest = info_.newest;
  return newest.identifier ? ToUtc(newest.time, newest.bias) : GetTime(GetLastPit());
}

const Identifier* BackupImageReaderImp::GetLastPitIdentifier() const {
  // `&*` takes the address of the identifier inside the optional, so the pointer stays tied to
  // info_.
  return info_.newest.identifier ? &*info_.newest.identifier
                                 : GetIdentifier(GetLastPit(), &PointInTime::identifier);
}

bool BackupImageReaderImp::LastPitHasFlaggedPartition() const {
  if (info_.newest.identifier) return info_.newest.has_sector_by_sector;
  for (uint32_t item = GetItemCount(); item-- > 0;) {
    // Walking back from the end, the items met before the first point are those of the newest one.
    // With points at 0 and 2 and partitions at 1 and 3, only item 3 is looked at, so a flag on
    // item 1 does not count.
    if (info_.items.Get<PointInTime>(item)) break;
    const auto* partition = info_.items.Get<PartitionItem>(item);
    if (partition && partition->descriptor.sector_by_sector) return true;
  }
  return false;
}

// --- Any of them ---------------------------------------------------------------------------------

uint32_t BackupImageReaderImp::GetPitType(uint32_t item) const {
  return GetField(info_.items.Get<PointInTime>(item), &PointInTime::type);
}

std::u16string_view BackupImageReaderImp::GetPitName(uint32_t item) const {
  const auto* point = info_.items.Get<PointInTime>(item);
  // Both branches are views, so no temporary string arises and the result refers to the name held
  // in the list.
  return point ? std::u16string_view(point->name) : std::u16string_view();
}

uint32_t BackupImageReaderImp::GetPitTime(uint32_t item) const {
  return GetTime(info_.items.Get<PointInTime>(item));
}

const Identifier* BackupImageReaderImp::GetPitIdentifier(uint32_t item) const {
  return GetIdentifier(info_.items.Get<PointInTime>(item), &PointInTime::identifier);
}

const Identifier* BackupImageReaderImp::GetPitSecondIdentifier(uint32_t item) const {
  return GetIdentifier(info_.items.Get<PointInTime>(item), &PointInTime::second_identifier);
}

uint64_t BackupImageReaderImp::GetPitStoredBytes(uint32_t item) const {
  return GetField(info_.items.Get<PointInTime>(item), &PointInTime::data_size);
}

uint64_t BackupImageReaderImp::GetPitLength(uint32_t item) const {
  return GetField(info_.items.Get<PointInTime>(item), &PointInTime::length);
}

uint64_t BackupImageReaderImp::GetPitCumulativeBytes(uint32_t item) const {
  return GetField(info_.items.Get<PointInTime>(item), &PointInTime::cumulative_data_size);
}

// --- Other items ---------------------------------------------------------------------------------

Common::Error BackupImageReaderImp::GetDiskDescriptor(uint32_t item, DiskDescriptor& out) const {
  // Unlike the getters above, which answer with zero or null, this and the two methods below
  // return an error for a wrong item. `out` then keeps its content, since Find throws before the
  // assignment.
  return CatchErrors([&] { out = Find<DiskItem>(item).descriptor; });
}

Common::Error BackupImageReaderImp::GetGroupDescriptor(uint32_t item, GroupDescriptor& out) const {
  return CatchErrors([&] { out = Find<GroupDescriptor>(item); });
}

Common::Error BackupImageReaderImp::GetExtraFileDescriptor(uint32_t item,
                                                           ExtraFileDescriptor& out) const {
  return CatchErrors([&] { out = Find<ExtraFileItem>(item).descriptor; });
}

}  // namespace resizer
