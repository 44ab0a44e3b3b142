#include "archive_media/multi_file/volume_place.h"

#include <charconv>
#include <functional>
#include <set>

#include "file_access/union/union_entries.h"

namespace backupmedia {

namespace {

std::u16string_view TakeOffPath(rio_dir& root, std::u16string_view path,
                                std::unique_ptr<rio_dir>& folder) {
  if (path.empty()) throw Common::Error(Here(), file_errors::kInvalidUsage);
  folder.reset(root.open_parent(path));
  if (!folder) throw root.take_error();
  if (folder->has_error()) throw folder->take_error();
  return path;
}

bool IsRemovable(object_kind kind) {
  return kind != object_kind::fixed_drive && kind != object_kind::remote_drive;
}

// The folder that really holds an entry, and whether new files are made there.
rio_dir& HolderOf(i_dir::iterator& entry, rio_dir& listed) {
  const auto* in_union = dynamic_cast<list_union_dir_iter*>(&entry);
  return in_union ? *in_union->member().operator->() : listed;
}
bool LiesWithNewFiles(i_dir::iterator& entry) {
  const auto* in_union = dynamic_cast<list_union_dir_iter*>(&entry);
  return !in_union || in_union->member().index() == 0;
}

// The number in a volume's name; 0 when the name is not one that `names` would give.
uint32_t NumberIn(std::u16string_view name, const ArchiveNameGenerator& names) {
  const size_t start = names.stem().size();
  if (name.size() <= start) return 0;
  const std::string rest(name.begin() + static_cast<ptrdiff_t>(start), name.end());
  uint32_t number = 0;
  std::from_chars(rest.data(), rest.data() + rest.size(), number);
  return number < ArchiveNameGenerator::kNewVolume && names.GenerateName(number) == name ? number
                                                                                         : 0;
}

}  // namespace

bool WantedVolume::Matches(const VolumeHeader& header) const {
  return header.archive_id == archive_id && number.value_or(header.number) == header.number &&
         tag.value_or(header.tag) == header.tag;
}

VolumePlace::VolumePlace(rio_dir& root, std::u16string_view path)
    : names_(TakeOffPath(root, path, folder_)), removable_(IsRemovable(folder_->kind())) {}

// --- Opening -------------------------------------------------------------------------------------

std::optional<VolumeFile> VolumePlace::Open(const WantedVolume& wanted) {
  std::optional<VolumeFile> volume = OpenNamed(wanted.number.value(), wanted);
  return volume ? std::move(volume) : FindNamed(ArchiveNameGenerator::kBaseName, wanted);
}

std::optional<VolumeFile> VolumePlace::OpenForWriting(const WantedVolume& wanted) {
  for (const uint32_t name : {wanted.number.value(), ArchiveNameGenerator::kBaseName}) {
    std::unique_ptr<rio_file> file(folder_->open_rw(names_.GenerateName(name), false));
    if (!file) {
      ThrowUnlessNoFile(name);
      continue;
    }
    rio_file* const writable = file.get();
    Common::Error damage;
    std::optional<VolumeFile> volume = Examine(std::move(file), wanted, damage);
    if (!volume) continue;
    volume->writable = writable;
    return volume;
  }
  return std::nullopt;
}

std::optional<VolumeFile> VolumePlace::OpenNamed(uint32_t name, const WantedVolume& wanted) {
  Look look = LookFor(name, wanted);
  if (!look.found && look.damage) throw look.damage;
  return std::move(look.found);
}

std::optional<VolumeFile> VolumePlace::FindNamed(uint32_t name, const WantedVolume& wanted) {
  return LookFor(name, wanted).found;
}

std::optional<VolumeFile> VolumePlace::OpenAny(uint32_t name) {
  VolumeFile volume{.removable = removable_};
  ForEachFile(name, [&](i_dir::iterator& entry) {
    if (!IsFolderKind(entry.kind())) volume.file = OpenEntry(entry);
  });
  if (!volume.file) return std::nullopt;
  if (const Common::Error error = LoadVolumeHeader(*volume.file, volume.header)) throw error;
  return volume;
}

VolumePlace::Look VolumePlace::LookFor(uint32_t name, const WantedVolume& wanted) {
  Look look;
  std::unique_ptr<ri_file> file(folder_->open_file(names_.GenerateName(name), false));
  if (!file && ThrowUnlessNoFile(name)) return look;
  look.found = Examine(std::move(file), wanted, look.damage);
  if (look.found) return look;

  // In a union, what has this name in one folder can hide the right file in another.
  ForEachFile(name, [&](i_dir::iterator& entry) {
    if (look.found || IsFolderKind(entry.kind())) return;
    look.found = Examine(OpenEntry(entry), wanted, look.damage);
  });
  return look;
}

// After an opening that failed. False when a folder has the name: volumes of an archive without an
// extension are easily called like one. Throws any failure that a file could have caused.
bool VolumePlace::ThrowUnlessNoFile(uint32_t name) {
  const Common::Error error = folder_->take_error();
  if (IsMissing(error)) return true;
  const std::unique_ptr<i_dir::iterator> entry(folder_->find(names_.GenerateName(name)));
  if (!entry || !IsFolderKind(entry->kind())) throw error;
  return false;
}

// None for another volume, and for a file that is none; when it may have been one, `damage` tells.
std::optional<VolumeFile> VolumePlace::Examine(std::unique_ptr<ri_file> file,
                                               const WantedVolume& wanted,
                                               Common::Error& damage) const {
  if (!file) return std::nullopt;
  VolumeFile volume{.file = std::move(file), .removable = removable_};
  Common::Error error = LoadVolumeHeader(*volume.file, volume.header);
  switch (error.Code()) {
    case 0:
      if (wanted.Matches(volume.header)) return volume;
      return std::nullopt;
    case file_errors::kEndOfFile.code:
      return std::nullopt;
    case file_errors::kFileCorrupted.code:
    case file_errors::kNotSupported.code:
      damage = std::move(error);
      return std::nullopt;
    default:
      throw error;
  }
}

// Null when the entry went meanwhile.
std::unique_ptr<ri_file> VolumePlace::OpenEntry(i_dir::iterator& entry) {
  std::unique_ptr<ri_file> file(folder_->open_file(&entry, false));
  if (file) return file;
  const Common::Error error = folder_->take_error();
  if (!IsMissing(error)) throw error;
  return nullptr;
}

// --- Listing -------------------------------------------------------------------------------------

template <typename Visit>
void VolumePlace::ForEachEntry(Visit visit) {
  const std::unique_ptr<i_dir::iterator> entry(folder_->begin());
  if (!entry) throw folder_->take_error();
  for (; !entry->has_error(); entry->next()) visit(*entry);
  const Common::Error error = entry->take_error();
  if (error.Code() != file_errors::kEndOfFile.code) throw error;
}

template <typename Visit>
void VolumePlace::ForEachFile(uint32_t name, Visit visit) {
  const std::u16string wanted = names_.GenerateName(name);
  ForEachEntry([&](i_dir::iterator& entry) {
    if (entry.name() == wanted) visit(entry);
  });
}

uint32_t VolumePlace::FindNewest(uint64_t archive_id) {
  std::set<uint32_t, std::greater<>> numbers;
  ForEachEntry([&](i_dir::iterator& entry) {
    const uint32_t number = IsFolderKind(entry.kind()) ? 0 : NumberIn(entry.name(), names_);
    if (number != 0) numbers.insert(number);
  });

  const auto base = FindNamed(ArchiveNameGenerator::kBaseName, {archive_id, {}, {}});
  const uint32_t newest = base ? base->header.number : 0;
  for (const uint32_t number : numbers) {
    if (number <= newest) break;
    if (FindNamed(number, {archive_id, number, {}})) return number;
  }
  return newest;
}

uint32_t VolumePlace::SettleBaseName(const VolumeHeader& named) {
  if (named.number > 1) {
    names_.StripSuffix(named.number, nullptr);
    return FindNewest(named.archive_id);
  }
  // The 1 in "arc1.ext" may be the volume's number or part of the archive's name.
  const uint32_t newest = FindNewest(named.archive_id);
  const ArchiveNameGenerator given = names_;
  if (newest > 1 || !names_.StripSuffix(1, nullptr)) return newest;
  const uint32_t newest_without = FindNewest(named.archive_id);
  if (newest_without > 1) return newest_without;
  names_ = given;
  return newest;
}

// --- Making room ---------------------------------------------------------------------------------

void VolumePlace::MakeRoom(uint32_t name, const WantedVolume& own) {
  bool found = false;
  ForEachFile(name, [&](i_dir::iterator& entry) {
    if (IsFolderKind(entry.kind()) && !LiesWithNewFiles(entry)) return;  // in nobody's way
    if (!IsLeftover(entry, own)) throw Common::Error(Here(), file_errors::kAlreadyExists);
    found = true;
  });
  if (!found) return;
  ForEachFile(name, [&](i_dir::iterator& entry) {
    if (!LiesWithNewFiles(entry)) return;
    folder_->take_error();
    rio_dir& holder = HolderOf(entry, *folder_);
    holder.delete_file(entry.name());
    if (const Common::Error error = holder.take_error()) throw error;
  });
}

// An empty file, or one of this archive that no finished change has left.
bool VolumePlace::IsLeftover(i_dir::iterator& entry, const WantedVolume& own) {
  if (IsFolderKind(entry.kind())) return false;
  std::unique_ptr<ri_file> file = OpenEntry(entry);
  if (!file) return entry.kind() == object_kind::file;
  const uint64_t size = file->size();
  if (const Common::Error error = file->take_error()) throw error;
  if (size == 0) return true;

  Common::Error damage;
  const std::optional<VolumeFile> volume = Examine(std::move(file), own, damage);
  if (!volume) return false;
  if (volume->header.number == ArchiveNameGenerator::kReservedData || !own.number) return true;
  std::vector<VolumeEntry> table;
  const Common::Error error = ReadEndOfVolume(*volume->file, volume->header, table);
  if (error.Code() != file_errors::kNotLastVolume.code) return false;

  std::array<uint8_t, kGrowingMark.size()> mark{};
  uint64_t done = 0;
  volume->file->seek_set(VolumeHeader::kSize);
  volume->file->read(mark.data(), mark.size(), done);
  if (const Common::Error failure = volume->file->take_error()) throw failure;
  return mark == kGrowingMark;
}

void VolumePlace::Delete(uint32_t name, const WantedVolume& wanted, Reach reach) {
  ForEachFile(name, [&](i_dir::iterator& entry) {
    if (reach == Reach::kNewFiles && !LiesWithNewFiles(entry)) return;
    Common::Error damage;
    if (!Examine(OpenEntry(entry), wanted, damage)) return;
    rio_dir& holder = HolderOf(entry, *folder_);
    holder.delete_file(entry.name());
    const Common::Error error = holder.take_error();
    if (error && !IsMissing(error)) throw error;
  });
}

}  // namespace backupmedia
