#include "archive_media/multi_file/volume_file.h"

namespace backupmedia {

namespace {

// After an opening that failed. Throws any failure that a file could have caused.
void ThrowUnlessNoFile(rio_dir& folder, const std::u16string& name) {
  const Common::Error error = folder.take_error();
  if (IsMissing(error)) return;
  const std::unique_ptr<i_dir::iterator> entry(folder.find(name));
  if (!entry || !IsFolderKind(entry->kind())) throw error;
}

// Whether a file without a sound header is a damaged volume. Zeros are what a power cut leaves, and
// where something else was written over a header, a volume's end still tells.
bool WasVolume(VolumeFile& file) {
  if (file.header.magic == 0 || file.header.has_known_magic()) return true;
  std::vector<VolumeEntry> table;
  const Common::Error error = ReadEndOfVolume(*file.file, file.header, table);
  return !error.Is(file_errors::kNotLastVolume) && !error.Is(file_errors::kEndOfFile);
}

}  // namespace

bool WantedVolume::Matches(const VolumeHeader& header) const {
  return header.archive_id == archive_id && number.value_or(header.number) == header.number &&
         tag.value_or(header.tag) == header.tag;
}

bool IsDamage(const Common::Error& error) {
  return error.Is(file_errors::kEndOfFile) || error.Is(file_errors::kFileCorrupted) ||
         error.Is(file_errors::kNotSupported);
}

std::unique_ptr<ri_file> OpenFileIn(rio_dir& folder, const std::u16string& name) {
  std::unique_ptr<ri_file> file(folder.open_file(name, false));
  if (!file) ThrowUnlessNoFile(folder, name);
  return file;
}

std::unique_ptr<rio_file> OpenFileForWritingIn(rio_dir& folder, const std::u16string& name) {
  std::unique_ptr<rio_file> file(folder.open_rw(name, false));
  if (!file) ThrowUnlessNoFile(folder, name);
  return file;
}

std::optional<VolumeFile> Examine(std::unique_ptr<ri_file> file, const WantedVolume& wanted,
                                  Common::Error& damage) {
  if (!file) return std::nullopt;
  VolumeFile volume{.file = std::move(file)};
  Common::Error error = LoadVolumeHeader(*volume.file, volume.header);
  if (!error && wanted.Matches(volume.header)) return volume;
  if (!error || error.Is(file_errors::kEndOfFile)) return std::nullopt;
  if (!IsDamage(error)) throw error;
  if (WasVolume(volume)) damage = std::move(error);
  return std::nullopt;
}

}  // namespace backupmedia
