#include "fs_processors/ntfs/page_files.h"

#include <algorithm>

#include "fs_formats/ntfs/attribute_values.h"
#include "fs_formats/ntfs/file_name.h"
#include "fs_processors/ntfs/index_reader.h"
#include "fs_processors/system_files.h"

namespace resizer {

namespace {

class PageFileFinder : public IndexVisitor {
 public:
  PageFileFinder(const NtfsVolume& volume, const FileRecordBuffer& root)
      : volume_(volume), root_(root) {}

  void Visit(ntfs::IndexEntry entry) override {
    if (entry.is_last()) return;
    CheckFolderEntry(volume_, root_, entry);
    if (IsExcludedSystemFile(ntfs::NameOf(entry.key().data()), true)) {
      references.push_back(entry.reference());
    }
  }

  std::vector<uint64_t> references;

 private:
  const NtfsVolume& volume_;
  const FileRecordBuffer& root_;
};

}  // namespace

std::vector<uint64_t> FindPageFiles(NtfsVolume& volume) {
  FileRecordBuffer root(volume);
  root.Load(ntfs::system_record::kRoot);
  FileAttributes file(volume, root);
  PageFileFinder finder(volume, root);
  TraverseIndex(file, ntfs::kFolderIndex, finder);
  std::ranges::sort(finder.references, {}, ntfs::RecordNumber);
  return std::move(finder.references);
}

}  // namespace resizer
