// How a caller chooses files of a partition: the processor shows it each entry.
#pragma once

#include <cstdint>
#include <string_view>

#include "file_access/folders.h"

// An entry of a partition's file system, with what folders tell of their entries.
class BackupFileInfo : public i_dir::iterator {
 public:
  virtual uint64_t GetEntryNumber() = 0;  // inode, file record or directory entry
  virtual std::u16string_view GetEntryPath() = 0;
};

class FileFilter {
 public:
  enum class Verdict : int32_t {
    kKeepClosed = 0,  // keep the entry; do not look into it
    kKeep = 1,        // keep it and visit what it holds
    kKeepPartly = 2,  // the same
    kSkip = 3,
    kKeepUnlessExcluded = 4,  // as kKeep, but skip an entry that is left out already
    kStop = -1,               // end the traversal as cancelled
  };

  virtual ~FileFilter() = default;
  virtual Verdict Filter(BackupFileInfo& entry) = 0;
};
