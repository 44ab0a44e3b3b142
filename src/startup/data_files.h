// Finds the data files that travel with the library: beside it, in the zip archive of its name with
// the extension .dat, or, when there is no such archive, in one appended to the library itself.
//
// All come from one place: when the first one asked for does not lie beside the library, the others
// are not looked for there either.
#pragma once

#include <memory>
#include <optional>
#include <string>
#include <string_view>

#include "file_access/folders.h"

class DataFiles {
 public:
  explicit DataFiles(std::u16string library_path) : library_path_(std::move(library_path)) {}

  // The whole file; empty when it is missing, cannot be read or is larger than any data file.
  std::string Read(std::u16string_view name);

 private:
  std::unique_ptr<i_file> Open(std::u16string_view name);
  std::unique_ptr<i_file> OpenBeside(std::u16string_view name) const;
  std::unique_ptr<i_file> OpenInArchive(std::u16string_view name);

  const std::u16string library_path_;
  std::optional<bool> lie_beside_;  // decided by the first file
  std::unique_ptr<ri_file> archive_stream_;
  std::unique_ptr<si_dir> archive_;  // over the stream
};
