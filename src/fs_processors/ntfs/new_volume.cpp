/*
 * Lays out an empty NTFS volume from its shape. VolumeWriter derives the place of every structure
 * once, as `layout_`, and then writes bitmaps, file records, tables, the root folder and the log
 * in batches of whole clusters. DataOf is the common source for where a system file lies and how
 * large it is, so that its record, its name and its entry in the root folder agree. Structures are
 * built in memory, and those with an update sequence get it as the last step before they are
 * written. Records without a name go through AddUnnamed, which FillUnnamedRecord also offers to
 * other callers.
 */
#include "fs_processors/ntfs/new_volume.h"

#include <algorithm>
#include <cstring>
#include <ctime>

#include "fs_formats/ntfs/attribute_values.h"
#include "fs_formats/ntfs/file_name.h"
#include "fs_formats/ntfs/file_record.h"
#include "fs_formats/ntfs/file_time.h"
#include "fs_formats/ntfs/index.h"
#include "fs_formats/ntfs/upcase.h"
#include "fs_formats/ntfs/update_sequence.h"
#include "fs_processors/errors.h"
#include "fs_processors/ntfs/new_volume_data.h"
#include "kernel/aligned_buffer.h"

namespace resizer {

using ntfs::AttributeType;
namespace attribute = ntfs::attribute;
namespace file_name = ntfs::file_name;
namespace file_record = ntfs::file_record;
namespace index_entry = ntfs::index_entry;
namespace index_node = ntfs::index_node;
namespace index_root = ntfs::index_root;
namespace system_record = ntfs::system_record;

using Bytes = std::vector<uint8_t>;

namespace {

// Loops write this much at a time, or one cluster where clusters are larger.
constexpr uint64_t kBatchBytes = 4 << 20;
constexpr uint64_t kLongestLabel = 32;

// The index is the record's number, so the root folder, ".", is record 5.
constexpr std::u16string_view kNames[kNamedRecords] = {
    u"$MFT",    u"$MFTMirr", u"$LogFile", u"$Volume", u"$AttrDef", u".",
    u"$Bitmap", u"$Boot",    u"$BadClus", u"$Quota",  u"$UpCase"};
// Record numbers in the order of their names, which a search in the folder's index relies on: 4 is
// $AttrDef, 8 is $BadClus, and 5 comes last because "." sorts behind "$". A change to kNames needs
// a new order here.
constexpr uint64_t kSortedByName[kNamedRecords] = {4, 8, 6, 7, 2, 0, 1, 9, 10, 3, 5};

uint64_t Now() { return ntfs::FromUnixSeconds(std::time(nullptr)); }

class VolumeWriter {
 public:
  // The time is taken once, so that records and the copies of their names in the root folder show
  // the same one.
  VolumeWriter(FSProcessor& partition, const NewVolumeShape& shape, const NewVolumeTraits& traits)
      : partition_(partition),
        shape_(shape),
        traits_(traits),
        layout_(shape.Layout()),
        now_(Now()) {}

  void Write() {
    // Sixteen set bits mark records 0 to 15 as used; the filler of zeros leaves the others free.
    WriteRange(layout_.record_bitmap, Bytes{0xff, 0xff});
    WriteRecords();
    const std::vector<char16_t> upcase = ntfs::MakeUpcaseTable();
    WriteRange(layout_.upcase,
               {reinterpret_cast<const uint8_t*>(upcase.data()), 2 * upcase.size()});
    WriteRange(layout_.attribute_definitions, MakeAttributeDefinitions());
    WriteRange(layout_.root_index, MakeRootIndex());
    // Bytes of 0xff are an empty log to NTFS: it finds no restart page there and has nothing to
    // replay.
    WriteRange(layout_.log_file, {}, 0xff);
    WriteClusterBitmap();
  }

 private:
  // A size of 0 stands for a file without clusters, which FillRecord gives an empty resident
  // value.
  struct Data {
    ClusterRange clusters;
    uint64_t size = 0;
  };
  Data DataOf(uint64_t record) const;
  Bytes MakeFileName(uint64_t record) const;
  Bytes MakeRootIndex() const;
  void FillRecord(const ntfs::FileRecord& record, uint64_t number) const;
  void AddData(const ntfs::FileRecord& record, AttributeType type, std::u16string_view name,
               const Data& data) const;
  void AddBadClusters(const ntfs::FileRecord& record) const;
  void AddRootIndex(const ntfs::FileRecord& record) const;
  void WriteRecords();
  void WriteClusterBitmap();
  void WriteRange(const ClusterRange& range, std::span<const uint8_t> contents, uint8_t filler = 0);

