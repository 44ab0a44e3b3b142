#include "fs_processors/errors.h"

#include <algorithm>
#include <iterator>

namespace resizer {

namespace {

// An archive holds the number within the module, the low 16 bits of a code.
constexpr CodedMessage kStoredErrors[] = {
    resizer_errors::kNoMemory,
    resizer_errors::kReadFailed,
    resizer_errors::kWriteFailed,
    resizer_errors::kInvalidFormat,
    resizer_errors::kInvalidPartitionSize,
    resizer_errors::kFormatImpossible,
    resizer_errors::kResizeImpossible,
    resizer_errors::kVolumeLabelFailed,
    resizer_errors::kUnsupportedFileSystemVersion,
    resizer_errors::kCorruptFat,
    resizer_errors::kCorruptDirectory,
    resizer_errors::kInvalidFileSize,
    resizer_errors::kUnsupportedFileSystem,
    resizer_errors::kCorruptGroupDescriptor,
    resizer_errors::kCorruptInode,
    resizer_errors::kInconsistentLinkCount,
    resizer_errors::kInvalidBlockList,
    resizer_errors::kDiskFull,
    resizer_errors::kCorruptBlockBitmap,
    resizer_errors::kCorruptInodeBitmap,
    resizer_errors::kCorruptMftBitmap,
    resizer_errors::kCorruptFileRecord,
    resizer_errors::kInvalidFileReference,
    resizer_errors::kCorruptAttributeList,
    resizer_errors::kCorruptRunList,
    resizer_errors::kCorruptNode,
    resizer_errors::kUnfinishedTransactions,
    resizer_errors::kNewerArchive,
    resizer_errors::kCorruptArchive,
    resizer_errors::kSnapshotFailed,
    resizer_errors::kCanceled,
    resizer_errors::kBadBlocks,
    resizer_errors::kCorruptIndex,
    resizer_errors::kFileSystemTooLarge,
    resizer_errors::kEncryptionFailed,
    resizer_errors::kDeduplicatedArchive,
    resizer_errors::kQuotaOverflow,
    resizer_errors::kNothingSelected,
    resizer_errors::kSectorNotInBackup,
    resizer_errors::kSectorSizeMismatch,
};

}  // namespace

Common::Error MakeResizerStatus(uint32_t number) {
  if (number == 0) return {};
  const auto* message = std::ranges::find(
      kStoredErrors, number, [](const CodedMessage& each) { return each.code & 0xffff; });
  if (message != std::end(kStoredErrors)) return Common::Error(Here(), *message);
  return Common::Error(Here(), kInternalError, "Internal error: unknown error");
}

}  // namespace resizer
