// How the image engine steers an archive that grows.
#include "archive_media/multi_file/making_room.h"
#include "archive_media/multi_file/random_access_archive.h"
#include "kernel/errors/borders.h"

namespace backupmedia {

void MultiFileArchiveRandomAccess::control(control_request& request) {
  if (request.As<CommitRequest>()) take_error();
  RecordErrors(*this, [&] {
    if (request.As<PreserveRequest>()) {
      keeps_ = true;
    } else if (auto* data = request.As<ReservedDataRequest>()) {
      ReserveData(*data);
    } else if (request.As<CommitRequest>()) {
      CommitVolumes();
      // Volumes that outlive this object without a flush must not be taken for leftovers.
      for (uint32_t index = first_made_; keeps_ && index < volumes_.count(); ++index) {
        EndGrowing(index);
      }
    } else if (auto* range = request.As<DeleteVolumesRequest>()) {
      DeleteVolumes(*range);
    } else if (request.As<DeleteReservedDataRequest>()) {
      if (wrote_reserved_data_) DeleteReservedData(place_, archive_id_);
      wrote_reserved_data_ = false;
    } else if (auto* alignment = request.As<VolumeAlignmentRequest>()) {
      alignment_ = alignment->alignment;
    } else {
      MultiFileArchiveReader::control(request);
    }
  });
}

void MultiFileArchiveRandomAccess::ReserveData(const ReservedDataRequest& request) {
  if (request.data.empty()) return;
  reserved_data_.clear();
  // The data must lie at an aligned position once it stands behind the volumes.
  if (request.alignment > 1) {
    const uint64_t final_end =
        first_writable_ < volumes_.count() ? volumes_.start(first_writable_) : volumes_.total();
    const uint64_t excess = final_end % request.alignment;
    if (excess != 0) reserved_data_.resize(request.alignment - excess);
  }
  reserved_data_.insert(reserved_data_.end(), request.data.begin(), request.data.end());
  if (keeps_) WriteReservedData();
}

void MultiFileArchiveRandomAccess::WriteReservedData() {
  const auto final_volumes = std::span(volumes_.entries()).first(first_writable_);
  backupmedia::WriteReservedData(place_, archive_id_, reserved_data_, final_volumes);
  wrote_reserved_data_ = true;
  changed_ = true;
}

void MultiFileArchiveRandomAccess::DeleteVolumes(const DeleteVolumesRequest& request) {
  if (request.start >= request.end) throw Common::Error(Here(), file_errors::kDeleteFailed);
  if (keeps_) WriteReservedData();
  for (uint32_t index = 0; index < first_writable_; ++index) {
    const uint64_t start = volumes_.start(index);
    const uint64_t end = volumes_.end(index);
    // A volume without data holds the table of those before it.
    if (start < request.start || end > request.end || start == end) continue;
    open_.erase(index);
    for (const uint32_t name : {index + 1, ArchiveNameGenerator::kBaseName}) {
      try {
        DeleteVolume(place_, name, Wanted(index), Reach::kEverywhere);
      } catch (const Common::Error&) {  // the volume only takes space
      }
    }
  }
}

}  // namespace backupmedia
