// Names of an archive's files: a number between the stem and the extension of the base name.
//
//   ArchiveNameGenerator names(u"D:\\b\\arc.ext");
//   names.GenerateName(2);  // D:\b\arc2.ext
#pragma once

#include <cstdint>
#include <string>
#include <string_view>

#include "file_access/folders.h"

namespace backupmedia {

class ArchiveNameGenerator {
 public:
  static constexpr uint32_t kBaseName = 0;
  static constexpr uint32_t kNewVolume = 0xfffffffd;              // arc$3.ext
  static constexpr uint32_t kReservedDataTemporary = 0xfffffffe;  // arc$2.ext
  static constexpr uint32_t kReservedData = 0xffffffff;           // arc$1.ext

  explicit ArchiveNameGenerator(std::u16string_view name) { SetName(name); }

  std::u16string GenerateName(uint32_t number) const;

  // The base name without its extension; names of all the archive's files begin with it.
  const std::u16string& stem() const { return stem_; }

  // Takes `number` off the end of the base name, which belonged to that volume. False, and nothing
  // changed, when it does not stand there or is the whole file name; only `folder` can tell the
  // latter for a name with a path.
  bool StripSuffix(uint32_t number, i_dir* folder);

  void SetName(std::u16string_view name);

 private:
  std::u16string stem_;
  std::u16string extension_;  // with its dot
  bool veils_end_ = true;     // not for a name with an end that its folder drops anyway
};

}  // namespace backupmedia
