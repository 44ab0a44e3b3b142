#include "archive_media/multi_file/new_file.h"

#include "kernel/errors/borders.h"

namespace backupmedia {

NewFile::NewFile(VolumePlace& place, uint64_t archive_id, uint32_t temporary_name)
    : place_(place),
      archive_id_(archive_id),
      temporary_name_(place.names().GenerateName(temporary_name)) {
  MakeRoomForTemporary(place, temporary_name, archive_id);
  file_.reset(place.new_files().create_file(temporary_name_, false, nullptr));
  if (!file_) throw place.new_files().take_error();
}

NewFile::~NewFile() {
  if (named_) return;
  file_.reset();
  // The next new file replaces one that stays.
  AnswerErrors([this] { place_.new_files().delete_file(temporary_name_); });
  place_.new_files().take_error();
}

void NewFile::Write(std::span<const uint8_t> bytes) {
  WriteExact(*file_, bytes.data(), bytes.size());
  ThrowRecorded(*file_);
}

void NewFile::Rewind() { file_->rewind(); }

void NewFile::Finish(uint32_t name, std::span<const VolumeEntry> volumes) {
  file_->flush();
  ThrowRecorded(*file_);
  MakeRoom(place_, name, archive_id_, volumes);
  file_.reset();
  const std::u16string file_name = place_.names().GenerateName(name);
  place_.new_files().move(temporary_name_, file_name);
  const Common::Error error = place_.new_files().take_error();
  // While nobody held the file, others who change the archive may have taken it for a leftover.
  if (error.Is(file_errors::kNotFound)) ThrowInUse();
  if (error.Is(file_errors::kAlreadyExists)) {
    if (OpenFileIn(place_.new_files(), file_name)) ThrowInUse();  // it was not there before
    ThrowAlreadyExists();                                         // a folder has the name
  }
  if (error) throw error;
  named_ = true;
}

}  // namespace backupmedia
