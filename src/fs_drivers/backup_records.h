// A file-system object as a sequence of typed records, to be carried out of one driver and into
// another.
#pragma once

#include <cstdint>
#include <span>

#include "fs_drivers/file_system_driver.h"

// Stored with each record.
enum class BackupRecord : uint8_t {
  kNone = 0,            // there are no more records
  kAttributes = 1,      // u32, Windows attributes; 0x10 marks a directory
  kWindowsStreams = 2,  // the data as a Windows backup stream
  kEncryptedFile = 3,   // raw data of an encrypted NTFS file
  kRawData = 4,         // the contents
  kTimes = 5,           // two i64: modification and creation, in milliseconds since 1970
  kPosixAttributes = 6,
  kNamedData = 7,   // extended attributes; Finder information and resource fork
  kInodeFlags = 8,  // u32 of an ext inode
};

// Produces the records of one object, piece by piece.
class FileSystemDriver::BackupObject {
 public:
  virtual ~BackupObject() = default;

  // What the next Fetch() will bring, and how large a buffer it needs.
  BackupRecord record() const { return record_; }
  uint64_t piece_size() const { return piece_size_; }

  // Fills in the next piece of the record and answers its length. 0 means: ask again with a buffer
  // of the size, or for the record, that is now told.
  virtual uint64_t Fetch(std::span<uint8_t> buffer) = 0;

 protected:
  BackupRecord record_ = BackupRecord::kNone;
  uint64_t piece_size_ = 0;
};

// Takes the records of one object.
class FileSystemDriver::RestoreObject {
 public:
  virtual ~RestoreObject() = default;

  // The next piece of a record, all of it; pieces of one record follow each other. An empty record
  // comes as one empty piece.
  virtual void Write(BackupRecord record, std::span<const uint8_t> piece) = 0;
};
