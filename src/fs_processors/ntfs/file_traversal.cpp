#include "fs_processors/ntfs/file_traversal.h"

#include <algorithm>

#include "fs_formats/ntfs/attribute_values.h"
#include "fs_processors/errors.h"
#include "fs_processors/ntfs/file_info.h"
#include "fs_processors/system_files.h"

namespace resizer {

namespace file_name = ntfs::file_name;
namespace system_record = ntfs::system_record;

// The names in a folder, sorted by their files. A file may have several there.
class FileTraversal::Entries : public IndexVisitor {
 public:
  struct Entry {
    uint64_t reference;
    std::vector<uint8_t> name;

    uint64_t number() const { return ntfs::RecordNumber(reference); }
  };

  Entries(const NtfsVolume& volume, const FileRecordBuffer& folder)
      : volume_(volume), folder_(folder) {}

  void Visit(ntfs::IndexEntry entry) override {
    if (entry.is_last()) return;
    CheckFolderEntry(volume_, folder_, entry);
    entries_.push_back({entry.reference(), {entry.key().begin(), entry.key().end()}});
  }

  void Sort() {
    std::ranges::stable_sort(entries_, {}, &Entry::number);
    for (size_t i = 1; i < entries_.size(); ++i) {
      if (entries_[i].number() == entries_[i - 1].number() &&
          entries_[i].reference != entries_[i - 1].reference) {
        throw InvalidFileReference(Here());
      }
    }
  }

  size_t size() const { return entries_.size(); }
  const Entry& operator[](size_t i) const { return entries_[i]; }

  // The short name of an entry's file; null when there is none here.
  const uint8_t* FindDosName(size_t i) const {
    const auto same = std::ranges::equal_range(entries_, entries_[i].number(), {}, &Entry::number);
    for (const Entry& each : same) {
      if (file_name::kNamespace.Get(each.name.data()) == file_name::kDos) return each.name.data();
    }
    return nullptr;
  }

 private:
  const NtfsVolume& volume_;
  const FileRecordBuffer& folder_;
  std::vector<Entry> entries_;
};

FileTraversal::FileTraversal(NtfsVolume& volume, FileFilter& filter, const Options& options)
    : volume_(volume),
      filter_(filter),
      options_(options),
      kept_(volume.record_count()),
      seen_folders_(volume.record_count()),
      asked_(volume) {
  kept_.SetRange(0, system_record::kFirstUserFile, true);
}

Bitmap FileTraversal::Run() {
  FileRecordBuffer root(volume_);
  root.Load(system_record::kRoot);
  to_read_.push_back(std::make_shared<Folder>(Folder{root.reference(), {}, Verdict::kKeep, {}}));
  seen_folders_.Set(system_record::kRoot);
  while (!to_read_.empty()) {
    const std::shared_ptr<Folder> folder = std::move(to_read_.back());
    to_read_.pop_back();
    ReadFolder(folder);
  }
  return std::move(kept_);
}

void FileTraversal::ReadFolder(const std::shared_ptr<Folder>& folder) {
  FileRecordBuffer record(volume_);
  record.Load(ntfs::RecordNumber(folder->reference));
  record.CheckReference(folder->reference);
  if (!record.record().is_directory()) throw CorruptIndex(Here());
  FileAttributes file(volume_, record);
  Entries entries(volume_, record);
  TraverseIndex(file, ntfs::kFolderIndex, entries);
  entries.Sort();

  const size_t first = to_read_.size();
  for (size_t i = 0; i < entries.size(); ++i) TakeEntry(folder, entries, i);
  std::reverse(to_read_.begin() + first, to_read_.end());
}

void FileTraversal::TakeEntry(const std::shared_ptr<Folder>& folder, const Entries& entries,
                              size_t i) {
  const Entries::Entry& entry = entries[i];
  const std::u16string path = folder->path + u'/' + ntfs::NameOf(entry.name.data());
  const Verdict verdict = Judge(*folder, entries, i, path);
  if (verdict < Verdict::kKeepOnlyEntry || verdict > Verdict::kKeepIfNotEmpty) {
    throw Canceled(Here());
  }
  const bool is_kept = verdict == Verdict::kKeepOnlyEntry || verdict == Verdict::kKeep ||
                       verdict == Verdict::kKeepWhole;
  if (is_kept) Keep(entry.number(), folder.get());
  const bool is_folder = file_name::kAttributes.Get(entry.name.data()) & file_name::kDirectory;
  if (!is_folder || verdict == Verdict::kKeepOnlyEntry || verdict == Verdict::kLeaveOut) return;
  if (seen_folders_.Test(entry.number())) throw CorruptIndex(Here());
  seen_folders_.Set(entry.number());
  to_read_.push_back(std::make_shared<Folder>(Folder{entry.reference, path, verdict, folder}));
}

FileTraversal::Verdict FileTraversal::Judge(const Folder& folder, const Entries& entries, size_t i,
                                            const std::u16string& path) {
  const Entries::Entry& entry = entries[i];
  const std::u16string_view name = std::u16string_view(path).substr(folder.path.size() + 1);
  if (name == u".") return Verdict::kLeaveOut;  // the root itself
  if (entry.number() < system_record::kFirstUserFile) return Verdict::kKeepWhole;
  if (!IsKept(options_.kept_files, entry.number())) {
    return Verdict::kLeaveOut;
  }
  // The file's other name is asked about.
  if (file_name::kNamespace.Get(entry.name.data()) == file_name::kDos) return Verdict::kLeaveOut;
  if (options_.exclude_page_files && IsExcludedSystemFile(name, !folder.parent)) {
    return Verdict::kLeaveOut;
  }
  if (folder.verdict == Verdict::kKeepWhole) return Verdict::kKeepWhole;
  const NtfsFileInfo::Entry asked{entry.reference, entry.name.data(), entries.FindDosName(i)};
  NtfsFileInfo info(volume_, asked_, asked, path, options_.entry_number);
  return filter_.Filter(info);
}

// With a file, the folders on the way to it are kept that were to be kept only for something in
// them.
void FileTraversal::Keep(uint64_t number, Folder* folder) {
  kept_.Set(number);
  for (; folder && folder->verdict == Verdict::kKeepIfNotEmpty; folder = folder->parent.get()) {
    kept_.Set(ntfs::RecordNumber(folder->reference));
    folder->verdict = Verdict::kKeep;
  }
}

}  // namespace resizer
