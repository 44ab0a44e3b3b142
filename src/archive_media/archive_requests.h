// The requests that archive streams answer, beside those of all files.
//
// Offsets count the archive's bytes from its start, whatever file they lie in.
#pragma once

#include "file_access/control_requests.h"

// Asks that the volumes of a range be at hand before they are read. Nothing happens for a length
// below 1.
struct PreloadRequest : ControlRequest<ControlCode("PRLD")> {
  int64_t offset = 0;
  int64_t length = 0;
};

// When an archive was made, for images that do not say it themselves.
struct ArchiveTimeRequest : ControlRequest<ControlCode("GFTM")> {
  int64_t time = 0;  // milliseconds since 1970-01-01 UTC; 0 when the archive cannot tell
  uint64_t identity = 0;
};

// Tells archives apart that hold an image's backups.
struct ArchiveIdentityRequest : ControlRequest<ControlCode("GIVI")> {
  uint64_t identity = 0;
};

struct VolumeCountRequest : ControlRequest<ControlCode("GVCN")> {
  uint32_t count = 0;
};

// Which volume holds a position, or where a volume lies.
struct VolumeInfoRequest : ControlRequest<ControlCode("GVIN")> {
  static constexpr uint32_t kCurrent = 0xffffffff;  // the volume at the stream's position

  int64_t position = -1;      // negative: `index` asks
  uint32_t index = kCurrent;  // from 0; also the answer
  uint64_t start = 0;
  uint64_t length = 0;
};

// The range around the stream's position that can be read without opening another volume.
struct OpenVolumesRequest : ControlRequest<ControlCode("GVBN")> {
  uint64_t start = 0;
  uint64_t length = 0;
};

// A size that the writer of a container noted for itself.
struct CommittedSizeRequest : ControlRequest<ControlCode("GLCO")> {
  uint64_t size = 0;
};

// Notes the present size; the next flush stores it.
struct MarkCommittedSizeRequest : ControlRequest<ControlCode("SLCO")> {};

// Keeps what is written from now on, also when the archive is closed without a flush.
struct PreserveRequest : ControlRequest<ControlCode("PRSV")> {};

// Bytes that belong behind the archive's data until the next flush. They replace those of the last
// request; none change nothing.
struct ReservedDataRequest : ControlRequest<ControlCode("SRSV")> {
  std::span<const uint8_t> data;
  uint32_t alignment = 1;  // of the position in the archive that the bytes were made for
};

// Writes the data written so far to disk without making it final.
struct CommitRequest : ControlRequest<ControlCode("COMT")> {};

// Deletes the volumes that lie wholly in [start, end).
struct DeleteVolumesRequest : ControlRequest<ControlCode("RMSC")> {
  uint64_t start = 0;
  uint64_t end = 0;
};

// Deletes the files that a PreserveRequest let this archive write beside its volumes.
struct DeleteReservedDataRequest : ControlRequest<ControlCode("RMTM")> {};

// Lets the files of finished volumes end at a multiple of `alignment`; 0 ends that.
struct VolumeAlignmentRequest : ControlRequest<ControlCode("SALT")> {
  uint32_t alignment = 0;
};

// Tells an archive stream which range will be read soon.
struct ReadAheadRequest : ControlRequest<ControlCode("CRGN")> {
  uint64_t offset = 0;
  uint64_t length = 0;
  uint32_t flag = 0;
};

// Moves on to the data of the file that starts next in the stream.
struct NextFileRequest : ControlRequest<ControlCode("STNF")> {};

// Which point in time the data that follows belongs to, and which one that builds on (all zeros:
// none), by their identifiers.
struct PointInTimeRequest : ControlRequest<ControlCode("PTNF")> {
  std::array<uint8_t, 16> point{};
  std::array<uint8_t, 16> base{};
};

// Asks an output how an image is to be written there.
struct OutputKindRequest : ControlRequest<ControlCode("GTRI")> {
  static constexpr uint32_t kOneList = 134;  // its list comes once, when everything is written

  const uint32_t* kind = nullptr;
};

// How much of a stream that still grows can be read.
struct AvailableSizeRequest : ControlRequest<ControlCode("AAIV")> {
  uint64_t size = 0;
};
