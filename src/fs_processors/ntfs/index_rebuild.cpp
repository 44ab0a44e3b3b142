#include "fs_processors/ntfs/index_rebuild.h"

#include <algorithm>
#include <cstring>
#include <vector>

#include "fs_formats/ntfs/attribute_values.h"
#include "fs_formats/ntfs/file_name.h"
#include "fs_formats/ntfs/update_sequence.h"
#include "fs_processors/errors.h"
#include "fs_processors/ntfs/index_reader.h"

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

constexpr uint64_t kNoChild = ~uint64_t{0};

// An entry of the new tree: one of the old ones, without its child.
struct Item {
  const uint8_t* entry = nullptr;
  uint32_t size = 0;
  uint64_t child = kNoChild;  // position of a new record
};

// A node of the new tree, or a whole level that has yet to be cut into nodes.
struct Node {
  std::vector<Item> items;
  uint64_t last_child = kNoChild;  // of the end entry

  bool has_children() const { return last_child != kNoChild; }
  uint32_t child_size() const { return has_children() ? 8 : 0; }
  uint64_t WeightOf(const Item& item) const { return item.size + child_size(); }
  uint64_t EndWeight() const { return index_entry::kKey + child_size(); }
  uint64_t Weight() const {
    uint64_t weight = EndWeight();
    for (const Item& item : items) weight += WeightOf(item);
    return weight;
  }
};

class IndexRebuild {
 public:
  IndexRebuild(FileAttributes& file, std::u16string_view name, const Bitmap& kept,
               GetReference get_reference)
      : file_(file), name_(name), kept_(kept), get_reference_(get_reference) {}

  void Run() {
    if (!Load()) return;
    std::vector<Item> items = CollectKept();
    if (!has_dropped_) return;
    BuildTree(std::move(items));
    Store();
  }

 private:
  bool Load();
  std::vector<Item> CollectKept();
  uint8_t* NodeOf(uint64_t vcn);
  void BuildTree(std::vector<Item> items);
  Node CutIntoNodes(Node level);
  std::vector<size_t> ChooseSeparators(const Node& level) const;
  void Store();
  void StoreRecords();
  void StoreRoot();
  uint32_t WriteEntries(const Node& node, uint8_t* to) const;
  uint64_t RecordCapacity() const;

  FileAttributes& file_;
  const std::u16string name_;
  const Bitmap& kept_;
  const GetReference get_reference_;

  // The old tree.
  IndexShape shape_;
  std::vector<uint8_t> root_;  // its value
  uint64_t root_room_ = 0;     // the longest value it can have
  IndexRecords records_;
  std::vector<uint8_t> contents_;   // of the records in use
  std::vector<uint64_t> place_of_;  // each record's offset there; kNotFound once it was walked
  bool has_dropped_ = false;

