#include "archive_media/multi_file/making_room.h"

#include <algorithm>

#include "kernel/errors/borders.h"
#include "platform/last_error.h"

namespace backupmedia {

namespace {

uint64_t SizeOf(ri_file& file) {
  const uint64_t size = file.size();
  ThrowRecorded(file);
  return size;
}

// Had it been there when the archive was read, it would be one of its volumes.
bool GoesOnFrom(std::span<const VolumeEntry> volumes, VolumeFile& volume) {
  std::vector<VolumeEntry> table;
  return !ReadEndOfVolume(*volume.file, volume.header, table) && table.size() > volumes.size() &&
         std::ranges::equal(volumes, std::span(table).first(volumes.size()));
}

// Whether an archive ended with this volume at some time.
bool HasTable(VolumeFile& volume) {
  std::vector<VolumeEntry> table;
  const Common::Error error = ReadEndOfVolume(*volume.file, volume.header, table);
  if (error.Is(file_errors::kNotLastVolume)) return false;
  if (error && !IsDamage(error)) throw error;
  return true;
}

// Whether a new file may take the place of this one. Elsewhere it replaces nothing: there, only
// what the archive may have gone on with is in its way.
bool MayGo(std::unique_ptr<ri_file> file, uint32_t name, uint64_t archive_id,
           std::span<const VolumeEntry> volumes, bool elsewhere) {
  if (SizeOf(*file) == 0) return true;
  Common::Error damage;
  std::optional<VolumeFile> volume = Examine(std::move(file), {archive_id, {}, {}}, damage);
  if (!volume) return elsewhere && !damage;
  if (volume->header.number != name) return elsewhere;
  if (GoesOnFrom(volumes, *volume)) ThrowInUse();
  return IsUnfinished(*volume) || (elsewhere && !HasTable(*volume));
}

// After a power cut, a file can be shorter than what was written to it, or hold zeros instead.
bool IsTorn(ri_file& file, uint64_t size) {
  if (size < VolumeHeader::kSize) return true;
  std::vector<uint8_t> piece(std::min<uint64_t>(size, 1 << 20));
  for (uint64_t position = 0; position < size; position += piece.size()) {
    piece.resize(std::min<uint64_t>(size - position, piece.size()));
    if (const Common::Error error = ReadAt(file, position, piece)) throw error;
    if (std::ranges::any_of(piece, [](uint8_t byte) { return byte != 0; })) return false;
  }
  return true;
}

void DeleteFrom(rio_dir& folder, const std::u16string& name) {
  folder.delete_file(name);
  const Common::Error error = folder.take_error();
  if (error && !IsMissing(error)) throw error;
}

// Another who changes the archive may have made the volume just now, and go on with it or be done
// before it is deleted. Nobody goes on with an empty file.
void DeleteLeftover(rio_dir& folder, const std::u16string& name, uint64_t archive_id) {
  std::unique_ptr<rio_file> file = OpenFileForWritingIn(folder, name);
  rio_file* const writable = file.get();
  Common::Error damage;
  if (auto volume = Examine(std::move(file), {archive_id, {}, {}}, damage)) {
    if (!IsUnfinished(*volume)) ThrowInUse();
    writable->set_size(0);
    ThrowRecorded(*writable);
  }
  DeleteFrom(folder, name);
}

}  // namespace

void ThrowAlreadyExists() {
  Common::Error error(Here(), file_errors::kAlreadyExists);
  error.AddWin32Status(platform::ERROR_FILE_EXISTS);
  throw error;
}

void ThrowInUse() {
  Common::Error error(Here(), file_errors::kLockFailed);
  error.AddWin32Status(platform::ERROR_SHARING_VIOLATION);
  throw error;
}

bool IsUnfinished(VolumeFile& volume) {
  if (volume.header.number == ArchiveNameGenerator::kReservedData) return true;
  if (HasTable(volume)) return false;
  std::array<uint8_t, kGrowingMark.size()> mark{};
  if (const Common::Error failure = ReadAt(*volume.file, VolumeHeader::kSize, mark)) throw failure;
  return mark == kGrowingMark;
}

void MakeRoom(VolumePlace& place, uint32_t name, uint64_t archive_id,
              std::span<const VolumeEntry> volumes) {
  const std::u16string file_name = place.names().GenerateName(name);
  bool has_leftover = false;
  for (rio_dir* const folder : place.folders()) {
    const bool elsewhere = folder != &place.new_files();
    std::unique_ptr<ri_file> file = OpenFileIn(*folder, file_name);
    if (!file) continue;  // naming the new file fails when a folder has the name
    if (!MayGo(std::move(file), name, archive_id, volumes, elsewhere)) ThrowAlreadyExists();
    has_leftover = has_leftover || !elsewhere;
  }
  if (has_leftover) DeleteLeftover(place.new_files(), file_name, archive_id);
}

void MakeRoomForTemporary(VolumePlace& place, uint32_t name, uint64_t archive_id) {
  const std::u16string file_name = place.names().GenerateName(name);
  std::unique_ptr<ri_file> file = OpenFileIn(place.new_files(), file_name);
  if (!file) return;
  if (!IsTorn(*file, SizeOf(*file))) {
    file->rewind();
    Common::Error damage;
    if (!Examine(std::move(file), {archive_id, {}, {}}, damage)) ThrowAlreadyExists();
  }
  file.reset();
  DeleteFrom(place.new_files(), file_name);
}

void DeleteVolume(VolumePlace& place, uint32_t name, const WantedVolume& wanted, Reach reach) {
  const std::u16string file_name = place.names().GenerateName(name);
  for (rio_dir* const folder : place.folders()) {
    if (reach == Reach::kNewFiles && folder != &place.new_files()) continue;
    Common::Error damage;
    if (Examine(OpenFileIn(*folder, file_name), wanted, damage)) DeleteFrom(*folder, file_name);
  }
}

}  // namespace backupmedia
