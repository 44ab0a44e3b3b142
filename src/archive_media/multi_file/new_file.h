// A file that gets its name only when it is complete: nothing half written ever bears it, and no
// other file of that name is overwritten. Without Finish, it goes with the object.
#pragma once

#include <span>

#include "archive_media/multi_file/making_room.h"

namespace backupmedia {

class NewFile {
 public:
  // `temporary_name` is the file's name until then; a leftover of this archive may have it.
  // `place` outlives the object. Failures are thrown.
  NewFile(VolumePlace& place, uint64_t archive_id, uint32_t temporary_name);
  ~NewFile();
  NewFile(const NewFile&) = delete;
  NewFile& operator=(const NewFile&) = delete;

  void Write(std::span<const uint8_t> bytes);
  void Rewind();  // to write everything anew

  // Brings the file to disk, closes it and names it. `volumes` as for MakeRoom.
  void Finish(uint32_t name, std::span<const VolumeEntry> volumes);

 private:
  VolumePlace& place_;
  const uint64_t archive_id_;
  const std::u16string temporary_name_;
  std::unique_ptr<rio_file> file_;
  bool named_ = false;
};

}  // namespace backupmedia
