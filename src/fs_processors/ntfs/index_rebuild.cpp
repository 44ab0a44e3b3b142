#include "fs_processors/ntfs/index_rebuild.h"

#include <algorithm>
#include <cstring>
#include <vector>

#include "fs_formats/ntfs/attribute_values.h"
#include "fs_formats/ntfs/file_name.h"
#include "fs_formats/ntfs/update_sequence.h"
#include "fs_processors/errors.h"
#include "fs_processors/ntfs/index_reader.h"
#include "fs_processors/ntfs/index_tree.h"
#include "kernel/rounding.h"

namespace resizer {

using ntfs::AttributeType;
using ntfs::IndexEntry;
namespace index_entry = ntfs::index_entry;
namespace index_node = ntfs::index_node;
namespace index_record = ntfs::index_record;
namespace index_root = ntfs::index_root;

namespace {

// Which file an entry is about.
using GetReference = uint64_t (*)(IndexEntry entry);

uint64_t ReferenceOfName(IndexEntry entry) { return entry.reference(); }

uint64_t ReferenceOfObjectId(IndexEntry entry) {
  const uint32_t offset = index_entry::kDataOffset.Get(entry.bytes());
  const uint32_t length = index_entry::kDataLength.Get(entry.bytes());
  if (offset < index_entry::kKey + entry.key().size() || offset > entry.length() ||
      length > entry.length() - offset || length < 8) {
    throw CorruptIndex(Here());
  }
  return LoadLe<uint64_t>(entry.bytes() + offset);
}

uint64_t ReferenceOfReparsePoint(IndexEntry entry) {
  if (entry.key().size() < 12) throw CorruptIndex(Here());
  return LoadLe<uint64_t>(entry.key().data() + 4);
}

class IndexRebuild {
 public:
  IndexRebuild(FileAttributes& file, std::u16string_view name, const Bitmap& kept_files,
               GetReference get_reference)
      : file_(file), name_(name), kept_files_(kept_files), get_reference_(get_reference) {}

  void Run() {
    if (!Load()) return;
    std::vector<IndexTree::Item> items = CollectKept();
    if (has_dropped_) Store(BuildTree(std::move(items)));
  }

 private:
  bool Load();
  std::vector<IndexTree::Item> CollectKept();
  uint8_t* NodeOf(uint64_t vcn);
  IndexTree BuildTree(std::vector<IndexTree::Item> items) const;
  void Store(const IndexTree& tree);
  void StoreRecords(const std::vector<IndexTree::Node>& nodes);
  void StoreRoot(const IndexTree::Node& node);

  FileAttributes& file_;
  const std::u16string name_;
  const Bitmap& kept_files_;
  const GetReference get_reference_;

