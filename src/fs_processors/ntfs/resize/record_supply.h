// File records that files get and give back when their attributes are put into records anew.
#pragma once

#include <cstdint>
#include <vector>

#include "fs_processors/ntfs/ntfs_volume.h"

namespace resizer {

class RecordSupply {
 public:
  // `used` tells the records in use and is kept up to date.
  RecordSupply(NtfsVolume& source, Bitmap& used) : source_(source), used_(used) {}

  // The new reference of the first free record. FullCopyingRequired: there is none.
  uint64_t Take();
  // The same for the MFT, whose further records must be among the first: the one that the system
  // keeps for it, which always is in use, and then free ones. FullCopyingRequired also when
  // something else lies in the former.
  uint64_t TakeMftExtension();
  uint64_t TakeForMft();

  // Answers what the record holds from now on, without its update sequence.
  std::vector<uint8_t> GiveBack(uint64_t reference);

 private:
  uint64_t TakeFrom(uint64_t first);

  NtfsVolume& source_;
  Bitmap& used_;
  static constexpr uint64_t kFirstForFiles = 24;  // those before it are the system's
  uint64_t next_free_ = kFirstForFiles;           // nothing is free before it
};

}  // namespace resizer
