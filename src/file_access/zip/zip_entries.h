// How a zip folder's members are listed and named.
#pragma once

#include "file_access/folders.h"
#include "file_access/zip/zip_directory.h"

// A member's place in the directory, which it keeps alive.
struct ZipPlace {
  std::shared_ptr<const ZipDirectory> directory;
  size_t index;

  const ZipEntry& entry() const { return directory->entries[index]; }
};

class zip_identifier : public file_identifier {
 public:
  explicit zip_identifier(ZipPlace place) : place_(std::move(place)) {}

  zip_identifier* clone() const override { return new zip_identifier(place_); }
  const ZipPlace& place() const { return place_; }

 private:
  const ZipPlace place_;
};

class zip_iterator : public i_dir::iterator {
 public:
  explicit zip_iterator(ZipPlace place) : place_(std::move(place)) {}

  void next() override {
    if (has_error()) return;
    if (place_.index + 1 < place_.directory->entries.size()) {
      ++place_.index;
    } else {
      set_error(Common::Error(Here(), file_errors::kEndOfFile));
    }
  }
  zip_identifier* identifier() override { return new zip_identifier(place_); }
  std::u16string_view name() override { return place_.entry().name; }
  uint64_t size() override { return place_.entry().size; }
  uint64_t allocated_size() override { return place_.entry().compressed_size; }
  object_kind kind() override { return object_kind::file; }

  const ZipPlace& place() const { return place_; }

 private:
  ZipPlace place_;
};
