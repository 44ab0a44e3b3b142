// How data is cut into segments on its way into an enciphered archive.
//
// A writer pads its data where an encrypting output must start a new segment; outputs that need no
// padding answer "not supported".
#pragma once

#include "file_access/control_requests.h"

// Opens a segment for data that the writer is about to write at `position`.
struct OpenSegmentRequest : ControlRequest<ControlCode("WPAD")> {
  uint64_t position = 0;
  uint64_t added = 0;      // bytes that the output put in front of the data
  uint32_t alignment = 1;  // of what the output can pad at the segment's end
  bool ask_again = false;  // whether records that follow need the request, too
};

// Ends the open segment.
struct CloseSegmentRequest : ControlRequest<ControlCode("FLEN")> {
  uint64_t added = 0;  // zero bytes that the output put behind the data
};

// What kind of data is written next.
struct DataClassRequest : ControlRequest<ControlCode("HDCH")> {
  uint32_t data_class = 0;
};

// How many bytes an encrypting output hands on at once.
struct OutputBufferRequest : ControlRequest<ControlCode("CRBF")> {
  uint32_t size = 0;
};
