// The library's one error value: a chain of causes, outermost first.
//
//   Common::Error error(Here(), file_errors::kOpenFailed, {{"path", path}});
//   error.AddWin32Status(platform::GetLastError());
//   throw error;                       // processors, image engine, drivers
//   record(std::move(error));          // streams and folders keep it on the object
//
// An empty error means success. An error is one pointer: copying it shares the chain, and a
// shared chain never changes. Making, copying and releasing errors never throws, also when
// memory is exhausted; different threads may hold and release errors that share a chain.
#pragma once

#include <cstdint>
#include <initializer_list>
#include <source_location>
#include <string>
#include <string_view>
#include <utility>
#include <variant>

#include "kernel/errors/messages.h"

class ErrorNode;

// Where an error was raised, for error texts: "mount/preparation.cpp", 48.
struct ErrorSiteId {
  std::string_view file;  // a literal
  uint32_t line = 0;
};

// The calling place. The build folder does not show.
consteval ErrorSiteId Here(std::source_location place = std::source_location::current()) {
  std::string_view file = place.file_name();
  const size_t name = file.rfind('/');
  if (name != file.npos && name > 0) {
    const size_t folder = file.rfind('/', name - 1);
    if (folder != file.npos) file.remove_prefix(folder + 1);
  }
  return {file, place.line()};
}

// A named value that an error carries beside its text. `name` must be a literal.
struct ErrorField {
  const char* name;
  std::variant<uint64_t, std::string_view, std::u16string_view> value;
};

namespace Common {

class Error {
 public:
  static constexpr uint32_t kStatusCode = 0xfff0;       // carries an operating-system status
  static constexpr uint32_t kOutOfMemoryCode = 0xfff2;  // no memory was left for the real error

  Error() noexcept = default;

  // Code 0 gives the empty error, whatever else is passed.
  Error(ErrorSiteId site, uint32_t code) noexcept;
  Error(ErrorSiteId site, uint32_t code, std::string_view text) noexcept;
  Error(ErrorSiteId site, uint32_t code, std::u16string_view text,
        std::initializer_list<ErrorField> fields = {}) noexcept;
  Error(ErrorSiteId site, CodedMessage message,
        std::initializer_list<ErrorField> fields = {}) noexcept;

  Error(const Error& other) noexcept;
  Error(Error&& other) noexcept : head_(std::exchange(other.head_, nullptr)) {}
  Error& operator=(Error other) noexcept {
    std::swap(head_, other.head_);
    return *this;
  }
  ~Error();

  explicit operator bool() const { return head_ != nullptr; }  // true: something failed

  // The cause that the head wraps; empty at the end of the chain.
  Error Suberror() const noexcept;

  // Replaces the head's cause. On an empty error, the error becomes `cause`.
  void SetSuberror(Error cause) noexcept;

  // Make an operating-system status the head's cause, replacing any other: attach a status before
  // the error is wrapped.
  void AddWin32Status(int32_t error) noexcept;
  void AddHresultStatus(uint32_t status) noexcept;
  void AddNtStatus(uint32_t status) noexcept;

  // This error with a cause, to be thrown or answered at once.
  Error CausedBy(Error cause) && noexcept {
    SetSuberror(std::move(cause));
    return std::move(*this);
  }

  // What the head says; 0 or nothing for the empty error. Texts live as long as the error.
  uint32_t Code() const noexcept;
  bool Is(CodedMessage message) const noexcept { return Code() == message.code; }
  ErrorSiteId Site() const noexcept;
  std::u16string Describe() const;  // its own text, without its causes'
  uint64_t IntegerField(std::string_view name) const noexcept;
  std::string_view NarrowField(std::string_view name) const noexcept;
  std::u16string_view WideField(std::string_view name) const noexcept;
  std::string FieldNames() const;  // separated by commas, "$module" last

 private:
  explicit Error(ErrorNode* head) noexcept : head_(head) {}
  void AddStatus(ErrorSiteId site, uint32_t status) noexcept;

  ErrorNode* head_ = nullptr;
};

}  // namespace Common
