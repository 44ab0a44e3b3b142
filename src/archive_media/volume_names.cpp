#include "archive_media/volume_names.h"

#include "kernel/text/numbers.h"

namespace backupmedia {

namespace {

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
  return stem_ + Suffix(number) + extension_;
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
  size_t dot = name.find_last_of(u"./\\");
  if (dot == name.npos || name[dot] != u'.') dot = name.size();
  stem_ = name.substr(0, dot);
  extension_ = name.substr(dot);
}

}  // namespace backupmedia
