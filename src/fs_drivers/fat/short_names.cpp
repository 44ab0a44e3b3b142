/*
 * Turns file names into the 11 bytes of the 8.3 form. ToShortName accepts just those that have
 * this form already, while MakeShortNameBasis shortens others and records what that cost. Both
 * work on the name in upper case and end with HideMark, without which some names would read as
 * deleted entries.
 */
#include "fs_drivers/fat/short_names.h"

#include <algorithm>
#include <string>

#include "fs_drivers/failure.h"
#include "kernel/errors/error.h"
#include "kernel/text/code_page.h"
#include "kernel/text/letter_case.h"

namespace {

constexpr uint32_t kBaseSize = 8;
constexpr uint8_t kReplacement = '_';

// The byte that starts a deleted entry has a substitute as the first one of a name.
void HideMark(fat::ShortName& name) {
  if (name[0] == fat::entry::kDeleted) name[0] = fat::entry::kStandsForE5;
}

// Sizes count bytes of the code page, not characters. A space at the end could not be told from
// the padding.
bool IsPart(std::string_view part, size_t limit) {
  return part.size() <= limit && !part.ends_with(' ');
}

// The last dot, unless nothing but dots and spaces stands before it.
size_t FindExtension(std::u16string_view name) {
  const size_t dot = name.rfind(u'.');
  // ".profile" has no extension: its first other character is at 1, behind the dot at 0.
  return dot != name.npos && name.find_first_not_of(u". ") < dot ? dot : name.npos;
}

// The byte for a character; 0 when it is left out, kReplacement when there is none.
uint8_t ToShortNameByte(char16_t c) {
  if (c < 0x20 || std::u16string_view(u"\"*/:<>?\\|").find(c) != std::u16string_view::npos) {
    Fail(Here(), file_errors::kCreateFailed);
  }
  if (c == u' ' || c == u'.') return 0;
  if (std::u16string_view(u"+,;=[]").find(c) != std::u16string_view::npos) return kReplacement;
  const auto byte = static_cast<uint8_t>(WideToOem({&c, 1})[0]);
  // A real question mark was refused above, so this one means that the code page lacks the
  // character.
  return byte == '?' ? kReplacement : byte;
}

}  // namespace

std::optional<fat::ShortName> ToShortName(std::u16string_view name) {
  const std::string bytes = WideToOem(ToUpper(name));
  const size_t dot = std::min(bytes.find('.'), bytes.size());
  const std::string_view base = std::string_view(bytes).substr(0, dot);
  const std::string_view extension =
      std::string_view(bytes).substr(std::min(dot + 1, bytes.size()));
  // "README." passes with an empty extension, but ".profile" fails for its empty base.
  if (base.empty() || !IsPart(base, kBaseSize) || !IsPart(extension, 3) ||
      extension.find('.') != extension.npos || bytes.find('?') != bytes.npos) {
    return std::nullopt;
  }
  fat::ShortName result = fat::kBlankName;
  std::ranges::copy(base, result.begin());
  std::ranges::copy(extension, result.begin() + kBaseSize);
  HideMark(result);
  return result;
}

// "My file.text" becomes "MYFILE  TEX": the space and the last T are dropped, so it is not
// lossless, and the tails may start at 6 or 2.
ShortNameBasis MakeShortNameBasis(std::u16string_view name) {
  const std::u16string upper = ToUpper(name);
  const size_t extension = FindExtension(upper);
  ShortNameBasis basis;
  uint32_t base_size = 0;
  uint32_t size = 0;
  uint32_t limit = kBaseSize;
  for (size_t i = 0; i < upper.size(); ++i) {
    if (i == extension) {
      size = kBaseSize;
      limit = static_cast<uint32_t>(basis.name.size());
      continue;
    }
    const uint8_t byte = size < limit ? ToShortNameByte(upper[i]) : 0;
    // An underscore that the name itself has is no loss.
    if (byte == 0 || (byte == kReplacement && upper[i] != kReplacement)) basis.lossless = false;
    if (upper[i] > 0x7f) basis.needs_long_name = true;
    if (byte == 0) continue;
    basis.name[size++] = byte;
    // Stops growing at the extension, where the limit becomes 11.
    if (limit == kBaseSize) base_size = size;
  }
  // Happens for names of nothing but dots and spaces.
  if (base_size == 0) {
    basis.name[0] = kReplacement;
    basis.lossless = false;
    base_size = 1;
  }
  HideMark(basis.name);
  // Either tail then ends within the 8 bytes of the base: "~3F2A1" from 2, "~1" from 6.
  basis.long_tail_position = std::min(base_size, 2u);
  basis.short_tail_position = std::min(base_size, 6u);
  basis.needs_long_name = basis.needs_long_name || !basis.lossless || upper != name;
  return basis;
}
