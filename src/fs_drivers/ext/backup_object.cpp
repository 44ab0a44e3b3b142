/*
 * Gathers what a backup needs of one inode and queues it in a RecordSequence. CreateBackup sets
 * the order: attributes, owner and mode, extended attributes, content, times, inode flags.
 * Everything but the content is converted to bytes on the spot, while the content is handed over
 * as ranges with a function that reads them. What is read from the volume on the way is checked
 * with RequireSound, so damage ends the backup with an error instead of a wrong record.
 */
#include "fs_drivers/ext/backup_object.h"

#include <algorithm>

#include "file_access/posix_attributes.h"
#include "fs_drivers/ext/ext_driver.h"
#include "fs_drivers/ext/ext_file.h"
#include "fs_drivers/failure.h"
#include "fs_drivers/record_sequence.h"
#include "fs_formats/ext/attribute_block.h"
#include "kernel/bytes.h"
#include "kernel/text/utf.h"
#include "platform/folders.h"

namespace extfs {

namespace {

using Bytes = std::vector<uint8_t>;
using Kind = backup_record_kind;

// Bounds the whole record, names and lengths included. It is tested after each attribute, so the
// record can pass 262144 bytes by one attribute at most before this fails.
constexpr uint64_t kMostAttributeBytes = 256 << 10;

// --- Access control lists -----------------------------------------------------------------------

// On a volume only entries for certain users and groups have room for an identifier; outside all
// do.
Bytes ConvertAccessList(std::span<const uint8_t> stored) {
  // The stored form is a 4-byte version, then entries of 4 bytes (tag, permissions), or 8 when an
  // identifier follows. The result has 8 bytes for each entry. A list with one plain entry and one
  // for a named user grows from 4 + 4 + 8 = 16 bytes to 4 + 8 + 8 = 20.
  constexpr uint32_t kStoredVersion = 1;
  constexpr uint32_t kVersion = 2;
  constexpr uint32_t kNoId = ~0u;
  constexpr uint16_t kNamedUser = 2;
  constexpr uint16_t kNamedGroup = 8;
  constexpr uint16_t kTags[] = {1, kNamedUser, 4, kNamedGroup, 16, 32};

  RequireSound(stored.size() >= 4 && LoadLe<uint32_t>(&stored[0]) == kStoredVersion, Here());
  Bytes list;
  Append(list, kVersion);
  for (size_t at = 4; at < stored.size();) {
    RequireSound(stored.size() - at >= 4, Here());
    const auto tag = LoadLe<uint16_t>(&stored[at]);
    const bool has_id = tag == kNamedUser || tag == kNamedGroup;
    // An unknown tag has no known length, so the walk could not go on behind it. The test for 8
    // bytes keeps the load of the identifier below inside the value.
    RequireSound(std::ranges::count(kTags, tag) == 1 && (!has_id || stored.size() - at >= 8),
                 Here());
    Append(list, tag);
    Append(list, LoadLe<uint16_t>(&stored[at + 2]));
    Append(list, has_id ? LoadLe<uint32_t>(&stored[at + 4]) : kNoId);
    at += has_id ? 8 : 4;
  }
  return list;
}

// --- Extended attributes ------------------------------------------------------------------------

void AddAttributes(const std::optional<std::vector<ext::attribute_block::Attribute>>& attributes,
                   Bytes& record) {
  constexpr uint8_t kAccessList = 2;
  constexpr uint8_t kDefaultAccessList = 3;
  // Indexed by the stored name index. Index 0 and those behind the table get "user". The two
  // access lists have their full name here, so the attribute's own name is not appended to them.
  constexpr std::string_view kBeginnings[] = {
      "user",   "user",    "system.posix_acl_access", "system.posix_acl_default", "trusted",
      "lustre", "security"};
  RequireSound(attributes.has_value(), Here());
  for (const auto& attribute : *attributes) {
    const uint8_t index = attribute.name_index;
    const bool is_list = index == kAccessList || index == kDefaultAccessList;
    std::string name(kBeginnings[index < std::size(kBeginnings) ? index : 0]);
    if (!is_list) name.append(".").append(attribute.name);
    const Bytes value = is_list ? ConvertAccessList(attribute.value)
                                : Bytes(attribute.value.begin(), attribute.value.end());
    // Layout of one attribute: 16 bits of name length with the closing zero, 64 bits of value
    // length, the name with its zero, the value. "user.a" with 3 bytes of value takes 2 + 8 + 7 +
    // 3 = 20 bytes.
    Append(record, static_cast<uint16_t>(name.size() + 1));
    Append(record, uint64_t{value.size()});
    record.insert(record.end(), name.c_str(), name.c_str() + name.size() + 1);
    Append(record, value);
    // Attributes may share a value, so that there can be more than fits on the volume.
    RequireSound(record.size() <= kMostAttributeBytes, Here());
  }
}

// Attributes can sit behind the inode's fields and in a block of their own; both sets go into one
// record, those of the inode first. Without the magic number the extra area counts as having none,
// but a block that the inode names must be valid. An inode without attributes gives an empty
// record.
Bytes ExtendedAttributes(const ExtfsInode& inode) {
  namespace attributes = ext::attribute_block;
  Bytes record;
  const std::span<const uint8_t> extra = inode.GetExtraArea();
  if (extra.size() >= 4 && attributes::kMagic.Get(extra.data()) == attributes::kMagicValue) {
    AddAttributes(attributes::ReadEntries(extra, 4, 4), record);
  }
  if (const uint64_t number = inode.GetAttributeBlock()) {
    const BlockRef block = inode.driver().GetBlock(number);
    RequireSound(attributes::IsValid(block.bytes()), Here());
    AddAttributes(attributes::ReadEntries(block.bytes(), attributes::kEntries, 0), record);
  }
  return record;
}

Bytes MakePosixAttributes(ExtfsInode& inode) {
  const ext::DeviceNumber device = inode.GetDevice();
  // The mode loses its type bits here, because `kind` already tells the type.
  PosixAttributes attributes{
      .kind = inode.GetKind(),
      .user = static_cast<uint32_t>(inode.Get(ext::inode::kUid)),
      .group = static_cast<uint32_t>(inode.Get(ext::inode::kGid)),
      .mode = uint32_t{inode.Get(ext::inode::kMode)} & ~uint32_t{ext::inode::kTypeMask},
      .major = device.major,
      .minor = device.minor,
      .link_target = Utf8ToWide(inode.GetLinkTarget())};
  attributes.link_target.resize(std::min<size_t>(attributes.link_target.size(), 0xfffe));
  return attributes.ToBytes();
}

void AddContent(const std::shared_ptr<ExtfsFile>& file, RecordSequence& records) {
  const uint64_t size = file->GetSize();
  // The function holds a reference to the file, which therefore stays open as long as the records
  // keep the function. A short read is an error, since the rest of the buffer would hold no file
  // content.
  const auto read = [file](uint64_t offset, std::span<uint8_t> bytes) {
    RequireSound(file->Read(bytes.data(), offset, bytes.size()) == bytes.size(), Here());
  };
  std::vector<AllocatedRange> ranges = file->GetAllocationMap(0, size);
  // Only a single range as long as the file means that there is no hole. A file of 8192 bytes with
  // one range of 4096 goes the sparse way.
  if (ranges.size() == 1 && ranges[0].length == size) {
    records.Add(Kind::backup_data,
                RecordSequence::StreamHeader(platform::BackupStream::data, 0, size));
    records.AddRange(Kind::backup_data, 0, size, read);
  } else {
    records.AddSparseBlocks({}, size, std::move(ranges), read);
  }
}

}  // namespace

// Content is added only for a file that is given, is not empty and was not excluded by kNoData.
// The times follow the content, so that a restore which applies the records in their order sets
// them after its writes.
std::unique_ptr<FileSystemDriver::BackupObject> CreateBackup(const InodeRef& inode, uint32_t flags,
                                                             std::shared_ptr<ExtfsFile> file) {
  auto records = std::make_unique<RecordSequence>();
  Bytes attributes;
  Append(attributes, inode->IsDirectory() ? platform::FILE_ATTRIBUTE_DIRECTORY : 0);
  records->Add(Kind::attributes, std::move(attributes));
  records->Add(Kind::posix_attributes, MakePosixAttributes(*inode));
  records->Add(Kind::named_data, ExtendedAttributes(*inode));
  if (file && file->GetSize() > 0 && !(flags & BackupRequest::kNoData)) AddContent(file, *records);

  Bytes times;
  Append(times, inode->GetTime(ext::kModified));
  Append(times, inode->GetTime(ext::kCreated));
  records->Add(Kind::times, std::move(times));
  Bytes inode_flags;
  Append(inode_flags, inode->Get(ext::inode::kFlags));
  records->Add(Kind::driver_data, std::move(inode_flags));
  return records;
}

}  // namespace extfs
