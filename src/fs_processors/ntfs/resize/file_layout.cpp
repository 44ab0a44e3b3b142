/*
 * Takes a file's attributes out of its records, converts them and packs them into fresh record
 * images. LayOut leads through the steps: ConvertAttributes joins what was split, lost names are
 * dropped, ReleaseList gives up the old list's clusters, and Store chooses a record for what
 * remains. The results gather in the shared PendingFiles, records under their numbers, while
 * clusters come from the placement and further records from the supply. For the MFT, Store first
 * cuts the data attribute and picks the records for its pieces under stricter rules.
 * FullCopyingRequired ends the work when the file cannot be packed.
 */
#include "fs_processors/ntfs/resize/file_layout.h"

#include <algorithm>
#include <numeric>

#include "fs_processors/errors.h"
#include "fs_processors/ntfs/lost_names.h"
#include "fs_processors/ntfs/resize/whole_attribute.h"
#include "kernel/rounding.h"

namespace resizer {

using ntfs::AttributeListEntry;
using ntfs::AttributeType;
namespace file_record = ntfs::file_record;
namespace system_record = ntfs::system_record;

namespace {

uint64_t SizeOf(const std::vector<std::vector<uint8_t>>& attributes) {
  return std::accumulate(attributes.begin(), attributes.end(), uint64_t{0},
                         [](uint64_t size, const auto& each) { return size + each.size(); });
}

// The cast is needed because ntfs::Attribute takes writable bytes. Whoever views a const attribute
// must leave it unchanged, and the view must not outlive the vector.
ntfs::Attribute View(const std::vector<uint8_t>& attribute) {
  return ntfs::Attribute(const_cast<uint8_t*>(attribute.data()));
}

// Reference and id stay 0 until Store has placed the attribute and knows its record.
AttributeListEntry MakeEntry(const std::vector<uint8_t>& attribute) {
  const ntfs::Attribute view = View(attribute);
  return {view.type(), view.name(), view.first_vcn(), 0, 0};
}

bool IsMainData(const std::vector<uint8_t>& attribute) {
  return View(attribute).type() == AttributeType::kData && View(attribute).unnamed();
}

// Of the MFT's data: the piece that leads to the records of the others.
bool IsFirstPiece(const std::vector<uint8_t>& attribute) {
  return IsMainData(attribute) && View(attribute).first_vcn() == 0;
}

// What the first record has left for a list, beside the attributes that only it can hold.
uint32_t RoomForList(const std::vector<std::vector<uint8_t>>& attributes, uint32_t capacity,
                     bool is_mft) {
  uint32_t room = capacity;
  for (const auto& each : attributes) {
    const bool is_fixed = View(each).type() < AttributeType::kAttributeList;
    // Capped, since `room` is unsigned: with 100 bytes left and an attribute of 160 it ends at 0
    // instead of wrapping round, and MakeListAttribute then finds no list that fits.
    if (is_fixed || (is_mft && IsFirstPiece(each))) room -= std::min<uint32_t>(room, each.size());
  }
  return room;
}

// In which order attributes choose their records. The MFT's data comes first.
std::vector<size_t> PlacingOrder(const std::vector<std::vector<uint8_t>>& attributes, bool is_mft) {
  std::vector<size_t> order(attributes.size());
  std::iota(order.begin(), order.end(), size_t{0});
  if (is_mft) {
    // Has to be stable: Store takes the position of an MFT data piece as the index of its record,
    // so the pieces must keep the order of their clusters.
    std::ranges::stable_partition(order, [&](size_t i) { return IsMainData(attributes[i]); });
  }
  return order;
}

// An empty record of the same file.
ntfs::FileRecord FormatLike(std::span<uint8_t> bytes, uint64_t reference,
                            const ntfs::FileRecord& base) {
  const ntfs::FileRecord record = ntfs::FileRecord::Format(bytes, ntfs::RecordNumber(reference),
                                                           ntfs::SequenceNumber(reference), &base);
  file_record::kLogPosition.Set(bytes.data(), file_record::kLogPosition.Get(base.bytes().data()));
  return record;
}

}  // namespace

FileLayout::FileLayout(NtfsVolume& source, const ntfs::BootSector& target,
                       const AttributeConverter& converter, const ClusterMap& map,
                       ClusterPlacement& placement, Bitmap& used_records, PendingFiles& pending)
    : source_(source),
      target_(target),
      converter_(converter),
      map_(map),
      placement_(placement),
      supply_(source, used_records),
      pending_(pending) {}

void FileLayout::LayOut(uint64_t base) {
  // Systems read these before they follow attribute lists.
  if (base >= system_record::kMirror && base <= system_record::kVolume) {
    throw FullCopyingRequired(Here());
  }
  FileRecordBuffer record(source_);
  record.Load(base);
  FileAttributes file(source_, record);
  std::vector<Bytes> attributes = ConvertAttributes(file);
  // The number of names erased tells how many links the file loses. Store copies the link count
  // from the base record, so the links are taken back before it runs.
  TakeBackLinks(record.record(), std::erase_if(attributes, [&](const Bytes& each) {
                  return IsLostName(View(each), converter_.kept_files());
                }));
  ReleaseList(file);
  Store(file, std::move(attributes));
}

// Copies just the piece of an attribute that starts at VCN 0 and leaves out the list. LoadWhole
// then supplies the runs of the later pieces too, so a non-resident attribute comes out as one,
// with its complete run list, however many records it was spread over.
std::vector<std::vector<uint8_t>> FileLayout::ConvertAttributes(FileAttributes& file) const {
  std::vector<Bytes> attributes;
  const auto take = [&](const ntfs::Attribute& each) {
    if (each.type() != AttributeType::kAttributeList && each.first_vcn() == 0) {
      attributes.emplace_back(each.record().begin(), each.record().end());
    }
  };
  if (file.has_list()) {
    AttributeType last = AttributeType::kEnd;
    for (const AttributeListEntry& entry : file.list()) {
      // ForEach visits the attributes of a type whatever their names, and entries of one type
      // stand together. Without this, a file with two data streams would have both of them taken
      // twice.
      if (entry.type == last) continue;
      last = entry.type;
      file.ForEach(entry.type, take);
    }
  } else {
    for (const ntfs::Attribute each : file.base().record().attributes()) take(each);
  }
  for (Bytes& each : attributes) {
    const ntfs::Attribute attribute = View(each);
    ntfs::RunList runs;
    if (!attribute.resident()) runs = LoadWhole(file, attribute.type(), attribute.name())->runs;
    each = converter_.Convert(file.base().number(), attribute, runs).record;
  }
  for (const Bytes& each : attributes) {
    if (IsMainData(each)) {
      FollowCompression(View(attributes[0]), View(each));  // the first is the information
    }
  }
  return attributes;
}

// Cuts run lists that are too long for a record into pieces.
void FileLayout::Split(std::vector<Bytes>& attributes, uint32_t capacity) const {
  std::vector<Bytes> pieces;
  for (Bytes& each : attributes) {
    if (each.size() <= capacity) {
      pieces.push_back(std::move(each));
      continue;
    }
    const ntfs::Attribute whole = View(each);
    // Without a run list there is nothing to cut.
    if (whole.resident()) throw FullCopyingRequired(Here());
    // The attributes are converted by now, so their runs are checked against the target's cluster
    // count, not the source's.
    const std::optional<ntfs::RunList> runs = whole.ReadRuns(target_.ClusterCount());
    if (!runs) ThrowInternalError(Here(), "Internal error: run list lost");
    std::ranges::move(ntfs::MakePieces(whole, *runs, capacity), std::back_inserter(pieces));
  }
  attributes = std::move(pieces);
}

// The clusters of the old list: it is made anew.
void FileLayout::ReleaseList(FileAttributes& file) {
  if (!file.has_list() || map_.ratio().target > 1) return;  // then they have no place there
  const auto old_list = file.Find(AttributeType::kAttributeList);
  if (old_list->resident()) return;
  const auto data = file.LoadRuns(AttributeType::kAttributeList);
  if (!data) throw CorruptAttributeList(Here());
  // The runs were read in clusters of the source and have to be translated, as the placement deals
  // in those of the target.
  placement_.Release(map_.Convert(data->runs));
}

// Only the length of `list` matters yet, as references and ids are still missing. A list that
// exceeds `room` goes to clusters of its own: 5000 bytes at 4096 per cluster take 2, which gives
// an allocated size of 8192 and a data size of 5000. Its bytes stay empty in PendingFiles until
// CompleteList fills them in.
std::vector<uint8_t> FileLayout::MakeListAttribute(const Bytes& list, uint32_t room) {
  Bytes resident = ntfs::MakeResidentAttribute(AttributeType::kAttributeList, {}, list);
  if (resident.size() <= room) return resident;
  const uint64_t cluster = target_.ClusterBytes();
  const uint64_t clusters = DivideUp(list.size(), cluster);
  PendingFiles::Contents contents{placement_.Allocate(clusters), {}};
  Bytes attribute =
      ntfs::MakeNonResidentAttribute(AttributeType::kAttributeList, {}, contents.runs);
  ntfs::attribute::kAllocatedSize.Set(attribute.data(), clusters * cluster);
  ntfs::attribute::kDataSize.Set(attribute.data(), list.size());
  ntfs::attribute::kInitializedSize.Set(attribute.data(), list.size());
  // Even without the contents, the run list has to fit, and it grows with the number of separate
  // runs.
  if (attribute.size() > room) throw FullCopyingRequired(Here());
  pending_.attribute_lists.push_back(std::move(contents));
  return attribute;
}

void FileLayout::Store(FileAttributes& file, std::vector<Bytes> attributes) {
  const ntfs::FileRecord base = file.base().record();
  const bool is_mft = file.base().number() == system_record::kMft;
  std::vector<uint64_t> references = file.RecordReferences();
  // The FileRecords work on the memory inside these images. When the outer vector grows, the inner
  // ones are moved but their heap memory stays where it is, so earlier records remain valid.
  std::vector<Bytes> images(1, Bytes(target_.RecordBytes()));
  std::vector<ntfs::FileRecord> records{FormatLike(images[0], references[0], base)};
  file_record::kFlags.Set(images[0].data(), base.flags());
  file_record::kLinkCount.Set(images[0].data(), file_record::kLinkCount.Get(base.bytes().data()));
  const uint32_t capacity = records[0].free_bytes();

  std::vector<AttributeListEntry> entries;
  const bool needs_list = SizeOf(attributes) > capacity;
  if (needs_list) {
    // The attributes must be cut to their final number before entries are made, because the
    // entries fix the length of the list. The list in turn goes into the first record before other
    // attributes can use up the space there.
    if (is_mft) SeparateFirstRecords(attributes);
    Split(attributes, capacity);
    if (is_mft) TakeMftRecords(attributes, references);
    // Entries run parallel to `attributes`, so index i serves for both, whatever the placing
    // order.
    for (const Bytes& each : attributes) entries.push_back(MakeEntry(each));
    const uint32_t room = RoomForList(attributes, capacity, is_mft);
    if (!records[0].Insert(MakeListAttribute(ntfs::MakeAttributeList(entries), room))) {
      throw FullCopyingRequired(Here());
    }
  }

  const std::vector<size_t> order = PlacingOrder(attributes, is_mft);
  for (size_t n = 0; n < order.size(); ++n) {
    const size_t i = order[n];
    // The search starts at the first record and takes the first with enough space, except for the
    // MFT's data. Its third piece, with n = 2, starts at k = 2 and so gets references[2], which
    // TakeMftRecords chose for it.
    size_t k = is_mft && IsMainData(attributes[i]) ? n : 0;  // a record for each piece
    while (k < records.size() && attributes[i].size() > records[k].free_bytes()) ++k;
    if (k == records.size()) {
      // The records that the file has already are used up before a new one is taken.
      if (k == references.size()) references.push_back(supply_.Take());
      images.emplace_back(target_.RecordBytes());
      records.push_back(FormatLike(images[k], references[k], base));
      file_record::kBaseReference.Set(images[k].data(), references[0]);
    }
    // Read before the insertion, which moves this counter on; the list entry needs the id that the
    // attribute gets.
    const uint16_t id = file_record::kNextAttributeId.Get(records[k].bytes().data());
    if (!records[k].Insert(attributes[i])) throw FullCopyingRequired(Here());
    if (needs_list) {
      entries[i].reference = references[k];
      entries[i].id = id;
    }
  }
  if (needs_list) CompleteList(records[0], ntfs::MakeAttributeList(entries));
  // Records that the file had but no longer needs.
  for (size_t k = images.size(); k < references.size(); ++k) GiveBack(references[k]);
  for (size_t k = 0; k < images.size(); ++k) {
    pending_.records[ntfs::RecordNumber(references[k])] = std::move(images[k]);
  }
}

// The list was as long before, but did not know the records.
void FileLayout::CompleteList(const ntfs::FileRecord& base, Bytes list) {
  // Copying over the resident value works because reference and id have a fixed width in an entry.
  // Otherwise back() is the list of this file, since MakeListAttribute added it during the same
  // call of Store.
  const ntfs::Attribute attribute = *base.Find(AttributeType::kAttributeList);
  if (attribute.resident()) {
    std::ranges::copy(list, attribute.value().begin());
  } else {
    pending_.attribute_lists.back().bytes = std::move(list);
  }
}

// The first piece leads to the system's records, of which one is the MFT's second.
void FileLayout::SeparateFirstRecords(std::vector<Bytes>& attributes) const {
  const auto data = std::ranges::find_if(attributes, IsMainData);
  std::vector<Bytes> pieces;
  if (data != attributes.end()) {
    pieces = ntfs::SplitMftData(View(*data), target_, system_record::kMftExtension);
  }
  if (pieces.empty()) ThrowInternalError(Here(), "Internal error: strange MFT data attribute");
  *data = std::move(pieces[0]);
  // Right behind the first, as PlacingOrder and TakeMftRecords count on the pieces being in order.
  if (pieces.size() > 1) attributes.insert(std::next(data), std::move(pieces[1]));
}

// All anew, since the pieces have other limits now: the lowest free ones are found soonest.
void FileLayout::TakeMftRecords(const std::vector<Bytes>& attributes,
                                std::vector<uint64_t>& references) {
  for (size_t k = 1; k < references.size(); ++k) {
    if (ntfs::RecordNumber(references[k]) != system_record::kMftExtension) GiveBack(references[k]);
  }
  references.resize(1);
  references.push_back(supply_.TakeMftExtension());
  size_t piece = 0;
  for (const Bytes& each : attributes) {
    // The first piece goes to the base record and the second to the extension, so records are
    // taken from the third piece on.
    if (!IsMainData(each) || piece++ < 2) continue;
    references.push_back(supply_.TakeForMft());
    // How many records the earlier pieces lead to. With a first VCN of 64, clusters of 8 sectors
    // and records of 2, that is 64 * 8 / 2 = 256: record 255 can hold this piece, record 256
    // cannot, as it could be found only through the piece itself.
    const uint64_t records_before =
        View(each).first_vcn() * target_.cluster_size / target_.record_sectors;
    if (ntfs::RecordNumber(references.back()) >= records_before) throw FullCopyingRequired(Here());
  }
}

// Queues the image that the supply returns for the record. If the record is taken again later,
// Store replaces this image under the same number.
void FileLayout::GiveBack(uint64_t reference) {
  pending_.records[ntfs::RecordNumber(reference)] = supply_.GiveBack(reference);
}

}  // namespace resizer
