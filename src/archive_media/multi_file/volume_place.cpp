#include "archive_media/multi_file/volume_place.h"

#include <charconv>
#include <functional>
#include <ranges>
#include <set>

#include "file_access/open_folders.h"
#include "kernel/text/letter_case.h"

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

// The number in a name that some folder may take for one that `names` would give; 0 for others.
uint32_t NumberIn(std::u16string_view name, const ArchiveNameGenerator& names) {
  const size_t start = names.stem().size();
  if (name.size() <= start) return 0;
  const std::string rest(name.begin() + static_cast<ptrdiff_t>(start), name.end());
  uint32_t number = 0;
  std::from_chars(rest.data(), rest.data() + rest.size(), number);
  if (number >= ArchiveNameGenerator::kNewVolume) return 0;
  return ToUpper(name) == ToUpper(names.GenerateName(number)) ? number : 0;
}

using Numbers = std::set<uint32_t, std::greater<>>;

// Of all files in `folder` that are called like volumes. Only the folder that holds a file knows
// whether letter case matters: whoever opens it by the generated name learns that. Answers what
// kept the folder from listing the rest.
Common::Error ListNumbers(rio_dir& folder, const ArchiveNameGenerator& names, Numbers& numbers) {
  const std::unique_ptr<i_dir::iterator> entry(folder.begin());
  if (!entry) return folder.take_error();
  for (; !entry->has_error(); entry->next()) {
    const uint32_t number = NumberIn(entry->name(), names);
    if (number != 0 && !IsFolderKind(entry->kind())) numbers.insert(number);
  }
  Common::Error error = entry->take_error();
  return error.Is(file_errors::kEndOfFile) ? Common::Error() : error;
}

}  // namespace

VolumePlace::VolumePlace(rio_dir& root, std::u16string_view path, bool stays)
    : names_(TakeOffPath(root, path, folder_)),
      folders_(FoldersBehind(*folder_)),
      stays_(stays),
      removable_(IsRemovable(folder_->kind())) {}

std::optional<VolumeFile> VolumePlace::Open(const WantedVolume& wanted) {
  Common::Error damage;
  std::optional<VolumeFile> volume = LookFor(wanted.number.value(), wanted, damage);
  if (!volume) volume = FindNamed(ArchiveNameGenerator::kBaseName, wanted);
  if (!volume && damage) throw damage;
  return volume;
}

std::optional<VolumeFile> VolumePlace::OpenForWriting(const WantedVolume& wanted) {
  for (const uint32_t name : {wanted.number.value(), ArchiveNameGenerator::kBaseName}) {
    for (rio_dir* const folder : folders_) {
      std::unique_ptr<rio_file> file = OpenFileForWritingIn(*folder, names_.GenerateName(name));
      rio_file* const writable = file.get();
      Common::Error damage;
      std::optional<VolumeFile> volume = Examine(std::move(file), wanted, damage);
      if (!volume) continue;
      volume->writable = writable;
      volume->removable = removable_;
      return volume;
    }
  }
  return std::nullopt;
}

std::optional<VolumeFile> VolumePlace::OpenNamed(uint32_t name, const WantedVolume& wanted) {
  Common::Error damage;
  std::optional<VolumeFile> volume = LookFor(name, wanted, damage);
  if (!volume && damage) throw damage;
  return volume;
}

std::optional<VolumeFile> VolumePlace::FindNamed(uint32_t name, const WantedVolume& wanted) {
  Common::Error damage;
  return LookFor(name, wanted, damage);
}

std::optional<VolumeFile> VolumePlace::OpenAny(uint32_t name) {
  for (rio_dir* const folder : std::views::reverse(folders_)) {
    std::unique_ptr<ri_file> file = OpenFileIn(*folder, names_.GenerateName(name));
    if (!file) continue;
    VolumeFile volume{.file = std::move(file), .removable = removable_};
    if (const Common::Error error = LoadVolumeHeader(*volume.file, volume.header)) throw error;
    return volume;
  }
  return std::nullopt;
}

std::optional<VolumeFile> VolumePlace::LookFor(uint32_t name, const WantedVolume& wanted,
                                               Common::Error& damage) {
  for (rio_dir* const folder : folders_) {
    std::optional<VolumeFile> volume =
        Examine(OpenFileIn(*folder, names_.GenerateName(name)), wanted, damage);
    if (!volume) continue;
    volume->removable = removable_;
    return volume;
  }
  return std::nullopt;
}

uint32_t VolumePlace::FindNewest(const VolumeHeader& named) {
  const auto is_here = [&](uint32_t number) {
    return FindNamed(number, {named.archive_id, number, {}}).has_value();
  };
  Numbers numbers;
  bool all_listed = true;
  for (rio_dir* const folder : folders_) {
    const Common::Error damage = ListNumbers(*folder, names_, numbers);
    if (damage && !stays_ && folder == &new_files()) throw damage;
    all_listed = all_listed && !damage;
  }
  const auto base = FindNamed(ArchiveNameGenerator::kBaseName, {named.archive_id, {}, {}});
  uint32_t newest = base ? base->header.number : 0;
  for (const uint32_t number : numbers) {
    if (number <= newest) break;
    if (is_here(number)) newest = number;
  }
  if (all_listed) return newest;

  // A damaged folder may still know each name that it is asked for. Volumes may be missing before
  // the newest one: an older state must not stand in for it then.
  constexpr uint32_t kMostMissing = 1000;  // in a row
  newest = std::max(newest, named.number);
  for (uint32_t next = newest + 1; next - newest <= kMostMissing; ++next) {
    if (is_here(next)) newest = next;
  }
  return newest;
}

uint32_t VolumePlace::SettleBaseName(const VolumeHeader& named) {
  if (named.number > 1) {
    names_.StripSuffix(named.number, nullptr);
    return FindNewest(named);
  }
  // The 1 in "arc1.ext" may be the volume's number or part of the archive's name.
  const uint32_t newest = FindNewest(named);
  const ArchiveNameGenerator given = names_;
  if (newest > 1 || !names_.StripSuffix(1, nullptr)) return newest;
  const uint32_t newest_without = FindNewest(named);
  if (newest_without > 1) return newest_without;
  names_ = given;
  return newest;
}

}  // namespace backupmedia
