// How a caller chooses files of a partition: the processor shows it each entry.
#pragma once

#include <cstdint>
#include <string_view>

#include "file_access/folders.h"
#include "fs_formats/bitmap.h"

// An entry of a partition's file system, with what folders tell of their entries. The texts and
// values that no file system here has keep the defaults of i_dir::iterator.
class BackupFileInfo : public i_dir::iterator {
 public:
  // The number that the caller of the traversal gave for all entries, not the file's own.
  virtual uint64_t GetEntryNumber() = 0;
  virtual std::u16string_view GetEntryPath() = 0;  // as "/folder/file"

  // A traversal moves on by itself, and entries are named by their paths.
  void next() override {}
  file_identifier* identifier() override { return nullptr; }
};

class FileFilter {
 public:
  enum class Verdict : int32_t {
    kKeepOnlyEntry = 0,   // keep it, but nothing of what it holds
    kKeep = 1,            // keep it, and ask for each entry that it holds
    kKeepWhole = 2,       // keep it with everything below, without asking
    kLeaveOut = 3,        // with everything below
    kKeepIfNotEmpty = 4,  // leave it out unless something below it is kept (ext: as kKeep)
  };

  virtual ~FileFilter() = default;
  // Any other number ends the traversal as cancelled.
  virtual Verdict Filter(BackupFileInfo& entry) = 0;
};

// Which files are kept is told by a bitmap with a bit for each file record (FAT: cluster). What
// lies behind its end is not kept. One without any bits keeps all files.
inline const Bitmap kAllFiles;

inline bool KeepsAll(const Bitmap& kept_files) { return kept_files.count() == 0; }
inline bool IsKept(const Bitmap& kept_files, uint64_t record) {
  return KeepsAll(kept_files) || kept_files.Contains(record);
}
