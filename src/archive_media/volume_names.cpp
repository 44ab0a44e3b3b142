#include "archive_media/volume_names.h"

#include "kernel/text/numbers.h"

namespace backupmedia {

namespace {

// A dot or space that really ends a name stands there as a private character (platform/paths.h).
constexpr char16_t kVeil = 0xf000;
bool IsDroppedAtEnd(int unit) { return unit == u'.' || unit == u' '; }

std::u16string Suffix(uint32_t number) {
  switch (number) {
    case ArchiveNameGenerator::kBaseName:
      return {};
    case ArchiveNameGenerator::kNewVolume:
      return u"$3";
    case ArchiveNameGenerator::kReservedDataTemporary:
      return u"$2";
    case ArchiveNameGenerator::kReservedData:
      return u"$1";
  }
  return FormatUInt32(number);
}

}  // namespace

std::u16string ArchiveNameGenerator::GenerateName(uint32_t number) const {
  std::u16string name = stem_ + Suffix(number) + extension_;
  if (veils_end_ && !name.empty() && IsDroppedAtEnd(name.back())) name.back() += kVeil;
  return name;
}

bool ArchiveNameGenerator::StripSuffix(uint32_t number, i_dir* folder) {
  const std::u16string suffix = Suffix(number);
  if (suffix.empty() || stem_.size() <= suffix.size() || !stem_.ends_with(suffix)) return false;
  const size_t rest = stem_.size() - suffix.size();
  if (folder && folder->is_separator(stem_[rest - 1])) return false;
  stem_.resize(rest);
  return true;
}

void ArchiveNameGenerator::SetName(std::u16string_view name) {
  std::u16string plain(name);
  veils_end_ = name.empty() || !IsDroppedAtEnd(name.back());
  if (veils_end_ && !name.empty() && IsDroppedAtEnd(name.back() - kVeil)) plain.back() -= kVeil;
  size_t dot = plain.find_last_of(u"./\\");
  if (dot == plain.npos || plain[dot] != u'.') dot = plain.size();
  stem_ = plain.substr(0, dot);
  extension_ = plain.substr(dot);
}

}  // namespace backupmedia
