// A file's backup data as one sequence of bytes (backup_stream_id.h tells its form), out of a file
// and into one.
//
// Linux files have their data, sparse or not, and links their target. Data of other systems that a
// file here cannot hold (security, extended attributes, object ids) is passed over when it is
// written; a named stream is refused with ERROR_PATH_NOT_FOUND.
//
// The functions are virtual so that tests can put failures, or a system that has more, in their
// place. Conventions as in files.h.
#pragma once

#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <span>
#include <string_view>

#include "platform/files.h"
#include "platform/folders.h"

namespace platform {

inline constexpr uint32_t FILE_ATTRIBUTE_ENCRYPTED = 0x4000;

class BackupReader {
 public:
  virtual ~BackupReader() = default;
  // Fewer bytes than asked for without a failure mean that the data ended. `done` also counts what
  // came before a failure.
  virtual bool Read(void* buffer, uint32_t count, uint64_t& done) = 0;
  // Moves forward, at most to the end of the stream that is being read.
  virtual bool Seek(uint64_t distance, uint64_t& skipped) = 0;
  // Starts over on another opening of the same, unchanged file: the same bytes come again.
  virtual void Restart(File& file) = 0;
};

class BackupWriter {
 public:
  virtual ~BackupWriter() = default;
  // Takes at least a part of the bytes, or fails and takes none; then the call can be repeated.
  virtual bool Write(const void* buffer, uint32_t count, uint64_t& done) = 0;
  // Fails when the data ended too early.
  virtual bool Finish() = 0;
};

// A file or folder that the system itself encrypted, open for its raw form. Callbacks answer 0 to
// go on; the functions answer 0 or a Windows error.
class EncryptedFile {
 public:
  using Export = std::function<uint32_t(std::span<const uint8_t> data)>;
  using Import = std::function<uint32_t(uint8_t* data, uint32_t& length)>;  // length 0: the end

  virtual ~EncryptedFile() = default;
  virtual uint32_t Read(const Export& take) = 0;
  virtual uint32_t Write(const Import& give) = 0;
};

class BackupCalls {
 public:
  static constexpr uint32_t CREATE_FOR_IMPORT = 1;
  static constexpr uint32_t CREATE_FOR_DIR = 2;

  virtual ~BackupCalls() = default;

  virtual bool GetFileAttributesExW(std::u16string_view path, DirectoryEntry& entry);
  virtual FileHandle CreateFileW(std::u16string_view path, uint32_t access, uint32_t share,
                                 Disposition disposition, uint32_t flags);
  // `file` stays open meanwhile; null on failure.
  virtual std::unique_ptr<BackupReader> BackupRead(File& file);
  // A link is no open file: it takes the place of the entry at `path`.
  virtual std::unique_ptr<BackupWriter> BackupWrite(File& file, std::u16string_view path);
  // An import makes the file or folder, also in the place of a link. Linux has no such files:
  // always null here.
  virtual std::unique_ptr<EncryptedFile> OpenEncryptedFileRawW(std::u16string_view path,
                                                               uint32_t flags);
};

// Makes a link, also in the place of a file, another link or an empty folder; not for a target that
// names nothing on this machine.
bool ReplaceByLink(std::u16string_view path, std::u16string_view target);

// The data from which an entry's backup makes a link, looked for in the first bytes of it. Nothing
// for a file or folder.
std::optional<std::span<const uint8_t>> FindReparseData(std::span<const uint8_t> backup_data);

// Whether a file's content is in it, be it an empty one; looked for likewise.
bool HoldsContent(std::span<const uint8_t> backup_data);

// Whether reparse data gives a link here. Those to volumes and to network places do not.
bool CanBecomeLink(std::span<const uint8_t> reparse_data);

}  // namespace platform
