#include "fs_processors/ext/directory_check.h"

#include <algorithm>

#include "fs_formats/ext/directory_entry.h"
#include "fs_processors/errors.h"
#include "fs_processors/ext/inode_rules.h"

namespace resizer {

namespace inode = ext::inode;

namespace {

// A number that looks random, and is the same for the same two.
uint64_t Mix(uint32_t first, uint32_t second) {
  uint64_t value = (uint64_t{first} << 32 | second) + 0x9e3779b97f4a7c15;
  value = (value ^ value >> 30) * 0xbf58476d1ce4e5b9;
  value = (value ^ value >> 27) * 0x94d049bb133111eb;
  return value ^ value >> 31;
}

bool IsSoundName(std::string_view name) {
  return !name.empty() && name.find('/') == name.npos && name.find('\0') == name.npos;
}

}  // namespace

void DirectoryCheck::AddInode(uint32_t number, const uint8_t* record) {
  const uint32_t links = inode::kLinkCount.Get(record);
  const bool is_directory = TypeOf(record) == inode::kDirectory;
  // Its own "." and the name in its parent stand behind two links of a directory.
  links_.Add(number, (is_directory ? 2 : 1) - int64_t{links});
  if (volume_.IsReserved(number)) return;
  if (is_directory && HasUncountedLinks(volume_, record)) uncounted_.push_back(number);
  types_of_inodes_ +=
      Mix(number, ext::DirectoryEntry::TypeFor(TypeOf(record))) * (is_directory ? 1 : links);
}

void DirectoryCheck::AddBlock(uint32_t directory, uint64_t logical,
                              std::span<const uint8_t> block) {
  uint32_t index = 0;
  for (size_t position = 0; position < block.size(); ++index) {
    const auto entry = ext::DirectoryEntry::Read(block, position);
    if (!entry || entry->inode > inodes_.count() ||
        (entry->inode != 0 && !IsSoundName(entry->name))) {
      throw CorruptDirectory(Here());
    }
    position += entry->length;
    const uint32_t target = entry->inode - 1;
    if (logical == 0 && index == 0) {
      if (entry->name != "." || target != directory) throw CorruptDirectory(Here());
    } else if (logical == 0 && index == 1) {
      if (entry->name != ".." || entry->inode == 0) throw CorruptDirectory(Here());
      if (!inodes_.Test(target)) throw CorruptDirectory(Here());
      links_.Add(target, 1);
      directories_.push_back({directory, target});
      parents_of_directories_ += Mix(directory, target);
    } else if (entry->inode != 0) {
      if (entry->name == "." || entry->name == "..") throw CorruptDirectory(Here());
      AddEntry(directory, target, entry->type);
    }
  }
  if (logical == 0 && index < 2) throw CorruptDirectory(Here());
}

void DirectoryCheck::AddEntry(uint32_t directory, uint32_t target, uint8_t type) {
  if (!inodes_.Test(target)) {
    if (partly_) return;
    throw CorruptDirectory(Here());
  }
  if (volume_.IsReserved(target)) throw CorruptDirectory(Here());
  links_.Add(target, 1);
  named_.Set(target);
  types_of_names_ += Mix(target, type);
  if (type == ext::DirectoryEntry::kDirectory) parents_of_names_ += Mix(target, directory);
}

SparseCounter DirectoryCheck::Finish() {
  CheckWaysToRoot();
  // The root is its own parent, but has no name.
  parents_of_names_ += Mix(ext_inodes::kRoot, ext_inodes::kRoot);
  if (volume_.superblock().Has(ext::kFileTypes) &&
      (parents_of_names_ != parents_of_directories_ ||
       (!partly_ && types_of_names_ != types_of_inodes_))) {
    throw CorruptDirectory(Here());
  }

  SparseCounter missing(inodes_.count());
  for (BitRun run = inodes_.FindSetRun(0); run.length() > 0; run = inodes_.FindSetRun(run.to)) {
    for (uint64_t number = run.from; number < run.to; ++number) {
      const bool is_reserved = volume_.IsReserved(static_cast<uint32_t>(number));
      const bool may_lack_names = is_reserved && number != ext_inodes::kRoot;
      if (!is_reserved && !named_.Test(number)) throw InconsistentLinkCount(Here());
      const int64_t links = links_.Get(number);
      if (links == 1 || std::ranges::binary_search(uncounted_, number)) continue;
      if (links > 1 || (!partly_ && !may_lack_names)) throw InconsistentLinkCount(Here());
      if (!may_lack_names) missing.Add(number, 1 - links);
    }
  }
  return missing;
}

void DirectoryCheck::CheckWaysToRoot() {
  const auto find = [&](uint32_t number) {
    const auto found = std::ranges::lower_bound(directories_, number, {}, &Directory::inode);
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
    for (size_t at = start; !known.Test(at); at = find(directories_[at].parent)) {
      if (passed.Test(at)) throw CorruptDirectory(Here());  // it leads in a circle
      passed.Set(at);
      way.push_back(at);
    }
    for (const size_t at : way) known.Set(at);
  }
}

}  // namespace resizer
