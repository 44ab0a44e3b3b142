// Where the attributes of a file lie: how room is made in a full record, and how the attribute list
// keeps up with that.
#include <algorithm>
#include <cstring>

#include "fs_drivers/failure.h"
#include "fs_drivers/ntfs/base_file_record.h"
#include "fs_drivers/ntfs/mft.h"
#include "fs_drivers/ntfs/ntfs_driver.h"
#include "fs_formats/ntfs/upcase.h"
#include "kernel/rounding.h"

namespace ntfs {

namespace {

// Space that has to stay free behind the last attribute; Split also keeps its dividing point this
// far from the end.
constexpr uint32_t kEndMark = 8;

}  // namespace

uint32_t BaseFileRecord::LargestAttribute() const {
  const std::vector<uint8_t>& record = records_.at(number_);
  return record.size() - file_record::kFirstAttribute.Get(record.data()) - kEndMark;
}

// A record of 1024 bytes gives a limit of 1024 * 5 / 16 = 320 bytes. The attribute list counts as
// large at any length, so MakeRoom considers it even when it is short.
bool BaseFileRecord::IsLarge(Attribute attribute) const {
  return attribute.length() >= driver_.geometry().RecordBytes() * 5 / 16 ||
         attribute.type() == AttributeType::kAttributeList;
}

// Lengths in a record go in steps of 8. With 1000 of 1024 bytes used, 24 are free: 20 more round
// up to 24 and fit, 25 round up to 32 and do not.
bool BaseFileRecord::HasRoomFor(const Place& place, uint32_t more) const {
  const std::vector<uint8_t>& record = records_.at(place.record);
  return record.size() - file_record::kUsedBytes.Get(record.data()) >= RoundUp(more, 8);
}

// False means that the attribute has its old length and that room was made instead. MakeRoom may
// have moved it or changed its form, so the caller has to find the place again before it retries.
bool BaseFileRecord::Resize(const Place& place, uint32_t length) {
  if (Record(place.record).Resize(place.attribute, length)) {
    Store(place.record);
    return true;
  }
  MakeRoom(place.record, length - place.attribute.length());
  return false;
}

bool BaseFileRecord::Replace(const Place& place, std::span<const uint8_t> attribute) {
  if (!Resize(place, attribute.size())) return false;
  // The copy below overwrites the header, id included. The entry in the attribute list finds its
  // attribute by this id, so the present one is put back.
  const uint16_t id = place.attribute.id();
  std::memcpy(place.attribute.bytes(), attribute.data(), attribute.size());
  attribute::kId.Set(place.attribute.bytes(), id);
  Store(place.record);
  return true;
}

// The new attribute goes into the first record. Each failed attempt has MakeRoom move something
// out or into clusters, until the attribute fits or MakeRoom throws. All records are loaded
// beforehand because Arranged builds the list from those in memory.
void BaseFileRecord::Insert(std::span<const uint8_t> attribute) {
  LoadAll();
  Together([&] {
    while (!Record(number_).InsertSorted(attribute, driver_.upcase())) {
      MakeRoom(number_, attribute.size());
    }
    Store(number_);
    // The list has no entry for itself, and Arranged is what inserts it, so its coming does not
    // call for a new list.
    if (Attribute(const_cast<uint8_t*>(attribute.data())).type() != AttributeType::kAttributeList) {
      Arranged();
    }
  });
}

void BaseFileRecord::RemoveAt(const Place& place) {
  Together([&] {
    TakeOut(place);
    Arranged();
  });
}

// Takes the attribute out without renewing the list, which is left to the caller. An extension
// record that becomes empty leaves records_ at once, but StoreAll frees it last, when nothing
// stored leads there any more. The first record stays, even when empty.
void BaseFileRecord::TakeOut(const Place& place) {
  const FileRecord record = Record(place.record);
  record.Remove(place.attribute);
  const bool is_empty = !(record.attributes().begin() != record.attributes().end());
  if (is_empty && place.record != number_) {
    unsaved_.emptied.push_back(place.record);
    records_.erase(place.record);
  } else {
    Store(place.record);
  }
}

// Drops the attribute but leaves its clusters in use, unlike Remove. The piece must exist, since
// the result of Find is used unchecked.
void BaseFileRecord::RemovePiece(AttributeType type, std::u16string_view name, uint64_t first_vcn) {
  LoadAll();
  RemoveAt(*Find(type, name, first_vcn));
}

// The piece gets an extension record to itself, so nothing has to move in the records that exist.
void BaseFileRecord::AddPiece(std::span<const uint8_t> attribute) {
  LoadAll();
  Together([&] {
    NewExtension({{attribute.begin(), attribute.end()}});
    Arranged();
  });
}

// --- Making room --------------------------------------------------------------------------------

void BaseFileRecord::MakeRoom(uint64_t record, uint32_t needed) {
  LoadAll();
  if (IsMft()) return MakeRoomInMft(record);
  // Three candidates are enough: four attributes of 5/16 each would exceed a record. The stable
  // sort leaves those of equal length in the order of the record.
  std::vector<Attribute> longest;
  for (const Attribute each : Record(record).attributes()) longest.push_back(each);
  const size_t count = longest.size();
  std::ranges::stable_sort(longest, std::greater(), &Attribute::length);
  longest.erase(longest.begin() + std::min<size_t>(count, 3), longest.end());

  for (const Attribute each : longest) {
    if (!IsLarge(each)) continue;
    const Place place{record, each};
    if (each.resident()) {
      if (driver_.DefinitionOf(each.type()).must_be_resident) continue;
      return MakeNonResident(place);
    }
    // The list has to stay where Find looks for it, in the first record. An attribute alone in an
    // extension record would gain no room by moving to another.
    const bool stays =
        each.type() == AttributeType::kAttributeList || (record != number_ && count == 1);
    if (!stays) return MoveOut(place);
  }
  Split(record, needed);
}

// The value is written to new clusters while the record still holds it, so a full disk leaves the
// attribute as it was. The record is changed last.
void BaseFileRecord::MakeNonResident(const Place& place) {
  const Attribute old = place.attribute;
  const auto record = PutIntoClusters(old.type(), old.name(), old.value());
  if (!record) Fail(Here(), file_errors::kDiskFull);
  const uint32_t more = record->size() > old.length() ? record->size() - old.length() : 0;
  if (more > 0 && !HasRoomFor(place, more)) {
    FreeClustersOf(Attribute(const_cast<uint8_t*>(record->data())));
    return MakeRoom(place.record, more);
  }
  const auto stream = streams_.find({old.type(), old.name()});
  if (stream != streams_.end()) stream->second->Forget();
  Together([&] {
    // The record must not be stored ahead of the clusters it will lead to.
    WaitForBlocks();
    if (!Replace(place, *record)) Fail(Here(), file_errors::kDiskFull);
  });
}

// Writes the value to fresh clusters and returns a non-resident attribute that is not in a record
// yet: the caller has to store it or give the clusters back. Returns nothing, and keeps no
// clusters, when the volume cannot supply enough of them. A value of 5000 bytes in clusters of
// 4096 takes two: the allocated size is 8192, the data size 5000, and the second cluster gets 904
// bytes.
std::optional<std::vector<uint8_t>> BaseFileRecord::PutIntoClusters(
    AttributeType type, std::u16string_view name, std::span<const uint8_t> value) {
  using namespace attribute;
  const uint64_t cluster = driver_.ClusterSize();
  const uint64_t clusters = DivideUp(value.size(), cluster);
  RunList runs;
  for (const BitRun& run : driver_.AllocateClusters(clusters)) runs.Append(run.from, run.length());
  if (runs.end_vcn() < clusters) {
    driver_.FreeClusters(runs);
    return std::nullopt;
  }
  std::vector<uint8_t> record = MakeNonResidentAttribute(type, name, runs);
  kAllocatedSize.Set(record.data(), clusters * cluster);
  kDataSize.Set(record.data(), value.size());
  kInitializedSize.Set(record.data(), value.size());
  for (uint64_t vcn = 0; vcn < clusters; ++vcn) {
    const size_t offset = vcn * cluster;
    driver_.WriteCluster(runs.Find(vcn)->lcn, 0,
                         value.subspan(offset, std::min<size_t>(cluster, value.size() - offset)),
                         /*keep_rest=*/false);
  }
  return record;
}

// Runs that cannot be read count as damage, and then nothing is freed.
void BaseFileRecord::FreeClustersOf(Attribute attribute) {
  const auto runs = attribute.ReadRuns(driver_.geometry().ClusterCount());
  RequireSound(runs.has_value(), Here());
  driver_.FreeClusters(*runs);
}

void BaseFileRecord::MoveOut(const Place& place) {
  const std::span<const uint8_t> record = place.attribute.record();
  Together([&] {
    // The copy has to be made before Remove, because the span points into the record that Remove
    // changes. If no new record can be had, the attribute is still in its old place.
    NewExtension({{record.begin(), record.end()}});
    Record(place.record).Remove(place.attribute);
    Store(place.record);
    Arranged();
  });
}

// Moves the rear half of a record's attributes to a new one.
void BaseFileRecord::Split(uint64_t number, uint32_t needed) {
  const FileRecord record = Record(number);
  // The list will follow the first attribute.
  const uint32_t list = list_ ? 0 : 24 + MakeAttributeList(MakeList()).size();
  const uint32_t whole = record.used_bytes() + list;
  // With whole = 1000 and needed = 100, half is (1000 + 100 + 48) / 2 = 574. The first movable
  // attribute that ends at or beyond byte 574 moves, with all that follow it. The upper bound
  // keeps a large `needed` from putting the point behind the last attribute.
  const uint32_t half = std::min((whole + needed + 48) / 2, whole - kEndMark);

  uint32_t total = file_record::kFirstAttribute.Get(record.bytes().data()) + list;
  std::vector<std::vector<uint8_t>> moved;
  std::optional<Attribute> first_moved;
  bool is_first = true;
  for (const Attribute each : record.attributes()) {
    total += each.length();
    // The first attribute stays, as do those whose type sorts up to the attribute list, so the
    // first record keeps what is needed to find the others.
    const bool may_move = !is_first && each.type() > AttributeType::kAttributeList;
    is_first = false;
    if (!first_moved && may_move && total >= half) first_moved = each;
    if (first_moved) moved.emplace_back(each.record().begin(), each.record().end());
  }
  if (!first_moved) Fail(Here(), file_errors::kNoMemory);
  Together([&] {
    NewExtension(moved);
    // Removing an attribute pulls the next one to the same position, so first_moved stands for
    // each moved one in turn.
    for (size_t i = 0; i < moved.size(); ++i) record.Remove(*first_moved);
    Store(number);
    Arranged();
  });
}

void BaseFileRecord::NewExtension(const std::vector<std::vector<uint8_t>>& attributes) {
  AddExtension(IsMft() ? AllocateForMft(Attribute(const_cast<uint8_t*>(attributes[0].data())))
                       : driver_.mft().Allocate(),
               attributes);
}

// The base reference ties the record to this file; Record checks it when it loads an extension.
// The record joins records_ and the unsaved ones only when every attribute has fitted.
void BaseFileRecord::AddExtension(Mft::New fresh,
                                  const std::vector<std::vector<uint8_t>>& attributes) {
  const FileRecord record(fresh.bytes);
  file_record::kBaseReference.Set(fresh.bytes.data(), reference());
  for (const std::vector<uint8_t>& attribute : attributes) {
    if (!record.Insert(attribute)) Fail(Here(), file_errors::kDiskFull);
  }
  records_[fresh.number] = std::move(fresh.bytes);
  unsaved_.added.push_back(fresh.number);
}

// --- The list -----------------------------------------------------------------------------------

std::vector<AttributeListEntry> BaseFileRecord::MakeList() {
  std::vector<AttributeListEntry> entries;
  for (auto& [number, bytes] : records_) {
    const FileRecord record(bytes);
    const uint64_t reference = MakeReference(number, record.sequence());
    for (const Attribute each : record.attributes()) {
      if (each.type() == AttributeType::kAttributeList) continue;
      entries.push_back({each.type(), each.name(), each.first_vcn(), reference, each.id()});
    }
  }
  // The order is type, name, first VCN, which puts the pieces of one attribute in the ascending
  // order that PiecesOf demands.
  std::ranges::stable_sort(entries, [&](const AttributeListEntry& a, const AttributeListEntry& b) {
    if (a.type != b.type) return a.type < b.type;
    return CompareAttributes(a.name, a.first_vcn, b.name, b.first_vcn, driver_.upcase()) < 0;
  });
  return entries;
}

// To be called when attributes came, went or moved, with all records in memory. Storing the list
// may move others, so that it has to be stored again.
void BaseFileRecord::Arranged() {
  // One record without a list needs none. A list that exists is kept up even when only the first
  // record is left.
  if (!list_ && records_.size() == 1) return;
  list_ = MakeList();
  list_moved_on_ = true;
  // Inserting or storing the list can make room and so come back here. The inner call just renews
  // list_ and sets list_moved_on_, and the loop of the outer call stores the list again.
  if (saving_list_) return;
  saving_list_ = true;
  try {
    // An empty list is inserted first, so that StoreList finds an attribute to fill.
    if (!Find(AttributeType::kAttributeList, {})) {
      Insert(MakeResidentAttribute(AttributeType::kAttributeList, {}, {}));
    }
    while (list_moved_on_) {
      list_moved_on_ = false;
      const std::vector<uint8_t> value = MakeAttributeList(*list_);
      if (value.size() > kLargestAttributeList) Fail(Here(), file_errors::kDiskFull);
      StoreList(value);
    }
  } catch (...) {
    saving_list_ = false;
    throw;
  }
  saving_list_ = false;
}

// A list in clusters is replaced by another one there: it holds until the first record leads to the
// new one. On a full volume, one that only loses entries does so where it is: who deletes gets
// through.
void BaseFileRecord::StoreList(std::span<const uint8_t> value) {
  Stream& list = Require(AttributeType::kAttributeList);
  const Place place = *Find(AttributeType::kAttributeList, {});
  const auto record = place.attribute.resident()
                          ? std::nullopt
                          : PutIntoClusters(AttributeType::kAttributeList, {}, value);
  if (!record) {
    if (place.attribute.resident()) return list.SetValue(value);
    // Entries can be dropped from the old list without new clusters. If the new list holds more
    // than such a cut can give, the disk counts as full.
    const auto shorter = DropFromAttributeList(list.ReadAll(kLargestAttributeList), *list_);
    if (!shorter) Fail(Here(), file_errors::kDiskFull);
    WaitForBlocks();
    return list.SetValue(*shorter);
  }
  const std::span<const uint8_t> present = place.attribute.record();
  // Replace overwrites the old runs in the record, but they are needed afterwards to free the old
  // clusters.
  std::vector<uint8_t> old(present.begin(), present.end());
  if (Replace(place, *record)) {
    FreeClustersOf(Attribute(old.data()));
    WaitForBlocks();
  } else {
    // Replace only made room this time, so the new clusters go back and Arranged runs its loop
    // once more with the list as it is now.
    FreeClustersOf(Attribute(const_cast<uint8_t*>(record->data())));
    list_moved_on_ = true;
  }
  list.Forget();
}

}  // namespace ntfs
