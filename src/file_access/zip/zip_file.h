// A zip archive as a folder that can only be read: a flat list of members, each named by its whole
// path.
//
// The archive may lie anywhere in its stream, behind other data and before up to 65,513 further
// bytes; so it can be appended to a program. Members are stored or deflated. Archives in several
// parts or in the 64-bit format are not read.
#pragma once

#include <memory>

#include "file_access/folders.h"
#include "file_access/zip/file_in_zip.h"
#include "file_access/zip/zip_directory.h"

class zip_file : public si_dir {
 public:
  // `input` outlives the folder and everything that it hands out. When it holds no readable
  // archive, that is recorded on the folder, and every later look for a member fails.
  explicit zip_file(ri_file& input);

  // A member whose own opening failed comes back with the error recorded on it.
  file_in_zip* open_file(entry_ref entry, bool share) override;

  // The only folder is ".".
  zip_file* open_dir(entry_ref entry) override;
  zip_file* open_parent(std::u16string_view& name) override;  // leaves the name as it is

  iterator* iterator_at(const file_identifier* entry) override;
  // Lower and upper case of a to z are the same, and '\' is taken as '/'. A name that is not there
  // leaves "end of file" on the folder.
  iterator* find(std::u16string_view name) override;
  iterator* begin() override;
  iterator* self_iterator() override;

  relation compare(i_dir* other) override;
  int32_t compare_names(const file_identifier* a, const file_identifier* b) override;

  // Where the archive begins in its stream; 0 when there is none.
  uint64_t archive_offset() const { return directory_ ? directory_->archive_offset : 0; }

 private:
  zip_file(ri_file& input, std::shared_ptr<const ZipDirectory> directory);

  file_in_zip* Open(const ZipEntry& entry);
  file_in_zip* Open(const file_identifier* entry);
  file_in_zip* Open(iterator* entry);
  file_in_zip* Open(std::u16string_view name);

  ri_file& input_;
  std::shared_ptr<const ZipDirectory> directory_;  // null when there is no readable archive
};
