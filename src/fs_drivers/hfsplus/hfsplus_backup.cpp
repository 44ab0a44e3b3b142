/*
 * Turns a catalog entry into a sequence of backup records. CreateBackup builds the small ones in
 * memory at once; for forks it adds ranges whose bytes ReadFork fetches from the volume on
 * request. Each piece of named data takes two records, a header with the name and the size and
 * then the value, so the two must stay next to each other. Finder info, the resource fork and the
 * extended attributes all go this way.
 */
#include "fs_drivers/hfsplus/hfsplus_backup.h"

#include <algorithm>

#include "fs_drivers/failure.h"
#include "fs_drivers/hfsplus/hfsplus_iterator.h"
#include "fs_drivers/record_sequence.h"
#include "fs_formats/hfsplus/date.h"
#include "kernel/bytes.h"
#include "kernel/text/utf.h"
#include "platform/folders.h"

namespace hfsplus {

using namespace catalog_record;
using extents_key::ForkType;

namespace {

using Bytes = std::vector<uint8_t>;
using Kind = backup_record_kind;

constexpr size_t kLongestLinkBytes = 1024;
constexpr size_t kLongestNameBytes = 127;

// Reads one run of blocks at a time. With blocks of 4096 bytes, offset 5000 lies 904 bytes into
// block 1, and a run of one block gives at most 3192 bytes. The range must lie within the extents,
// because the result of Map is used without a test; CreateBackup compares the sizes beforehand.
void ReadFork(HFSPlusDriver& driver, const ExtentsDescriptorArray& extents, uint64_t offset,
              std::span<uint8_t> bytes) {
  const uint64_t block_size = driver.metadata().block_size();
  while (!bytes.empty()) {
    const auto run = *extents.Map(static_cast<uint32_t>(offset / block_size));
    const uint64_t in_block = offset % block_size;
    const uint64_t size = std::min(run.count * block_size - in_block, uint64_t{bytes.size()});
    driver.ReadBytes(run.start * block_size + in_block, bytes.first(size));
    offset += size;
    bytes = bytes.subspan(size);
  }
}

// What stands before a value: how long its name and it are.
Bytes NamedDataHeader(std::string_view name, uint64_t value_size) {
  if (name.size() > kLongestNameBytes) Fail(Here(), file_errors::kBackupFailed);
  constexpr size_t kName = 10;
  // Two bytes for the name's length and eight for the value's size come before the name. A name is
  // followed by a zero, which the vector already holds and the length does not count:
  // "com.apple.FinderInfo" has 20 bytes and makes a header of 31.
  Bytes header(name.empty() ? kName : kName + name.size() + 1);
  StoreLe(&header[0], static_cast<uint16_t>(name.size()));
  StoreLe(&header[2], value_size);
  std::copy(name.begin(), name.end(), header.begin() + kName);
  return header;
}

// What file_access/posix_attributes.h reads. On these volumes every special file has a number, and
// the length of a link's target is told in bytes.
Bytes PosixAttributes(HFSPlusDriver& driver, const CatalogEntry& entry) {
  const uint8_t* const record = entry.data();
  Bytes attributes;
  Append(attributes, uint32_t{0});  // the record's length, known in the end
  Append(attributes, static_cast<uint32_t>(KindOf(entry)));
  Append(attributes, kOwner.Get(record));
  Append(attributes, kGroup.Get(record));
  Append(attributes, uint32_t{kMode.Get(record)});
  if (IsDeviceObject(record)) {
    // The two halves of the device's number become values of their own: 0x00030005 is written as 3
    // and 5.
    Append(attributes, kSpecial.Get(record) >> 16);
    Append(attributes, kSpecial.Get(record) & 0xffff);
  } else if (IsSymbolicLink(record)) {
    const std::u16string target = ReadLinkTarget(driver, entry);
    // The target is kept in units of two bytes, so 512 of them are the most that fit. The zero
    // behind them is not counted.
    if (2 * target.size() > kLongestLinkBytes) Fail(Here(), file_errors::kBackupFailed);
    Append(attributes, static_cast<uint16_t>(2 * target.size()));
    Append(attributes, target);
    Append(attributes, uint16_t{0});
  }
  // Only now is the length known, since a device or a link adds to the fixed part.
  StoreLe(&attributes[0], static_cast<uint32_t>(attributes.size()));
  return attributes;
}

}  // namespace

std::unique_ptr<FileSystemDriver::BackupObject> CreateBackup(HFSPlusDriver& driver,
                                                             const CatalogEntry& entry,
                                                             uint32_t flags) {
  const uint8_t* const record = entry.data();
  auto backup = std::make_unique<RecordSequence>();
  const auto add_fork = [&](Kind kind, ExtentsDescriptorArray extents, uint64_t size) {
    // A fork that claims more bytes than its blocks hold is refused here, before ReadFork could
    // run past the last extent.
    RequireSound(size <= uint64_t{extents.total()} * driver.metadata().block_size(), Here());
    // The function owns its copy of the extents, since it may be called after CreateBackup has
    // returned. It refers to the driver, which has to live as long.
    backup->AddRange(
        kind, 0, size,
        [&driver, extents = std::move(extents)](uint64_t offset, std::span<uint8_t> bytes) {
          ReadFork(driver, extents, offset, bytes);
        });
  };
  const auto read_fork = [&](size_t place, ForkType type) {
    return driver.metadata().ReadFork(record + place, entry.id(), type);
  };
  const auto fork_size = [&](size_t place) { return fork::kLogicalSize.Get(record + place); };

  Bytes attributes;
  Append(attributes, entry.IsFolder() ? platform::FILE_ATTRIBUTE_DIRECTORY : 0);
  backup->Add(Kind::attributes, std::move(attributes));

  // The flag leaves out the data fork alone; a resource fork and attributes still follow. Links
  // and devices get no data record, as their target or number stands in the POSIX attributes.
  if (KindOf(entry) == object_kind::file && !(flags & BackupRequest::kNoData)) {
    add_fork(Kind::plain_data, read_fork(kDataFork, ForkType::kData), fork_size(kDataFork));
  }
  backup->Add(Kind::posix_attributes, PosixAttributes(driver, entry));

  Bytes times;
  Append(times, MillisecondsFromDate(kContentModifyDate.Get(record)));
  Append(times, MillisecondsFromDate(kCreateDate.Get(record)));
  backup->Add(Kind::times, std::move(times));

  backup->Add(Kind::named_data, NamedDataHeader("com.apple.FinderInfo", kFinderInfoSize));
  backup->Add(Kind::named_data,
              Bytes(record + kFinderInfo, record + kFinderInfo + kFinderInfoSize));

  // The record of a folder has no forks, so its kind is asked before the place of the resource
  // fork is read. A fork without blocks gets no records.
  if (!entry.IsFolder() && fork::kTotalBlocks.Get(record + kResourceFork) > 0) {
    const uint64_t size = fork_size(kResourceFork);
    backup->Add(Kind::named_data, NamedDataHeader("com.apple.ResourceFork", size));
    add_fork(Kind::named_data, read_fork(kResourceFork, ForkType::kResource), size);
  }

  if (AttributesFile* const extended = driver.metadata().attributes()) {
    for (AttributesFile::Attribute& attribute : extended->ListAttributes(entry.id())) {
      // Taken before the value or the extents are moved away below.
      const uint64_t size = attribute.has_fork ? attribute.fork_size : attribute.value.size();
      // The limit for names counts UTF-8 bytes, and a longer name makes the whole backup fail.
      backup->Add(Kind::named_data, NamedDataHeader(WideToUtf8(attribute.name), size));
      if (attribute.has_fork) {
        add_fork(Kind::named_data, std::move(attribute.extents), size);
      } else {
        backup->Add(Kind::named_data, std::move(attribute.value));
      }
    }
  }
  return backup;
}

}  // namespace hfsplus
