/*
 * Turns a file or folder into a sequence of backup records. The constructor adds the small parts
 * in full, from attributes to object identifier, and then the data streams, whose bytes are read
 * later through functions handed to AddRange. Encrypted streams are queued in encrypted_ instead,
 * and each call of AddMore takes one header or one block from the front. Queue and read functions
 * point to Stream objects that belong to the record behind file_, so file_ has to live as long as
 * the sequence.
 */
#include "fs_drivers/ntfs/backup_object.h"

#include <algorithm>
#include <bit>
#include <cstring>

#include "fs_drivers/failure.h"
#include "fs_drivers/ntfs/ntfs_driver.h"
#include "fs_drivers/ntfs/reparse_point.h"
#include "fs_formats/ntfs/attribute_values.h"
#include "fs_formats/ntfs/file_name.h"
#include "fs_formats/ntfs/file_time.h"
#include "kernel/bytes.h"
#include "kernel/rounding.h"
#include "platform/folders.h"

namespace ntfs {

namespace {

using platform::BackupStream;
using platform::BackupStreamId;
using Kind = backup_record_kind;

constexpr uint64_t kLargestEncryption = 1 << 20;
constexpr uint32_t kWindowsEncrypted = 0x4000;
constexpr uint32_t kContainsSecurity = 2;

// An empty file may have no range at all and then is not whole, which is why AddData asks for size
// 0 separately.
bool IsWhole(const std::vector<AllocatedRange>& ranges, uint64_t size) {
  return ranges.size() == 1 && ranges[0].length == size;
}

// A file may have become shorter since its header was written.
void RequireRead(uint64_t done, std::span<const uint8_t> wanted) {
  if (done < wanted.size()) Fail(Here(), file_errors::kReadFailed);
}

std::u16string FullName(const std::u16string& stream) { return u":" + stream + u":$DATA"; }

}  // namespace

BackupObject::BackupObject(NTFSFileObject file, uint32_t flags)
    : file_(std::move(file)), flags_(flags) {
  BaseFileRecord& record = file_.record();
  // With kDecrypted the streams of an encrypted file go the way of plain ones; otherwise their raw
  // form is kept, with the keys.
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
  // The keys are added here and the encrypted streams only by AddMore, so the keys come first.
  if (encrypted) AddEncryptedHeader();
  // A folder's encrypted streams are skipped. Of the plain ones, the unnamed stream is left out
  // for a folder or with kNoData, while named streams are kept in both cases.
  for (const std::u16string& name : names) {
    Stream& data = record.Require(AttributeType::kData, name);
    if (encrypted) {
      if (!record.is_directory()) AddEncryptedData(data);
    } else if (!name.empty() || !(record.is_directory() || (flags & BackupRequest::kNoData))) {
      AddData(data);
    }
  }
}

void BackupObject::AddAttributes() {
  uint32_t attributes = file_.GetFileAttributes();
  // The driver's own directory bit is exchanged for the one that Windows programs know.
  if (file_.record().is_directory()) {
    attributes = (attributes & ~file_name::kDirectory) | platform::FILE_ATTRIBUTE_DIRECTORY;
  }
  // The data goes out decrypted, so the record must not call it encrypted.
  if (flags_ & BackupRequest::kDecrypted) attributes &= ~kWindowsEncrypted;
  if (file_.record().number() == system_record::kRoot) {
    attributes &= ~(file_name::kHidden | file_name::kSystem);
  }
  Bytes bytes;
  Append(bytes, attributes);
  Add(Kind::attributes, std::move(bytes));
}

void BackupObject::AddTimes() {
  const auto [creation, modification] = file_.GetTimes();
  Bytes bytes;
  // Modification comes first here, the reverse of the order in which GetTimes returns them.
  Append(bytes, ToUnixMilliseconds(modification));
  Append(bytes, ToUnixMilliseconds(creation));
  Add(Kind::times, std::move(bytes));
}

// Header and data form one record held in memory, which suits short streams; AddData has long ones
// read piece by piece.
void BackupObject::AddStream(BackupStream id, uint32_t attributes, std::span<const uint8_t> data) {
  Bytes bytes = StreamHeader(id, attributes, data.size());
  Append(bytes, data);
  Add(Kind::backup_data, std::move(bytes));
}

// The identifier, and those of its first volume, its first file and a domain.
void BackupObject::AddObjectId() {
  constexpr size_t kIdSize = 16;
  Stream* stored = file_.record().Open(AttributeType::kObjectId);
  if (!stored || !file_.driver().IsVersion3()) return;
  Bytes ids(4 * kIdSize);
  // Fewer than 16 bytes hold no identifier. If only the first 16 of the 64 are stored, the others
  // stay zero from the constructor of `ids`.
  if (stored->Read(ids.data(), 0, ids.size()) < kIdSize) return;
  const auto birth = ids.begin() + kIdSize;
  // Without a stored origin, this volume and this file are given as the first ones: the volume's
  // identifier goes to byte 16, the file's own to byte 32, and the domain from byte 48 stays zero.
  if (std::all_of(birth, ids.end(), [](uint8_t byte) { return byte == 0; })) {
    std::ranges::copy(file_.driver().volume_id(), birth);
    std::copy_n(ids.begin(), kIdSize, birth + kIdSize);
  }
  AddStream(BackupStream::object_id, 0, ids);
}

// The unnamed stream becomes the main data and has no name in its header. Another one, say "a",
// becomes alternate data with the name ":a:$DATA".
void BackupObject::AddData(Stream& stream) {
  const std::u16string name = stream.name().empty() ? u"" : FullName(stream.name());
  const auto id = name.empty() ? BackupStream::data : BackupStream::alternate_data;
  const uint64_t size = stream.GetSize();
  const auto read = [&stream](uint64_t offset, std::span<uint8_t> bytes) {
    const uint64_t done = stream.Read(bytes.data(), offset, bytes.size(), Stream::Path::kDirect);
    RequireRead(done, bytes);
  };
  std::vector<AllocatedRange> ranges = stream.GetAllocatedRanges(0, size);
  if (size == 0 || IsWhole(ranges, size)) {
    Add(Kind::backup_data, StreamHeader(id, 0, size, name));
    AddRange(Kind::backup_data, 0, size, read);
  } else {
    // The header gives size 0 for a stream with holes, as its data follows in blocks of its own.
    Add(Kind::backup_data, StreamHeader(id, BackupStreamId::kSparse, 0, name));
    AddSparseBlocks(name, size, std::move(ranges), read);
  }
}

// --- Raw encrypted data -------------------------------------------------------------------------

void BackupObject::AddEncryptedHeader() {
  const Bytes keys = file_.record()
                         .Require(AttributeType::kLoggedUtilityStream, kEncryptionData)
                         .ReadAll(kLargestEncryption);
  Bytes bytes;
  Append<uint32_t>(bytes, 0x100);
  Append(bytes, u"ROBS");
  Append<uint64_t>(bytes, 0);
  // The length counts its own field: 4 + 8 for the mark + 12 zeros + 4 for the length of the name
  // + 2 for the name = 30.
  Append<uint32_t>(bytes, 30);  // length of the header that follows
  Append(bytes, u"NTFS");
  bytes.resize(bytes.size() + 12);
  Append<uint32_t>(bytes, 2);       // length of the name
  Append<uint16_t>(bytes, 0x1910);  // the name of the keys
  // Here too the field counts itself: 4 bytes, 8 for the mark and 4 zeros make the 16 before the
  // keys.
  Append<uint32_t>(bytes, keys.size() + 16);
  Append(bytes, u"GURE");
  Append<uint32_t>(bytes, 0);
  Append(bytes, keys);
  Add(Kind::encrypted_data, std::move(bytes));
}

void BackupObject::AddEncryptedData(Stream& stream) {
  const std::u16string name = FullName(stream.name());
  Bytes header;
  // The fixed part is 4 + 8 + 12 + 4 = 28 bytes. The unnamed stream is called "::$DATA", 7
  // characters or 14 bytes, which makes 42.
  Append<uint32_t>(header, 28 + 2 * name.size());
  Append(header, u"NTFS");
  header.resize(header.size() + 12);
  Append<uint32_t>(header, 2 * name.size());
  Append(header, name);
  const uint64_t size = stream.GetSize();
  std::vector<AllocatedRange> ranges = stream.GetAllocatedRanges(0, size);
  const uint64_t unit = IsWhole(ranges, size) ? 0
                                              : std::max<uint64_t>(stream.CompressionUnit(),
                                                                   file_.driver().ClusterSize());
  encrypted_.push_back({&stream, std::move(header), size, unit, std::move(ranges)});
}

// Adds one record's worth for the front stream, or nothing once the queue is empty. The exchange
// leaves the header empty, which marks it as added. A finished stream is dropped and the call
// repeated; the next stream still has its header, so this goes one level deep.
void BackupObject::AddMore() {
  if (encrypted_.empty()) return;
  EncryptedStream& next = encrypted_.front();
  if (!next.header.empty()) {
    Add(Kind::encrypted_data, std::exchange(next.header, {}));
  } else if (next.offset < next.size) {
    AddNextBlock(next);
  } else {
    encrypted_.pop_front();
    AddMore();
  }
}

void BackupObject::AddNextBlock(EncryptedStream& source) {
  const uint64_t sector = file_.driver().SectorSize();
  const auto& ranges = source.ranges;
  size_t& next = source.range;
  const uint64_t offset = source.offset;
  while (next < ranges.size() && offset >= ranges[next].offset + ranges[next].length) ++next;
  // The loop above has skipped the ranges that end at or before the offset. The offset now lies in
  // the next range, in the hole before it, or behind the last one, and the block ends where that
  // stretch does.
  const bool allocated = next < ranges.size() && offset >= ranges[next].offset;
  const uint64_t end = allocated              ? ranges[next].offset + ranges[next].length
                       : next < ranges.size() ? ranges[next].offset
                                              : source.size;
  // A block has at most 128 sectors and is filled up to a whole one. A file of 100000 bytes
  // without holes, in sectors of 512, gives blocks of 65536 and 34816 bytes; the offset then is
  // 100352, beyond the size, and the stream is done.
  const uint64_t length = RoundUp(std::min(end - offset, 128 * sector), sector);
  Add(Kind::encrypted_data, EncryptedBlockHeader(source, length, allocated));
  // A hole has a header but no data behind it. The function keeps the Stream pointer and not
  // `source`, which AddMore may have removed from the queue before the bytes are read.
  if (allocated) {
    AddRange(Kind::encrypted_data, offset, length,
             [stream = source.stream](uint64_t from, std::span<uint8_t> bytes) {
               RequireRead(stream->ReadRaw(bytes.data(), from, bytes.size()), bytes);
             });
  }
  source.offset += length;
}

// Fills a sector.
RecordSequence::Bytes BackupObject::EncryptedBlockHeader(const EncryptedStream& source,
                                                         uint64_t length, bool allocated) const {
  const uint32_t sector = file_.driver().SectorSize();
  const uint32_t cluster = file_.driver().ClusterSize();
  const uint64_t unit = source.unit;
  // The true number of bytes, without the filling of the last sector: 34464 in a second block that
  // starts at 65536 of 100000.
  const uint32_t data_size = std::min(length, source.size - source.offset);
  // The shift is the power of two of the unit: 12 for 4096, 16 for 65536.
  const auto unit_shift = static_cast<uint8_t>(std::countr_zero(unit ? unit : cluster));
  Bytes header;
  Append<uint32_t>(header, sector + (allocated ? length : 0));
  Append(header, u"GURE");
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
  // The header lists a stored size for each unit. A block of 65536 bytes in units of 4096 has 16
  // entries, which are all 0 for a hole; a stream without holes has one entry for the whole block.
  const uint64_t step = unit ? unit : length;
  Append<uint16_t>(header, DivideUp(length, step));
  for (uint64_t done = 0; done < length; done += step) {
    Append<uint32_t>(header, allocated ? std::min(step, length - done) : 0);
  }
  header.resize(std::max<size_t>(header.size(), sector));
  return header;
}

}  // namespace ntfs
