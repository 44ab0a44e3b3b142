/*
 * Lists a directory by walking the records of its table, and describes the entry it stands on.
 * Next and Seek hand a name record to SetRecord, which keeps it, copies the name and decodes
 * sizes, times, ids and attributes into facts_. The simple getters answer from there. Opening a
 * file or reading a link target goes further, into the attributes of the entry, so these need a
 * record to have been set.
 */
#include <algorithm>
#include <array>
#include <cstring>

#include "fs_drivers/failure.h"
#include "fs_drivers/ntfs/reparse_point.h"
#include "fs_drivers/refs/refs_directory.h"
#include "kernel/bytes.h"
#include "kernel/times.h"

namespace {

// Keys of a directory's records.
constexpr uint16_t kNameRecord = 0x30;
// The second 16-bit number of the key; the name follows it.
constexpr uint16_t kFile = 1, kSubdirectory = 2;
constexpr size_t kNameOffset = 4;

constexpr uint32_t kReparsePoint = 0x400;  // attribute

// The key of an attribute: a number, a type, and a name that none of these has.
std::array<uint8_t, 14> AttributeKey(uint64_t number, uint32_t type) {
  // FindExact compares whole keys, so the last two bytes, where a name's place would be, must stay
  // 0.
  std::array<uint8_t, 14> key{};
  StoreLe(&key[0], number);
  StoreLe(&key[8], type);
  return key;
}

// How many bits a number takes, in steps of 4 up to 60; 0 when they are more.
uint64_t WidthOf(uint64_t value) {
  // 0x123 takes 12 bits; 0 still takes 4, so a result of 0 can only mean too many.
  for (uint64_t width = 4; width <= 60; width += 4) {
    if (value >> width == 0) return width;
  }
  return 0;
}

}  // namespace

// The key must hold at least kNameOffset bytes; both callers see to that. An odd last byte of the
// name is dropped.
void ReFSDriver::ReFSIterator::SetRecord(TableRecord record) {
  record_ = std::move(record);
  const ByteSpan name = record_.key.subspan(kNameOffset);
  name_.resize(name.size() / 2);
  std::memcpy(name_.data(), name.data(), name_.size() * 2);
  // Otherwise the target of the previous entry would be given for this one.
  link_target_.reset();
  ReadFacts();
}

bool ReFSDriver::ReFSIterator::Next() {
  while (auto record = cursor_.Next()) {
    // Other kinds of records share the table and are passed over, as are keys without a single
    // character.
    if (record->key.size() < kNameOffset + 2 ||
        LoadLe<uint16_t>(record->key.data()) != kNameRecord) {
      continue;
    }
    SetRecord(std::move(*record));
    return true;
  }
  return false;
}

bool ReFSDriver::ReFSIterator::Seek(std::u16string_view name) {
  const ReFSDriver& driver = directory_->driver();
  auto record = cursor_.Seek([&](ByteSpan key) {
    if (key.size() < kNameOffset) Fail(Here(), file_errors::kFileCorrupted);
    const auto kind = LoadLe<uint16_t>(key.data());
    // Follows the sign rule of KeyComparison: for a key of kind 0x20 this is 16, so the search
    // goes on behind it.
    if (kind != kNameRecord) return kNameRecord - kind;
    // The two numbers before the name take the room of 2 characters: a key of 10 bytes has a name
    // of 3.
    std::u16string other(key.size() / 2 - 2, u'\0');
    std::memcpy(other.data(), &key.data()[kNameOffset], other.size() * 2);
    return driver.CompareText(name, other);
  });
  // The former record and its facts stay in place, although the cursor has moved.
  if (!record) return false;
  SetRecord(std::move(*record));
  return true;
}

void ReFSDriver::ReFSIterator::ReadTimes(ByteReader& reader) {
  for (int64_t* time : {&facts_.created, &facts_.modified, &facts_.changed, &facts_.accessed}) {
    *time = ExactFileTimeToUnixMs(static_cast<int64_t>(reader.Read<uint64_t>()));
  }
}

// Of a record that is damaged nothing is known but its name: the others can still be listed.
void ReFSDriver::ReFSIterator::ReadFacts() {
  constexpr size_t kSubdirectorySize = 72, kDescriptionSize = 116;
  // Cleared first, so that a damaged record shows zeros and not the facts of the entry before.
  facts_ = {};
  const auto kind = LoadLe<uint16_t>(&record_.key[2]);
  is_directory_ = kind == kSubdirectory;
  // The last field read here ends at byte 72, so the size check covers them all.
  if (is_directory_ && record_.value.size() >= kSubdirectorySize) {
    ByteReader reader(record_.value);
    facts_.id_low = reader.Read<uint64_t>();
    reader.Skip(8);
    ReadTimes(reader);
    reader.Seek(64);
    facts_.attributes = reader.Read<uint32_t>();
    facts_.reparse_tag = reader.Read<uint32_t>();
  } else if (kind == kFile) {
    // The value of a file's record is a table of its own, and the facts lie in the description
    // before its entries.
    const std::optional<ByteSpan> description = TableNode::FindDescription(record_.value);
    if (!description || description->size() < kDescriptionSize) return;
    ByteReader reader(*description);
    ReadTimes(reader);
    facts_.attributes = reader.Read<uint32_t>();
    reader.Seek(40);
    facts_.id_low = reader.Read<uint64_t>();
    facts_.id_high = reader.Read<uint64_t>();
    reader.Seek(64);
    facts_.size = reader.Read<uint64_t>();
    facts_.allocated_size = reader.Read<uint64_t>();
    reader.Seek(100);
    facts_.reparse_tag = reader.Read<uint32_t>();
  }
}

