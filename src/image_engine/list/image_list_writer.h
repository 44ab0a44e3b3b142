// Writes an image's list, and with it the image's end, which makes it valid.
#pragma once

#include "image_engine/image_file_writer.h"
#include "image_engine/image_list.h"

namespace resizer {

// Writes behind BeginAppend or BeginAt, and finishes the output. Items that are marked as deleted
// must be gone. An item that the format cannot hold is an internal error; nothing is written then.
void WriteImageList(ImageFileWriter& writer, const ImageStreamInfo& info);

// For a protected image whose list is still to come: an end that only tells how it is protected.
// Answers where that ends; 0, and nothing is written, for any other image.
uint64_t WriteProtectionEnd(ImageFileWriter& writer, const ImageStreamInfo& info);

}  // namespace resizer
