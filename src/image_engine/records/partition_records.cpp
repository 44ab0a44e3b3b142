/*
 * Turns a PartitionInfo into numbered records and back. VisitFigures and VisitKindFigures name the
 * plain records once and run with either a RecordWriter or a RecordReader, so a line added there
 * changes both directions. Fields that need a conversion, a default or a fallback for older images
 * are handled beside them, in matching write and read code. When reading, the kind must come
 * first, since it decides how an old label is decoded and which further records are looked up. The
 * figures come next, because the boot position and the old cluster figure are calculated from
 * them.
 */
#include "image_engine/records/partition_records.h"

#include <algorithm>
#include <string_view>

#include "fs_processors/errors.h"
#include "fs_processors/volume_label.h"
#include "image_engine/records/planes.h"
#include "image_engine/records/record_fields.h"
#include "kernel/text/code_page.h"
#include "kernel/text/utf.h"

namespace resizer {

namespace {

// The flag of each kind of file system, from kind 0 on.
constexpr uint16_t kKindRecords[] = {9,   137, 10, 132, 224, 12, 11,  193, 213, 130, 13,
                                     235, 101, 14, 15,  206, 16, 232, 236, 242, 243};
// The index in this table is the number of the kind, so kind 3 is stored as flag 132. The check
// stops the build when a kind is added without its record.
static_assert(std::size(kKindRecords) == kLastFileSystemKind + 1);

// The record of each bit, from bit 0 on.
constexpr uint16_t kFeatureRecords[] = {23,  24,  25,  26,  92,  133, 134, 135, 139,
                                        114, 131, 225, 226, 227, 228, 229, 230};
// As with the features, the index is the bit: bit 3 is record 95. Reordering the entries would
// change the meaning of stored images.
constexpr uint16_t kAnalysisRecords[] = {115, 116, 117, 95, 118, 103, 104};

constexpr uint16_t kErrorRecord = 119;
constexpr uint16_t kBootPositionRecord = 91;
constexpr uint16_t kLabelRecord = 203;
constexpr uint16_t kOldLabelRecord = 34;
constexpr uint16_t kNeededClustersRecord = 102;
constexpr uint16_t kOldNeededClustersRecord = 52;
constexpr uint16_t kFatNeededClustersRecord = 54;

// Kinds that have no processor here.
constexpr FileSystemKind kKind3{3}, kKind7{7}, kKind8{8}, kFat12{12}, kKind16{16};

// The records whose number and field are all there is to say.
template <typename Fields, typename Info>
void VisitFigures(Fields& fields, Info& info) {
  // The type of the field sets how many bytes a record may have: a longer one is refused as
  // UnsupportedImageVersion. Zeros are not stored, and a missing record reads as zero, so nothing
  // is lost between the two.
  fields.Number(2, info.sector_size);
  fields.Number(17, info.start_sector);
  fields.Number(18, info.sector_count);
  fields.Number(19, info.file_system_sectors);
  fields.Number(3, info.block_size);
  fields.Number(20, info.block_count);
  fields.Number(21, info.free_blocks);
  fields.Number(22, info.fat.reserved_sectors);
  fields.Number(27, info.fat.sectors_per_fat);
  fields.Number(28, info.fat.fat_count);
  fields.Number(29, info.fat.root_directory_sectors);
  fields.Number(30, info.boot_area_sectors);
  fields.Number(31, info.record_size);
  fields.Number(32, info.record_count);
  fields.Number(33, info.bytes_per_inode);
  fields.Bytes(35, info.volume_identifier);
  fields.Number(36, info.total_file_bytes);
  fields.Number(37, info.bad_blocks);
  fields.Number(38, info.free_records);
  fields.Number(39, info.file_count);
  fields.Number(40, info.directory_count);
  fields.Number(41, info.extra_hard_links);
  fields.Number(42, info.symbolic_links);
  fields.Number(43, info.block_devices);
  fields.Number(44, info.character_devices);
  fields.Number(45, info.sockets);
  fields.Number(46, info.fifos);
  fields.Number(47, info.journal_blocks);
  fields.Number(48, info.smallest_sector_count);
}

bool IsExt(FileSystemKind kind) { return TraitsOf(kind).family == FileSystemFamily::kExt; }
bool IsFat(FileSystemKind kind) { return TraitsOf(kind).family == FileSystemFamily::kFat; }

// The same for the records that only some kinds have.
template <typename Fields, typename Info>
void VisitKindFigures(Fields& fields, Info& info) {
  // Branches on info.kind, which therefore has to be set before a reader gets here.
  if (info.kind == kKind3) {
    fields.Number(153, info.foreign.wide[0]);
    fields.Number(154, info.foreign.wide[1]);
  } else if (info.kind == kKind7 || info.kind == kKind8) {
    fields.Number(194, info.foreign.narrow[0]);
    // Records 216 to 218 hold wide[0] to wide[2], and 219 to 221 hold narrow[1] to narrow[3];
    // narrow[0] has record 194, apart from the others.
    for (uint16_t i = 0; i < 3; ++i) fields.Number(216 + i, info.foreign.wide[i]);
    for (uint16_t i = 0; i < 3; ++i) fields.Number(219 + i, info.foreign.narrow[i + 1]);
  } else if (IsExt(info.kind)) {
    fields.Number(49, info.ext.used_data_blocks);
    fields.Number(51, info.ext.journal_blocks_with_indirect);
    fields.Flag(50, info.ext.has_large_files);
    fields.Flag(231, info.ext.has_huge_files);
  } else if (info.kind == FileSystemKind::kNtfs) {
    // Entries 0 to 5 are records 108 to 113; entry 6 does not follow them but has record 100.
    for (uint16_t i = 0; i < 6; ++i) fields.Number(108 + i, info.ntfs.index_sectors[i]);
    fields.Number(100, info.ntfs.index_sectors[6]);
    fields.Flag(53, info.ntfs.old_layout);
  } else if (IsFat(info.kind)) {
    fields.Number(55, info.fat.active_fat);
  }
}

// An array of numbers as its bytes, and back.
template <typename T, size_t N>
std::array<uint8_t, N * sizeof(T)> ToBytes(const std::array<T, N>& values) {
  std::array<uint8_t, N * sizeof(T)> bytes;
  for (size_t i = 0; i < N; ++i) StoreLe(&bytes[i * sizeof(T)], values[i]);
  return bytes;
}
template <typename T, size_t N>
void FromBytes(std::span<const uint8_t> bytes, std::array<T, N>& values) {
  // There is no length check: the caller must pass at least N * sizeof(T) bytes, so records are
  // first read into full buffers that are padded with zeros.
  for (size_t i = 0; i < N; ++i) values[i] = LoadLe<T>(&bytes[i * sizeof(T)]);
}

// The reader has one byte for the number of a resizer error. Any other error is kept as "unknown".
uint16_t ErrorNumber(const Common::Error& error) {
  // Only the low 16 bits count: 5 stays 5, while 0x100 does not fit and becomes 1. Zero becomes 1
  // too, since AddNumber would leave out a zero and the error would be lost.
  const uint32_t number = error.Code() & 0xffff;
  return number >= 1 && number <= 0xff ? number : 1;
}

void WriteLabel(std::u16string_view label, StoreWriter& store) {
  // Cuts at the first NUL or at kLongestLabel, whichever is earlier. An empty label gives no
  // record.
  label = label.substr(0, std::min(label.find(u'\0'), kLongestLabel));
  std::vector<uint8_t> bytes(2 * label.size());
  for (size_t i = 0; i < label.size(); ++i) StoreLe<uint16_t>(&bytes[2 * i], label[i]);
  store.Add(kLabelRecord, bytes);
}

// Older images keep the label as the file system does.
std::u16string OldLabel(FileSystemKind kind, std::span<const uint8_t> bytes) {
  // Expects the whole padded buffer, not just the stored bytes.
  if (kind == FileSystemKind::kNone || kind == kKind16) return {};
  if (kind == FileSystemKind::kNtfs) return DecodeUtf16(bytes);
  std::string text(bytes.begin(), bytes.end());
  if (!IsFat(kind) && kind != kFat12) return Utf8ToWide(text);
  // A FAT label is a field of 11 characters filled up with blanks. Zeros that the store dropped
  // and Read put back count as blanks, so "DISK" with seven zeros behind it becomes "DISK". For a
  // label of blanks only, find_last_not_of gives npos, and adding 1 makes the length 0.
  text.resize(11);
  std::ranges::replace(text, '\0', ' ');
  text.resize(text.find_last_not_of(' ') + 1);
  return OemToWide(text);
}

std::u16string ReadLabel(FileSystemKind kind, StoreReader& store) {
  // The store drops trailing zeros, so the high byte of a last ASCII letter may be missing. Read
  // puts zeros behind the data, and DecodeUtf16 stops at the first NUL.
  uint8_t label[2 * kLongestLabel];
  if (store.Read(kLabelRecord, label)) return DecodeUtf16(label);
  uint8_t old_label[64];
  return store.Read(kOldLabelRecord, old_label) ? OldLabel(kind, old_label) : std::u16string();
}

// Here the presence of a record sets the bit, not its value: an empty record 26 sets bit 3, which
// is 8.
uint32_t ReadFeatures(StoreReader& store) {
  uint32_t features = 0;
  for (size_t bit = 0; bit < std::size(kFeatureRecords); ++bit) {
    const auto value = store.ReadNumber<uint8_t>(kFeatureRecords[bit]);
    // A value other than zero says more than the bit can hold, so the image is refused rather than
    // half understood.
    if (value.value_or(0) != 0) throw UnsupportedImageVersion(Here());
    if (value) features |= 1u << bit;
  }
  return features;
}

FileSystemKind ReadKind(StoreReader& store) {
  // The search stops at the first flag found. A second kind flag stays unread, and CheckAllRead
  // then reports it.
  const auto* record =
      std::ranges::find_if(kKindRecords, [&](uint16_t id) { return store.ReadFlag(id); });
  if (record == std::end(kKindRecords)) throw UnsupportedImageVersion(Here());
  return static_cast<FileSystemKind>(record - std::begin(kKindRecords));
}

// Older images know one figure in place of the table: all clusters in use, those of the log file
// and of the bitmap of file records included.
void ReadOldNeededClusters(PartitionInfo& info, StoreReader& store) {
  // The figures are marked incomplete, because one number stands in for a whole table.
  info.valid = false;
  if (info.sector_size == 0) throw CorruptImage(Here());
  uint64_t bitmap = 0;
  if (info.record_count != 0) {
    // Clusters for one bit per file record, rounded up. With 100000 records, 8 sectors per cluster
    // and 512 bytes per sector, a cluster has 32768 bits: 99999 / 32768 is 3, plus 1 gives 4.
    // Subtracting 1 first keeps an exact multiple from taking a cluster too many.
    bitmap = (info.record_count - 1) / info.block_size / info.sector_size / 8 + 1;
  }
  const uint64_t used = store.ReadNumber<uint64_t>(kOldNeededClustersRecord).value_or(0);
  // The first comparison keeps the unsigned subtraction in the second from wrapping. After both,
  // at least one cluster is left; a missing record counts as 0 and fails here.
  if (used <= info.journal_blocks || used - info.journal_blocks <= bitmap) {
    throw CorruptImage(Here());
  }
  const uint64_t block_size = info.block_size & 0x7fffffff;
  info.ntfs.needed_clusters[0] = used - info.journal_blocks - bitmap;
  // Entry i is filled while block_size << i is at most 128. For a block size of 8 these are
  // entries 1 to 4, as 8 << 4 is 128; later entries keep their initial value.
  for (size_t i = 1; i < info.ntfs.needed_clusters.size() && block_size << i <= 128; ++i) {
    info.ntfs.needed_clusters[i] = info.ntfs.needed_clusters[0];
  }
}

// Also says for some kinds whether the figures are complete.
void ReadKindRecords(PartitionInfo& info, StoreReader& store) {
  RecordReader fields(store);
  VisitKindFigures(fields, info);
  // These checks only ever clear `valid`, so it must already have been set from record 8.
  if (info.kind == FileSystemKind::kReiserFs && !store.ReadFlag(138)) info.valid = false;
  // Asks for presence, not value. VisitKindFigures has already turned a missing record into 0.
  if (info.kind == kKind3 && !store.Find(153)) info.valid = false;
  if (info.kind == FileSystemKind::kNtfs) {
    if (uint8_t table[64]; store.Read(kNeededClustersRecord, table)) {
      FromBytes(table, info.ntfs.needed_clusters);
    } else {
      // Reached only without the table. It relies on the sector size, block size, record count and
      // journal size read before.
      ReadOldNeededClusters(info, store);
    }
  }
  if (IsFat(info.kind)) {
    uint8_t planes[32];
    // The result can be ignored: without the record the buffer is all zeros, and so are the
    // figures. All 32 bytes must go to FromPlanes, since it derives the count, 32 / 4 = 8, from
    // the length; a trimmed record would shift the planes.
    store.Read(kFatNeededClustersRecord, planes);
    FromBytes(FromPlanes(planes, sizeof(uint32_t)), info.fat.needed_clusters);
  }
}

void WriteKindRecords(const PartitionInfo& info, StoreWriter& store) {
  RecordWriter fields(store);
  VisitKindFigures(fields, info);
  if (info.kind == FileSystemKind::kReiserFs) fields.Flag(138, info.valid);
  if (info.kind == FileSystemKind::kNtfs) {
    // Forced, because a table of zeros must still be there: its absence sends the reader to the
    // old single figure.
    store.AddForced(kNeededClustersRecord, ToBytes(info.ntfs.needed_clusters));
  }
  if (IsFat(info.kind)) {
    // Planes put the high bytes last, where the store trims zeros. Eight numbers below 65536 need
    // at most 16 of 32 bytes.
    store.Add(kFatNeededClustersRecord,
              ToPlanes(ToBytes(info.fat.needed_clusters), sizeof(uint32_t)));
  }
}

}  // namespace

void WritePartitionInfo(const PartitionInfo& info, StoreWriter& store) {
  const auto kind = static_cast<uint32_t>(info.kind);
  // Must come before the table lookup, which would otherwise read past its end.
  if (kind > kLastFileSystemKind) ThrowInternalError(Here(), "Internal error: unknown FS type");
  store.AddFlag(kKindRecords[kind]);

  RecordWriter fields(store);
  VisitFigures(fields, info);
  for (size_t bit = 0; bit < std::size(kFeatureRecords); ++bit) {
    // Only bits that have a record are kept, here 0 to 16; higher bits are dropped silently.
    fields.Flag(kFeatureRecords[bit], info.feature_flags >> bit & 1);
  }
  for (size_t bit = 0; bit < std::size(kAnalysisRecords); ++bit) {
    fields.Flag(kAnalysisRecords[bit], info.analysis_flags >> bit & 1);
  }
  WriteLabel(info.label, store);
  // The flag says "incomplete", so its absence means valid.
  fields.Flag(8, !info.valid);
  if (info.error) store.AddNumber(kErrorRecord, ErrorNumber(info.error));
  const uint64_t boot_position = info.boot_record_positions[0];
  // The position is stored relative to the start of the partition, and left out when it lies
  // outside. The first comparison keeps the subtraction from wrapping.
  if (boot_position >= info.start_sector && boot_position - info.start_sector < info.sector_count) {
    // Forced, since 0 is a real position: with start 2048, position 2048 is stored as 0 and 2054
    // as 6.
    store.AddNumberForced(kBootPositionRecord, boot_position - info.start_sector);
  }
  WriteKindRecords(info, store);
}

PartitionInfo ReadPartitionInfo(StoreReader& store) {
  PartitionInfo info;
  info.kind = ReadKind(store);

  RecordReader fields(store);
  VisitFigures(fields, info);
  info.total_sectors = info.sector_count;
  // Zero is what a missing record reads as, so it is replaced by the size of the partition.
  if (info.file_system_sectors == 0) info.file_system_sectors = info.sector_count;
  // Must precede ReadKindRecords, which may divide by the block size.
  if (info.block_size == 0) info.block_size = 1;

  info.feature_flags = ReadFeatures(store);
  for (size_t bit = 0; bit < std::size(kAnalysisRecords); ++bit) {
    if (store.ReadFlag(kAnalysisRecords[bit])) info.analysis_flags |= 1u << bit;
  }
  info.label = ReadLabel(info.kind, store);
  info.valid = !store.ReadFlag(8);
  info.error = MakeResizerStatus(store.ReadNumber<uint8_t>(kErrorRecord).value_or(0));
  const auto boot_position = store.ReadNumber<uint64_t>(kBootPositionRecord);
  // A position outside the partition is ignored, not treated as corrupt.
  if (boot_position && *boot_position < info.sector_count) {
    info.boot_record_positions[0] = info.start_sector + *boot_position;
  }
  ReadKindRecords(info, store);

  // Once had a meaning.
  store.ReadNumber<uint64_t>(200);
  // The values are thrown away, but reading them marks the records as read, so CheckAllRead
  // accepts images that still have them.
  store.ReadNumber<uint8_t>(5);
  return info;
}

}  // namespace resizer
