// The volumes of an archive as one stream.
//
// Volume files are opened when they are first needed and stay open, though only so many at a time:
// a process has few descriptors. When one is missing or fails, the archive's owner is asked for it.
// A read takes what the open volumes hold before it asks, so that each removable medium is asked
// for once.
#pragma once

#include <map>
#include <utility>

#include "archive_media/archive_callback.h"
#include "archive_media/archive_requests.h"
#include "archive_media/multi_file/archive_state.h"

namespace backupmedia {

class MultiFileArchiveReader : public virtual ri_file {
 public:
  // Reserved data is shown behind the volumes. Paths that the owner answers start from `root`.
  MultiFileArchiveReader(ArchiveState state, std::unique_ptr<rio_dir> root,
                         std::unique_ptr<ArchiveCallback> callback);

  void read(void* buffer, uint64_t count, uint64_t& done) override;

  // Any position is taken; only reading and writing mind it.
  uint64_t seek_set(uint64_t position) override;
  uint64_t seek_cur(int64_t delta) override;
  uint64_t seek_end(int64_t delta) override;
  uint64_t size() override { return volumes_.total(); }

  // Answers PreloadRequest, ArchiveTimeRequest, VolumeCountRequest, VolumeInfoRequest,
  // OpenVolumesRequest and DismountRequest.
  void control(control_request& request) override;

 protected:
  VolumeFile& OpenVolume(uint32_t index);
  WantedVolume Wanted(uint32_t index) const;
  void CloseVolumes(bool only_removable);

  VolumePlace place_;  // where the archive was found, and where it grows
  const uint64_t archive_id_;
  VolumeLayout volumes_;
  std::map<uint32_t, VolumeFile> open_;  // by index
  int64_t position_ = 0;
  const std::unique_ptr<ArchiveCallback> callback_;

 private:
  uint32_t ReadOpenVolumes(uint8_t* buffer, uint64_t end);
  void ReadAsking(uint32_t index, uint8_t* buffer, uint64_t end);
  Common::Error ReadVolume(VolumeFile& volume, uint32_t index, uint64_t position, void* buffer,
                           uint64_t count, uint64_t& done);
  void CloseLongestUnread();
  void AskForVolume(uint32_t index, const Common::Error& failure);

  void Preload(const PreloadRequest& request);
  void DescribeVolume(VolumeInfoRequest& request) const;
  void DescribeOpenVolumes(OpenVolumesRequest& request) const;
  uint64_t PositionWithin() const;

  const std::unique_ptr<rio_dir> root_;
  std::optional<VolumePlace> elsewhere_;  // where the owner last pointed to
  const int64_t modified_time_;
  uint32_t read_count_ = 0;
};

}  // namespace backupmedia
