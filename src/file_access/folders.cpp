/*
 * Holds the defaults of the folder interfaces: an optional operation defined here records
 * kNotSupported on the folder and answers null or an empty value until a class overrides it.
 * Around them stands what the folders share: getting a name out of an entry_ref, handing out a new
 * listing and recognising a missing file. Nothing throws, so a caller learns of a refusal from the
 * recorded error.
 */
#include "file_access/folders.h"

#include "file_access/control_requests.h"
#include "kernel/errors/status.h"
#include "platform/last_error.h"

namespace {

// Folders replace an older error.
void RecordNotSupported(file_object& folder, ErrorSiteId site) {
  folder.set_error(Common::Error(site, file_errors::kNotSupported));
}

}  // namespace

// The visitor takes its argument by value, so decltype(named) is exactly one of the variant's
// types. A null or failed iterator, a null identifier and one of another class all give an empty
// name.
std::u16string_view entry_ref::name() const {
  return visit([](auto named) -> std::u16string_view {
    if constexpr (std::is_same_v<decltype(named), std::u16string_view>) {
      return named;
    } else if constexpr (std::is_same_v<decltype(named), folder_iterator*>) {
      return file_object::failed(named) ? std::u16string_view() : named->name();
    } else {
      const auto* identifier = dynamic_cast<const the_identifier*>(named);
      return identifier ? identifier->name() : std::u16string_view();
    }
  });
}

// Refuse() returns nullptr_t, so one body fits each of the narrowing result types.
i_dir* i_dir::open_special(object_kind) { return Refuse(Here(), file_errors::kNotSupported); }

si_dir* si_dir::open_special(object_kind) { return Refuse(Here(), file_errors::kNotSupported); }

ri_dir* ri_dir::open_special(object_kind) { return Refuse(Here(), file_errors::kNotSupported); }

rio_dir* rio_dir::open_special(object_kind) { return Refuse(Here(), file_errors::kNotSupported); }

i_dir::space i_dir::free_space() {
  RecordNotSupported(*this, Here());
  return {};
}

std::u16string i_dir::volume_label() {
  RecordNotSupported(*this, Here());
  return {};
}

void i_dir::set_notification(std::shared_ptr<notification>) { RecordNotSupported(*this, Here()); }

i_dir::place i_dir::resolve(const file_identifier* entry, uint32_t) {
  place result;
  result.folder.reset(open_dir(u"."));
  if (has_error() || !result.folder) return {};
  if (entry) result.entry.reset(entry->clone());
  return result;
}

// End of file goes back onto the listing, so the caller of an empty folder gets an iterator at its
// end. Any other error moves to the folder, and the listing is destroyed.
i_dir::iterator* i_dir::HandOut(std::unique_ptr<iterator> listing) {
  Common::Error error = listing->take_error();
  if (error && !error.Is(file_errors::kEndOfFile)) {
    set_error(std::move(error));
    return nullptr;
  }
  listing->set_error(std::move(error));
  set_error({});
  return listing.release();
}

void i_dir::control(control_request&) { RecordNotSupported(*this, Here()); }
void o_dir::control(control_request&) { RecordNotSupported(*this, Here()); }
// Both bases override control(); without an override here, rio_dir would have two final overriders
// and not compile.
void rio_dir::control(control_request&) { RecordNotSupported(*this, Here()); }

void o_dir::hard_link(std::u16string_view, std::u16string_view) {
  RecordNotSupported(*this, Here());
}
void o_dir::create_junction(std::u16string_view, std::u16string_view) {
  RecordNotSupported(*this, Here());
}
void o_dir::set_security(std::u16string_view, security_source*) {
  RecordNotSupported(*this, Here());
}
void o_dir::set_attributes(std::u16string_view, uint32_t) { RecordNotSupported(*this, Here()); }
void o_dir::set_mode(std::u16string_view, uint32_t) { RecordNotSupported(*this, Here()); }
void o_dir::set_owner(std::u16string_view, uint32_t, uint32_t) {
  RecordNotSupported(*this, Here());
}
void o_dir::create_node(std::u16string_view, uint32_t, uint32_t, uint32_t, uint32_t) {
  RecordNotSupported(*this, Here());
}

bool IsMissing(const Common::Error& error) {
  // The Win32 code is tested as well, because Windows tells a missing folder on the way from a
  // missing file.
  const uint32_t status = Kernel::General::Error::StatusSearch::Run(error);
  return error.Is(file_errors::kNotFound) ||
         HresultToWin32(status) == platform::ERROR_PATH_NOT_FOUND;
}
