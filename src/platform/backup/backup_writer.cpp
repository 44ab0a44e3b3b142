/*
 * Rebuilds a file or a link from backup data that arrives in pieces of arbitrary size. It works as
 * a state machine: a header, a name, for sparse blocks an offset, then the content, after which
 * the next header is due. Headers, offsets and reparse data are gathered until they are complete,
 * while file content is written as it comes. Finish has to be called at the end, since only it
 * notices data that stops within a stream.
 */
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <string>
#include <vector>

#include "platform/backup/reparse_data.h"
#include "platform/backup_calls.h"
#include "platform/backup_stream_id.h"
#include "platform/files/open_file.h"
#include "platform/internal/failure.h"
#include "platform/internal/little_endian.h"
#include "platform/last_error.h"

namespace platform {
namespace {

// The file is held by reference and must outlive the writer; the path is copied, as a link is
// created by it.
class LinuxBackupWriter : public BackupWriter {
 public:
  LinuxBackupWriter(File& file, std::u16string_view path) : file_(file), path_(path) {}

  bool Write(const void* buffer, uint32_t count, uint64_t& done) override {
    done = 0;
    const std::span bytes(static_cast<const uint8_t*>(buffer), count);
    while (done < count) {
      const size_t taken = Take(bytes.subspan(done));
      // Answers true when earlier bytes were taken, so callers must look at `done`. What was
      // refused is still not taken, and the failure shows when it is offered again.
      if (taken == 0) return done != 0;
      done += taken;
    }
    return true;
  }

  bool Finish() override {
    return (part_ == Part::kHeader && collected_.empty()) || Fail(ERROR_HANDLE_EOF);
  }

 private:
  enum class Part { kHeader, kName, kBlockOffset, kContent };
  using Bytes = std::span<const uint8_t>;

  // Takes bytes of the part that comes next and answers how many. 0: it failed, with nothing taken.
  size_t Take(Bytes bytes) {
    switch (part_) {
      case Part::kHeader:
        return Collect(bytes, BackupStreamId::kSize, &LinuxBackupWriter::BeginStream);
      case Part::kBlockOffset:
        return Collect(bytes, 8, &LinuxBackupWriter::BeginBlock);
      // Names are counted and passed over, not stored.
      case Part::kName: {
        const size_t taken = std::min<uint64_t>(bytes.size(), name_left_);
        name_left_ -= taken;
        if (name_left_ == 0) EndName();
        return taken;
      }
      case Part::kContent:
        // Cut to the rest of this stream, so that the next header is not taken for content.
        return TakeContent(bytes.first(std::min<uint64_t>(bytes.size(), left_)));
    }
    return 0;
  }

  // Gathers `size` bytes, which may come in pieces, and hands them to `use`.
  size_t Collect(Bytes bytes, uint64_t size, bool (LinuxBackupWriter::*use)(Bytes)) {
    // If a header of 20 bytes comes as 12 and then 15 bytes, the second call takes 8 and leaves 7
    // for the next part.
    const size_t taken = std::min<uint64_t>(bytes.size(), size - collected_.size());
    const size_t before = collected_.size();
    collected_.insert(collected_.end(), bytes.begin(), bytes.begin() + taken);
    if (collected_.size() < size) return taken;
    const std::vector<uint8_t> whole = std::exchange(collected_, {});
    if ((this->*use)(whole)) return taken;
    // Puts back what was there before this call. The answer 0 is then true, and the same bytes can
    // be offered again.
    collected_.assign(whole.begin(), whole.begin() + before);
    return 0;
  }

