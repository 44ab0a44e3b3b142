// Every message that the library raises, each with the code it travels with.
//
// A raising place names the constant: `Common::Error(Here(), file_errors::kDiskFull)`.
#pragma once

#include <cstdint>

struct CodedMessage {
  uint32_t code;   // module number in the high 16 bits, number within the module in the low ones
  uint16_t index;  // of the text in the MessageTable
};

// clang-format off

// Streams, folders, archive media, encryption and file-system drivers.
namespace file_errors {
inline constexpr CodedMessage kAccessDenied{0x40014, 1188};  // Access to the file is denied.
inline constexpr CodedMessage kAlreadyExists{0x40013, 1189};  // The file (folder) already exists.
inline constexpr CodedMessage kAlternateStreamNotSupported{0x40024, 1190};  // The alternative data stream is not supported.
inline constexpr CodedMessage kBackupFailed{0x40019, 1191};  // Error occurred while backing up.
inline constexpr CodedMessage kCanceled{0x4000f, 1194};  // Canceled.
inline constexpr CodedMessage kFileChanged{0x40026, 1198};  // The file has changed.
inline constexpr CodedMessage kFileCorrupted{0x4000d, 1201};  // The file is corrupted.
inline constexpr CodedMessage kCreateFailed{0x4000a, 1202};  // Error occurred while creating the file.
inline constexpr CodedMessage kDecipherFailed{0x4001b, 1203};  // Error occurred while deciphering.
inline constexpr CodedMessage kDeviceBusy{0x40010, 1204};  // The device is busy.
inline constexpr CodedMessage kDiskFull{0x40004, 1206};  // The disk is full.
inline constexpr CodedMessage kEndOfFile{0x40002, 1211};  // The end of the file has been reached.
inline constexpr CodedMessage kInvalidUsage{0x4001f, 1222};  // Invalid usage.
inline constexpr CodedMessage kLockFailed{0x40017, 1223};  // Failed to lock the file.
inline constexpr CodedMessage kNetworkDisconnected{0x40015, 1225};  // Network disconnected.
inline constexpr CodedMessage kNotFound{0x40011, 1231};  // The specified file does not exist.
inline constexpr CodedMessage kNotLastVolume{0x40012, 1232};  // This is not the last volume of the backup archive.
inline constexpr CodedMessage kDriveNotReady{0x4000b, 1233};  // The drive is not ready.
inline constexpr CodedMessage kOpenFailed{0x40007, 1235};  // Error occurred while opening the file.
inline constexpr CodedMessage kNoMemory{0x40006, 1236};  // Not enough memory to complete the operation.
inline constexpr CodedMessage kReadOnly{0x4000c, 1238};  // The file is read-only.
inline constexpr CodedMessage kReadFailed{0x40001, 1239};  // Error occurred while reading the file.
inline constexpr CodedMessage kDeleteFailed{0x40008, 1244};  // Error occurred while deleting the file.
inline constexpr CodedMessage kRenameFailed{0x40009, 1245};  // Error occurred while renaming the file.
inline constexpr CodedMessage kRecoverFailed{0x4001a, 1246};  // Error occurred while recovering.
inline constexpr CodedMessage kSecurityFailed{0x40023, 1247};  // Security error occurred while opening the file for writing.
inline constexpr CodedMessage kSeekFailed{0x40005, 1248};  // Error occurred while searching in the file.
inline constexpr CodedMessage kNotSupported{0x4000e, 1258};  // The operation is not supported.
inline constexpr CodedMessage kUnsupportedFileType{0x40021, 1259};  // Unsupported file type.
inline constexpr CodedMessage kJournalDataMissing{0x4002b, 1261};  // USN journal does not have requested data.
inline constexpr CodedMessage kJournalEntryNotFound{0x4002a, 1262};  // Requested USN entry is not found.
inline constexpr CodedMessage kWriteFailed{0x40003, 1264};  // Error occurred while writing the file.
}  // namespace file_errors

