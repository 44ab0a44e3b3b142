/*
 * Keeps the records of one file in memory and finds, adds and removes the attributes in them.
 * Lookups go through the attribute list when there is one, loading extension records as entries
 * lead to them, and otherwise through the first record alone. Operations that rearrange attributes
 * call LoadAll first, because a new list is made from the records in memory. Changes inside
 * Together are gathered in unsaved_, and StoreAll writes them in an order that leaves the file
 * readable if the writing stops halfway. When the driver has undone changes, Refresh discards the
 * copies and starts again from the first record.
 */
#include "fs_drivers/ntfs/base_file_record.h"

#include <algorithm>
#include <cstring>

#include "fs_drivers/failure.h"
#include "fs_drivers/ntfs/mft.h"
#include "fs_drivers/ntfs/ntfs_driver.h"
#include "fs_drivers/ntfs/volume_indexes.h"
#include "fs_formats/ntfs/file_name.h"
#include "fs_formats/ntfs/upcase.h"

namespace ntfs {

// Given `bytes` are a new record and are taken unchecked. Without them the record is read from the
// MFT, and has to be in use, a first record, linked at least once and, apart from the MFT itself,
// named.
BaseFileRecord::BaseFileRecord(NTFSDriver& driver, uint64_t number, std::vector<uint8_t> bytes)
    : driver_(driver), number_(number), undone_(driver.undone()) {
  const bool is_new = !bytes.empty();
  records_[number] = is_new ? std::move(bytes) : driver.mft().Read(number);
  const FileRecord record = header();
  // The MFT's own name may lie where only its data leads.
  if (!is_new && (!record.in_use() || record.base_reference() != 0 || LinkCount() == 0 ||
                  (!IsMft() && !Find(AttributeType::kFileName, {})))) {
    Fail(Here(), file_errors::kFileCorrupted);
  }
}

// A file without links is freed only here, so it stays usable as long as this object exists.
// Records below the first user file are left alone. Nothing may be thrown out of a destructor.
BaseFileRecord::~BaseFileRecord() {
  try {
    const bool deleted = number_ >= system_record::kFirstUserFile && header().in_use() &&
                         LinkCount() == 0 && header().base_reference() == 0;
    if (deleted) driver_.Change([&] { Free(); });
  } catch (...) {  // its clusters stay in use
  }
}

// --- Records ------------------------------------------------------------------------------------

void BaseFileRecord::Refresh() {
  if (undone_ == driver_.undone()) return;
  RequireSound(together_ == 0, Here());  // what is not stored yet would be lost
  // Read before anything is cleared: if this throws, the old state and the old undone_ remain, and
  // the next call tries again.
  std::vector<uint8_t> bytes = driver_.mft().Read(number_);
  undone_ = driver_.undone();
  records_.clear();
  records_[number_] = std::move(bytes);
  list_.reset();
  list_known_ = saving_list_ = false;
}

// The result is a view of the bytes in records_, not a copy. SetLinkCount and MarkIndexed write
// through it and then call Store.
FileRecord BaseFileRecord::header() {
  Refresh();
  return FileRecord(records_.at(number_));
}

uint64_t BaseFileRecord::reference() { return MakeReference(number_, header().sequence()); }

uint16_t BaseFileRecord::LinkCount() {
  return file_record::kLinkCount.Get(header().bytes().data());
}

void BaseFileRecord::SetLinkCount(uint16_t count) {
  file_record::kLinkCount.Set(header().bytes().data(), count);
  Store(number_);
}

void BaseFileRecord::MarkIndexed(uint16_t flag) {
  file_record::kFlags.Set(header().bytes().data(), header().flags() | flag);
  Store(number_);
}

// An extension record must be in use and name this file, sequence number included, as its base;
// otherwise the file counts as damaged. It has to be in records_ before DropUnlisted, which looks
// it up there, and list_ has to be loaded by then.
FileRecord BaseFileRecord::Record(uint64_t number) {
  const auto known = records_.find(number);
  if (known != records_.end()) return FileRecord(known->second);
  std::vector<uint8_t> bytes = driver_.mft().Read(number);
  const FileRecord record(bytes);
  RequireSound(record.in_use() && record.base_reference() == reference(), Here());
  records_[number] = std::move(bytes);
  DropUnlisted(number);
  return FileRecord(records_.at(number));
}

// What a killed host left in two records: see ntfs_driver.h.
void BaseFileRecord::DropUnlisted(uint64_t number) {
  const FileRecord record(records_.at(number));
  const auto is_listed = [&](Attribute attribute) {
    // The list never names itself, so a missing entry says nothing here.
    if (attribute.type() == AttributeType::kAttributeList) return true;
    return std::ranges::any_of(*list_, [&](const AttributeListEntry& entry) {
      return RecordNumber(entry.reference) == number && entry.type == attribute.type() &&
             entry.id == attribute.id();
    });
  };
  // Remove pulls the next attribute to the same position, so the iterator moves on only past one
  // that is kept. The change is made in memory and reaches the disk when the record is next
  // stored.
  for (auto each = record.attributes().begin(); each != record.attributes().end();) {
    is_listed(*each) ? void(++each) : record.Remove(*each);
  }
}

// Inside Together the record is just noted for StoreAll, and a record changed several times is
// written once. Outside it is written immediately.
void BaseFileRecord::Store(uint64_t record) {
  if (together_ > 0) {
    unsaved_.changed.insert(record);
  } else {
    driver_.mft().Write(record, records_.at(record));
  }
}

// The steps are new records, the first record, other changed ones, then the freeing of emptied
// ones, with KeepOrder in between. If an attribute moves from extension 41 to a new record 50,
// then 50 is stored, the first record with its list leads there, and only then does 41 lose its
// copy. At each point the attribute is in the record that the list names.
void BaseFileRecord::StoreAll() {
  Unsaved unsaved = std::exchange(unsaved_, {});
  bool is_first = !unsaved.wait_for_blocks;
  const auto next_step = [&] {
    if (!is_first) driver_.KeepOrder();
    is_first = false;
  };
  const auto store = [&](uint64_t number) {
    unsaved.changed.erase(number);
    driver_.mft().Write(number, records_.at(number));
  };
  // An emptied record is no longer in records_, so it must not be stored. One that was added and
  // emptied in the same step is merely freed.
  for (const uint64_t number : unsaved.emptied) {
    unsaved.changed.erase(number);
    std::erase(unsaved.added, number);
  }
  if (!unsaved.added.empty()) next_step();
  for (const uint64_t number : unsaved.added) store(number);
  if (unsaved.changed.contains(number_)) {
    next_step();
    store(number_);
  }
  if (!unsaved.changed.empty()) next_step();
  while (!unsaved.changed.empty()) store(*unsaved.changed.begin());
  if (!unsaved.emptied.empty()) next_step();
  for (const uint64_t number : unsaved.emptied) driver_.mft().Free(number);
  // What changes in a new record counts only when the first one leads there.
  if (!unsaved.added.empty()) driver_.StoreSteps();
}

void BaseFileRecord::LoadList() {
  Refresh();
  if (list_known_) return;
  // Find looks up this type without calling LoadList, so this does not recurse.
  if (Stream* list = Open(AttributeType::kAttributeList)) {
    const std::vector<uint8_t> value = list->ReadAll(kLargestAttributeList);
    list_ = ParseAttributeList(value);
    if (!list_ || list_->empty()) Fail(Here(), file_errors::kFileCorrupted);
    // The first record was read before the list was known, so its unlisted attributes are dropped
    // now.
    DropUnlisted(number_);
  }
  // Set last, so that after a failure the next call loads the list again.
  list_known_ = true;
}

void BaseFileRecord::LoadAll() {
  LoadList();
  if (!list_) return;
  for (const AttributeListEntry& entry : *list_) Record(RecordNumber(entry.reference));
}

// --- Attributes ---------------------------------------------------------------------------------

BaseFileRecord::Place BaseFileRecord::Resolve(const AttributeListEntry& entry) {
  // All four properties have to agree, since an id has a meaning only within its record. An entry
  // that leads to no attribute is damage.
  const uint64_t number = RecordNumber(entry.reference);
  for (const Attribute each : Record(number).attributes()) {
    if (each.type() == entry.type && each.id() == entry.id && each.first_vcn() == entry.first_vcn &&
        each.IsNamed(entry.name)) {
      return {number, each};
    }
  }
  Fail(Here(), file_errors::kFileCorrupted);
}

// Each Place refers to bytes inside a record, so it no longer holds after attributes there are
// added, removed or resized.
std::vector<BaseFileRecord::Place> BaseFileRecord::Places(std::optional<AttributeType> type) {
  LoadList();
  std::vector<Place> places;
  if (list_) {
    for (const AttributeListEntry& entry : *list_) {
      if (!type || entry.type == type) places.push_back(Resolve(entry));
    }
  } else {
    for (const Attribute each : header().attributes()) {
      if (!type || each.type() == type) places.push_back({number_, each});
    }
  }
  return places;
}

// Names are compared exactly, case included. With a list, attributes that it does not name are not
// found. The list itself is sought in the first record, because LoadList depends on this call.
std::optional<BaseFileRecord::Place> BaseFileRecord::Find(AttributeType type,
                                                          std::u16string_view name,
                                                          uint64_t first_vcn) {
  if (type != AttributeType::kAttributeList) {
    LoadList();
    if (list_) {
      const auto entry = std::ranges::find_if(*list_, [&](const AttributeListEntry& each) {
        return each.type == type && each.first_vcn == first_vcn && each.name == name;
      });
      if (entry == list_->end()) return std::nullopt;
      return Resolve(*entry);
    }
  }
  const auto found = header().Find(type, name, first_vcn, FileRecord::NameMatch::kExact);
  if (!found) return std::nullopt;
  return Place{number_, *found};
}

std::vector<uint64_t> BaseFileRecord::PiecesOf(AttributeType type, std::u16string_view name) {
  if (type == AttributeType::kAttributeList) return {0};
  LoadList();
  std::vector<uint64_t> pieces;
  if (list_) {
    for (const AttributeListEntry& entry : *list_) {
      if (entry.type == type && entry.name == name) pieces.push_back(entry.first_vcn);
    }
  } else {
    for (const Attribute each : header().attributes()) {
      if (each.type() == type && each.IsNamed(name)) pieces.push_back(each.first_vcn());
    }
  }
  // The first piece must start at VCN 0 and the others follow in order. An attribute that does not
  // exist has no pieces and fails as well.
  if (pieces.empty() || pieces.front() != 0 || !std::ranges::is_sorted(pieces)) {
    Fail(Here(), file_errors::kFileCorrupted);
  }
  return pieces;
}

// Returns null when the attribute is missing. The Stream stays in streams_, so opening it again
// gives the same object, even after the attribute was removed and created anew.
Stream* BaseFileRecord::Open(AttributeType type, std::u16string_view name) {
  if (!Find(type, name)) return nullptr;
  std::unique_ptr<Stream>& stream = streams_[{type, std::u16string(name)}];
  if (!stream) stream = std::make_unique<Stream>(driver_, *this, type, std::u16string(name));
  return stream.get();
}

Stream& BaseFileRecord::Require(AttributeType type, std::u16string_view name) {
  Stream* stream = Open(type, name);
  RequireSound(stream != nullptr, Here());
  return *stream;
}

Stream& BaseFileRecord::Create(AttributeType type, std::u16string_view name) {
  // The header of an attribute has one byte for the length of its name.
  if (name.size() > 255) Fail(Here(), file_errors::kCreateFailed);
  const std::vector<uint8_t> value(driver_.DefinitionOf(type).smallest_size);
  RequireSound(value.size() <= LargestAttribute(), Here());
  Insert(MakeResidentAttribute(type, name, value));
  Stream& stream = Require(type, name);
  // streams_ may still hold a Stream for an earlier attribute of this type and name.
  stream.Forget();
  return stream;
}

Stream& BaseFileRecord::OpenOrCreate(AttributeType type, std::u16string_view name) {
  Stream* stream = Open(type, name);
  return stream ? *stream : Create(type, name);
}

std::vector<std::pair<AttributeType, std::u16string>> BaseFileRecord::Attributes() {
  std::vector<std::pair<AttributeType, std::u16string>> attributes;
  for (const Place& place : Places()) {
    // An attribute split into several pieces is listed once, by the piece that starts at VCN 0.
    if (place.attribute.first_vcn() == 0) {
      attributes.emplace_back(place.attribute.type(), place.attribute.name());
    }
  }
  return attributes;
}

std::vector<std::u16string> BaseFileRecord::NamesOf(AttributeType type) {
  std::vector<std::u16string> names;
  for (const auto& [each, name] : Attributes()) {
    if (each == type) names.push_back(name);
  }
  return names;
}

// Reads each stream but the unnamed data to its end and throws the bytes away; what matters is
// whether the reads go through.
void BaseFileRecord::ReadStreams() {
  std::vector<uint8_t> buffer(100 << 10);
  for (const auto& [type, name] : Attributes()) {
    if (type == AttributeType::kData && name.empty()) continue;
    Stream& stream = Require(type, name);
    uint64_t offset = 0;
    while (const uint64_t count = stream.Read(buffer.data(), offset, buffer.size()))
      offset += count;
  }
}

void BaseFileRecord::Remove(AttributeType type, std::u16string_view name) {
  LoadAll();
  const std::vector<uint64_t> pieces = PiecesOf(type, name);
  Together([&] {
    // From the last piece to the first, so that those left still start at VCN 0. Each one is
    // looked up anew because RemoveAt shifts attributes and renews the list. The clusters are
    // freed while the runs can still be read.
    for (auto vcn = pieces.rbegin(); vcn != pieces.rend(); ++vcn) {
      const Place place = *Find(type, name, *vcn);
      if (!place.attribute.resident()) FreeClustersOf(place.attribute);
      RemoveAt(place);
    }
  });
  const auto stream = streams_.find({type, std::u16string(name)});
  if (stream != streams_.end()) stream->second->Forget();
}

void BaseFileRecord::ReplaceContents() {
  using enum AttributeType;
  // Has to come first: it reads the identifier and the reparse point that are removed below.
  LeaveTables();
  Together([&] {
    // Attributes returns copies of the types and names, so removing does not disturb the loop.
    for (const auto& [type, name] : Attributes()) {
      const bool stays =
          type == kStandardInformation || type == kFileName || type == kSecurityDescriptor;
      if (!stays) Remove(type, name);
    }
    Create(kData);
  });
}

// The volume finds files by their identifiers and reparse points, if they have any. A damaged table
// there does not keep a file from going.
void BaseFileRecord::LeaveTables() {
  try {
    Stream* id = Open(AttributeType::kObjectId);
    ObjectIdIndex* table = id ? driver_.GetObjectIds() : nullptr;
    uint8_t bytes[16];
    if (table && id->Read(bytes, 0, sizeof(bytes)) == sizeof(bytes)) {
      driver_.Change([&] {
        table->Remove(bytes);
        // Keeps the removal from the table ahead of what the caller then does to the file, so that
        // the table does not lead to a file that has lost its identifier.
        driver_.KeepOrder();
      });
    }
  } catch (const Common::Error&) {
  }
  // Tried separately, so that damage found with the identifier does not leave the reparse point in
  // its table.
  try {
    Stream* link = Open(AttributeType::kReparsePoint);
    ReparseIndex* table = link ? driver_.GetReparsePoints() : nullptr;
    uint8_t tag[4];
    if (table && link->Read(tag, 0, sizeof(tag)) == sizeof(tag)) {
      driver_.Change([&] {
        table->Remove(LoadLe<uint32_t>(tag), reference());
        driver_.KeepOrder();
      });
    }
  } catch (const Common::Error&) {
  }
}

// --- Names --------------------------------------------------------------------------------------

std::vector<BaseFileRecord::FileName> BaseFileRecord::FileNames() {
  std::vector<FileName> names;
  for (const Place& place : Places(AttributeType::kFileName)) {
    if (!place.attribute.resident() || !IsSoundFileName(place.attribute.value())) {
      Fail(Here(), file_errors::kFileCorrupted);
    }
    const std::span<const uint8_t> value = place.attribute.value();
    names.emplace_back(value.begin(), value.end());
  }
  return names;
}

// Parent, namespace and name decide; other fields in the value, such as times and sizes, may
// differ from the stored ones.
std::optional<BaseFileRecord::Place> BaseFileRecord::FindFileName(std::span<const uint8_t> value) {
  for (const Place& place : Places(AttributeType::kFileName)) {
    if (!place.attribute.resident()) continue;
    const std::span<const uint8_t> each = place.attribute.value();
    if (IsSoundFileName(each) &&
        file_name::kParent.Get(each.data()) == file_name::kParent.Get(value.data()) &&
        file_name::kNamespace.Get(each.data()) == file_name::kNamespace.Get(value.data()) &&
        NameOf(each.data()) == NameOf(value.data())) {
      return place;
    }
  }
  return std::nullopt;
}

bool BaseFileRecord::HasFileName(std::span<const uint8_t> value) {
  LoadAll();
  return FindFileName(value).has_value();
}

void BaseFileRecord::AddFileName(std::span<const uint8_t> value) {
  std::vector<uint8_t> attribute = MakeResidentAttribute(AttributeType::kFileName, {}, value);
  attribute::kIndexed.Set(attribute.data(), 1);
  // Name and link count change together, so that neither is stored without the other being noted.
  Together([&] {
    Insert(attribute);
    SetLinkCount(LinkCount() + 1);
  });
}

void BaseFileRecord::RemoveFileName(std::span<const uint8_t> value) {
  LoadAll();
  const auto place = FindFileName(value);
  if (!place || LinkCount() == 0) Fail(Here(), file_errors::kFileCorrupted);
  Together([&] {
    RemoveAt(*place);
    // There may have been more links than names.
    const size_t names = NamesOf(AttributeType::kFileName).size();
    // With a count of 3 but two names, one name is left and the count becomes min(2, 1) = 1.
    // Counting down alone would leave a link after the last name went, and the destructor would
    // never free the file.
    SetLinkCount(std::min<size_t>(LinkCount() - 1, names));
  });
}

// Overwrites the value where it is. The sizes must be equal, so nothing else in the record moves
// and the list stays right.
void BaseFileRecord::ReplaceFileName(std::span<const uint8_t> value, std::span<const uint8_t> by) {
  const auto place = FindFileName(value);
  RequireSound(place && place->attribute.value().size() == by.size(), Here());
  std::ranges::copy(by, place->attribute.value().begin());
  Store(place->record);
}

void BaseFileRecord::Free() {
  LeaveTables();
  // Damage in the list or in an extension does not stop the freeing, which goes on with the
  // records loaded so far. Other errors are passed on.
  try {
    LoadAll();
  } catch (const Common::Error& error) {
    if (!error.Is(file_errors::kFileCorrupted)) throw;
  }
  for (auto& [number, bytes] : records_) {
    for (const Attribute each : FileRecord(bytes).attributes()) {
      if (each.resident()) continue;
      const auto runs = each.ReadRuns(driver_.geometry().ClusterCount());
      // Runs that cannot be read are skipped, and their clusters stay in use.
      if (runs) driver_.FreeClusters(*runs);
    }
  }
  driver_.mft().Free(number_);
  // The first record is freed ahead of the others, so that a file still in use never leads to
  // records that are already free.
  if (records_.size() > 1) driver_.KeepOrder();
  for (auto& [number, bytes] : records_) {
    if (number != number_) driver_.mft().Free(number);
    // Clears the in-use flag in memory too, so the destructor does not free the file a second
    // time.
    file_record::kFlags.Set(bytes.data(), 0);
  }
}

}  // namespace ntfs
