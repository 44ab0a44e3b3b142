// How NTFS names a file: the number of its record, and how often that record was given to a new
// file.
#pragma once

#include <cstdint>

namespace ntfs {

constexpr uint64_t RecordNumber(uint64_t reference) { return reference & 0xffffffffffff; }
constexpr uint16_t SequenceNumber(uint64_t reference) { return reference >> 48; }
constexpr uint64_t MakeReference(uint64_t record, uint16_t sequence) {
  return RecordNumber(record) | uint64_t{sequence} << 48;
}

// The sequence number of a record's next file. 0 is never used.
constexpr uint16_t NextSequence(uint16_t sequence) { return sequence == 0xffff ? 1 : sequence + 1; }

// Records that are at the same number on every volume.
namespace system_record {

inline constexpr uint64_t kMft = 0;
inline constexpr uint64_t kMirror = 1;
inline constexpr uint64_t kLogFile = 2;
inline constexpr uint64_t kVolume = 3;
inline constexpr uint64_t kAttributeDefinitions = 4;
inline constexpr uint64_t kRoot = 5;
inline constexpr uint64_t kBitmap = 6;
inline constexpr uint64_t kBoot = 7;
inline constexpr uint64_t kBadClusters = 8;
inline constexpr uint64_t kSecure = 9;  // of old volumes: $Quota
inline constexpr uint64_t kUpcase = 10;
inline constexpr uint64_t kExtend = 11;
inline constexpr uint64_t kMftExtension = 15;  // the first of those that the MFT may need itself

inline constexpr uint64_t kFirstUserFile = 16;  // below, all records are in use

}  // namespace system_record

}  // namespace ntfs
