#include "archive_media/multi_file/new_file.h"

namespace backupmedia {

NewFile::NewFile(VolumePlace& place, uint64_t archive_id, uint32_t temporary_name)
    : place_(place),
      archive_id_(archive_id),
      temporary_name_(place.names().GenerateName(temporary_name)) {
  place.MakeRoom(temporary_name, {archive_id, {}, {}});
  file_.reset(place.folder().create_file(temporary_name_, false, nullptr));
  if (!file_) throw place.folder().take_error();
}

NewFile::~NewFile() {
  if (named_) return;
  file_.reset();
  try {
    place_.folder().delete_file(temporary_name_);
    place_.folder().take_error();
  } catch (const std::bad_alloc&) {  // the next new file replaces it
  }
}

void NewFile::Write(std::span<const uint8_t> bytes) {
  WriteExact(*file_, bytes.data(), bytes.size());
  if (const Common::Error error = file_->take_error()) throw error;
}

void NewFile::Rewind() { file_->rewind(); }

void NewFile::Finish(uint32_t name) {
  file_->flush();
  if (const Common::Error error = file_->take_error()) throw error;
  place_.MakeRoom(name, {archive_id_, name, {}});
  file_.reset();
  place_.folder().move(temporary_name_, place_.names().GenerateName(name));
  if (const Common::Error error = place_.folder().take_error()) throw error;
  named_ = true;
}

}  // namespace backupmedia
