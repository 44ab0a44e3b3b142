// Files that a backup leaves out because the system makes them anew: paging, swap and hibernation.
#pragma once

#include <string_view>

namespace resizer {

// Case does not matter. Most of these names count only in the root folder.
bool IsExcludedSystemFile(std::u16string_view name, bool in_root);

}  // namespace resizer
