/*
 * Balances what directory entries say against what the inode records say. Link counts are settled
 * inode by inode, while types and parents are compared through sums of mixed numbers, which come
 * out the same in whatever order the parts are added. AddInode has to get the inodes in ascending
 * order, and AddBlock the directories likewise, with the blocks of one directory together and its
 * first block included, because later searches rely on sorted vectors. A change of directory
 * closes the index check of the one before. Finish closes the last, follows the parents up to the
 * root and then compares counts and sums.
 */
#include "fs_processors/ext/directory_check.h"

#include <algorithm>
#include <cstring>

#include "fs_formats/ext/directory_entry.h"
#include "fs_processors/errors.h"
#include "fs_processors/ext/inode_rules.h"

namespace resizer {

namespace inode = ext::inode;

namespace {

// A number that looks random, and is the same for the same two.
uint64_t Mix64(uint64_t value) {
  // Every step can be undone, as the multipliers are odd, so different values give different
  // results.
  value += 0x9e3779b97f4a7c15;
  value = (value ^ value >> 30) * 0xbf58476d1ce4e5b9;
  value = (value ^ value >> 27) * 0x94d049bb133111eb;
  return value ^ value >> 31;
}

// The pair fills the 64 bits without overlap, so (2, 5) and (5, 2) give different numbers.
uint64_t Mix(uint32_t first, uint32_t second) { return Mix64(uint64_t{first} << 32 | second); }

// A name of 10 bytes takes one round for the first 8, and the other 2 are padded with zeros. The
// length goes in first, so padding alone cannot make two names alike.
uint64_t MixName(std::string_view name) {
  uint64_t value = name.size();
  for (; name.size() >= 8; name.remove_prefix(8)) {
    value = Mix64(value ^ LoadLe<uint64_t>(reinterpret_cast<const uint8_t*>(name.data())));
  }
  uint64_t rest = 0;
  std::memcpy(&rest, name.data(), name.size());
  return Mix64(value ^ rest);
}

bool IsSoundName(std::string_view name) {
  return !name.empty() && name.find('/') == name.npos && name.find('\0') == name.npos;
}

}  // namespace

void DirectoryCheck::AddInode(uint32_t number, const uint8_t* record) {
  const uint32_t links = inode::kLinkCount.Get(record);
  // Chosen so that the sum reaches 1 once the names are in. A directory with 3 subdirectories has
  // 5 links and starts at 2 - 5 = -3; three ".." entries and its own name bring it to 1.
  const bool is_directory = TypeOf(record) == inode::kDirectory;
  // Its own "." and the name in its parent stand behind two links of a directory.
  links_.Add(number, (is_directory ? 2 : 1) - int64_t{links});
  const uint8_t type = ext::DirectoryEntry::TypeFor(TypeOf(record));
  types_.Set(number, type);
  // AddEntry refuses names for reserved inodes, so counting them below would leave the two sums
  // unequal.
  if (volume_.IsReserved(number)) return;
  if (is_directory && HasUncountedLinks(volume_, record)) uncounted_.push_back(number);
  // A file is named once for each link, a directory once, whatever its link count: "." and ".." do
  // not go into the sum of names.
  types_of_inodes_ += Mix(number, type) * (is_directory ? 1 : links);
}

void DirectoryCheck::AddBlock(uint32_t directory, const uint8_t* record, uint64_t logical,
                              std::span<const uint8_t> block) {
  constexpr uint32_t kShortest = 12;  // with a name of one letter
  if (directory != directory_) {
    FinishDirectory();
    directory_ = directory;
    is_indexed_ = (inode::kFlags.Get(record) & inode::kIndexedDirectory) != 0 &&
                  volume_.superblock().Has(ext::kDirectoryIndex);
  }
  if (is_indexed_) index_.AddBlock(logical, block);
  const bool has_types = volume_.superblock().Has(ext::kFileTypes);
  uint32_t index = 0;
  for (size_t position = 0; position < block.size(); ++index) {
    const auto entry = ext::DirectoryEntry::Read(block, position);
    // Refusing short entries also makes sure that position moves on. Inode 0 marks an unused
    // entry, whose name and type do not matter.
    if (!entry || entry->length < kShortest || entry->inode > inodes_.count() ||
        (entry->inode != 0 && !has_types && entry->type != 0) ||
        (entry->inode != 0 && !IsSoundName(entry->name))) {
      throw CorruptDirectory(Here());
    }
    position += entry->length;
    // Entries count inodes from 1, the bitmaps from 0. For an unused entry this wraps round, so
    // the branches test entry->inode before they use target as a position.
    const uint32_t target = entry->inode - 1;
    if (logical == 0 && index == 0) {
      CheckDot(*entry, ".");
      if (entry->length != kShortest || target != directory) throw CorruptDirectory(Here());
    } else if (logical == 0 && index == 1) {
      CheckDot(*entry, "..");
      if (entry->inode == 0 || !inodes_.Test(target)) throw CorruptDirectory(Here());
      links_.Add(target, 1);
      directories_.push_back({directory, target});
      parents_of_directories_ += Mix(directory, target);
    } else if (entry->inode != 0) {
      if (entry->name == "." || entry->name == "..") throw CorruptDirectory(Here());
      names_.push_back(MixName(entry->name));
      if (is_indexed_) index_.AddName(entry->name);
      AddEntry(directory, target, entry->type);
    }
  }
  if (logical == 0 && index < 2) throw CorruptDirectory(Here());
  // Sorting puts equal names side by side. The vector is emptied afterwards because the comparison
  // is within one block.
  std::ranges::sort(names_);
  if (std::ranges::adjacent_find(names_) != names_.end()) throw CorruptDirectory(Here());
  names_.clear();
}

void DirectoryCheck::CheckDot(const ext::DirectoryEntry& entry, std::string_view name) const {
  const bool has_types = volume_.superblock().Has(ext::kFileTypes);
  // Something may read the name without its length.
  if (entry.name != name || entry.name.data()[name.size()] != 0 ||
      (has_types && entry.type != 0 && entry.type != ext::DirectoryEntry::kDirectory)) {
    throw CorruptDirectory(Here());
  }
}

void DirectoryCheck::FinishDirectory() {
  if (is_indexed_ && !index_.IsSound()) throw CorruptDirectory(Here());
  is_indexed_ = false;
}

void DirectoryCheck::AddEntry(uint32_t directory, uint32_t target, uint8_t type) {
  // With partly_, a name of a file that was left out is skipped and goes into no sum.
  if (!inodes_.Test(target)) {
    if (partly_) return;
    throw CorruptDirectory(Here());
  }
  if (volume_.IsReserved(target)) throw CorruptDirectory(Here());
  links_.Add(target, 1);
  named_.Set(target);
  if (!volume_.superblock().Has(ext::kFileTypes)) return;
  // The inode's type may not have been added yet, so the lookup waits for Finish.
  if (type == 0) {
    names_without_type_.push_back({target, directory});
  } else {
    AddName({target, directory}, type);
  }
}

void DirectoryCheck::AddName(const Place& name, uint64_t type) {
  types_of_names_ += Mix(name.inode, static_cast<uint32_t>(type));
  if (type == ext::DirectoryEntry::kDirectory) parents_of_names_ += Mix(name.inode, name.parent);
}

SparseCounter DirectoryCheck::Finish() {
  FinishDirectory();
  CheckWaysToRoot();
  for (const Place& name : names_without_type_) AddName(name, types_.Get(name.inode));
  SparseCounter missing(inodes_.count());
  for (const uint64_t number : inodes_.Positions()) {
    const bool is_reserved = volume_.IsReserved(static_cast<uint32_t>(number));
    const bool may_lack_names = is_reserved && number != ext_inodes::kRoot;
    // Needed even with partly_: an inode that was kept must have at least one name left.
    if (!is_reserved && !named_.Test(number)) throw InconsistentLinkCount(Here());
    const int64_t links = links_.Get(number);
    if (links == 1 || std::ranges::binary_search(uncounted_, number)) continue;
    // Above 1 there are more names than links, which leaving files out cannot explain. Below 1
    // names are missing.
    if (links > 1 || (!partly_ && !may_lack_names)) throw InconsistentLinkCount(Here());
    if (may_lack_names) continue;
    // A file with 3 links and one name left stands at 1 - 3 + 1 = -1, so 2 are missing. AddInode
    // counted its type 3 times, and taking 2 off matches the one name.
    missing.Add(number, 1 - links);
    const auto type = static_cast<uint32_t>(types_.Get(number));
    if (type != ext::DirectoryEntry::kDirectory) {
      types_of_inodes_ -= Mix(static_cast<uint32_t>(number), type) * (1 - links);
    }
  }
  // The root is its own parent, but has no name.
  parents_of_names_ += Mix(ext_inodes::kRoot, ext_inodes::kRoot);
  if (volume_.superblock().Has(ext::kFileTypes) &&
      (parents_of_names_ != parents_of_directories_ || types_of_names_ != types_of_inodes_)) {
    throw CorruptDirectory(Here());
  }
  return missing;
}

void DirectoryCheck::CheckWaysToRoot() {
  const auto find = [&](uint32_t number) {
    // The binary search relies on directories_ being in the order of inodes. A parent that is no
    // directory is not found and is refused here.
    const auto found = std::ranges::lower_bound(directories_, number, {}, &Place::inode);
    if (found == directories_.end() || found->inode != number) throw CorruptDirectory(Here());
    return static_cast<size_t>(found - directories_.begin());
  };
  const size_t root = find(ext_inodes::kRoot);
  if (directories_[root].parent != ext_inodes::kRoot) throw CorruptDirectory(Here());
  Bitmap known(directories_.size());  // to lead there
  Bitmap passed(directories_.size());
  known.Set(root);
  std::vector<size_t> way;
  for (size_t start = 0; start < directories_.size(); ++start) {
    way.clear();
    // Earlier ways are known by now, so a passed directory that is not known must lie on the
    // present way. Each directory is walked through once, however deep the tree is.
    for (size_t at = start; !known.Test(at); at = find(directories_[at].parent)) {
      if (passed.Test(at)) throw CorruptDirectory(Here());  // it leads in a circle
      passed.Set(at);
      way.push_back(at);
    }
    for (const size_t at : way) known.Set(at);
  }
}

}  // namespace resizer