  // All checks come before the first change of a member, so a refused header leaves the writer
  // waiting for a header.
  bool BeginStream(Bytes header) {
    const auto stream = BackupStreamId::FromBytes(header.first<BackupStreamId::kSize>());
    const bool is_block = stream.id == BackupStream::sparse_block;
    const bool known =
        stream.id >= BackupStream::data && stream.id <= BackupStream::transactional_data;
    // A block must have room for its offset, or the subtraction of 8 below would wrap.
    if (!known || (is_block && stream.size < 8)) return Fail(ERROR_INVALID_DATA);
    if (stream.id == BackupStream::alternate_data || (is_block && stream.name_size != 0)) {
      return Fail(ERROR_PATH_NOT_FOUND);
    }
    // Reparse data is gathered in memory as a whole, so its size is limited before any of it is
    // taken.
    if (stream.id == BackupStream::reparse_data && stream.size > kLargestReparseData) {
      return Fail(ERROR_INVALID_DATA);
    }
    if ((is_block || stream.id == BackupStream::data) && !IsFile()) {
      return Fail(ERROR_ACCESS_DENIED);
    }
    id_ = stream.id;
    left_ = is_block ? stream.size - 8 : stream.size;
    offset_ = 0;
    name_left_ = stream.name_size;
    part_ = Part::kName;
    // Empty parts are skipped at once, because taking 0 bytes means failure in Write. EndName and
    // BeginBlock skip empty content for the same reason.
    if (name_left_ == 0) EndName();
    return true;
  }

  void EndName() {
    // Even an empty block goes on to its offset, which tells the file's size.
    part_ = id_ == BackupStream::sparse_block ? Part::kBlockOffset
            : left_ == 0                      ? Part::kHeader
                                              : Part::kContent;
  }

  bool BeginBlock(Bytes offset) {
    offset_ = LoadNumber(offset);
    if (left_ == 0 && !ExtendTo(offset_)) return false;
    part_ = left_ == 0 ? Part::kHeader : Part::kContent;
    return true;
  }

  // Content of kinds not named here is counted as taken and dropped.
  size_t TakeContent(Bytes bytes) {
    size_t taken = bytes.size();
    if (id_ == BackupStream::data || id_ == BackupStream::sparse_block) {
      taken = WriteAt(offset_, bytes);
      offset_ += taken;
    } else if (id_ == BackupStream::reparse_data) {
      // The sum stays the full size: of 100 bytes with 40 gathered, 60 are left. The link is made
      // when the last byte arrives.
      taken = Collect(bytes, collected_.size() + left_, &LinuxBackupWriter::BecomeLink);
    }
    if (taken == 0) return 0;
    left_ -= taken;
    if (left_ == 0) part_ = Part::kHeader;
    return taken;
  }

  // A partial write counts with the bytes it wrote, and the rest is offered again; only 0 is a
  // failure.
  size_t WriteAt(uint64_t offset, Bytes bytes) {
    uint64_t position = 0, written = 0;
    if (!SetFilePointerEx(file_, static_cast<int64_t>(offset), MoveMethod::kBegin, position)) {
      return 0;
    }
    WriteFile(file_, bytes.data(), bytes.size(), written);
    return written;
  }

  bool BecomeLink(Bytes reparse_data) {
    const auto target = LinkTargetOf(reparse_data);
    return target ? ReplaceByLink(path_, target->text) : Fail(ERROR_NOT_SUPPORTED);
  }

  bool IsFile() const {
    struct stat info;
    return fstat(file_.fd(), &info) == 0 && S_ISREG(info.st_mode);
  }

  // Grows the file but does not shorten it: 4096 bytes become 65536 for that offset, while a file
  // of 100000 stays as it is.
  bool ExtendTo(uint64_t size) {
    uint64_t position = 0;
    if (!SetFilePointerEx(file_, 0, MoveMethod::kEnd, position)) return false;
    if (position >= size) return true;
    return SetFilePointerEx(file_, static_cast<int64_t>(size), MoveMethod::kBegin, position) &&
           SetEndOfFile(file_);
  }

  File& file_;
  const std::u16string path_;

  Part part_ = Part::kHeader;
  std::vector<uint8_t> collected_;  // of a part that is used as a whole
  BackupStream id_{};
  uint64_t name_left_ = 0;
  uint64_t left_ = 0;    // of the stream's content
  uint64_t offset_ = 0;  // in the file
};

}  // namespace

std::unique_ptr<BackupWriter> BackupCalls::BackupWrite(File& file, std::u16string_view path) {
  return std::make_unique<LinuxBackupWriter>(file, path);
}

}  // namespace platform
