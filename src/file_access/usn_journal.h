// The change journal of an NTFS volume: which files changed, in order.
//
//   UsnJournal journal(platform::OpenVolume(path));
//   UsnJournalReader reader = journal.CreateReader(0);
//   while (const auto record = reader.next()) ...
//
// Everything here throws its Common::Error. A folder hands the objects out on request
// (ChangeJournalRequest, FileRecordRequest).
#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "file_access/file_object.h"
#include "platform/volume_control.h"

struct UsnRecord {
  uint64_t file = 0;  // file reference numbers
  uint64_t parent = 0;
  int64_t usn = 0;      // the record's place in the journal
  int64_t time = 0;     // 100-nanosecond steps since 1601
  uint32_t reason = 0;  // what happened, as USN_REASON flags
  uint32_t source = 0;
  uint32_t security_id = 0;
  uint32_t attributes = 0;
  std::u16string name;
};

class UsnJournalReader {
 public:
  // Starts at this place of the journal with this id.
  UsnJournalReader(platform::VolumeControl volume, uint64_t journal_id, int64_t start);

  // Nothing when the journal holds no further record; a later call finds new ones. Fails when the
  // journal has lost the record that comes next.
  std::optional<UsnRecord> next();

 private:
  void Fetch();

  platform::VolumeControl volume_;
  const uint64_t journal_id_;
  int64_t start_;
  std::vector<uint8_t> batch_;
  size_t position_ = 0;  // in the batch
};

class UsnJournal {
 public:
  struct Data {
    uint64_t id = 0;
    int64_t first = 0;
    int64_t next = 0;
    int64_t lowest_valid = 0;
    int64_t max = 0;
    uint64_t maximum_size = 0;
    uint64_t allocation_delta = 0;
  };

  explicit UsnJournal(platform::VolumeControl volume);

  const Data& data() const { return data_; }  // as it was when the journal was opened

  // 0 starts with the oldest record. Fails when the journal does not reach back to `start`.
  UsnJournalReader CreateReader(int64_t start) const;

 private:
  platform::VolumeControl volume_;
  Data data_;
};

// Finds files by their reference numbers.
class FileRecordInfoReader {
 public:
  struct Info {
    uint64_t parent;
    std::u16string name;
  };

  explicit FileRecordInfoReader(platform::VolumeControl volume);

  Info Lookup(uint64_t file) const;

 private:
  platform::VolumeControl volume_;
};
