// A partition of an image as it is handed out.
#pragma once

#include <memory>

#include "fs_formats/bitmap.h"
#include "image_engine/image_interfaces.h"
#include "image_engine/streams/image_stream.h"
#include "kernel/sync/critical_section.h"

namespace resizer {

// Every access holds `lock`, which all partitions of an image share, as they share its stream.
// Whoever else knows the stream holds it, too.
std::unique_ptr<VirtualPartitionImage> CreateSafeImageStream(std::shared_ptr<ImageStream> stream,
                                                             CriticalSection& lock,
                                                             Bitmap kept_files);

}  // namespace resizer
