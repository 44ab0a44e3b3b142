#include "fs_processors/errors.h"

namespace resizer {

void ThrowInternalError(ErrorSiteId site, std::string_view what) {
  throw Common::Error(site, kInternalError, what);
}

Common::Error MakeResizerStatus(uint32_t number) {
  switch (number) {
    case 0:
      return {};
    case 2:
      return NotEnoughMemory(Here());
    case 3:
      return ReadError(Here());
    case 4:
      return WriteError(Here());
    case 5:
      return InvalidFileSystem(Here());
    case 6:
      return InvalidPartitionSize(Here());
    case 7:
      return FormatImpossible(Here());
    case 8:
      return ResizeImpossible(Here());
    case 9:
      return UnableToSetVolumeLabel(Here());
    case 10:
      return UnsupportedFSVersion(Here());
    case 11:
      return CorruptFAT(Here());
    case 14:
      return CorruptDirectory(Here());
    case 15:
      return InvalidFileSize(Here());
    case 16:
      return UnsupportedFS(Here());
    case 17:
      return CorruptGroupDescriptor(Here());
    case 18:
      return CorruptInode(Here());
    case 19:
      return InconsistentLinkCount(Here());
    case 20:
      return InvalidBlockList(Here());
    case 21:
      return DiskFull(Here());
    case 22:
      return CorruptBlockBitmap(Here());
    case 23:
      return CorruptInodeBitmap(Here());
    case 24:
      return CorruptMFTBitmap(Here());
    case 25:
      return CorruptFileRecord(Here());
    case 26:
      return InvalidFileReference(Here());
    case 27:
      return CorruptAttributeList(Here());
    case 28:
      return CorruptRunList(Here());
    case 29:
      return CorruptNode(Here());
    case 30:
      return UnfinishedTransactions(Here());
    case 31:
      return UnsupportedImageVersion(Here());
    case 32:
      return CorruptImage(Here());
    case 33:
      return SnapshotError(Here());
    case 34:
      return Canceled(Here());
    case 35:
      return BadBlocks(Here());
    case 37:
      return CorruptIndex(Here());
    case 38:
      return LimitOf32Bit(Here());
    case 39:
      return EncryptionError(Here());
    case 41:
      return DedupInvalid(Here());
    case 42:
      return DiskQuotaOverflow(Here());
    case 43:
      return NothingToBackup(Here());
    case 44:
      return SectorNotStored(Here());
    case 45:
      return SectorSizeMismatch(Here());
    default:
      return Common::Error(Here(), kInternalError, "Internal error: unknown error");
  }
}

}  // namespace resizer
