#include "fs_drivers/ntfs/backup_object.h"

#include <algorithm>
#include <bit>
#include <cstring>

#include "fs_drivers/append.h"
#include "fs_drivers/failure.h"
#include "fs_drivers/ntfs/ntfs_driver.h"
#include "fs_drivers/ntfs/reparse_point.h"
#include "fs_formats/ntfs/attribute_values.h"
#include "fs_formats/ntfs/file_name.h"
#include "fs_formats/ntfs/file_time.h"
#include "kernel/rounding.h"
#include "platform/folders.h"

namespace ntfs {

namespace {

using platform::BackupStream;
using platform::BackupStreamId;
using Bytes = std::vector<uint8_t>;

constexpr uint64_t kPiece = 0x10000;
constexpr uint64_t kLargestEncryption = 1 << 20;
constexpr uint32_t kWindowsEncrypted = 0x4000;
constexpr uint32_t kContainsSecurity = 2;

std::u16string FullName(const std::u16string& stream) { return u":" + stream + u":$DATA"; }

void AppendText(Bytes& bytes, std::u16string_view text) {
  if (text.empty()) return;
  const size_t size = bytes.size();
  bytes.resize(size + 2 * text.size());
  std::memcpy(bytes.data() + size, text.data(), 2 * text.size());
}

Bytes StreamHeader(BackupStream id, uint32_t attributes, uint64_t size, std::u16string_view name) {
  Bytes header =
      BackupStreamId{id, attributes, size, static_cast<uint32_t>(2 * name.size())}.ToBytes();
  AppendText(header, name);
  return header;
}

}  // namespace

BackupObject::BackupObject(NTFSFileObject file, uint32_t flags)
    : file_(std::move(file)), flags_(flags) {
  BaseFileRecord& record = file_.record();
  const bool encrypted = file_.HasEfsStream() && !(flags & BackupRequest::kDecrypted);
  AddAttributes();
  AddTimes();
  if (!(flags & BackupRequest::kNoSecurity)) {
    AddStream(BackupStream::security, kContainsSecurity, file_.GetSecurityDescriptor());
  }
  if (Stream* reparse = record.Open(AttributeType::kReparsePoint)) {
    AddStream(BackupStream::reparse_data, 0, reparse->ReadAll(kLargestReparsePoint));
  }
  AddObjectId();
  const std::vector<std::u16string> names = record.NamesOf(AttributeType::kData);
  if (encrypted) AddEncryptedHeader();
  for (const std::u16string& name : names) {
    Stream& data = record.Require(AttributeType::kData, name);
    if (encrypted) {
      if (!record.is_directory()) AddEncryptedData(data);
    } else if (!name.empty() || !(record.is_directory() || (flags & BackupRequest::kNoData))) {
      AddData(data);
    }
  }
  Announce();
}

void BackupObject::AddAttributes() {
  uint32_t attributes = file_.GetFileAttributes();
  if (file_.record().is_directory()) {
    attributes = (attributes & ~file_name::kDirectory) | platform::FILE_ATTRIBUTE_DIRECTORY;
  }
  if (flags_ & BackupRequest::kDecrypted) attributes &= ~kWindowsEncrypted;
  if (file_.record().number() == system_record::kRoot) {
    attributes &= ~(file_name::kHidden | file_name::kSystem);
  }
  Bytes bytes;
  Append(bytes, attributes);
  parts_.push_back({.record = backup_record_kind::attributes, .bytes = bytes});
}

void BackupObject::AddTimes() {
  const auto [creation, modification] = file_.GetTimes();
  Bytes bytes;
  Append(bytes, ToUnixMilliseconds(modification));
  Append(bytes, ToUnixMilliseconds(creation));
  parts_.push_back({.record = backup_record_kind::times, .bytes = bytes});
}

void BackupObject::AddStream(BackupStream id, uint32_t attributes, std::span<const uint8_t> data) {
  Bytes bytes = StreamHeader(id, attributes, data.size(), {});
  bytes.insert(bytes.end(), data.begin(), data.end());
  parts_.push_back({.record = backup_record_kind::backup_data, .bytes = bytes});
}

// The identifier, and those of its first volume, its first file and a domain.
void BackupObject::AddObjectId() {
  constexpr size_t kIdSize = 16;
  Stream* stored = file_.record().Open(AttributeType::kObjectId);
  if (!stored || !file_.driver().IsVersion3()) return;
  Bytes ids(4 * kIdSize);
  if (stored->Read(ids.data(), 0, ids.size()) < kIdSize) return;
  const auto birth = ids.begin() + kIdSize;
  if (std::all_of(birth, ids.end(), [](uint8_t byte) { return byte == 0; })) {
    std::ranges::copy(file_.driver().volume_id(), birth);
    std::copy_n(ids.begin(), kIdSize, birth + kIdSize);
  }
  AddStream(BackupStream::object_id, 0, ids);
}

void BackupObject::AddData(Stream& stream) {
  const auto record = backup_record_kind::backup_data;
  const std::u16string name = stream.name().empty() ? u"" : FullName(stream.name());
  const auto id = name.empty() ? BackupStream::data : BackupStream::alternate_data;
  const uint64_t size = stream.GetSize();
  std::vector<AllocatedRange> ranges = stream.GetAllocatedRanges(0, size);
  const bool is_whole = size == 0 || (ranges.size() == 1 && ranges[0].length == size);
  if (is_whole) {
    parts_.push_back({.record = record,
                      .bytes = StreamHeader(id, 0, size, name),
                      .stream = &stream,
                      .length = size});
    return;
  }
  parts_.push_back({.record = record, .bytes = StreamHeader(id, BackupStreamId::kSparse, 0, name)});
  // An empty block tells how long a file is that ends in a hole.
  if (ranges.empty() || ranges.back().offset + ranges.back().length < size) {
    ranges.push_back({size, 0});
  }
  for (const AllocatedRange& range : ranges) {
    Bytes header =
        StreamHeader(BackupStream::sparse_block, BackupStreamId::kSparse, range.length + 8, name);
    Append(header, range.offset);
    parts_.push_back({.record = record,
                      .bytes = std::move(header),
                      .stream = &stream,
                      .offset = range.offset,
                      .length = range.length});
  }
}

// --- Raw encrypted data -------------------------------------------------------------------------

void BackupObject::AddEncryptedHeader() {
  const Bytes keys = file_.record()
                         .Require(AttributeType::kLoggedUtilityStream, kEncryptionData)
                         .ReadAll(kLargestEncryption);
  Bytes bytes;
  Append<uint32_t>(bytes, 0x100);
  AppendText(bytes, u"ROBS");
  Append<uint64_t>(bytes, 0);
  Append<uint32_t>(bytes, 30);  // length of the header that follows
  AppendText(bytes, u"NTFS");
  bytes.resize(bytes.size() + 12);
  Append<uint32_t>(bytes, 2);       // length of the name
  Append<uint16_t>(bytes, 0x1910);  // the name of the keys
  Append<uint32_t>(bytes, keys.size() + 16);
  AppendText(bytes, u"GURE");
  Append<uint32_t>(bytes, 0);
  bytes.insert(bytes.end(), keys.begin(), keys.end());
  parts_.push_back({.record = backup_record_kind::encrypted_data, .bytes = std::move(bytes)});
}

void BackupObject::AddEncryptedData(Stream& stream) {
  const std::u16string name = FullName(stream.name());
  Bytes header;
  Append<uint32_t>(header, 28 + 2 * name.size());
  AppendText(header, u"NTFS");
  header.resize(header.size() + 12);
  Append<uint32_t>(header, 2 * name.size());
  AppendText(header, name);
  const uint64_t size = stream.GetSize();
  EncryptedStream blocks{
      .stream = &stream, .size = size, .unit = 0, .ranges = stream.GetAllocatedRanges(0, size)};
  const bool is_whole = blocks.ranges.size() == 1 && blocks.ranges[0].length == size;
  if (!is_whole) {
    blocks.unit = std::max<uint64_t>(stream.CompressionUnit(), file_.driver().ClusterSize());
  }
  parts_.push_back({.record = backup_record_kind::encrypted_data,
                    .bytes = std::move(header),
                    .blocks = std::move(blocks)});
}

BackupObject::Part BackupObject::NextBlock(EncryptedStream& source) const {
  const uint64_t sector = file_.driver().SectorSize();
  const auto& ranges = source.ranges;
  size_t& next = source.range;
  const uint64_t offset = source.offset;
  while (next < ranges.size() && offset >= ranges[next].offset + ranges[next].length) ++next;
  const bool allocated = next < ranges.size() && offset >= ranges[next].offset;
  const uint64_t end = allocated              ? ranges[next].offset + ranges[next].length
                       : next < ranges.size() ? ranges[next].offset
                                              : source.size;
  const uint64_t length = RoundUp(std::min(end - offset, 128 * sector), sector);
  Part block{.record = backup_record_kind::encrypted_data,
             .bytes = EncryptedBlockHeader(source, length, allocated),
             .stream = source.stream,
             .offset = offset,
             .length = allocated ? length : 0,
             .raw = true};
  source.offset += length;
  return block;
}

// Fills a sector.
Bytes BackupObject::EncryptedBlockHeader(const EncryptedStream& source, uint64_t length,
                                         bool allocated) const {
  const uint32_t sector = file_.driver().SectorSize();
  const uint32_t cluster = file_.driver().ClusterSize();
  const uint64_t unit = source.unit;
  const uint32_t data_size = std::min(length, source.size - source.offset);
  const auto unit_shift = static_cast<uint8_t>(std::countr_zero(unit ? unit : cluster));
  Bytes header;
  Append<uint32_t>(header, sector + (allocated ? length : 0));
  AppendText(header, u"GURE");
  Append<uint32_t>(header, 0);
  Append<uint64_t>(header, source.offset);
  Append<uint32_t>(header, sector - 16);
  Append<uint32_t>(header, data_size);
  Append<uint32_t>(header, data_size);
  Append<uint16_t>(header, 0);
  Append<uint8_t>(header, unit_shift);
  Append<uint8_t>(header, unit_shift);
  Append<uint8_t>(header, std::countr_zero(cluster));
  Append<uint8_t>(header, 1);
  const uint64_t step = unit ? unit : length;
  Append<uint16_t>(header, DivideUp(length, step));
  for (uint64_t done = 0; done < length; done += step) {
    Append<uint32_t>(header, allocated ? std::min(step, length - done) : 0);
  }
  header.resize(std::max<size_t>(header.size(), sector));
  return header;
}

// --- Delivery -----------------------------------------------------------------------------------

void BackupObject::Announce() {
  while (!parts_.empty() && parts_.front().bytes.empty() && parts_.front().length == 0) {
    std::optional<EncryptedStream>& blocks = parts_.front().blocks;
    if (blocks && blocks->offset < blocks->size) {
      parts_.push_front(NextBlock(*blocks));
    } else {
      parts_.pop_front();
    }
  }
  record_ = parts_.empty() ? backup_record_kind::none : parts_.front().record;
  piece_size_ = 0;
  if (parts_.empty()) return;
  const Part& next = parts_.front();
  piece_size_ = next.bytes.empty() ? std::min(next.length, kPiece) : next.bytes.size();
}

uint64_t BackupObject::Fetch(std::span<uint8_t> buffer) {
  if (parts_.empty() || buffer.size() < piece_size_) return 0;
  Part& next = parts_.front();
  uint64_t size = piece_size_;
  if (!next.bytes.empty()) {
    std::ranges::copy(next.bytes, buffer.begin());
    next.bytes.clear();
  } else {
    const uint64_t read =
        next.raw ? next.stream->ReadRaw(buffer.data(), next.offset, size)
                 : next.stream->Read(buffer.data(), next.offset, size, Stream::Path::kDirect);
    // The file has become shorter since its header was written.
    if (read < size) Fail(Here(), file_errors::kReadFailed);
    next.offset += size;
    next.length -= size;
  }
  Announce();
  return size;
}

}  // namespace ntfs