  // The new one.
  Node new_root_;
  std::vector<Node> nodes_;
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

std::vector<Item> IndexRebuild::CollectKept() {
  std::vector<Item> kept;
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
    if (IsKept(kept_, ntfs::RecordNumber(get_reference_(entry)))) {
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

uint64_t IndexRebuild::RecordCapacity() const {
  const uint64_t sequence = 2 * (shape_.record_bytes / ntfs::update_sequence::kStride + 1);
  const uint64_t header = (index_record::kUpdateSequence + sequence + 7) / 8 * 8;
  return shape_.record_bytes - header;
}

void IndexRebuild::BuildTree(std::vector<Item> items) {
  Node level{std::move(items)};
  const uint64_t root_header = index_root::kNode + index_node::kHeader;
  while (level.Weight() + root_header > root_room_ || level.Weight() > RecordCapacity()) {
    if (level.items.empty()) throw CorruptIndex(Here());  // no room for a root at all
    level = CutIntoNodes(std::move(level));
  }
  if (nodes_.size() > records_.count()) {
    ThrowInternalError(Here(), "Internal error: index buffers exceed index allocation size");
  }
  new_root_ = std::move(level);
}

// Answers the level above: the entries between the new nodes.
Node IndexRebuild::CutIntoNodes(Node level) {
  Node above;
  Node node;
  std::vector<size_t> separators = ChooseSeparators(level);
  auto separator = separators.begin();
  for (size_t i = 0; i < level.items.size(); ++i) {
    Item& item = level.items[i];
    if (separator == separators.end() || i != *separator) {
      node.items.push_back(item);
      continue;
    }
    node.last_child = item.child;
    item.child = nodes_.size();
    above.items.push_back(item);
    nodes_.push_back(std::exchange(node, {}));
    ++separator;
  }
  node.last_child = level.last_child;
  above.last_child = nodes_.size();
  nodes_.push_back(std::move(node));
  return above;
}

// As few nodes as possible and, among those choices, the shortest entries for the level above.
std::vector<size_t> IndexRebuild::ChooseSeparators(const Node& level) const {
  constexpr uint64_t kNode = uint64_t{1} << 32;
  constexpr uint64_t kEmptyNode = uint64_t{1} << 56;  // only where entries are as large as nodes
  constexpr size_t kNone = ~size_t{0};
  const uint64_t capacity = RecordCapacity() - level.EndWeight();
  const size_t count = level.items.size();
  // Entry n: for the first n items.
  std::vector<uint64_t> cost(count + 1, ~uint64_t{0});
  std::vector<size_t> last_separator(count + 1, kNone);
  for (size_t n = 0; n <= count; ++n) {
    uint64_t weight = 0;  // of the items behind the separator
    for (size_t k = n; k > 0 && weight <= capacity; --k) {
      const size_t separator = k - 1;
      const uint64_t item = level.WeightOf(level.items[separator]);
      const bool leaves_empty = k == n || separator == 0;
      const uint64_t total = cost[separator] + kNode + item + (leaves_empty ? kEmptyNode : 0);
      if (cost[separator] != ~uint64_t{0} && total < cost[n]) {
        cost[n] = total;
        last_separator[n] = separator;
      }
      weight += item;
    }
    if (weight <= capacity) {  // all of them are one node
      cost[n] = 0;
      last_separator[n] = kNone;
    }
  }
  std::vector<size_t> separators;
  for (size_t n = count; last_separator[n] != kNone; n = last_separator[n]) {
    separators.push_back(last_separator[n]);
  }
  std::ranges::reverse(separators);
  return separators;
}

// Answers the bytes written.
uint32_t IndexRebuild::WriteEntries(const Node& node, uint8_t* to) const {
  const uint8_t* begin = to;
  const auto finish = [&](uint32_t size, uint8_t flags, uint64_t child) {
    const bool has_child = child != kNoChild;
    index_entry::kLength.Set(to, size + (has_child ? 8 : 0));
    index_entry::kFlags.Set(to, flags | (has_child ? index_entry::kHasChild : 0));
    const IndexEntry entry(to);
    if (has_child) entry.set_child(child * shape_.record_vcns);
    to += entry.length();
  };
  for (const Item& item : node.items) {
    std::memcpy(to, item.entry, item.size);
    finish(item.size, 0, item.child);
  }
  std::memset(to, 0, index_entry::kKey);
  finish(index_entry::kKey, index_entry::kIsLast, node.last_child);
  return to - begin;
}

void IndexRebuild::Store() {
  if (shape_.children > 0) {
    StoreRecords();
    Bitmap in_use(records_.count());
    in_use.SetRange(0, nodes_.size(), true);
    if (!file_.StoreBitmap(in_use, 0, AttributeType::kBitmap, name_)) throw CorruptIndex(Here());
  }
  StoreRoot();
}

void IndexRebuild::StoreRecords() {
  constexpr uint64_t kBatchBytes = 256 << 10;
  const uint64_t batch = std::max<uint64_t>(1, kBatchBytes / shape_.record_bytes);
  const uint64_t sectors = shape_.record_bytes / file_.volume().sector_bytes();
  AlignedBuffer buffer(std::min<uint64_t>(batch, nodes_.size()) * shape_.record_bytes);
  for (uint64_t first = 0; first < nodes_.size(); first += batch) {
    const uint64_t count = std::min(batch, nodes_.size() - first);
    for (uint64_t i = 0; i < count; ++i) {
      const Node& node = nodes_[first + i];
      const auto record =
          std::span<uint8_t>(buffer).subspan(i * shape_.record_bytes, shape_.record_bytes);
      ntfs::FormatIndexRecord(record, (first + i) * shape_.record_vcns);
      uint8_t* header = record.data() + index_record::kNode;
      const uint32_t begin = index_node::kFirstEntry.Get(header);
      index_node::kUsed.Set(header, begin + WriteEntries(node, header + begin));
      index_node::kFlags.Set(header, node.has_children() ? index_node::kHasChildren : 0);
      ntfs::AddUpdateSequence(record);
    }
    file_.volume().WriteRuns(records_.runs, first * sectors, count * sectors, buffer.data());
  }
}

void IndexRebuild::StoreRoot() {
  std::vector<uint8_t> value(index_root::kNode + index_node::kHeader + new_root_.Weight());
  std::copy_n(root_.begin(), index_root::kNode, value.begin());
  uint8_t* header = value.data() + index_root::kNode;
  const uint32_t used = index_node::kHeader + WriteEntries(new_root_, header + index_node::kHeader);
  index_node::kFirstEntry.Set(header, index_node::kHeader);
  index_node::kUsed.Set(header, used);
  index_node::kAllocated.Set(header, used);
  index_node::kFlags.Set(header, new_root_.has_children() ? index_node::kHasChildren : 0);

  const std::optional<FileAttributes::Found> root = file_.Find(AttributeType::kIndexRoot, name_);
  if (!root || !root->holder->record().SetValue(*root, value)) {
    ThrowInternalError(Here(), "Internal error: index root disappeared");
  }
  root->holder->Save();
}

}  // namespace

void RemoveFromIndexes(FileAttributes& file, const Bitmap& kept, const NtfsSystemFiles& special) {
  IndexRebuild(file, ntfs::kFolderIndex, kept, ReferenceOfName).Run();
  if (file.base().number() == special.object_ids) {
    IndexRebuild(file, ntfs::kObjectIdIndex, kept, ReferenceOfObjectId).Run();
  }
  if (file.base().number() == special.reparse_points) {
    IndexRebuild(file, ntfs::kReparseIndex, kept, ReferenceOfReparsePoint).Run();
  }
}

std::optional<std::vector<uint8_t>> RemoveFromRoot(const NtfsVolume& volume,
                                                   const ntfs::Attribute& root,
                                                   const Bitmap& kept) {
  std::vector<uint8_t> value(root.value().begin(), root.value().end());
  uint8_t* header = value.data() + index_root::kNode;
  const uint32_t old_used = index_node::kUsed.Get(header);
  uint8_t* end = header + old_used;
  for (IndexEntry entry = ntfs::FirstEntry(header); !entry.is_last();) {
    if (!ntfs::IsSoundFileName(entry.key()) ||
        ntfs::RecordNumber(entry.reference()) >= volume.record_count()) {
      throw CorruptIndex(Here());
    }
    if (IsKept(kept, ntfs::RecordNumber(entry.reference()))) {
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
