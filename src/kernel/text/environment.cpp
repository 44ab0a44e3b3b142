#include "kernel/text/environment.h"

#include "kernel/text/utf.h"
#include "platform/environment.h"

std::u16string GetEnvironmentValue(std::u16string_view name) {
  return Utf8ToWide(platform::GetEnvironmentVariable(WideToUtf8(name)));
}

bool SetEnvironmentValue(std::u16string_view name, std::u16string_view value) {
  return platform::SetEnvironmentVariable(WideToUtf8(name), WideToUtf8(value));
}
