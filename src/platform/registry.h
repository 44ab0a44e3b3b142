// The part of the Windows registry that the library reads: where further libraries are installed.
//
// A text file stands in for it: /etc/zar_api/registry, or the one that the environment variable
// ZAR_REGISTRY names.
//
//   # a comment
//   [Software\Vantrel\CommonComponents]
//   libtovrel.so = /opt/vantrel/libtovrel.so
//
// %NAME% in a value stands for an environment variable. Names match exactly.
#pragma once

#include <string>
#include <string_view>

namespace platform {

// The path that a value holds. False, with the last error set, when the key or the value is
// missing, or when the value is no absolute path.
bool RegGetValueW(std::u16string_view key, std::u16string_view name, std::u16string& path);

}  // namespace platform
