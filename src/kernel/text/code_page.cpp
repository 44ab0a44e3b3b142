#include "kernel/text/code_page.h"

namespace {

// Bytes 0x80 to 0xFF; those below are ASCII.
constexpr std::u16string_view kUpperHalf =
    u"ÇüéâäàåçêëèïîìÄÅ"
    u"ÉæÆôöòûùÿÖÜ¢£¥₧ƒ"
    u"áíóúñÑªº¿⌐¬½¼¡«»"
    u"░▒▓│┤╡╢╖╕╣║╗╝╜╛┐"
    u"└┴┬├─┼╞╟╚╔╩╦╠═╬╧"
    u"╨╤╥╙╘╒╓╫╪┘┌█▄▌▐▀"
    u"αßΓπΣσµτΦΘΩδ∞φε∩"
    u"≡±≥≤⌠⌡÷≈°∙·√ⁿ²■\u00a0";
static_assert(kUpperHalf.size() == 128);

}  // namespace

std::string WideToOem(std::u16string_view text) {
  std::string bytes;
  for (const char16_t unit : text.substr(0, text.find(u'\0'))) {
    if (unit < 0x80) {
      bytes.push_back(static_cast<char>(unit));
      continue;
    }
    const size_t place = kUpperHalf.find(unit);
    bytes.push_back(place == kUpperHalf.npos ? '?' : static_cast<char>(0x80 + place));
  }
  return bytes;
}

std::u16string OemToWide(std::string_view bytes) {
  std::u16string text;
  for (const char c : bytes.substr(0, bytes.find('\0'))) {
    const auto byte = static_cast<unsigned char>(c);
    text.push_back(byte < 0x80 ? byte : kUpperHalf[byte - 0x80]);
  }
  return text;
}
