// An archive of volume files that is read at any position and grows at its end.
//
// What the archive held when it was opened is final, and so is what a flush wrote: no write
// changes it, and the next write begins a new volume. What was written since then can be changed
// until the next flush. Without that flush, the volumes that this object made go with it.
#pragma once

#include "archive_media/multi_file/archive_reader.h"

namespace backupmedia {

class NewFile;

class MultiFileArchiveRandomAccess : public rio_file, public MultiFileArchiveReader {
 public:
  // `state` must have no reserved data left: TakeUpReservedData sees to that.
  MultiFileArchiveRandomAccess(ArchiveState state, std::unique_ptr<rio_dir> root,
                               std::unique_ptr<ArchiveCallback> callback,
                               uint64_t volume_size_limit);
  ~MultiFileArchiveRandomAccess() override;

  // Makes the volumes that were added since the archive's previous end changeable again. Throws.
  void ReopenLastAppend();

  void write(const void* buffer, uint64_t count, uint64_t& done) override;
  void flush() override;
  void set_size(uint64_t size) override;

  // Also answers PreserveRequest, ReservedDataRequest, CommitRequest, DeleteVolumesRequest,
  // DeleteReservedDataRequest and VolumeAlignmentRequest.
  void control(control_request& request) override;

 private:
  // Writing: random_access_archive.cpp
  void CheckWritePosition() const;
  uint64_t WritePart(const uint8_t* bytes, uint64_t count);
  void CheckFreeSpace(uint64_t count);
  VolumeFile& OpenForWriting(uint32_t index);

  // New volumes: growing_archive.cpp
  void StartNewVolume();
  void WriteAsking(NewFile& file, const VolumeHeader& header);
  void CommitVolumes();
  void EndGrowing(uint32_t index);
  void WriteVolumeTable();
  std::vector<uint8_t> MakeVolumeTable(VolumeHeader header, uint64_t end) const;
  static bool WriteEnd(rio_file& file, uint64_t end, std::span<const uint8_t> bytes);
  void DeleteMadeVolumes();

  // Requests: random_access_requests.cpp
  void ReserveData(const ReservedDataRequest& request);
  void WriteReservedData();
  void DeleteVolumes(const DeleteVolumesRequest& request);

  const uint64_t volume_size_limit_;
  uint32_t first_writable_;  // index; the volumes before it are final
  uint32_t first_made_;      // index; this object made the volumes from here on
  bool changed_ = false;     // since the last flush
  bool keeps_ = false;       // what was written outlives this object without a flush
  bool wrote_reserved_data_ = false;
  uint32_t alignment_ = 0;  // of the file size of finished volumes; 0: none
  std::vector<uint8_t> reserved_data_;
};

}  // namespace backupmedia
