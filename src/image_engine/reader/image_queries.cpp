// What an image stores beside the data of its points in time and partitions.
#include <optional>

#include "archive_media/archive_requests.h"
#include "image_engine/reader/backup_image_reader.h"
#include "image_engine/records/tagged_store.h"
#include "kernel/bytes.h"
#include "kernel/text/utf.h"

namespace resizer {

namespace {

// The record that ReadPartitionProperty looks for in a partition's block of properties.
constexpr uint16_t kPropertyRecord = 0x8013;

// A wrong item counts as an internal error here, whereas Find throws InvalidFileSystem. The
// reference points into the list, so nothing is copied.
const PointInTime& GetPointInTime(const ImageList& items, uint32_t item) {
  const auto* point = items.Get<PointInTime>(item);
  if (!point) ThrowInternalError(Here(), "Internal error: not point-in-time");
  return *point;
}

// Nothing for a place behind the archive's end.
std::optional<ArchiveVolume> FindVolume(ri_file& archive, int64_t position, uint32_t number) {
  // Asks in one of two ways: by position, with kCurrent as the number, or by number, with -1 as
  // the position.
  VolumeInfoRequest request;
  request.position = position;
  request.index = number;
  archive.control(request);
  if (Common::Error error = archive.take_error()) {
    // Running past the last volume is an ordinary answer that ends the loop in GetPitVolumes. Any
    // other error is thrown.
    if (error.Is(file_errors::kEndOfFile)) return std::nullopt;
    throw error;
  }
  return ArchiveVolume{request.start, request.length, request.index};
}

// A text that ends with a NUL.
std::u16string ReadText(ByteReader& reader, std::span<const uint8_t> bytes) {
  // `bytes` must be the span that `reader` was made over, because the reader's position is used as
  // an index into it.
  const auto rest = bytes.subspan(reader.position());
  const std::string_view text(reinterpret_cast<const char*>(rest.data()), rest.size());
  const size_t length = text.find('\0');
  // A text without its NUL and one that is not valid UTF-8 are both treated as a corrupt image.
  bool valid = length != text.npos;
  std::u16string wide;
  if (valid) wide = Utf8ToWide(text.substr(0, length), &valid);
  if (!valid) throw CorruptImage(Here());
  // The NUL is skipped too: "ab" moves the reader by three bytes and an empty text by one.
  reader.Skip(length + 1);
  return wide;
}

}  // namespace

Common::Error BackupImageReaderImp::ReadPitMetadata(uint32_t item, std::string& text) {
  text.clear();
  return CatchErrors([&] {
    CriticalSectionGuard guard(lock_);
    const PointInTime& point = GetPointInTime(info_.items, item);
    // A point without metadata is a success with an empty text, which is why `text` is cleared
    // first.
    if (point.metadata.length == 0) return;
    // Uncompressed metadata also goes through a decompressor, the one for stored data, so both
    // cases share the steps below.
    const auto decompressor =
        CreateDecompressor(point.metadata_compressed ? compression::kZlib : compression::kStored);
    std::vector<uint8_t> bytes;
    const uint64_t size =
        decompressor->ProcessToBuffer(ReadBytes(list_.stream(), point.metadata), bytes);
    // Only the first `size` bytes are the result; the length of the buffer is not relied on.
    text.assign(bytes.begin(), bytes.begin() + static_cast<ptrdiff_t>(size));
  });
}

// The volume in which the next point in time begins is not counted: it holds both.
Common::Error BackupImageReaderImp::GetPitVolumes(uint32_t item,
                                                  std::vector<ArchiveVolume>& volumes) {
  volumes.clear();
  return CatchErrors([&] {
    CriticalSectionGuard guard(lock_);
    const PointInTime& point = GetPointInTime(info_.items, item);
    // For the last point in time, the volumes are counted up to the end of the archive.
    uint64_t end = stream_->size();
    ThrowIfReadFailed(Here(), *stream_);
    // The search moves `item` itself forward, which is possible because `point` was already looked
    // up with it.
    const PointInTime* next = nullptr;
    while (!next && ++item < GetItemCount()) next = info_.items.Get<PointInTime>(item);
    if (next) {
      const auto shared = FindVolume(*stream_, static_cast<int64_t>(next->start_offset),
                                     VolumeInfoRequest::kCurrent);
      if (shared) end = shared->start;
    }
    auto volume =
        FindVolume(*stream_, static_cast<int64_t>(point.start_offset), VolumeInfoRequest::kCurrent);
    // A volume counts when it ends at or before `end`. With volumes of 100 bytes, a point at 150
    // and the next at 420, the shared volume starts at 400, so those at 100, 200 and 300 are
    // listed. If both points lie in one volume, the result is empty.
    while (volume && volume->start + volume->size <= end) {
      volumes.push_back(*volume);
      volume = FindVolume(*stream_, -1, volume->number + 1);
    }
  });
}

Common::Error BackupImageReaderImp::ReadPartitionFileList(uint32_t item,
                                                          std::vector<StoredFileNote>& files) {
  return CatchErrors([&] {
    CriticalSectionGuard guard(lock_);
    const ImageRange range = Find<PartitionItem>(item).ranges[PartitionItem::kFileList];
    if (range.length == 0) return;
    const std::vector<uint8_t> block = ReadBytes(list_.stream(), range);
    // Without this check the subtraction below would wrap around for a block shorter than its
    // checksum.
    if (block.size() < sizeof(uint32_t)) throw CorruptImage(Here());
    // The last four bytes are a little-endian checksum of everything before them: a block of 100
    // bytes has 96 bytes of notes and the checksum at 96.
    const auto notes = std::span(block).first(block.size() - sizeof(uint32_t));
    if (LoadLe<uint32_t>(block.data() + notes.size()) != Adler32Large(notes)) {
      throw CorruptImage(Here());
    }
    ByteReader reader(notes);
    // The notes have no count, so they must fill the block exactly. Each takes at least four
    // bytes, two NULs and a length of zero, so the loop moves on every time.
    while (reader.remaining() != 0) {
      StoredFileNote note;
      note.first_text = ReadText(reader, notes);
      note.second_text = ReadText(reader, notes);
      const auto data = reader.ReadBytes(reader.Read<uint16_t>());
      // One check covers both the length and the bytes it announces, and has to come before the
      // data is copied.
      if (!reader.ok()) throw CorruptImage(Here());
      note.data.assign(data.begin(), data.end());
      files.push_back(std::move(note));
    }
  });
}

// A partition may have the block without this property; `value` stays as it is then.
Common::Error BackupImageReaderImp::ReadPartitionProperty(uint32_t item, std::string& value) {
  return CatchErrors([&] {
    CriticalSectionGuard guard(lock_);
    const ImageRange range = Find<PartitionItem>(item).ranges[PartitionItem::kProperties];
    // Without a block the value is emptied, in contrast to a block that lacks the property.
    if (range.length == 0) return value.clear();
    const std::vector<uint8_t> block = ReadBytes(list_.stream(), range);
    if (const auto property = StoreReader(block).Find(kPropertyRecord)) {
      value.assign(property->begin(), property->end());
    }
  });
}

}  // namespace resizer
