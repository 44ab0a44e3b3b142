// Shows the files of a volume to a caller's filter, folder by folder from the root, and notes which
// ones it keeps.
#pragma once

#include <memory>
#include <string>
#include <vector>

#include "fs_processors/file_filter.h"
#include "fs_processors/ntfs/index_reader.h"

namespace resizer {

class FileTraversal {
 public:
  struct Options {
    uint32_t entry_number = 0;  // what every entry answers as its number
    const Bitmap& kept_files;   // an earlier selection: what it leaves out is not shown
    bool exclude_page_files = false;
  };

  FileTraversal(NtfsVolume& volume, FileFilter& filter, const Options& options);

  // One bit for each file record. The system's own files are always kept and not shown.
  Bitmap Run();

 private:
  using Verdict = FileFilter::Verdict;

  struct Folder {
    uint64_t reference = 0;
    std::u16string path;  // without a separator at its end
    Verdict verdict = Verdict::kKeep;
    std::shared_ptr<Folder> parent;
  };
  class Entries;

  void ReadFolder(const std::shared_ptr<Folder>& folder);
  void TakeEntry(const std::shared_ptr<Folder>& folder, const Entries& entries, size_t entry);
  Verdict Judge(const Folder& folder, const Entries& entries, size_t entry,
                const std::u16string& path);
  void Keep(uint64_t number, Folder* folder);

  NtfsVolume& volume_;
  FileFilter& filter_;
  const Options options_;
  Bitmap kept_;
  Bitmap seen_folders_;
  std::vector<std::shared_ptr<Folder>> to_read_;  // the next one last
  FileRecordBuffer asked_;  // of the file that the filter wants to know more about
};

}  // namespace resizer
