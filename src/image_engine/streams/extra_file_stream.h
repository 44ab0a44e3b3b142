// Reads a file that an image holds beside its partitions.
#pragma once

#include <memory>

#include "file_access/streams.h"
#include "image_engine/image_io.h"
#include "kernel/sync/critical_section.h"

namespace resizer {

// `image` is in the clear and outlives the stream, as does `lock`, which every read holds. `size`
// is the file's as its item tells it; an empty file needs no chunk index.
std::unique_ptr<ri_file> OpenExtraFileStream(ri_file& image, CriticalSection& lock,
                                             ImageRange chunk_index, uint64_t size);

}  // namespace resizer
