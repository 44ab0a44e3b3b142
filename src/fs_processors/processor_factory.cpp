/*
 * Turns a file system kind into a processor by way of one table, and finds out what a partition
 * holds by loading one candidate after another. Detection builds on opening, and opening on
 * creation, so a processor is placed before it loads.
 */
#include "fs_processors/processor_factory.h"

#include <algorithm>
#include <iterator>

#include "fs_processors/errors.h"
#include "fs_processors/ext/ext_processor.h"
#include "fs_processors/fat/fat_processor.h"
#include "fs_processors/ntfs/ntfs_processor.h"
#include "fs_processors/raw/raw_processor.h"
#include "fs_processors/reiserfs/reiserfs_processor.h"

namespace resizer {

namespace {

// Gives every processor class a maker of the same signature, so that the table can hold plain
// function pointers.
template <typename Processor>
std::unique_ptr<FSProcessor> Make() {
  return std::make_unique<Processor>();
}

struct Entry {
  FileSystemKind kind;
  std::unique_ptr<FSProcessor> (*make)();
};

// In the order in which a detection tries them.
constexpr Entry kProcessors[] = {
    {FileSystemKind::kNone, Make<NoFSProcessor>},
    {FileSystemKind::kReiserFs, Make<ReiserFSProcessor>},
    {FileSystemKind::kExt4, Make<Ext4fsProcessor>},
    {FileSystemKind::kExt3, Make<Ext3fsProcessor>},
    {FileSystemKind::kExt2, Make<Ext2fsProcessor>},
    {FileSystemKind::kNtfs, Make<NTFSProcessor>},
    {FileSystemKind::kFat16, Make<FAT16Processor>},
    {FileSystemKind::kFat32, Make<FAT32Processor>},
};

// Null when the partition holds something else.
std::unique_ptr<FSProcessor> TryProcessor(const PartitionInfo& info, FileSystemKind kind) {
  // Only InvalidFileSystem means "try the next kind". Any other error, such as a failed read,
  // passes through, so that no later candidate claims a partition that could not be examined.
  try {
    return OpenProcessor(info, kind);
  } catch (const InvalidFileSystem&) {
    return nullptr;
  }
}

bool MayHold(const PartitionInfo& info, FileSystemKind kind) {
  // A mask of 0x6 admits kinds 1 and 2. The record's own kind has been tried by then, and kNone is
  // left out because it is the fallback when nothing fits.
  return kind != FileSystemKind::kNone && kind != info.kind &&
         (info.probe_mask >> static_cast<uint32_t>(kind) & 1) != 0;
}

}  // namespace

bool HasProcessor(FileSystemKind kind) {
  return std::ranges::find(kProcessors, kind, &Entry::kind) != std::end(kProcessors);
}

std::unique_ptr<FSProcessor> CreateProcessor(FileSystemKind kind) {
  const Entry* const entry = std::ranges::find(kProcessors, kind, &Entry::kind);
  if (entry == std::end(kProcessors)) throw InvalidFileSystem(Here());
  return entry->make();
}

std::unique_ptr<FSProcessor> OpenProcessor(const PartitionInfo& info, FileSystemKind kind) {
  if (info.sector_count == 0) throw InvalidPartitionSize(Here());
  std::unique_ptr<FSProcessor> processor = CreateProcessor(kind);
  processor->SetPlacement(info);
  try {
    processor->Load();
  } catch (ErrorInSuperblock& error) {
    // Caught by reference, so the rethrown error carries the kind whose superblock failed, which a
    // caller of DetectProcessor could not tell otherwise.
    error.kind = processor->GetKind();
    throw;
  }
  return processor;
}

std::unique_ptr<FSProcessor> DetectProcessor(const PartitionInfo& info) {
  if (info.kind != FileSystemKind::kNone) {
    if (auto processor = TryProcessor(info, info.kind)) return processor;
  }
  // The table's order decides when several bits are set: the first kind that loads wins, so ext4
  // is tried before ext3 and ext2.
  for (const Entry& entry : kProcessors) {
    if (!MayHold(info, entry.kind)) continue;
    if (auto processor = TryProcessor(info, entry.kind)) return processor;
  }
  if (info.kind != FileSystemKind::kNone) throw InvalidFileSystem(Here());
  return OpenProcessor(info, FileSystemKind::kNone);
}

}  // namespace resizer
