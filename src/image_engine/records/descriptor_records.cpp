/*
 * Turns the descriptors of disks, groups, partitions and extra files into numbered records and
 * back. A Visit template lists the records of a kind, and the RecordWriter or RecordReader passed
 * to it decides the direction, so both sides stay in step. The Write and Read functions call these
 * templates and add by hand what differs between the directions: derived values, optional records,
 * members and extents. A scheme has to be visited before the records that depend on it.
 */
#include "image_engine/records/descriptor_records.h"

#include <algorithm>
#include <bit>

#include "fs_formats/bitmap.h"
#include "fs_processors/errors.h"
#include "image_engine/records/extent_records.h"
#include "image_engine/records/record_fields.h"

namespace resizer {

namespace {

// Holds the sector count of a disk and also the size of an extra file.
constexpr uint16_t kSectorCountRecord = 18;
constexpr uint16_t kSectorsPerTrackRecord = 74;
constexpr uint16_t kMembersRecord = 161;
constexpr uint16_t kDynamicDiskFlagsRecord = 209;

constexpr uint16_t kDiskClassRecords[] = {77, 78, 79, 80, 81, 82, 83, 84, 149, 150, 151};
constexpr uint16_t kHideModeRecords[] = {58, 59};
constexpr uint16_t kVolumeTypeRecords[] = {170, 171, 172, 173, 174, 175, 176, 177};
constexpr uint16_t kVolumeStateRecords[] = {178, 179, 180};
// The order matters: the number of an entry, counted from 1, gives the bit of the scheme.
// Reordering the table would change the meaning of stored images.
constexpr uint16_t kSchemeRecords[] = {162, 163, 164, 165, 166, 167, 237};  // 1, 2, 4, ..., 64

constexpr Choice kDiskClasses{kDiskClassRecords, ""};
constexpr Choice kHideModes{kHideModeRecords, "Internal error: unknown hide mode"};
constexpr Choice kVolumeTypes{kVolumeTypeRecords, "Internal error: unknown LDM volume type"};
constexpr Choice kVolumeStates{kVolumeStateRecords, "Internal error: unknown LDM volume state"};
constexpr Choice kSchemes{kSchemeRecords, "Internal error: unknown PS type"};

void VisitScheme(RecordReader& fields, PartitionScheme& scheme) {
  uint32_t number = 0;
  fields.Value(kSchemes, number);
  // Number 6 becomes 1 << 5, which is 32, and number 0 stays 0 without a shift by -1.
  scheme = static_cast<PartitionScheme>(number == 0 ? 0 : 1u << (number - 1));
}

void VisitScheme(RecordWriter& fields, PartitionScheme scheme) {
  const auto value = static_cast<uint32_t>(scheme);
  // Schemes are single bits or 0. The bit width reverses the shift of the reader: 32 gives 6 and 0
  // gives 0. A value such as 3 is given a number that is outside the table.
  const bool known = value == 0 || std::has_single_bit(value);
  fields.Value(kSchemes, known ? std::bit_width(value) : UINT32_MAX);
}

// A value that is 2 or 3.
void VisitValue128(RecordReader& fields, uint32_t& value) {
  bool is_3 = false;
  fields.Flag(128, is_3);
  value = is_3 ? 3 : 2;
}
// Any value other than 3 is written as a cleared flag and comes back as 2.
void VisitValue128(RecordWriter& fields, uint32_t value) { fields.Flag(128, value == 3); }

// The functions below name each record once, for reading and for writing.

template <typename Fields, typename Disk>
void VisitDisk(Fields& fields, Disk& disk) {
  // Only records that are handled alike in both directions are listed here. The sector count and
  // records 76, 152 and 32789 are left to the callers.
  fields.Number(73, disk.value_73);
  fields.Number(kSectorsPerTrackRecord, disk.sectors_per_track);
  fields.Number(75, disk.highest_head);
  fields.Number(2, disk.sector_size);
  fields.Value(kDiskClasses, disk.disk_class);
  fields.Number(85, disk.value_85);
  fields.Number(86, disk.value_86);
  fields.Number(87, disk.value_87);
  fields.NarrowText(88, disk.text_88, 63);
  VisitValue128(fields, disk.value_128);
  fields.Text(129, disk.name, 255);
  fields.Number(32773, disk.value_32773);
  fields.Bytes(32774, disk.value_32774);
  fields.Number(7, disk.stored_sectors);
  fields.Flag(32785, disk.flag_32785);
  fields.Flag(32788, disk.flag_32788);
}

template <typename Fields, typename Group>
void VisitGroup(Fields& fields, Group& group) {
  VisitValue128(fields, group.value_128);
  // When reading, this fills in the scheme that the switch below depends on.
  VisitScheme(fields, group.scheme);
  switch (group.scheme) {
    case PartitionScheme::kDynamicDisk:
      fields.Bytes(168, group.identifier);
      fields.Text(169, group.name, 31);
      break;
    case PartitionScheme::kScheme32:
    case PartitionScheme::kScheme64:
      fields.NarrowText(238, group.text_238, 32);
      fields.NarrowText(239, group.text_239, 255);
      break;
    default:
      break;
  }
}

// Expects partition.scheme to be set already. Each scheme has its own records, and for those not
// listed nothing is stored.
template <typename Fields, typename Partition>
void VisitSchemeArea(Fields& fields, Partition& partition) {
  switch (partition.scheme) {
    case PartitionScheme::kScheme4:
      fields.NarrowText(184, partition.text_184, 32);
      fields.NarrowText(185, partition.text_185, 32);
      break;
    case PartitionScheme::kScheme8:
      fields.Text(181, partition.text_181, 36);
      fields.Bytes(182, partition.value_182);
      fields.Number(183, partition.value_183);
      break;
    case PartitionScheme::kDynamicDisk:
      fields.Value(kVolumeTypes, partition.volume_type);
      fields.Value(kVolumeStates, partition.volume_state);
      fields.Flag(207, partition.flag_207);
      fields.Flag(208, partition.flag_208);
      break;
    case PartitionScheme::kScheme64:
      fields.NarrowText(240, partition.text_240, 32);
      fields.NarrowText(241, partition.text_241, 255);
      break;
    default:
      break;
  }
}

template <typename Fields, typename Partition>
void VisitPartition(Fields& fields, Partition& partition) {
  fields.Flag(90, partition.sector_by_sector);
  fields.Flag(56, partition.files_left_out);
  fields.Flag(57, partition.flag_57);
  fields.Value(kHideModes, partition.hide_mode);
  fields.Number(60, partition.value_60);
  constexpr uint16_t kValueRecords[] = {61, 62, 63, 64, 65, 66, 67, 68, 107};
  // The last entry breaks the sequence: values_61[8] belongs to record 107, as 69 to 71 are taken
  // by the three values below.
  for (size_t i = 0; i < std::size(kValueRecords); ++i) {
    fields.NumberUnless(uint8_t{0x7f}, kValueRecords[i], partition.values_61[i]);
  }
  for (uint16_t i = 0; i < 3; ++i) {
    fields.NumberUnless(uint32_t{0xffff}, 69 + i, partition.values_69[i]);
  }
  fields.Bytes(106, partition.value_106);
  fields.Text(129, partition.name, 255);
  fields.Number(159, partition.source_item);
  VisitScheme(fields, partition.scheme);
  VisitSchemeArea(fields, partition);
}

template <typename Fields, typename File>
void VisitExtraFile(Fields& fields, File& file) {
  fields.Text(234, file.name, 255);
  fields.Number(kSectorCountRecord, file.size);
}

// Both directions ask this, so an extent table is looked for under the same schemes for which one
// is written.
bool HasExtents(PartitionScheme scheme) {
  return scheme == PartitionScheme::kDynamicDisk || scheme == PartitionScheme::kScheme32 ||
         scheme == PartitionScheme::kScheme64;
}

// Bit k is set when k is a member.
void WriteMembers(const std::vector<uint32_t>& members, StoreWriter& store) {
  // An empty list has no largest member to size the bits by, so no record is written, and
  // ReadMembers returns an empty list for that.
  if (members.empty()) return;
  // Members 1 and 9 need 9 / 8 + 1 = 2 bytes, and each byte then has bit 1 set.
  std::vector<uint8_t> bits(std::ranges::max(members) / 8 + 1);
  for (const uint32_t member : members) bits[member / 8] |= 1 << (member % 8);
  store.Add(kMembersRecord, bits);
}

std::vector<uint32_t> ReadMembers(StoreReader& store) {
  std::vector<uint32_t> members;
  const auto bits = store.Find(kMembersRecord);
  // Members come back in ascending order and once each, whatever the order and duplicates of the
  // written list.
  for (uint32_t i = 0; bits && i < bits->size() * 8; ++i) {
    if (TestBit(bits->data(), i)) members.push_back(i);
  }
  return members;
}

}  // namespace

void WriteDiskDescriptor(const DiskDescriptor& disk, StoreWriter& store) {
  RecordWriter fields(store);
  VisitDisk(fields, disk);
  store.AddNumber(kSectorCountRecord, disk.last_sector + 1);
  // The reader takes the presence of this record for a set value, so it is written only if there
  // is one.
  if (disk.value_76) store.AddNumberForced(76, *disk.value_76);
  // Without stored sectors the flag is written as cleared, even if the descriptor has it set.
  fields.Flag(152, disk.flag_152 && disk.stored_sectors != 0);
  if (disk.name_32789) fields.ForcedText(32789, *disk.name_32789, 255);
}

DiskDescriptor ReadDiskDescriptor(StoreReader& store) {
  DiskDescriptor disk;
  RecordReader fields(store);
  VisitDisk(fields, disk);
  const uint64_t sectors = store.ReadNumber<uint64_t>(kSectorCountRecord).value_or(0);
  // A missing count reads as 0 and would wrap around in the subtraction below, and 0 sectors per
  // track would be a division by zero.
  if (sectors == 0 || disk.sectors_per_track == 0) throw UnsupportedImageVersion(Here());
  disk.last_sector = sectors - 1;
  // The cylinder is not stored but derived. For 32130 sectors, highest head 254 and 63 sectors per
  // track, 32129 / 255 / 63 gives 1, so the cylinders are 0 and 1.
  disk.highest_cylinder = disk.last_sector / (disk.highest_head + 1) / disk.sectors_per_track;
  disk.value_76 = store.ReadNumber<uint8_t>(76);
  fields.Flag(152, disk.flag_152);
  // Looking for the record first keeps an absent name apart from an empty one.
  if (store.Find(32789)) fields.Text(32789, disk.name_32789.emplace(), 255);
  return disk;
}

void WriteGroupDescriptor(const GroupDescriptor& group, StoreWriter& store) {
  RecordWriter fields(store);
  VisitGroup(fields, group);
  WriteMembers(group.members, store);
}

GroupDescriptor ReadGroupDescriptor(StoreReader& store) {
  GroupDescriptor group;
  RecordReader fields(store);
  VisitGroup(fields, group);
  group.members = ReadMembers(store);
  // Some images describe a group as they do a disk, too.
  for (const uint16_t id : {72, 73, 18, 74, 75, 2}) store.Find(id);
  return group;
}

void WritePartitionDescriptor(const PartitionDescriptor& partition, StoreWriter& store) {
  RecordWriter fields(store);
  VisitPartition(fields, partition);
  // Tells the reader that flags 207 and 208 were stored, so that a cleared flag is not taken for a
  // missing one.
  if (partition.scheme == PartitionScheme::kDynamicDisk) store.AddFlag(kDynamicDiskFlagsRecord);
  if (HasExtents(partition.scheme)) WriteExtentTable(partition.extents, store);
}

PartitionDescriptor ReadPartitionDescriptor(StoreReader& store) {
  PartitionDescriptor partition;
  RecordReader fields(store);
  VisitPartition(fields, partition);
  // Older images do not store the flags of dynamic disks; one of them follows from a value.
  if (partition.scheme == PartitionScheme::kDynamicDisk &&
      !store.ReadFlag(kDynamicDiskFlagsRecord) && partition.values_69[2] != 0) {
    // Record 71 fills values_69[2]. It decides only where the marker is missing; otherwise the
    // stored flag stands, even if it is cleared.
    partition.flag_207 = true;
  }
  // This has to follow VisitPartition, which reads the scheme.
  if (HasExtents(partition.scheme)) partition.extents = ReadExtentTable(store);
  return partition;
}

void WriteExtraFileDescriptor(const ExtraFileDescriptor& file, StoreWriter& store) {
  RecordWriter fields(store);
  VisitExtraFile(fields, file);
}

ExtraFileDescriptor ReadExtraFileDescriptor(StoreReader& store) {
  ExtraFileDescriptor file;
  RecordReader fields(store);
  VisitExtraFile(fields, file);
  return file;
}

}  // namespace resizer
