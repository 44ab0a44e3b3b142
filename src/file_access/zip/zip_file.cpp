#include "file_access/zip/zip_file.h"

#include <algorithm>

#include "file_access/open_folders.h"
#include "file_access/zip/zip_entries.h"

namespace {

char16_t FoldLetter(char16_t c) { return c >= u'a' && c <= u'z' ? c - u'a' + u'A' : c; }

bool Matches(std::u16string_view wanted, std::u16string_view name) {
  return std::ranges::equal(wanted, name, [](char16_t a, char16_t b) {
    return (a == u'\\' ? u'/' : FoldLetter(a)) == FoldLetter(b);
  });
}

}  // namespace

std::unique_ptr<si_dir> OpenZipFolder(ri_file& archive) {
  return std::make_unique<zip_file>(archive);
}

zip_file::zip_file(ri_file& input) : input_(input) {
  Common::Error error;
  directory_ = ReadZipDirectory(input, error);
  set_error(std::move(error));
}

zip_file::zip_file(ri_file& input, std::shared_ptr<const ZipDirectory> directory)
    : input_(input), directory_(std::move(directory)) {}

file_in_zip* zip_file::Open(const ZipEntry& entry) {
  set_error({});
  return new file_in_zip(input_, entry);
}

file_in_zip* zip_file::open_file(entry_ref entry, bool) {
  return entry.visit([&](auto named) { return Open(named); });
}

file_in_zip* zip_file::Open(const file_identifier* entry) {
  const auto* own = dynamic_cast<const zip_identifier*>(entry);
  if (own && own->place().directory == directory_) return Open(own->place().entry());
  return Refuse(Here(), file_errors::kOpenFailed);
}

file_in_zip* zip_file::Open(iterator* entry) {
  const auto* own = dynamic_cast<const zip_iterator*>(entry);
  if (own && !own->has_error() && own->place().directory == directory_) {
    return Open(own->place().entry());
  }
  return Refuse(Here(), file_errors::kOpenFailed);
}

file_in_zip* zip_file::Open(std::u16string_view name) {
  const std::unique_ptr<iterator> found(find(name));
  return found ? Open(found.get()) : nullptr;
}

zip_file* zip_file::open_dir(entry_ref entry) {
  const bool is_self = entry.visit([](auto named) {
    if constexpr (std::is_same_v<decltype(named), std::u16string_view>) return named == u".";
    return false;
  });
  if (!is_self) return Refuse(Here(), file_errors::kNotSupported);
  set_error({});
  return new zip_file(input_, directory_);
}

zip_file* zip_file::open_parent(std::u16string_view&) { return open_dir(u"."); }

i_dir::iterator* zip_file::iterator_at(const file_identifier* entry) {
  const auto* own = dynamic_cast<const zip_identifier*>(entry);
  if (!own || own->place().directory != directory_) return Refuse(Here(), file_errors::kNotFound);
  set_error({});
  return new zip_iterator(own->place());
}

i_dir::iterator* zip_file::find(std::u16string_view name) {
  std::unique_ptr<iterator> entry(begin());
  if (!entry) return nullptr;
  while (!entry->has_error()) {
    if (Matches(name, entry->name())) return entry.release();
    entry->next();
  }
  set_error(entry->take_error());
  return nullptr;
}

i_dir::iterator* zip_file::begin() {
  if (!directory_) return Refuse(Here(), file_errors::kFileCorrupted);
  set_error({});
  return new zip_iterator({directory_, 0});
}

i_dir::iterator* zip_file::self_iterator() { return Refuse(Here(), file_errors::kNotSupported); }

i_dir::relation zip_file::compare(i_dir* other) {
  return other == this ? relation::same : relation::unrelated;
}

int32_t zip_file::compare_names(const file_identifier* a, const file_identifier* b) {
  const auto* first = dynamic_cast<const zip_identifier*>(a);
  const auto* second = dynamic_cast<const zip_identifier*>(b);
  if (!first || !second) return (first ? 1 : 0) - (second ? 1 : 0);
  const size_t i = first->place().index;
  const size_t j = second->place().index;
  return i < j ? -1 : i > j ? 1 : 0;
}
