#include "startup/data_files.h"

#include <utility>

#include "file_access/open_folders.h"

namespace {

constexpr size_t kMaximumSize = 16 << 20;

std::unique_ptr<ri_file> OpenFile(std::u16string_view path) {
  return std::unique_ptr<ri_file>(OpenSystemRoot()->open_file(path, /*share=*/false));
}

size_t NameStart(std::u16string_view path) { return path.find_last_of(u"\\/") + 1; }

std::u16string ArchivePath(std::u16string_view library_path) {
  const size_t extension = library_path.rfind(u'.');
  const bool has_extension = extension != library_path.npos && extension > NameStart(library_path);
  return std::u16string(library_path.substr(0, has_extension ? extension : library_path.npos)) +
         u".dat";
}

std::string ReadAll(i_file& file) {
  std::string content;
  char buffer[32768];
  uint64_t done = 0;
  do {
    file.read(buffer, sizeof buffer, done);
    content.append(buffer, done);
  } while (done != 0 && !file.has_error() && content.size() <= kMaximumSize);
  const bool usable = !file.has_error() && content.size() <= kMaximumSize;
  return usable ? content : std::string();
}

}  // namespace

std::string DataFiles::Read(std::u16string_view name) {
  const std::unique_ptr<i_file> file = Open(name);
  return file ? ReadAll(*file) : std::string();
}

std::unique_ptr<i_file> DataFiles::Open(std::u16string_view name) {
  if (NameStart(library_path_) == 0) return nullptr;  // a bare name would mean the current folder
  std::unique_ptr<i_file> file;
  if (lie_beside_.value_or(true)) file = OpenBeside(name);
  if (!lie_beside_) lie_beside_ = file != nullptr;
  return file ? std::move(file) : OpenInArchive(name);
}

std::unique_ptr<i_file> DataFiles::OpenBeside(std::u16string_view name) const {
  return OpenFile(library_path_.substr(0, NameStart(library_path_)).append(name));
}

std::unique_ptr<i_file> DataFiles::OpenInArchive(std::u16string_view name) {
  if (!archive_) {
    archive_stream_ = OpenFile(ArchivePath(library_path_));
    if (!archive_stream_) archive_stream_ = OpenFile(library_path_);
    if (!archive_stream_) return nullptr;
    archive_ = OpenZipFolder(*archive_stream_);
  }
  return std::unique_ptr<i_file>(archive_->open_file(name, false));
}
