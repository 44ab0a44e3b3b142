// Extent trees that need more room after a copy, because extents fell apart.
#pragma once

#include "fs_processors/ext/content_update.h"

namespace resizer {

// Before the copy: finds them. Answers how many blocks they may take beyond those they have.
uint64_t FindFragmentedTrees(ExtVolume& source, const ExtUsage& usage, const BlockMoves& moves,
                             ContentUpdate& update);

// After it: makes them anew. `used` are the target's blocks, and change.
void RebuildFragmentedTrees(ExtVolume& source, ExtVolume& target, const BlockMoves& moves,
                            const InodeNumbers& numbers, const std::vector<uint32_t>& inodes,
                            Bitmap& used);

}  // namespace resizer
