// Changing a sorted list of extents, as a page of a block map holds it.
#pragma once

#include <vector>

#include "archive_media/container/page_format.h"

namespace backupmedia {

// Makes `extents` say what `added` says about its logical blocks, whatever they said before;
// physical block 0 leaves them unmapped. Runs that continue each other become one extent. Answers
// whether the list changed.
bool EnterExtent(std::vector<BlockExtent>& extents, const BlockExtent& added);

}  // namespace backupmedia
