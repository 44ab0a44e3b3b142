#include "archive_media/multi_file/archive_state.h"

#include <algorithm>

#include "archive_media/multi_file/making_room.h"
#include "kernel/errors/borders.h"

namespace backupmedia {

namespace {

using Table = std::vector<VolumeEntry>;

[[noreturn]] void ThrowNotFound() { throw Common::Error(Here(), file_errors::kNotFound); }
[[noreturn]] void ThrowCorrupted() { throw Common::Error(Here(), file_errors::kFileCorrupted); }

// The volume that the caller named. Its archive id is what makes other files parts of the archive.
VolumeHeader LoadNamedHeader(VolumePlace& place) {
  if (const auto volume = place.OpenAny(ArchiveNameGenerator::kBaseName)) return volume->header;
  const auto first = place.OpenAny(1);
  if (!first) ThrowNotFound();
  if (first->header.number != 1) ThrowCorrupted();
  return first->header;
}

// `newest` has just been seen. Only somebody who changes the archive can have taken it away.
VolumeFile OpenVolume(VolumePlace& place, const VolumeHeader& named, uint32_t number,
                      uint32_t newest) {
  WantedVolume wanted{named.archive_id, number, {}};
  if (number == named.number) wanted.tag = named.tag;
  std::optional<VolumeFile> volume = place.Open(wanted);
  if (!volume && number == newest) ThrowInUse();
  if (!volume) ThrowNotFound();
  return std::move(*volume);
}

// Two changes of one state, made in different folders, give an archive two continuations. Only one
// of them holds the named volume.
bool MayHold(const Table& table, const VolumeHeader& named) {
  return named.number > table.size() || table[named.number - 1].tag == named.tag;
}

// The last volume table, looked for from volume `newest` down to `oldest`; empty when there is
// none. What lies behind it was never finished.
Table FindTable(VolumePlace& place, const VolumeHeader& named, uint32_t newest, uint32_t oldest) {
  // Damage to a next volume would make this one look like the last. One that is sound has come
  // since the newest was looked for.
  if (place.OpenNamed(newest + 1, {named.archive_id, newest + 1, {}})) ThrowInUse();

  for (uint32_t number = newest; number >= oldest; --number) {
    const VolumeFile volume = OpenVolume(place, named, number, newest);
    Table table;
    const Common::Error error = ReadEndOfVolume(*volume.file, volume.header, table);
    if (!error) {
      if (table[number - 1].tag != volume.header.tag) ThrowCorrupted();
      if (MayHold(table, named)) return table;
    } else if (!error.Is(file_errors::kNotLastVolume)) {
      throw error;
    }
  }
  return {};
}

// Volumes that a change wrote before it was interrupted: no table tells their sizes.
void AddUnlisted(VolumePlace& place, const VolumeHeader& named, uint32_t newest, Table& table) {
  while (table.size() < newest) {
    const auto number = static_cast<uint32_t>(table.size()) + 1;
    const VolumeFile volume = OpenVolume(place, named, number, newest);
    const uint64_t size = volume.file->size();
    ThrowRecorded(*volume.file);
    if (size < volume.header.data_offset) ThrowCorrupted();
    table.push_back({volume.header.tag, size - volume.header.data_offset});
  }
}

// The last volume of an archive of kind 1 has the base name.
int64_t FindModifiedTime(VolumePlace& place, uint64_t archive_id) {
  const auto volume = place.FindNamed(ArchiveNameGenerator::kBaseName, {archive_id, {}, {}});
  if (!volume || volume->header.magic != VolumeHeader::kMagicKind1) return 0;
  const std::unique_ptr<i_dir::iterator> entry(
      place.folder().find(place.names().GenerateName(ArchiveNameGenerator::kBaseName)));
  return file_object::failed(entry.get()) ? 0 : entry->modified_time();
}

// `own` is what LoadOwnTable found.
ArchiveState LoadFrom(VolumePlace place, const Table& own) {
  VolumeHeader named = LoadNamedHeader(place);
  const uint64_t archive_id = named.archive_id;
  const uint32_t newest = place.SettleBaseName(named);
  if (newest == 0) ThrowNotFound();
  // A volume that was never finished says nothing of how the archive has gone on since then.
  if (!own.empty() && named.number > own.size()) {
    named.number = static_cast<uint32_t>(own.size());
    named.tag = own.back().tag;
  }

  std::unique_ptr<ReservedData> reserved = LoadReservedData(place, archive_id);
  if (reserved && !MayHold(reserved->volumes, named)) reserved.reset();
  const auto known = reserved ? static_cast<uint32_t>(reserved->volumes.size()) : 0;
  Table table;
  if (newest > known) table = FindTable(place, named, newest, known + 1);
  const bool is_outdated = reserved && !table.empty();
  if (!table.empty()) {
    reserved.reset();
  } else if (reserved) {
    table = reserved->volumes;
    AddUnlisted(place, named, newest, table);
  } else {
    throw Common::Error(Here(), file_errors::kNotLastVolume);
  }

  const int64_t modified_time = FindModifiedTime(place, archive_id);
  return {std::move(place),    archive_id,  VolumeLayout(std::move(table)),
          std::move(reserved), is_outdated, modified_time};
}

// What the last folder of a union has alone: the archive as it was before it grew elsewhere. Empty
// when the archive's end lies in another folder.
Table LoadOwnTable(VolumePlace& place) {
  const std::u16string name = place.names().GenerateName(ArchiveNameGenerator::kBaseName);
  try {
    return LoadFrom(VolumePlace(*place.folders().back(), name, /*stays=*/true), {})
        .volumes.entries();
  } catch (const Common::Error& error) {
    if (!error.Is(file_errors::kNotFound) && !error.Is(file_errors::kNotLastVolume)) throw;
    return {};
  }
}

// Whether a folder in front of the archive's own holds a volume that went on from an earlier state,
// and in whose place the archive has another one.
bool HasLeftVolume(ArchiveState& state) {
  const Table& table = state.volumes.entries();
  const std::span<rio_dir* const> folders = state.place.folders();
  for (rio_dir* const folder : folders.first(folders.size() - 1)) {
    for (uint32_t number = 1; number <= table.size(); ++number) {
      Common::Error damage;
      std::optional<VolumeFile> volume =
          Examine(OpenFileIn(*folder, state.place.names().GenerateName(number)),
                  {state.archive_id, number, {}}, damage);
      if (volume && volume->header.tag != table[number - 1].tag && !IsUnfinished(*volume)) {
        return true;
      }
    }
  }
  return false;
}

}  // namespace

ArchiveState LoadArchive(rio_dir& root, std::u16string_view name) {
  VolumePlace place(root, name);
  Table own;
  if (place.folders().size() > 1) own = LoadOwnTable(place);
  ArchiveState state = LoadFrom(std::move(place), own);
  // Elsewhere it may have grown from a state that it has left since then.
  const Table& all = state.volumes.entries();
  if (own.size() > all.size() || !std::equal(own.begin(), own.end(), all.begin()) ||
      HasLeftVolume(state)) {
    ThrowAlreadyExists();
  }
  return state;
}

}  // namespace backupmedia
