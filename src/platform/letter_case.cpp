#include "platform/letter_case.h"

#include <locale.h>
#include <wctype.h>

namespace platform {
namespace {

// Where the system lacks C.UTF-8, only ASCII letters have a case.
class UnicodeLocale {
 public:
  UnicodeLocale() : locale_(newlocale(LC_CTYPE_MASK, "C.UTF-8", nullptr)) {
    if (!locale_) locale_ = newlocale(LC_CTYPE_MASK, "C", nullptr);
  }
  ~UnicodeLocale() { freelocale(locale_); }
  UnicodeLocale(const UnicodeLocale&) = delete;
  UnicodeLocale& operator=(const UnicodeLocale&) = delete;

  locale_t get() const { return locale_; }

 private:
  locale_t locale_;
};

// Windows pairs letters one to one. Linux also folds variants, such as the micro sign into the
// Greek capital: two files that differ in such a letter would become one.
template <auto There, auto Back>
void TakePartners(std::span<char16_t> letters) {
  const UnicodeLocale locale;
  for (char16_t& letter : letters) {
    const wint_t partner = There(letter, locale.get());
    if (partner <= 0xffff && Back(partner, locale.get()) == letter) letter = partner;
  }
}

}  // namespace

void ToUpperCase(std::span<char16_t> letters) { TakePartners<towupper_l, towlower_l>(letters); }
void ToLowerCase(std::span<char16_t> letters) { TakePartners<towlower_l, towupper_l>(letters); }

}  // namespace platform
