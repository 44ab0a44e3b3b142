/*
 * Presents an open file as backup data: a sequence of streams, each a header with its content. The
 * kind of the file decides which streams are described, and the whole list is made before reading
 * starts; a folder gives an empty list. File content is not held in memory but read from its range
 * when the caller gets there. Reading and seeking share one place, made of the stream's index and
 * a position in it.
 */
#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <climits>
#include <cstring>
#include <vector>

#include "platform/backup/reparse_data.h"
#include "platform/backup_calls.h"
#include "platform/backup_stream_id.h"
#include "platform/files/open_file.h"
#include "platform/internal/failure.h"
#include "platform/internal/little_endian.h"
#include "platform/last_error.h"
#include "platform/paths.h"

namespace platform {
namespace {

// Bytes at hand, followed by a range of the file.
struct Stream {
  std::vector<uint8_t> head;
  uint64_t offset = 0;
  uint64_t length = 0;

  uint64_t size() const { return head.size() + length; }
};

// Borrows the file, which must live as long as it is read from. Between calls the position lies
// before the current stream's end, or the index is behind the last stream; this holds because each
// stream has at least its header.
class LinuxBackupReader : public BackupReader {
 public:
  LinuxBackupReader(File& file, std::vector<Stream> streams)
      : file_(&file), streams_(std::move(streams)) {}

  // At the end of the data it answers true with `done` at 0. On failure `done` still counts what
  // was read before.
  bool Read(void* buffer, uint32_t count, uint64_t& done) override {
    done = 0;
    auto* bytes = static_cast<uint8_t*>(buffer);
    while (done < count && stream_ < streams_.size()) {
      uint64_t read = 0;
      const bool ok = ReadStream(bytes + done, count - done, read);
      done += read;
      position_ += read;
      if (!ok) return false;
      if (position_ == streams_[stream_].size()) ++stream_, position_ = 0;
    }
    return true;
  }

  // Skips within the current stream only. With 30 bytes left, a distance of 100 skips 30, and the
  // next read begins with the following header.
  bool Seek(uint64_t distance, uint64_t& skipped) override {
    skipped = 0;
    if (stream_ == streams_.size()) return Fail(ERROR_HANDLE_EOF);
    skipped = std::min(distance, streams_[stream_].size() - position_);
    position_ += skipped;
    if (position_ == streams_[stream_].size()) ++stream_, position_ = 0;
    return true;
  }

  // The list of streams is kept, so `file` must have the layout that was described at first.
  void Restart(File& file) override {
    file_ = &file;
    stream_ = 0;
    position_ = 0;
  }

 private:
  // Reads from the head or from the file, whichever comes next.
  bool ReadStream(uint8_t* buffer, uint64_t count, uint64_t& done) {
    const Stream& stream = streams_[stream_];
    // One call serves the head or the file, not both; the loop in Read calls again for the rest.
    if (position_ < stream.head.size()) {
      done = std::min<uint64_t>(count, stream.head.size() - position_);
      std::memcpy(buffer, stream.head.data() + position_, done);
      return true;
    }
    const uint64_t in_file = position_ - stream.head.size();
    const uint64_t wanted = std::min(count, stream.length - in_file);
    // Set for each read, so it does not matter where the file's position was left.
    file_->position = stream.offset + in_file;
    if (!ReadFile(*file_, buffer, wanted, done)) return false;
    return done == wanted || Fail(ERROR_HANDLE_EOF);  // the file has become shorter
  }

  File* file_;
  const std::vector<Stream> streams_;
  size_t stream_ = 0;
  uint64_t position_ = 0;  // in that stream
};

Stream Header(const BackupStreamId& id) { return {.head = id.ToBytes()}; }

// A file without holes becomes one data stream. One with holes becomes an empty data stream marked
// as sparse, followed by a block for each allocated range.
bool DescribeData(File& file, uint64_t size, std::vector<Stream>& streams) {
  std::vector<FileRange> ranges;
  if (!QueryAllocatedRanges(file, 0, size, ranges)) return false;
  // An empty file has no ranges but counts as whole, and gives a header alone.
  const bool whole = size == 0 || (ranges.size() == 1 && ranges[0].length == size);
  if (whole) {
    streams.push_back(Header({.id = BackupStream::data, .size = size}));
    streams.back().length = size;
    return true;
  }

  streams.push_back(Header({.id = BackupStream::data, .attributes = BackupStreamId::kSparse}));
  const bool ends_in_hole = ranges.empty() || ranges.back().offset + ranges.back().length < size;
  // For a file of 1 MiB with only its first 64 KiB allocated, an empty block at 1048576 follows
  // the block at 0. Without it a hole at the end would be lost.
  if (ends_in_hole) ranges.push_back({size, 0});  // tells the file's size
  for (const FileRange& range : ranges) {
    // The size includes the 8 bytes of the offset before the data: 4096 bytes of data give 4104.
    Stream block = Header({.id = BackupStream::sparse_block,
                           .attributes = BackupStreamId::kSparse,
                           .size = range.length + 8});
    AppendNumber(block.head, 8, range.offset);
    block.offset = range.offset;
    block.length = range.length;
    streams.push_back(std::move(block));
  }
  return true;
}

bool DescribeLink(const File& link, std::vector<Stream>& streams) {
  char text[PATH_MAX];
  // With an empty path readlinkat reads the link that the descriptor itself refers to. It adds no
  // terminating zero, so the length is needed.
  const ssize_t length = readlinkat(link.fd(), "", text, sizeof(text));
  if (length < 0) return FailFromErrno();
  const std::string_view target(text, static_cast<size_t>(length));
  const std::vector<uint8_t> data =
      ReparseDataOf({.text = PathFromLinux(target), .relative = !target.starts_with('/')});
  Stream stream = Header({.id = BackupStream::reparse_data, .size = data.size()});
  stream.head.insert(stream.head.end(), data.begin(), data.end());
  streams.push_back(std::move(stream));
  return true;
}

}  // namespace

std::unique_ptr<BackupReader> BackupCalls::BackupRead(File& file) {
  struct stat info;
  std::vector<Stream> streams;
  if (fstat(file.fd(), &info) != 0) {
    FailFromErrno();
    return nullptr;
  }
  // A folder succeeds without streams; kinds other than files, links and folders are refused.
  const bool ok = S_ISREG(info.st_mode)   ? DescribeData(file, info.st_size, streams)
                  : S_ISLNK(info.st_mode) ? DescribeLink(file, streams)
                                          : S_ISDIR(info.st_mode) || Fail(ERROR_NOT_SUPPORTED);
  return ok ? std::make_unique<LinuxBackupReader>(file, std::move(streams)) : nullptr;
}

}  // namespace platform
