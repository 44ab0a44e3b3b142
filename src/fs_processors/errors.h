// The conditions that processors and the image engine throw, each with a type of its own so that a
// caller can catch just that one. All are Common::Error.
//
//   throw resizer::CorruptFAT(Here());
//   throw resizer::ReadError(Here(), status);  // with its cause
//
// A misuse of an interface is no condition but an internal error: ThrowInternalError.
#pragma once

#include <cstdint>
#include <string_view>
#include <utility>

#include "fs_formats/file_system_kind.h"
#include "kernel/errors/borders.h"
#include "kernel/errors/internal_error.h"

namespace resizer {

template <CodedMessage Message>
class TypedError : public Common::Error {
 public:
  explicit TypedError(ErrorSiteId site) : Common::Error(site, Message) {}
  TypedError(ErrorSiteId site, Common::Error cause) : TypedError(site) {
    SetSuberror(std::move(cause));
  }
};

using NotEnoughMemory = TypedError<resizer_errors::kNoMemory>;
using ReadError = TypedError<resizer_errors::kReadFailed>;
using WriteError = TypedError<resizer_errors::kWriteFailed>;
using InvalidFileSystem = TypedError<resizer_errors::kInvalidFormat>;
using InvalidPartitionSize = TypedError<resizer_errors::kInvalidPartitionSize>;
using FormatImpossible = TypedError<resizer_errors::kFormatImpossible>;
using ResizeImpossible = TypedError<resizer_errors::kResizeImpossible>;
using UnableToSetVolumeLabel = TypedError<resizer_errors::kVolumeLabelFailed>;
using UnsupportedFSVersion = TypedError<resizer_errors::kUnsupportedFileSystemVersion>;
using CorruptFAT = TypedError<resizer_errors::kCorruptFat>;
using CorruptDirectory = TypedError<resizer_errors::kCorruptDirectory>;
using InvalidFileSize = TypedError<resizer_errors::kInvalidFileSize>;
using UnsupportedFS = TypedError<resizer_errors::kUnsupportedFileSystem>;
using CorruptGroupDescriptor = TypedError<resizer_errors::kCorruptGroupDescriptor>;
using CorruptInode = TypedError<resizer_errors::kCorruptInode>;
using InconsistentLinkCount = TypedError<resizer_errors::kInconsistentLinkCount>;
using InvalidBlockList = TypedError<resizer_errors::kInvalidBlockList>;
using DiskFull = TypedError<resizer_errors::kDiskFull>;
using CorruptBlockBitmap = TypedError<resizer_errors::kCorruptBlockBitmap>;
using CorruptInodeBitmap = TypedError<resizer_errors::kCorruptInodeBitmap>;
using CorruptMFTBitmap = TypedError<resizer_errors::kCorruptMftBitmap>;
using CorruptFileRecord = TypedError<resizer_errors::kCorruptFileRecord>;
using InvalidFileReference = TypedError<resizer_errors::kInvalidFileReference>;
using CorruptAttributeList = TypedError<resizer_errors::kCorruptAttributeList>;
using CorruptRunList = TypedError<resizer_errors::kCorruptRunList>;
using CorruptNode = TypedError<resizer_errors::kCorruptNode>;
using UnfinishedTransactions = TypedError<resizer_errors::kUnfinishedTransactions>;
using UnsupportedImageVersion = TypedError<resizer_errors::kNewerArchive>;
using CorruptImage = TypedError<resizer_errors::kCorruptArchive>;
using SnapshotError = TypedError<resizer_errors::kSnapshotFailed>;
using Canceled = TypedError<resizer_errors::kCanceled>;
using BadBlocks = TypedError<resizer_errors::kBadBlocks>;
using CorruptIndex = TypedError<resizer_errors::kCorruptIndex>;
using LimitOf32Bit = TypedError<resizer_errors::kFileSystemTooLarge>;
using EncryptionError = TypedError<resizer_errors::kEncryptionFailed>;
using DedupInvalid = TypedError<resizer_errors::kDeduplicatedArchive>;
using DiskQuotaOverflow = TypedError<resizer_errors::kQuotaOverflow>;
using NothingToBackup = TypedError<resizer_errors::kNothingSelected>;
using SectorNotStored = TypedError<resizer_errors::kSectorNotInBackup>;
using SectorSizeMismatch = TypedError<resizer_errors::kSectorSizeMismatch>;

// The partition holds the processor's kind of file system, but its superblock cannot be used. Ends
// a detection instead of letting it try the next kind.
class ErrorInSuperblock : public Common::Error {
 public:
  ErrorInSuperblock(ErrorSiteId site, CodedMessage finding) : Common::Error(site, finding) {}

  FileSystemKind kind = FileSystemKind::kNone;  // set by whoever opened the processor
};

// A FAT target cannot take the source as it is; a resize can.
class ResizeRequired : public ResizeImpossible {
 public:
  using ResizeImpossible::ResizeImpossible;
};

// An NTFS target cannot be reached by moving clusters; copying all files anew can.
class FullCopyingRequired : public ResizeImpossible {
 public:
  using ResizeImpossible::ResizeImpossible;
};

using ::ThrowInternalError;

// The error behind a number that an archive holds; 0 gives the empty error.
Common::Error MakeResizerStatus(uint32_t number);

// Runs `action` and turns exhausted memory into an error of the library. The public operations of
// the processors and of the image engine run inside this or inside CatchErrors.
template <typename Action>
auto ConvertExceptions(Action&& action) -> decltype(action()) {
  return ThrowNoMemoryAs<NotEnoughMemory>(std::forward<Action>(action));
}

// The same, with the error as the result. Worker threads run inside it.
template <typename Action>
Common::Error CatchErrors(Action&& action) noexcept {
  return AnswerErrors(std::forward<Action>(action), resizer_errors::kNoMemory);
}

}  // namespace resizer
