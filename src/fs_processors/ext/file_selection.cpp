#include "fs_processors/ext/file_selection.h"

#include <algorithm>
#include <map>

#include "fs_formats/ext/directory_entry.h"
#include "fs_processors/errors.h"
#include "fs_processors/ext/block_walk.h"
#include "fs_processors/ext/file_info.h"
#include "fs_processors/ext/inode_rules.h"
#include "kernel/text/utf.h"

namespace resizer {

namespace {

using Verdict = FileFilter::Verdict;

class Selection {
 public:
  Selection(ExtVolume& volume, FileFilter& filter, uint64_t entry_number, const Bitmap& kept_files)
      : volume_(volume),
        filter_(filter),
        entry_number_(entry_number),
        kept_files_(kept_files),
        chosen_(volume.geometry().InodeCount()),
        opened_(chosen_.count()) {}

  Bitmap Run() {
    chosen_.SetRange(0, volume_.geometry().reserved_inodes, true);
    const uint32_t journal = volume_.JournalInode();
    if (journal != ext_inodes::kNone) chosen_.Set(journal);
    Open(ext_inodes::kRoot, {u"", Verdict::kKeep});
    while (!pending_.empty()) {
      const auto next = pending_.extract(pending_.begin());
      Visit(next.key(), next.mapped());
    }
    return std::move(chosen_);
  }

 private:
  struct Directory {
    std::u16string path;
    Verdict verdict;
  };
  struct Child {
    uint32_t inode;
    uint8_t type;
    std::string name;
  };

  void Open(uint32_t inode, Directory directory) {
    if (opened_.Test(inode)) throw CorruptDirectory(Here());  // it has one name only
    opened_.Set(inode);
    pending_.emplace(inode, std::move(directory));
  }

  void Visit(uint32_t inode, const Directory& directory) {
    std::vector<Child> children = ReadDirectory(inode);
    // In the order in which their inodes lie.
    std::ranges::stable_sort(children, {}, &Child::inode);
    for (const Child& child : children) VisitChild(inode, directory, child);
  }

  void VisitChild(uint32_t parent, const Directory& directory, const Child& child) {
    std::u16string path = directory.path + u'/' + Utf8ToWide(child.name);
    ExtFileInfo info(volume_, child.inode, child.type, path, entry_number_);

    Verdict verdict = directory.verdict;
    const bool is_decided = child.inode == volume_.JournalInode() ||
                            (parent == ext_inodes::kRoot && child.name == "lost+found");
    if (is_decided) {
      verdict = Verdict::kKeepOnlyEntry;
    } else if (verdict != Verdict::kKeepWhole) {
      verdict = filter_.Filter(info);
    }
    switch (verdict) {
      case Verdict::kKeepOnlyEntry:
        chosen_.Set(child.inode);
        return;
      case Verdict::kKeep:
      case Verdict::kKeepWhole:
      case Verdict::kKeepIfNotEmpty:
        chosen_.Set(child.inode);
        if (info.kind() == object_kind::folder) Open(child.inode, {std::move(path), verdict});
        return;
      case Verdict::kLeaveOut:
        return;
    }
    throw Canceled(Here());
  }

  std::vector<Child> ReadDirectory(uint32_t inode) {
    const std::vector<uint8_t> record = volume_.CopyInode(inode);
    if (TypeOf(record.data()) != ext::inode::kDirectory) throw CorruptDirectory(Here());

    class Runs : public BlockVisitor {
     public:
      explicit Runs(uint64_t most) : most_(most) {}
      void VisitMapping(uint64_t, std::span<const uint8_t>) override { Count(1); }
      void VisitData(const ext::Extent& run) override {
        Count(run.length);
        runs.push_back(run);
      }
      std::vector<ext::Extent> runs;

     private:
      // A damaged map may lead in a circle.
      void Count(uint64_t blocks) {
        seen_ += blocks;
        if (seen_ > most_) throw InvalidBlockList(Here());
      }
      const uint64_t most_;
      uint64_t seen_ = 0;
    } runs(2 * (ext::inode::kFileSize.Get(record.data(), false) / volume_.block_size()) + 16);
    walker_.Walk(record.data(), runs);

    std::vector<Child> children;
    AlignedBuffer block(volume_.block_size());
    for (const ext::Extent& run : runs.runs) {
      for (uint64_t i = 0; i < run.length; ++i) {
        volume_.ReadBlocks(run.physical + i, 1, block.data());
        ReadEntries(block, children);
      }
    }
    return children;
  }

  void ReadEntries(std::span<const uint8_t> block, std::vector<Child>& children) const {
    for (size_t position = 0; position < block.size();) {
      const auto entry = ext::DirectoryEntry::Read(block, position);
      if (!entry || entry->inode > chosen_.count() || (entry->inode != 0 && entry->name.empty())) {
        throw CorruptDirectory(Here());
      }
      position += entry->length;
      if (entry->inode == 0 || entry->name == "." || entry->name == "..") continue;
      const uint32_t inode = entry->inode - 1;
      if (volume_.IsReserved(inode)) throw CorruptDirectory(Here());
      if (!IsKept(kept_files_, inode)) continue;
      const uint8_t type = volume_.superblock().Has(ext::kFileTypes) ? entry->type : 0;
      children.push_back({inode, type, std::string(entry->name)});
    }
  }

  ExtVolume& volume_;
  FileFilter& filter_;
  const uint64_t entry_number_;
  const Bitmap& kept_files_;
  BlockWalker walker_{volume_};
  Bitmap chosen_;
  Bitmap opened_;
  std::map<uint32_t, Directory> pending_;  // by inode, so that the disk is read from end to end
};

}  // namespace

Bitmap SelectFiles(ExtVolume& volume, FileFilter& filter, uint64_t entry_number,
                   const Bitmap& kept_files) {
  return Selection(volume, filter, entry_number, kept_files).Run();
}

}  // namespace resizer