std::unique_ptr<the_identifier> ReFSDriver::ReFSIterator::CreateReference() {
  return std::make_unique<the_identifier>(name_);
}

uint64_t ReFSDriver::ReFSIterator::GetSize() { return facts_.size; }
uint64_t ReFSDriver::ReFSIterator::GetAllocatedSize() { return facts_.allocated_size; }

object_kind ReFSDriver::ReFSIterator::GetKind() {
  // The tag counts only if the attribute says that there is a reparse point.
  const uint32_t tag = (facts_.attributes & kReparsePoint) != 0 ? facts_.reparse_tag : 0;
  if (!is_directory_) {
    return tag == ntfs::kSymbolicLink ? object_kind::file_symlink : object_kind::file;
  }
  // The tag of a symbolic link has the name surrogate bit too, so it must be asked for before that
  // bit.
  if (tag == ntfs::kSymbolicLink) return object_kind::folder_symlink;
  if (tag == ntfs::kSharedVolume) return object_kind::cluster_shared_volume;
  return (tag & ntfs::kNameSurrogate) != 0 ? object_kind::name_surrogate_folder
                                           : object_kind::folder;
}

uint32_t ReFSDriver::ReFSIterator::GetAttributes() {
  constexpr uint32_t kDirectory = 0x10, kInternal = 0x10000000;
  // For a directory the bit 0x10000000 is taken out and the directory bit is set, whatever the
  // record says.
  return is_directory_ ? (facts_.attributes & ~kInternal) | kDirectory : facts_.attributes;
}

// Both parts of the id in one number, with the width of the low one in the highest bits; 0 when
// that takes too many.
uint64_t ReFSDriver::ReFSIterator::GetFileId() {
  constexpr uint64_t kWidthShift = 58;
  const uint64_t low = facts_.id_low, high = facts_.id_high;
  // The highest 4 bits stay 0 here, which no id with a low part has, as its width is at least 4.
  if (low == 0) return high >> 60 == 0 ? high : 0;
  const uint64_t width = WidthOf(low);
  // Widths are multiples of 4, so shifted by 58 they touch just the highest 4 bits and leave 60
  // for both parts. Low 0x123 and high 5 give width 12 and the id 0x3000000000005123.
  if (width == 0 || high >> (60 - width) != 0) return 0;
  return (width == 60 ? 0 : high << width) | width << kWidthShift | low;
}

uint64_t ReFSDriver::ReFSIterator::GetPhysicalLocation() {
  return OpenFile()->GetPhysicalLocation();
}

// The low part of a subdirectory's id is also what its directory object is opened by.
uint64_t ReFSDriver::ReFSIterator::GetDirectoryId() const {
  if (!is_directory_) Fail(Here(), file_errors::kNotFound);
  return facts_.id_low;
}

// Two tables are nested here: the file's record holds its attributes, and the value of the data
// attribute is in turn the root of the runs. Pages of both belong to the directory's table, hence
// the same id.
std::shared_ptr<ReFSDriver::ReFSFile> ReFSDriver::ReFSIterator::OpenFile() const {
  if (LoadLe<uint16_t>(&record_.key[2]) == kFile) {
    const TableId table = directory_->table();
    ReFSTreeCursor attributes(directory_->driver(), table, record_.Value());
    if (const auto data = attributes.FindExact(AttributeKey(0x160, 0x80))) {
      return std::make_shared<ReFSFile>(directory_->driver(), table, data->Value());
    }
  }
  Fail(Here(), file_errors::kOpenFailed);
}

std::u16string_view ReFSDriver::ReFSIterator::GetLinkTarget() {
  // An empty result is kept as well, so a failed attempt is not repeated until the record changes.
  if (!link_target_) link_target_ = ReadLinkTarget();
  return *link_target_;
}

std::u16string ReFSDriver::ReFSIterator::ReadLinkTarget() {
  const bool is_symlink = facts_.reparse_tag == ntfs::kSymbolicLink;
  const bool is_mount_point = is_directory_ && facts_.reparse_tag == ntfs::kMountPoint;
  if ((facts_.attributes & kReparsePoint) == 0 || !(is_symlink || is_mount_point)) return {};

  std::shared_ptr<DirectoryObject> itself;  // where a directory keeps its attributes
  if (is_directory_) itself = directory_->driver().GetDirectoryObject(facts_.id_low);
  ReFSTreeCursor attributes =
      itself ? static_cast<ReFSDirectory&>(*itself).OwnAttributes()
             : ReFSTreeCursor(directory_->driver(), directory_->table(), record_.Value());
  const auto link = attributes.FindExact(AttributeKey(is_symlink ? 0x44 : 0xe4, 0xc0));
  if (!link || link->value.size() < 12) return {};
  const auto length = LoadLe<uint32_t>(&link->value[4]), offset = LoadLe<uint32_t>(&link->value[8]);
  // The offset is checked before it is subtracted, so nothing wraps: in a value of 100 bytes,
  // offset 12 allows a length of up to 88. The tag in the data must agree with the one in the
  // record.
  if (offset < 12 || offset > link->value.size() || length > link->value.size() - offset ||
      length < 4 || LoadLe<uint32_t>(&link->value[offset]) != facts_.reparse_tag) {
    return {};
  }
  // Data that cannot be parsed gives an empty target, like the other failures above.
  return ntfs::ReadLinkTarget(link->value.subspan(offset, length)).value_or(std::u16string());
}
