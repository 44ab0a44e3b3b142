#include "archive_media/archive_media.h"
#include "archive_media/volume_header.h"
#include "kernel/errors/borders.h"

using backupmedia::VolumeHeader;

namespace {

constexpr uint64_t kWriterLockLength = uint64_t{4} << 30;

uint32_t KindOf(const VolumeHeader& header) {
  if (header.magic == VolumeHeader::kMagicKind1) return 1;
  return header.magic == VolumeHeader::kMagicKind2 ? 2 : 3;
}

// A volume that somebody is writing has no end yet that could be judged.
Common::Error CheckNoWriter(ri_file& file) {
  return LockWhereSupported(file, 0, kWriterLockLength, false);  // until the file is closed
}

Common::Error FindStatus(ri_file& file, const VolumeHeader& header,
                         ArchiveSummary::Status& status) {
  if (header.is_container()) {
    status = ArchiveSummary::Status::kContainer;
    return {};
  }
  if (Common::Error error = CheckNoWriter(file)) return error;

  std::vector<backupmedia::VolumeEntry> table;
  Common::Error error = ReadEndOfVolume(file, header, table);
  if (error.Is(file_errors::kNotLastVolume)) {
    status = ArchiveSummary::Status::kInnerVolume;
    return {};
  }
  status = ArchiveSummary::Status::kLastVolume;
  return error;
}

int64_t FindModifiedTime(ri_dir& folder, std::u16string_view name) {
  const std::unique_ptr<ri_dir> parent(folder.open_parent(name));
  if (file_object::failed(parent.get())) return 0;
  const std::unique_ptr<i_dir::iterator> entry(parent->find(name));
  if (file_object::failed(entry.get())) return 0;
  const int64_t time = entry->modified_time();
  return entry->has_error() ? 0 : time;
}

Common::Error Describe(ri_dir& folder, std::u16string_view name, ArchiveSummary& summary) {
  const std::unique_ptr<ri_file> file(folder.open_file(name, true));
  if (!file) {
    Common::Error error = folder.take_error();
    return error ? error : Common::Error(Here(), file_errors::kNotFound);
  }
  if (file->has_error()) return file->take_error();

  VolumeHeader header;
  if (Common::Error error = LoadVolumeHeader(*file, header)) return error;
  ArchiveSummary::Status status{};
  if (Common::Error error = FindStatus(*file, header, status)) return error;

  summary = {.kind = KindOf(header),
             .volume_number = header.number,
             .archive_id = header.archive_id,
             .tag = header.tag,
             .status = status,
             .modified_time = FindModifiedTime(folder, name)};
  return {};
}

}  // namespace

Common::Error OpenArchiveVolume(ri_dir& folder, std::u16string_view name, ArchiveSummary& summary) {
  return AnswerErrors([&] { return Describe(folder, name, summary); });
}