// File-system processors and the image engine.
namespace resizer_errors {
inline constexpr CodedMessage kNoMemory{0x70002, 1365};  // Not enough memory
inline constexpr CodedMessage kReadFailed{0x70003, 1367};  // Read error
inline constexpr CodedMessage kWriteFailed{0x70004, 1377};  // Write error
inline constexpr CodedMessage kInvalidFormat{0x70005, 1362};  // Invalid format
inline constexpr CodedMessage kInvalidPartitionSize{0x70006, 1363};  // Invalid partition size
inline constexpr CodedMessage kFormatImpossible{0x70007, 1357};  // Format impossible
inline constexpr CodedMessage kResizeImpossible{0x70008, 1368};  // Resize impossible
inline constexpr CodedMessage kVolumeLabelFailed{0x70009, 1372};  // Unable to set volume label
inline constexpr CodedMessage kUnsupportedFileSystemVersion{0x7000a, 1375};  // Unsupported file system version
inline constexpr CodedMessage kCorruptFat{0x7000b, 1341};  // FAT corrupted
inline constexpr CodedMessage kCorruptDirectory{0x7000e, 1340};  // Directory corrupted
inline constexpr CodedMessage kInvalidFileSize{0x7000f, 1361};  // Invalid file size
inline constexpr CodedMessage kUnsupportedFileSystem{0x70010, 1374};  // Unsupported file system
inline constexpr CodedMessage kCorruptGroupDescriptor{0x70011, 1343};  // The group descriptor is corrupted.
inline constexpr CodedMessage kCorruptInode{0x70012, 1346};  // I-node corrupted
inline constexpr CodedMessage kInconsistentLinkCount{0x70013, 1358};  // Inconsistent link count
inline constexpr CodedMessage kInvalidBlockList{0x70014, 1359};  // Invalid block list
inline constexpr CodedMessage kDiskFull{0x70015, 1352};  // Disk is full
inline constexpr CodedMessage kCorruptBlockBitmap{0x70016, 1339};  // Block bitmap corrupted
inline constexpr CodedMessage kCorruptInodeBitmap{0x70017, 1347};  // I-node bitmap corrupted
inline constexpr CodedMessage kCorruptMftBitmap{0x70018, 1348};  // MFT bitmap corrupted
inline constexpr CodedMessage kCorruptFileRecord{0x70019, 1342};  // File record corrupted
inline constexpr CodedMessage kInvalidFileReference{0x7001a, 1360};  // Invalid file reference
inline constexpr CodedMessage kCorruptAttributeList{0x7001b, 1338};  // Attribute list corrupted
inline constexpr CodedMessage kCorruptRunList{0x7001c, 1350};  // Run list corrupted
inline constexpr CodedMessage kCorruptNode{0x7001d, 1349};  // Node corrupted
inline constexpr CodedMessage kUnfinishedTransactions{0x7001e, 1373};  // Journal contains unfinished transactions
inline constexpr CodedMessage kNewerArchive{0x7001f, 1376};  // The backup archive was created by newer version of Vantrel Qorvane
inline constexpr CodedMessage kCorruptArchive{0x70020, 1344};  // The archive is corrupted
inline constexpr CodedMessage kSnapshotFailed{0x70021, 1371};  // Unable to create volume snapshot
inline constexpr CodedMessage kCanceled{0x70022, 1337};  // Operation canceled by user
inline constexpr CodedMessage kBadBlocks{0x70023, 1336};  // Partition with bad blocks cannot be resized
inline constexpr CodedMessage kCorruptIndex{0x70025, 1345};  // Index corrupted
inline constexpr CodedMessage kFileSystemTooLarge{0x70026, 1364};  // File System is too large for 32-bit version.
inline constexpr CodedMessage kEncryptionFailed{0x70027, 1354};  // Encryption has failed.
inline constexpr CodedMessage kDeduplicatedArchive{0x70029, 1351};  // Deduplicated archives are not supported.
inline constexpr CodedMessage kQuotaOverflow{0x7002a, 1353};  // There is a quota capacity overflow.
inline constexpr CodedMessage kNothingSelected{0x7002b, 1366};  // Nothing is selected for backup.
inline constexpr CodedMessage kSectorNotInBackup{0x7002c, 1369};  // The backup does not contain the sector.
inline constexpr CodedMessage kSectorSizeMismatch{0x7002d, 1370};  // Sector size mismatch.
}  // namespace resizer_errors

// Operations that the image engine's snapshot emulation does not support.
namespace snapshot_errors {
inline constexpr CodedMessage kSnapshotHandle{0x102002, 1025};  // Snapshot handle setting is not supported.
inline constexpr CodedMessage kExtOptimization{0x10200a, 1013};  // Snapshot optimization for Ext2/Ext3 is not supported.
inline constexpr CodedMessage kVssParameters{0x10200b, 1027};  // Setting VSS snapshot parameters is not supported.
inline constexpr CodedMessage kChangedBlockTracking{0x10200c, 1012};  // Changed Block Tracking (CBT) is not supported.
inline constexpr CodedMessage kInternalPath{0x10200e, 1020};  // Getting a snapshot internal path is not supported.
inline constexpr CodedMessage kVolumeList{0x102010, 1021};  // Getting the list of volumes is not supported.
}  // namespace snapshot_errors

// clang-format on

// A fault of the library itself; it travels with a narrow text that says which.
inline constexpr uint32_t kInternalError = 0x70001;