  IndexShape shape_;
  std::vector<uint8_t> root_;  // its value
  uint32_t root_room_ = 0;     // the longest value it can have
  IndexRecords records_;
  std::vector<uint8_t> contents_;   // of the records in use
  std::vector<uint64_t> place_of_;  // each record's offset there; kNotFound once it was walked
  bool has_dropped_ = false;
};

bool IndexRebuild::Load() {
  const std::optional<FileAttributes::Found> root = file_.Find(AttributeType::kIndexRoot, name_);
  if (!root) return false;
  shape_ = CheckIndexRoot(file_.volume(), *root);
  root_.assign(root->value().begin(), root->value().end());
  const uint32_t header = ntfs::attribute::kValueOffset.Get(root->bytes());
  root_room_ = root->holder->record().free_bytes() + root->length() - header;
  if (shape_.children == 0) return true;

  records_ = LoadIndexRecords(file_, name_, shape_);
  place_of_.assign(records_.count(), kNotFound);
  contents_.reserve(records_.in_use.CountSetBits() * shape_.record_bytes);
  ForEachIndexRecord(file_.volume(), records_, shape_, [&](uint64_t i, std::span<uint8_t> record) {
    CheckIndexRecord(record, i * shape_.record_vcns, shape_.record_vcns);
    place_of_[i] = contents_.size();
    contents_.insert(contents_.end(), record.begin(), record.end());
  });
  return true;
}

// Each record belongs to one parent: a second look for it is refused, so that no walk is endless.
uint8_t* IndexRebuild::NodeOf(uint64_t vcn) {
  const uint64_t position = vcn / shape_.record_vcns;
  if (position >= place_of_.size() || place_of_[position] == kNotFound) throw CorruptIndex(Here());
  const uint64_t place = std::exchange(place_of_[position], kNotFound);
  return contents_.data() + place + index_record::kNode;
}

std::vector<IndexTree::Item> IndexRebuild::CollectKept() {
  std::vector<IndexTree::Item> kept;
  std::vector<IndexEntry> path;  // entries whose children are being walked
  IndexEntry entry = ntfs::FirstEntry(root_.data() + index_root::kNode);
  while (true) {
    while (entry.has_child()) {
      path.push_back(entry);
      entry = ntfs::FirstEntry(NodeOf(entry.child()));
    }
    // Behind the end of a node, the entry that led to it has its turn.
    while (entry.is_last() && !path.empty()) {
      entry = path.back();
      path.pop_back();
    }
    if (entry.is_last()) break;
    if (IsKept(kept_files_, ntfs::RecordNumber(get_reference_(entry)))) {
      kept.push_back({entry.bytes(), entry.length() - (entry.has_child() ? 8 : 0)});
    } else {
      has_dropped_ = true;
    }
    entry = entry.next();
  }
  const bool all_reached =
      std::ranges::all_of(place_of_, [](uint64_t place) { return place == kNotFound; });
  if (!all_reached) throw CorruptIndex(Here());
  return kept;
}

IndexTree IndexRebuild::BuildTree(std::vector<IndexTree::Item> items) const {
  const uint32_t root_header = index_root::kNode + index_node::kHeader;
  const uint32_t sequence = 2 * (shape_.record_bytes / ntfs::update_sequence::kStride + 1);
  const uint64_t record_header = RoundUp(index_record::kUpdateSequence + sequence, 8);
  return IndexTree(std::move(items), {.root = root_room_ - std::min(root_room_, root_header),
                                      .record = shape_.record_bytes - record_header,
                                      .records = records_.count()});
}

void IndexRebuild::Store(const IndexTree& tree) {
  if (shape_.children > 0) {
    StoreRecords(tree.nodes());
    Bitmap in_use(records_.count());
    in_use.SetRange(0, tree.nodes().size(), true);
    if (!file_.StoreBitmap(in_use, 0, AttributeType::kBitmap, name_)) throw CorruptIndex(Here());
  }
  StoreRoot(tree.root());
}

void IndexRebuild::StoreRecords(const std::vector<IndexTree::Node>& nodes) {
  constexpr uint64_t kBatchBytes = 256 << 10;
  const uint64_t batch = std::max<uint64_t>(1, kBatchBytes / shape_.record_bytes);
  const uint64_t sectors = shape_.record_bytes / file_.volume().sector_bytes();
  AlignedBuffer buffer(std::min<uint64_t>(batch, nodes.size()) * shape_.record_bytes);
  for (uint64_t first = 0; first < nodes.size(); first += batch) {
    const uint64_t count = std::min(batch, nodes.size() - first);
    for (uint64_t i = 0; i < count; ++i) {
      const IndexTree::Node& node = nodes[first + i];
      const auto record =
          std::span<uint8_t>(buffer).subspan(i * shape_.record_bytes, shape_.record_bytes);
      ntfs::FormatIndexRecord(record, (first + i) * shape_.record_vcns);
      uint8_t* header = record.data() + index_record::kNode;
      const uint32_t begin = index_node::kFirstEntry.Get(header);
      node.Write(header + begin, shape_.record_vcns);
      index_node::kUsed.Set(header, begin + node.Size());
      index_node::kFlags.Set(header, node.has_children() ? index_node::kHasChildren : 0);
      ntfs::AddUpdateSequence(record);
    }
    file_.volume().WriteRuns(records_.runs, first * sectors, count * sectors, buffer.data());
  }
}

void IndexRebuild::StoreRoot(const IndexTree::Node& node) {
  const uint32_t used = index_node::kHeader + node.Size();
  std::vector<uint8_t> value(index_root::kNode + used);
  std::copy_n(root_.begin(), index_root::kNode, value.begin());
  uint8_t* header = value.data() + index_root::kNode;
  node.Write(header + index_node::kHeader, shape_.record_vcns);
  index_node::kFirstEntry.Set(header, index_node::kHeader);
  index_node::kUsed.Set(header, used);
  index_node::kAllocated.Set(header, used);
  index_node::kFlags.Set(header, node.has_children() ? index_node::kHasChildren : 0);

  const std::optional<FileAttributes::Found> root = file_.Find(AttributeType::kIndexRoot, name_);
  if (!root || !root->holder->record().SetValue(*root, value)) {
    ThrowInternalError(Here(), "Internal error: index root disappeared");
  }
  root->holder->Save();
}

}  // namespace

void RemoveFromIndexes(FileAttributes& file, const Bitmap& kept_files,
                       const NtfsSystemFiles& special) {
  IndexRebuild(file, ntfs::kFolderIndex, kept_files, ReferenceOfName).Run();
  if (file.base().number() == special.object_ids) {
    IndexRebuild(file, ntfs::kObjectIdIndex, kept_files, ReferenceOfObjectId).Run();
  }
  if (file.base().number() == special.reparse_points) {
    IndexRebuild(file, ntfs::kReparseIndex, kept_files, ReferenceOfReparsePoint).Run();
  }
}

std::optional<std::vector<uint8_t>> RemoveFromRoot(const NtfsVolume& volume,
                                                   const ntfs::Attribute& root,
                                                   const Bitmap& kept_files) {
  std::vector<uint8_t> value(root.value().begin(), root.value().end());
  uint8_t* header = value.data() + index_root::kNode;
  const uint32_t old_used = index_node::kUsed.Get(header);
  uint8_t* end = header + old_used;
  for (IndexEntry entry = ntfs::FirstEntry(header); !entry.is_last();) {
    if (!ntfs::IsSoundFileName(entry.key()) ||
        ntfs::RecordNumber(entry.reference()) >= volume.record_count()) {
      throw CorruptIndex(Here());
    }
    if (IsKept(kept_files, ntfs::RecordNumber(entry.reference()))) {
      entry = entry.next();
      continue;
    }
    const uint32_t length = entry.length();
    std::memmove(entry.bytes(), entry.bytes() + length, end - entry.bytes() - length);
    end -= length;
  }
  const uint32_t used = end - header;
  if (used == old_used) return std::nullopt;
  index_node::kUsed.Set(header, used);
  index_node::kAllocated.Set(header, used);
  value.resize(index_root::kNode + used);
  return value;
}

}  // namespace resizer
