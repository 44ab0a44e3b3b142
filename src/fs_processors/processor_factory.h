// Makes the processor that fits a partition.
#pragma once

#include <memory>

#include "fs_processors/fs_processor.h"

namespace resizer {

bool HasProcessor(FileSystemKind kind);

// InvalidFileSystem when no processor knows `kind`.
std::unique_ptr<FSProcessor> CreateProcessor(FileSystemKind kind);

// A processor of `kind`, placed and loaded.
std::unique_ptr<FSProcessor> OpenProcessor(const PartitionInfo& info, FileSystemKind kind);

// Tries the record's own kind first, then those of its probe mask. A damaged superblock ends the
// search; when nothing fits a record without a kind, it is opened raw.
std::unique_ptr<FSProcessor> DetectProcessor(const PartitionInfo& info);

}  // namespace resizer
