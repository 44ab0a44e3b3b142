// What an analysis of an NTFS volume finds, beside the figures that a partition record has.
#pragma once

#include <cstdint>

#include "fs_formats/bitmap.h"
#include "fs_processors/file_filter.h"
#include "fs_processors/ntfs/file_attributes.h"

namespace resizer {

struct NtfsMaps {
  // Clusters whose contents a copy must carry; not those of what it makes anew: the log file, the
  // bitmaps, the list of bad clusters.
  Bitmap used_clusters;
  Bitmap used_records;
};

// The files whose indexes name other files by something else than their names.
struct NtfsSystemFiles {
  static constexpr uint64_t kNone = ~uint64_t{0};

  uint64_t object_ids = kNone;  // record numbers
  uint64_t reparse_points = kNone;

  // Notes the file `number` when `name`, one of its names, says that it is one of them.
  void Note(const uint8_t* name, uint64_t number);
};

// One bit for each file record; the first 16 are always set. CorruptMFTBitmap.
Bitmap LoadUsedRecords(NtfsVolume& volume);

// The value of a name attribute, checked. CorruptFileRecord, InvalidFileReference.
const uint8_t* CheckFileName(const NtfsVolume& volume, const ntfs::Attribute& name);

// Reads many file records at once.
class FileRecordReader {
 public:
  explicit FileRecordReader(NtfsVolume& volume, uint32_t batch_bytes = 256 << 10);

  // Calls `visit` with the number and the bytes of each record from `run.from` to `run.to`. The
  // bytes can be loaded by FileRecordBuffer::LoadFrom.
  template <typename Visitor>
  void ForEach(BitRun run, Visitor visit) {
    for (uint64_t first = run.from; first < run.to;) {
      const uint64_t count = std::min(batch_, run.to - first);
      volume_.ReadRecords(first, count, buffer_.data());
      for (uint64_t i = 0; i < count; ++i) {
        visit(first + i, std::span<uint8_t>(buffer_).subspan(i * volume_.record_bytes(),
                                                             volume_.record_bytes()));
      }
      first += count;
    }
  }
  // The same for each set bit of `records`.
  template <typename Visitor>
  void ForEach(const Bitmap& records, Visitor visit) {
    for (const BitRun run : records.Runs()) ForEach(run, visit);
  }
  // The same, and writes back the records for which `visit` answers true. Those must be sealed.
  template <typename Visitor>
  void Change(const Bitmap& records, Visitor visit) {
    for (uint64_t position = 0;;) {
      BitRun run = records.FindSetRun(position);
      if (run.length() == 0) return;
      run.to = std::min(run.to, run.from + batch_);
      uint64_t first_changed = run.to;
      const auto write_changed = [&](uint64_t end) {
        if (first_changed >= end) return;
        volume_.WriteRecords(first_changed, end - first_changed,
                             buffer_.data() + (first_changed - run.from) * volume_.record_bytes());
      };
      ForEach(run, [&](uint64_t number, std::span<uint8_t> image) {
        if (visit(number, image)) {
          first_changed = std::min(first_changed, number);
        } else {
          write_changed(number);
          first_changed = run.to;
        }
      });
      write_changed(run.to);
      position = run.to;
    }
  }

 private:
  NtfsVolume& volume_;
  uint64_t batch_;
  AlignedBuffer buffer_;
};

}  // namespace resizer
