#include "platform/letter_case.h"

#include <locale.h>
#include <wctype.h>

namespace platform {
namespace {

// Where the system lacks C.UTF-8, only ASCII letters have a case.
class UnicodeLocale {
 public:
  ~UnicodeLocale() { freelocale(locale_); }

  static locale_t Get() {
    static const UnicodeLocale locale;
    return locale.locale_;
  }

 private:
  UnicodeLocale() : locale_(newlocale(LC_CTYPE_MASK, "C.UTF-8", nullptr)) {
    if (!locale_) locale_ = newlocale(LC_CTYPE_MASK, "C", nullptr);
  }

  locale_t locale_;
};

// Windows pairs letters one to one. Linux also folds variants, such as the micro sign into the
// Greek capital: two files that differ in such a letter would become one.
template <auto There, auto Back>
char16_t Partner(char16_t letter) {
  const wint_t partner = There(letter, UnicodeLocale::Get());
  const bool paired = partner <= 0xffff && Back(partner, UnicodeLocale::Get()) == letter;
  return paired ? static_cast<char16_t>(partner) : letter;
}

}  // namespace

char16_t UpperCase(char16_t letter) { return Partner<towupper_l, towlower_l>(letter); }
char16_t LowerCase(char16_t letter) { return Partner<towlower_l, towupper_l>(letter); }

}  // namespace platform
