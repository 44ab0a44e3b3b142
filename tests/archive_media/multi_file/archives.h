// Archives of volume files for the tests of this folder.
#pragma once

#include <memory>
#include <sstream>
#include <string>
#include <string_view>
#include <vector>

#include "archive_media/archive_media.h"
#include "archive_media/multi_file/making_room.h"
#include "archive_media/volume_header.h"
#include "file_access/union/list_union_dir.h"
#include "tests/fixtures/memory_dir.h"

namespace backupmedia::testing {

using Bytes = std::vector<uint8_t>;
using FileMap = fixtures::MemoryDir::FileMap;

inline constexpr int64_t kNoLimit = 0x7fffffffffffffff;

inline Bytes Text(std::string_view text) { return {text.begin(), text.end()}; }

inline void Append(Bytes& bytes, const auto& more) {
  bytes.insert(bytes.end(), more.begin(), more.end());
}

// Volumes of one archive, each made behind the ones before it.
class VolumeMaker {
 public:
  explicit VolumeMaker(uint64_t archive_id) : archive_id_(archive_id) {}

  // `ends_archive`: with a volume table.
  Bytes Next(std::string_view data, bool ends_archive, uint32_t padding = 5) {
    VolumeHeader header =
        MakeVolumeHeader(archive_id_, static_cast<uint32_t>(table_.size()) + 1, padding);
    SealVolumeHeader(header);
    table_.push_back({header.tag, data.size()});
    Bytes file;
    Append(file, VolumeHeaderBytes(header));
    file.resize(header.data_offset);
    Append(file, data);
    if (ends_archive) Append(file, EndOfVolumeBytes(header, table_));
    return file;
  }

  // As a change leaves it that was interrupted.
  Bytes Unfinished(std::string_view data) {
    Bytes file = Next(data, false, kGrowingMark.size());
    std::ranges::copy(kGrowingMark, file.begin() + VolumeHeader::kSize);
    return file;
  }

  const std::vector<VolumeEntry>& table() const { return table_; }

 private:
  const uint64_t archive_id_;
  std::vector<VolumeEntry> table_;
};

// New files go to the first folder.
inline std::unique_ptr<list_union_dir> Unite(rio_dir& first, rio_dir& second) {
  auto members = std::make_shared<dir_list>();
  members->emplace_back(first.open_dir(u"."));
  members->emplace_back(second.open_dir(u"."));
  return std::make_unique<list_union_dir>(std::move(members));
}

inline std::unique_ptr<rio_file> Open(rio_dir& folder, std::u16string_view name,
                                      Common::Error& error, int64_t limit = kNoLimit,
                                      bool reopen = false) {
  std::unique_ptr<rio_file> archive;
  error = CreateArchiveWriter(folder, name, nullptr, limit, reopen, archive);
  return archive;
}

// As much as comes.
inline std::string Read(ri_file& archive, uint64_t position, uint64_t count) {
  std::string text(count, '\0');
  uint64_t done = 0;
  archive.seek_set(position);
  archive.read(text.data(), count, done);
  text.resize(done);
  return text;
}

inline std::string ReadAll(ri_file& archive) { return Read(archive, 0, archive.size() + 1); }

// An archive's text as a new object sees it, or "error" and the error's code. Zeros, which align
// reserved bytes, are left out.
inline std::string Content(rio_dir& folder, std::u16string_view name) {
  Common::Error error;
  const auto archive = Open(folder, name, error);
  std::string text = archive ? ReadAll(*archive) : "";
  if (archive && archive->has_error()) error = archive->take_error();
  std::erase(text, '\0');
  if (!error) return text;
  std::ostringstream code;
  code << "error " << std::hex << error.Code();
  return code.str();
}

// Appends and makes it final; answers the code of the first error.
inline uint32_t Add(rio_file& archive, std::string_view text) {
  archive.seek_end(0);
  WriteExact(archive, text.data(), text.size());
  archive.flush();
  return archive.take_error().Code();
}

}  // namespace backupmedia::testing
