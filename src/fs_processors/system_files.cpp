/*
 * Decides by its name alone whether a file is left out of a backup: a few names count in any
 * folder, the others in the root folder only.
 */
#include "fs_processors/system_files.h"

#include <algorithm>

namespace resizer {

namespace {

constexpr std::u16string_view kInRoot[] = {
    u"386SPART.PAR", u"AMIZVSUS.PMF", u"DOS DATA.SF",  u"GHOST.DTA",    u"HIBERFIL.SYS",
    u"HIBRN8.DAT",   u"HYBERN8",      u"NAVSYSL.DAT",  u"NAVSYSR.DAT",  u"PAGEFILE.SYS",
    u"PGPWDE01",     u"PM_HIBER.BIN", u"PROT_INS.SYS", u"SAVE2DSK.BIN", u"SAVETO.DSK",
    u"SPART.PAR",    u"SWAPFILE.SYS", u"SWAPPER.DAT",  u"TOSHIBER.DAT", u"VIRTPART.DAT",
};
constexpr std::u16string_view kAnywhere[] = {u"VMMHIBER.W9X", u"WIN386.SWP"};

constexpr char16_t ToUpper(char16_t c) { return c >= u'a' && c <= u'z' ? c - (u'a' - u'A') : c; }

}  // namespace

bool IsExcludedSystemFile(std::u16string_view name, bool in_root) {
  const auto is_name = [&](std::u16string_view known) {
    // Only the file's name goes through ToUpper, which changes just the letters a to z, so new
    // names in the lists must be in capitals.
    return std::ranges::equal(name, known, {}, ToUpper);
  };
  return std::ranges::any_of(kAnywhere, is_name) ||
         (in_root && std::ranges::any_of(kInRoot, is_name));
}

}  // namespace resizer
