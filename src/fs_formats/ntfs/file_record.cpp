#include "fs_formats/ntfs/file_record.h"

#include <cstring>

#include "fs_formats/ntfs/upcase.h"
#include "fs_formats/ntfs/update_sequence.h"
#include "kernel/bytes.h"
#include "kernel/rounding.h"

namespace ntfs {

using namespace file_record;

namespace {

constexpr uint32_t kEndSize = 8;  // the end mark and what is counted behind it

}  // namespace

std::optional<Attribute> FileRecord::Find(AttributeType type, std::u16string_view name,
                                          uint64_t first_vcn, NameMatch match) const {
  for (const Attribute each : attributes()) {
    if (each.type() > type) break;
    if (each.type() != type || each.first_vcn() != first_vcn) continue;
    if (each.IsNamed(name) ||
        (match == NameMatch::kIgnoreCase && NamesEqualIgnoringCase(each.name(), name))) {
      return each;
    }
  }
  return std::nullopt;
}

void FileRecord::MoveTail(uint32_t from, int64_t distance) const {
  uint8_t* tail = bytes_.data() + from;
  std::memmove(tail + distance, tail, used_bytes() - from);
  if (distance > 0) std::memset(tail, 0, distance);
  kUsedBytes.Set(bytes_.data(), used_bytes() + distance);
}

bool FileRecord::Resize(Attribute attribute, uint32_t length) const {
  const auto distance = static_cast<int64_t>(RoundUp(length, 8)) - attribute.length();
  if (distance > int64_t{free_bytes()}) return false;
  MoveTail(attribute.bytes() + attribute.length() - bytes_.data(), distance);
  attribute::kLength.Set(attribute.bytes(), RoundUp(length, 8));
  return true;
}

bool FileRecord::Insert(std::span<const uint8_t> attribute) const {
  const uint32_t type = attribute::kType.Get(attribute.data());
  uint8_t* place = bytes_.data() + kFirstAttribute.Get(bytes_.data());
  while (attribute::kType.Get(place) <= type) place += attribute::kLength.Get(place);
  return InsertAt(place, attribute);
}

bool FileRecord::InsertSorted(std::span<const uint8_t> attribute,
                              std::span<const char16_t> upcase) const {
  const Attribute inserted(const_cast<uint8_t*>(attribute.data()));
  const std::u16string name = inserted.name();
  for (const Attribute each : attributes()) {
    if (each.type() < inserted.type()) continue;
    if (each.type() > inserted.type()) return InsertAt(each.bytes(), attribute);
    const auto order =
        CompareAttributes(each.name(), each.first_vcn(), name, inserted.first_vcn(), upcase);
    if (order > 0) return InsertAt(each.bytes(), attribute);
  }
  return Insert(attribute);
}

// Numbers begin anew after the last one, and some may still be in use then.
uint16_t FileRecord::TakeAttributeId() const {
  const auto in_use = [&](uint16_t id) {
    for (const Attribute each : attributes()) {
      if (each.id() == id) return true;
    }
    return false;
  };
  uint16_t id = kNextAttributeId.Get(bytes_.data());
  while (in_use(id)) ++id;
  kNextAttributeId.Set(bytes_.data(), id + 1);
  return id;
}

bool FileRecord::InsertAt(uint8_t* place, std::span<const uint8_t> attribute) const {
  if (attribute.size() > free_bytes()) return false;
  const uint16_t id = TakeAttributeId();
  MoveTail(place - bytes_.data(), attribute.size());
  std::memcpy(place, attribute.data(), attribute.size());
  attribute::kId.Set(place, id);
  return true;
}

void FileRecord::Remove(Attribute attribute) const {
  MoveTail(attribute.bytes() + attribute.length() - bytes_.data(), -int64_t{attribute.length()});
}

bool FileRecord::SetValue(Attribute attribute, std::span<const uint8_t> value) const {
  const uint32_t offset = attribute::kValueOffset.Get(attribute.bytes());
  if (!Resize(attribute, offset + value.size())) return false;
  attribute::kValueLength.Set(attribute.bytes(), value.size());
  if (!value.empty()) std::memcpy(attribute.bytes() + offset, value.data(), value.size());
  return true;
}

FileRecord FileRecord::Format(std::span<uint8_t> bytes, uint64_t number, uint16_t sequence,
                              const FileRecord* like) {
  uint8_t* record = bytes.data();
  std::memset(record, 0, bytes.size());
  const uint32_t array = like ? update_sequence::kOffset.Get(like->bytes().data())
                              : update_sequence::kFirstInFileRecord;
  const uint16_t strides = bytes.size() / update_sequence::kStride;
  const uint32_t first = RoundUp(array + 2 * (strides + 1), 8);
  kMagicField.Set(record, kMagic);
  update_sequence::kOffset.Set(record, array);
  update_sequence::kCount.Set(record, strides + 1);
  if (array >= kNumberEnd) kNumber.Set(record, number);
  kSequence.Set(record, sequence);
  kFirstAttribute.Set(record, first);
  kFlags.Set(record, kInUse);
  kUsedBytes.Set(record, first + kEndSize);
  kAllocatedBytes.Set(record, bytes.size());
  StoreLe<uint32_t>(record + first, static_cast<uint32_t>(AttributeType::kEnd));
  return FileRecord(bytes);
}

bool UnprotectFileRecord(std::span<uint8_t> bytes) {
  return bytes.size() >= update_sequence::kStride && kMagicField.Get(bytes.data()) == kMagic &&
         kAllocatedBytes.Get(bytes.data()) == bytes.size() &&
         RemoveUpdateSequence(bytes, update_sequence::kFirstInFileRecord);
}

bool IsSoundFileRecord(std::span<const uint8_t> bytes) {
  const uint8_t* record = bytes.data();
  const uint32_t used = kUsedBytes.Get(record);
  const uint32_t sequence_end =
      update_sequence::kOffset.Get(record) + 2 * update_sequence::kCount.Get(record);
  uint32_t offset = kFirstAttribute.Get(record);
  if (used > bytes.size() || offset < sequence_end || offset + 4 > used) return false;

  uint32_t last_type = 0;
  while (true) {
    const uint32_t remaining = used - offset - 4;
    const auto type = LoadLe<uint32_t>(record + offset);
    // A program may count four bytes behind the end mark, or none.
    if (type == static_cast<uint32_t>(AttributeType::kEnd)) return remaining <= 4;
    if (remaining < attribute::kResidentHeader || type < last_type ||
        !IsSoundAttribute(bytes.subspan(offset, remaining))) {
      return false;
    }
    last_type = type;
    offset += attribute::kLength.Get(record + offset);
  }
}

}  // namespace ntfs
