// How an archive gets new volumes, and how these become final.
#include <algorithm>

#include "archive_media/multi_file/new_file.h"
#include "archive_media/multi_file/next_volume.h"
#include "archive_media/multi_file/random_access_archive.h"
#include "kernel/errors/borders.h"

namespace backupmedia {

void MultiFileArchiveRandomAccess::StartNewVolume() {
  const VolumeHeader header = MakeNextHeader(archive_id_, volumes_);
  const uint64_t table_size = uint64_t{header.number} * VolumeEntry::kSize + VolumeHeader::kSize;
  if (header.data_offset + table_size >= volume_size_limit_) {
    throw Common::Error(Here(), file_errors::kNotSupported);  // no room for data
  }
  VolumeLayout volumes = volumes_;  // grows first: the file must not have its name in vain
  volumes.Add({header.tag, 0});
  MakeRoomBehind(place_, header, volumes_.entries());
  {
    NewFile file(place_, archive_id_, ArchiveNameGenerator::kNewVolume);
    WriteAsking(file, header);
    file.Finish(header.number, volumes_.entries());
  }
  volumes_ = std::move(volumes);
  changed_ = true;
  OpenForWriting(header.number - 1);
}

// Lets the archive's owner make space and try again.
void MultiFileArchiveRandomAccess::WriteAsking(NewFile& file, const VolumeHeader& header) {
  std::vector<uint8_t> start = VolumeStart(header);
  std::ranges::copy(kGrowingMark, start.begin() + VolumeHeader::kSize);
  while (true) {
    try {
      return file.Write(start);
    } catch (const Common::Error& failure) {
      if (!callback_) throw;
      if (const Common::Error error = callback_->Ask({.writing = true,
                                                      .error = failure,
                                                      .volume_number = header.number,
                                                      .archive_id = archive_id_})) {
        throw error;
      }
      file.Rewind();
    }
  }
}

// --- Making volumes final ------------------------------------------------------------------------

void MultiFileArchiveRandomAccess::flush() {
  RecordErrors(*this, [&] {
    if (!changed_) return;
    if (first_writable_ < volumes_.count()) {
      CommitVolumes();
      WriteVolumeTable();
    }
    first_writable_ = first_made_ = volumes_.count();
    changed_ = false;
    if (wrote_reserved_data_) DeleteReservedData(place_, archive_id_);
    wrote_reserved_data_ = false;
  });
}

// Brings what was written to disk.
void MultiFileArchiveRandomAccess::CommitVolumes() {
  for (uint32_t index = first_writable_; index < volumes_.count(); ++index) {
    rio_file& file = *OpenForWriting(index).writable;
    file.flush();
    ThrowRecorded(file);
  }
}

// From here on the volume is the archive's own, whatever becomes of this object.
void MultiFileArchiveRandomAccess::EndGrowing(uint32_t index) {
  if (index < first_made_) return;
  constexpr std::array<uint8_t, kGrowingMark.size()> kNoMark{};
  rio_file& file = *OpenForWriting(index).writable;
  file.seek_set(VolumeHeader::kSize);
  WriteExact(file, kNoMark.data(), kNoMark.size());
  file.flush();
  ThrowRecorded(file);
}

// Ends the last volume with the table of all volumes. When it does not fit there, a new volume
// holds it alone. That last volume keeps its mark until the table is there: an archive whose writer
// is killed before can then grow again.
void MultiFileArchiveRandomAccess::WriteVolumeTable() {
  for (uint32_t index = first_made_; index + 1 < volumes_.count(); ++index) EndGrowing(index);
  while (true) {
    const uint32_t index = volumes_.count() - 1;
    const VolumeFile& volume = OpenForWriting(index);
    const uint64_t data_size = volumes_.end(index) - volumes_.start(index);
    const uint64_t end = volume.header.data_offset + data_size;
    const std::vector<uint8_t> table = MakeVolumeTable(volume.header, end);
    const bool is_too_long = end + table.size() >= volume_size_limit_;
    if (!is_too_long && WriteEnd(*volume.writable, end, table)) return EndGrowing(index);
    if (data_size == 0) {  // another volume would have no more room
      throw Common::Error(Here(),
                          is_too_long ? file_errors::kNotSupported : file_errors::kDiskFull);
    }
    EndGrowing(index);
    StartNewVolume();
  }
}

std::vector<uint8_t> MultiFileArchiveRandomAccess::MakeVolumeTable(VolumeHeader header,
                                                                   uint64_t end) const {
  // The copy at the end has the present form also in volumes that begin with an older one.
  header.magic = VolumeHeader::kMagic;
  header.size = VolumeHeader::kSize;
  SealVolumeHeader(header);
  std::vector<uint8_t> table = EndOfVolumeBytes(header, volumes_.entries());
  if (alignment_ != 0) {
    const uint64_t padding = alignment_ - (end + table.size()) % alignment_;
    table.insert(table.begin(), padding, 0);
  }
  return table;
}

// Lets the file end with `bytes` from `end` on. False when the disk is full.
bool MultiFileArchiveRandomAccess::WriteEnd(rio_file& file, uint64_t end,
                                            std::span<const uint8_t> bytes) {
  uint64_t done = 0;
  file.seek_set(end);
  file.write(bytes.data(), bytes.size(), done);
  const bool is_complete = done == bytes.size();
  const uint64_t size = is_complete ? end + done : end;
  if (file.size() > size) file.set_size(size);
  file.flush();
  ThrowRecorded(file);
  return is_complete;
}

// The last one first, and none before one that stays: unfinished volumes do no harm, but a gap
// among them keeps the archive from being opened.
void MultiFileArchiveRandomAccess::DeleteMadeVolumes() {
  AnswerErrors([this] {
    for (uint32_t index = volumes_.count(); index-- > first_made_;) {
      DeleteVolume(place_, index + 1, Wanted(index), Reach::kNewFiles);
    }
  });
}

}  // namespace backupmedia