  FSProcessor& partition_;
  const NewVolumeShape shape_;
  const NewVolumeTraits traits_;
  const NewVolumeLayout layout_;
  const uint64_t now_;
};

// The size may be smaller than the clusters it lies in. `whole` is for data that fills its
// clusters to the end.
VolumeWriter::Data VolumeWriter::DataOf(uint64_t record) const {
  const uint64_t record_bytes = uint64_t{shape_.record_sectors} * shape_.sector_bytes;
  const auto whole = [&](const ClusterRange& range) {
    return Data{range, range.count * shape_.cluster_bytes()};
  };
  switch (record) {
    case system_record::kMft:
      return {layout_.records, shape_.record_count * record_bytes};
    case system_record::kMirror:
      return {layout_.mirror, NewVolumeLayout::kMirrorRecords * record_bytes};
    case system_record::kLogFile:
      return whole(layout_.log_file);
    case system_record::kAttributeDefinitions:
      return {layout_.attribute_definitions, NewVolumeLayout::kAttributeDefinitionsSize};
    case system_record::kBitmap:
      // Bitmaps come in units of 8 bytes: 1000 clusters need 125 bytes and get (1000 + 63) / 64 *
      // 8 = 128.
      return {layout_.cluster_bitmap, (shape_.cluster_count + 63) / 64 * 8};
    case system_record::kBoot:
      return whole(layout_.boot_area);
    case system_record::kUpcase:
      return {layout_.upcase, NewVolumeLayout::kUpcaseSize};
    default:
      // Others, such as the root, have no unnamed data in clusters. What they have instead is
      // added by FillRecord.
      return {};
  }
}

// Used twice for each named record, as its attribute and as the key in the root folder, and both
// must be equal. `record` must be below kNamedRecords, the length of kNames.
Bytes VolumeWriter::MakeFileName(uint64_t record) const {
  const std::u16string_view name = kNames[record];
  const Data data = DataOf(record);
  Bytes value(file_name::kName + 2 * name.size());
  // All lie in the root, and the root in itself. The second argument is the sequence number, which
  // WriteRecords makes equal to the record's number.
  file_name::kParent.Set(value.data(),
                         ntfs::MakeReference(system_record::kRoot, system_record::kRoot));
  for (const auto& time : {file_name::kCreationTime, file_name::kModificationTime,
                           file_name::kChangeTime, file_name::kAccessTime}) {
    time.Set(value.data(), now_);
  }
  file_name::kAllocatedSize.Set(value.data(), data.clusters.count * shape_.cluster_bytes());
  file_name::kDataSize.Set(value.data(), data.size);
  file_name::kAttributes.Set(value.data(),
                             file_name::kHidden | file_name::kSystem |
                                 (record == system_record::kRoot ? file_name::kDirectory : 0));
  // The length counts characters of two bytes each, and no zero follows the name.
  file_name::kLength.Set(value.data(), name.size());
  file_name::kNamespace.Set(value.data(), file_name::kWin32AndDos);
  std::memcpy(&value[file_name::kName], name.data(), 2 * name.size());
  return value;
}

void Insert(const ntfs::FileRecord& record, const Bytes& new_attribute) {
  // What goes into a record is known beforehand, so a lack of room is an error of the program and
  // not of the volume.
  if (!record.Insert(new_attribute)) {
    ThrowInternalError(Here(), "Internal error: record overflowed");
  }
}

void AddInformation(const ntfs::FileRecord& record, uint32_t attributes, uint64_t time) {
  namespace standard_information = ntfs::standard_information;
  Bytes information(standard_information::kShortSize);
  // The value starts with four times of 8 bytes each, all set to the same moment.
  for (size_t i = 0; i < 4; ++i) StoreLe(&information[8 * i], time);
  standard_information::kAttributes.Set(information.data(),
                                        file_name::kHidden | file_name::kSystem | attributes);
  Insert(record, ntfs::MakeResidentAttribute(AttributeType::kStandardInformation, {}, information));
}

void AddSecurityDescriptor(const ntfs::FileRecord& record, uint64_t number) {
  Insert(record, ntfs::MakeResidentAttribute(AttributeType::kSecurityDescriptor, {},
                                             MakeSecurityDescriptor(number)));
}

// A record behind those of the system keeps only its standard information and loses its flags,
// which makes it free. The others stay in use, with a descriptor and empty data.
void AddUnnamed(const ntfs::FileRecord& record, uint64_t number, uint64_t time) {
  AddInformation(record, 0, time);
  if (number >= system_record::kFirstUserFile) {
    file_record::kFlags.Set(record.bytes().data(), 0);  // free
    return;
  }
  AddSecurityDescriptor(record, number);
  Insert(record, ntfs::MakeResidentAttribute(AttributeType::kData, {}, {}));
}

// Describes data that lies in one run. The sizes are set on the finished attribute, since the run
// list only knows clusters. Initialized and data size are equal, as anything behind the
// initialized size would be read as zeros.
void VolumeWriter::AddData(const ntfs::FileRecord& record, AttributeType type,
                           std::u16string_view name, const Data& data) const {
  ntfs::RunList runs;
  runs.Append(data.clusters.first, data.clusters.count);
  Bytes bytes = ntfs::MakeNonResidentAttribute(type, name, runs);
  attribute::kAllocatedSize.Set(bytes.data(), data.clusters.count * shape_.cluster_bytes());
  attribute::kDataSize.Set(bytes.data(), data.size);
  attribute::kInitializedSize.Set(bytes.data(), data.size);
  Insert(record, bytes);
}

// A file as large as the volume, of which only clusters that cannot be used are allocated.
void VolumeWriter::AddBadClusters(const ntfs::FileRecord& record) const {
  ntfs::RunList runs;
  // One hole over the whole volume: it covers each cluster without allocating any.
  runs.Append(ntfs::kHole, shape_.cluster_count);
  Bytes bytes = ntfs::MakeNonResidentAttribute(AttributeType::kData, ntfs::kBadClusterData, runs);
  attribute::kAllocatedSize.Set(bytes.data(), shape_.cluster_count * shape_.cluster_bytes());
  attribute::kDataSize.Set(bytes.data(), shape_.cluster_count * shape_.cluster_bytes());
  Insert(record, bytes);
}

// The root in the record has no names. Its single entry leads to index record 0, which
// MakeRootIndex fills, and both must stay in step: the size given here is the size built there.
void VolumeWriter::AddRootIndex(const ntfs::FileRecord& record) const {
  const uint32_t record_bytes = shape_.index_record_sectors * shape_.sector_bytes;
  // An entry without a key, followed by the 8 bytes of its child's number.
  constexpr uint32_t kEntrySize = index_entry::kKey + 8;
  Bytes root(index_root::kNode + index_node::kHeader + kEntrySize);
  index_root::kIndexedType.Set(root.data(), static_cast<uint32_t>(AttributeType::kFileName));
  index_root::kCollation.Set(root.data(), index_root::kByFileName);
  index_root::kRecordSize.Set(root.data(), record_bytes);
  index_root::kRecordVcns.Set(root.data(), ntfs::RecordVcns(record_bytes, shape_.cluster_bytes()));
  uint8_t* node = &root[index_root::kNode];
  index_node::kFirstEntry.Set(node, index_node::kHeader);
  // Offsets in a node count from the node, not from the start of the attribute.
  index_node::kUsed.Set(node, index_node::kHeader + kEntrySize);
  index_node::kAllocated.Set(node, index_node::kHeader + kEntrySize);
  index_node::kFlags.Set(node, index_node::kHasChildren);
  uint8_t* entry = node + index_node::kHeader;  // the only child is number 0
  index_entry::kLength.Set(entry, kEntrySize);
  index_entry::kFlags.Set(entry, index_entry::kHasChild | index_entry::kIsLast);

  Insert(record, ntfs::MakeResidentAttribute(AttributeType::kIndexRoot, ntfs::kFolderIndex, root));
  // One index record is in use, even where the cluster that holds it is larger.
  AddData(record, AttributeType::kIndexAllocation, ntfs::kFolderIndex,
          {layout_.root_index, record_bytes});
  // Bit 0 marks index record 0 as used.
  Insert(record, ntfs::MakeResidentAttribute(AttributeType::kBitmap, ntfs::kFolderIndex,
                                             Bytes{1, 0, 0, 0, 0, 0, 0, 0}));
  file_record::kFlags.Set(record.bytes().data(), file_record::kInUse | file_record::kDirectory);
}

// Needs a freshly formatted record. Named records get information, name and descriptor, then what
// is special to them; the data follows from DataOf or, for the root, from its index.
void VolumeWriter::FillRecord(const ntfs::FileRecord& record, uint64_t number) const {
  if (number >= kNamedRecords) {
    AddUnnamed(record, number, now_);
    return;
  }
  const bool is_root = number == system_record::kRoot;
  AddInformation(record, is_root ? file_name::kDirectory : 0, now_);
  // One link for the one name added below.
  file_record::kLinkCount.Set(record.bytes().data(), 1);
  Bytes name = ntfs::MakeResidentAttribute(AttributeType::kFileName, {}, MakeFileName(number));
  // Tells NTFS that the name is also a key in a folder's index.
  attribute::kIndexed.Set(name.data(), 1);
  Insert(record, name);
  AddSecurityDescriptor(record, number);
  if (number == system_record::kVolume) {
    // Longer labels are cut to their first 32 UTF-16 units.
    const std::u16string label = traits_.label.substr(0, kLongestLabel);
    Insert(record, ntfs::MakeResidentAttribute(
                       AttributeType::kVolumeName, {},
                       {reinterpret_cast<const uint8_t*>(label.data()), 2 * label.size()}));
    Bytes volume(ntfs::volume_information::kSize);
    // In version 1.2 a file carries its security descriptor in its own record, as is done here.
    ntfs::volume_information::kMajorVersion.Set(volume.data(), 1);
    ntfs::volume_information::kMinorVersion.Set(volume.data(), 2);
    if (traits_.dirty) {
      ntfs::volume_information::kFlags.Set(volume.data(), ntfs::volume_information::kDirty);
    }
    Insert(record, ntfs::MakeResidentAttribute(AttributeType::kVolumeInformation, {}, volume));
  }
  if (is_root) {
    AddRootIndex(record);
  } else if (const Data data = DataOf(number); data.size > 0) {
    AddData(record, AttributeType::kData, {}, data);
  } else {
    Insert(record, ntfs::MakeResidentAttribute(AttributeType::kData, {}, {}));
  }
  // A second data attribute, told apart by its name from the empty one just added.
  if (number == system_record::kBadClusters) AddBadClusters(record);
  if (number == system_record::kMft) {
    // Counted like the cluster bitmap: 100 records give (100 + 63) / 64 * 8 = 16 bytes.
    AddData(record, AttributeType::kBitmap, {},
            {layout_.record_bitmap, (shape_.record_count + 63) / 64 * 8});
  }
}

void VolumeWriter::WriteRecords() {
  const uint64_t record_bytes = uint64_t{shape_.record_sectors} * shape_.sector_bytes;
  // Batches are whole clusters and, the first, holds what the mirror copies.
  const uint64_t batch = std::max<uint64_t>(kBatchBytes, shape_.cluster_bytes());
  // The clusters are filled to their end, so there may be more records here than `record_count`;
  // those are formatted too.
  const uint64_t total = layout_.records.count * shape_.cluster_bytes();
  AlignedBuffer buffer(std::min(batch, total));
  const uint64_t first_sector = layout_.records.first * shape_.cluster_sectors;
  for (uint64_t done = 0; done < total; done += buffer.size()) {
    const uint64_t size = std::min<uint64_t>(buffer.size(), total - done);
    for (uint64_t offset = 0; offset + record_bytes <= size; offset += record_bytes) {
      // Counts on across batches: with records of 1024 bytes, the second batch of 4 MiB starts at
      // record 4096.
      const uint64_t number = (done + offset) / record_bytes;
      const auto bytes = std::span<uint8_t>(buffer).subspan(offset, record_bytes);
      // Sequence numbers have 16 bits and must not be 0, so record 0 gets 1, and so does record
      // 65536, whose number is cut to 0.
      const auto sequence = static_cast<uint16_t>(number);
      FillRecord(ntfs::FileRecord::Format(bytes, number, std::max<uint16_t>(sequence, 1)), number);
      // Comes last for each record, because it replaces the end of each sector; a field set
      // afterwards could be damaged or lost when the record is read.
      ntfs::AddUpdateSequence(bytes);
    }
    partition_.WriteSectors(first_sector + done / shape_.sector_bytes, size / shape_.sector_bytes,
                            buffer.data());
    // The mirror is taken from the finished first batch, so that both copies are equal to the
    // byte.
    if (done == 0) {
      WriteRange(layout_.mirror, {buffer.data(), NewVolumeLayout::kMirrorRecords * record_bytes});
    }
  }
}

// Builds index record 0 with an entry for each named file. `used` starts behind the header that
// FormatIndexRecord has set up and grows with each entry.
Bytes VolumeWriter::MakeRootIndex() const {
  Bytes record(uint64_t{shape_.index_record_sectors} * shape_.sector_bytes);
  ntfs::FormatIndexRecord(record, 0);
  uint8_t* node = &record[ntfs::index_record::kNode];
  uint32_t used = index_node::kUsed.Get(node);
  const auto add = [&](uint64_t reference, const Bytes& key, uint8_t flags) {
    // Entries are aligned to 8 bytes: one with 90 bytes of header and key takes (90 + 7) / 8 * 8 =
    // 96.
    const uint32_t length = (index_entry::kKey + key.size() + 7) / 8 * 8;
    // Checked before anything is copied. `used` counts from the node, the record's size from its
    // start, hence the offset between them.
    if (ntfs::index_record::kNode + used + length > record.size()) {
      ThrowInternalError(Here(), "Internal error: root directory overflowed");
    }
    uint8_t* entry = node + used;
    index_entry::kReference.Set(entry, reference);
    index_entry::kLength.Set(entry, length);
    index_entry::kKeyLength.Set(entry, key.size());
    index_entry::kFlags.Set(entry, flags);
    std::ranges::copy(key, entry + index_entry::kKey);
    used += length;
  };
  for (const uint64_t number : kSortedByName) {
    // The same rule as in WriteRecords. With another sequence number the entry would point to a
    // record that seems to have been replaced.
    const uint16_t sequence = std::max<uint16_t>(number, 1);
    add(ntfs::MakeReference(number, sequence), MakeFileName(number), 0);
  }
  // A node must end with an entry that is marked as last and has no key.
  add(0, {}, index_entry::kIsLast);
  index_node::kUsed.Set(node, used);
  ntfs::AddUpdateSequence(record);
  return record;
}

// Everything up to the bitmap itself is in use, and whatever lies behind the volume.
void VolumeWriter::WriteClusterBitmap() {
  const uint64_t used = layout_.used_clusters();
  const uint64_t total = layout_.cluster_bitmap.count * shape_.cluster_bytes();
  const uint64_t batch = std::max<uint64_t>(kBatchBytes, shape_.cluster_bytes());
  AlignedBuffer buffer(std::min(batch, total));
  for (uint64_t done = 0; done < total; done += buffer.size()) {
    const uint64_t size = std::min<uint64_t>(buffer.size(), total - done);
    // All bits start as used in each round, since the round before may have cleared some in the
    // same buffer.
    std::ranges::fill(std::span<uint8_t>(buffer), 0xff);
    // Clears the part of the free clusters that falls into this batch. With 100 used of 1000
    // clusters, bits 100 to 999 are cleared, and those from 1000 on stay set. A batch wholly
    // before or behind the free clusters has `first` >= `end` and stays full.
    const uint64_t first = std::max(used, done * 8);
    const uint64_t end = std::min(shape_.cluster_count, (done + size) * 8);
    if (first < end) ClearBitRange(buffer.data(), first - done * 8, end - done * 8);
    partition_.WriteSectors(
        layout_.cluster_bitmap.first * shape_.cluster_sectors + done / shape_.sector_bytes,
        size / shape_.sector_bytes, buffer.data());
  }
}

// Fills the whole range: first the contents, then the filler up to the end of the last cluster.
// Contents longer than the range are cut off.
void VolumeWriter::WriteRange(const ClusterRange& range, std::span<const uint8_t> contents,
                              uint8_t filler) {
  const uint64_t total = range.count * shape_.cluster_bytes();
  const uint64_t batch = std::max<uint64_t>(kBatchBytes, shape_.cluster_bytes());
  AlignedBuffer buffer(std::min(batch, total));
  for (uint64_t done = 0; done < total; done += buffer.size()) {
    const uint64_t size = std::min<uint64_t>(buffer.size(), total - done);
    std::ranges::fill(std::span<uint8_t>(buffer), filler);
    // Behind the contents the difference below would wrap around. With 5 MiB of contents in a
    // range of 6, the second round copies 1 MiB and leaves 1 MiB of filler.
    if (done < contents.size()) {
      std::ranges::copy(contents.subspan(done, std::min(size, contents.size() - done)),
                        buffer.data());
    }
    partition_.WriteSectors(range.first * shape_.cluster_sectors + done / shape_.sector_bytes,
                            size / shape_.sector_bytes, buffer.data());
    partition_.UpdateProgress();
  }
}

}  // namespace

void WriteNewVolume(FSProcessor& partition, const NewVolumeShape& shape,
                    const NewVolumeTraits& traits) {
  VolumeWriter(partition, shape, traits).Write();
}

// Adds no update sequence, which the record still needs before it goes to the disk.
void FillUnnamedRecord(const ntfs::FileRecord& record, uint64_t number) {
  AddUnnamed(record, number, Now());
}

}  // namespace resizer
