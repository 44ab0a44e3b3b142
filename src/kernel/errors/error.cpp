#include "kernel/errors/error.h"

#include <atomic>
#include <cstdlib>
#include <new>
#include <optional>
#include <vector>

#include "kernel/errors/message_table.h"
#include "kernel/errors/status.h"

namespace {

constexpr std::string_view kModuleField = "$module";
constexpr std::string_view kModuleTag = "zar_api";

// Errors are made when memory is exhausted, so they stay clear of the host's new handler.
template <typename T>
struct MallocAllocator {
  using value_type = T;

  MallocAllocator() = default;
  template <typename U>
  MallocAllocator(const MallocAllocator<U>&) {}

  T* allocate(size_t count) {
    if (void* memory = std::malloc(count * sizeof(T))) return static_cast<T*>(memory);
    throw std::bad_alloc();
  }
  void deallocate(T* memory, size_t) { std::free(memory); }
  friend bool operator==(const MallocAllocator&, const MallocAllocator&) { return true; }
};

template <typename Char>
using Text = std::basic_string<Char, std::char_traits<Char>, MallocAllocator<Char>>;

struct NodeField {
  const char* name;
  std::variant<uint64_t, Text<char>, Text<char16_t>> value;

  explicit NodeField(const ErrorField& field) : name(field.name) {
    if (const auto* number = std::get_if<uint64_t>(&field.value)) value = *number;
    if (const auto* text = std::get_if<std::string_view>(&field.value)) value = Text<char>(*text);
    if (const auto* text = std::get_if<std::u16string_view>(&field.value)) {
      value = Text<char16_t>(*text);
    }
  }
};

}  // namespace

class ErrorNode {
 public:
  ErrorNode(ErrorSiteId site, uint32_t code) : code_(code), site_(site) {}
  ErrorNode(ErrorSiteId site, uint32_t code, std::string_view text)
      : code_(code), site_(site), text_(Text<char>(text)) {}
  ErrorNode(ErrorSiteId site, uint32_t code, std::u16string_view text,
            std::initializer_list<ErrorField> fields)
      : code_(code), site_(site), fields_(fields.begin(), fields.end()) {
    if (MessageTable::Holds(text)) {
      text_ = text;
    } else {
      text_ = Text<char16_t>(text);
    }
  }
  // A copy stands alone: one reference, no cause.
  ErrorNode(const ErrorNode& other)
      : code_(other.code_), site_(other.site_), text_(other.text_), fields_(other.fields_) {}
  ErrorNode& operator=(const ErrorNode&) = delete;

  static void* operator new(size_t size) { return MallocAllocator<std::byte>().allocate(size); }
  static void operator delete(void* memory) { std::free(memory); }

  void AddReference() { references_.fetch_add(1, std::memory_order_relaxed); }
  bool DropReference() { return references_.fetch_sub(1, std::memory_order_acq_rel) == 1; }
  bool IsShared() const { return references_.load(std::memory_order_acquire) > 1; }

  uint32_t code() const { return code_; }
  ErrorSiteId site() const { return site_; }
  ErrorNode* next() const { return next_; }
  void set_next(ErrorNode* next) { next_ = next; }
  const auto& fields() const { return fields_; }

  std::u16string Describe() const {
    if (code_ == Common::Error::kStatusCode) {
      return StatusText(static_cast<uint32_t>(Field<uint64_t>("code").value_or(0)));
    }
    if (const auto* text = std::get_if<Text<char>>(&text_)) {
      std::u16string wide;
      for (char c : *text) wide.push_back(static_cast<unsigned char>(c));
      return wide;
    }
    if (const auto* text = std::get_if<Text<char16_t>>(&text_)) return std::u16string(*text);
    return std::u16string(std::get<std::u16string_view>(text_));
  }

  template <typename Result, typename Stored = Result>
  std::optional<Result> Field(std::string_view name) const {
    for (const NodeField& field : fields_) {
      if (name != field.name) continue;
      if (const Stored* value = std::get_if<Stored>(&field.value)) return *value;
    }
    return std::nullopt;
  }

 private:
  std::atomic<uint32_t> references_{1};
  uint32_t code_;
  ErrorSiteId site_;
  ErrorNode* next_ = nullptr;
  std::variant<std::u16string_view, Text<char>, Text<char16_t>> text_;  // the first: a message
  std::vector<NodeField, MallocAllocator<NodeField>> fields_;
};

namespace {

ErrorNode* OutOfMemoryNode() {
  // Its own reference keeps it alive for the whole process, exit handlers included.
  alignas(ErrorNode) static std::byte storage[sizeof(ErrorNode)];
  static ErrorNode* const node = ::new (storage) ErrorNode({}, Common::Error::kOutOfMemoryCode);
  node->AddReference();
  return node;
}

template <typename... Arguments>
ErrorNode* MakeNode(ErrorSiteId site, uint32_t code, const Arguments&... arguments) noexcept {
  if (code == 0) return nullptr;
  try {
    return new ErrorNode(site, code, arguments...);
  } catch (const std::bad_alloc&) {
    return OutOfMemoryNode();
  }
}

// A loop, so that a chain of any length is released in constant stack.
void ReleaseChain(ErrorNode* node) {
  while (node && node->DropReference()) {
    ErrorNode* next = node->next();
    delete node;
    node = next;
  }
}

}  // namespace

namespace Common {

Error::Error(ErrorSiteId site, uint32_t code) noexcept : head_(MakeNode(site, code)) {}

Error::Error(ErrorSiteId site, uint32_t code, std::string_view text) noexcept
    : head_(MakeNode(site, code, text)) {}

Error::Error(ErrorSiteId site, uint32_t code, std::u16string_view text,
             std::initializer_list<ErrorField> fields) noexcept
    : head_(MakeNode(site, code, text, fields)) {}

Error::Error(ErrorSiteId site, CodedMessage message,
             std::initializer_list<ErrorField> fields) noexcept
    : head_(MakeNode(site, message.code, MessageTable::Text(message.index), fields)) {}

Error::Error(const Error& other) noexcept : head_(other.head_) {
  if (head_) head_->AddReference();
}

Error::~Error() { ReleaseChain(head_); }

Error Error::Suberror() const noexcept {
  ErrorNode* cause = head_ ? head_->next() : nullptr;
  if (cause) cause->AddReference();
  return Error(cause);
}

void Error::SetSuberror(Error cause) noexcept {
  if (!head_) {
    *this = std::move(cause);
    return;
  }
  if (head_->IsShared()) {
    ErrorNode* copy = nullptr;
    try {
      copy = new ErrorNode(*head_);
    } catch (const std::bad_alloc&) {
      return;  // the error stays as it was
    }
    *this = Error(copy);
  }
  ReleaseChain(head_->next());
  head_->set_next(std::exchange(cause.head_, nullptr));
}

void Error::AddStatus(ErrorSiteId site, uint32_t status) noexcept {
  SetSuberror(Error(MakeNode(site, kStatusCode, std::u16string_view(),
                             std::initializer_list<ErrorField>{{"code", uint64_t{status}}})));
}

void Error::AddWin32Status(int32_t error) noexcept { AddStatus(Here(), Win32ToHresult(error)); }
void Error::AddHresultStatus(uint32_t status) noexcept { AddStatus(Here(), status); }
void Error::AddNtStatus(uint32_t status) noexcept { AddStatus(Here(), status | kNtStatusBit); }

uint32_t Error::Code() const noexcept { return head_ ? head_->code() : 0; }

ErrorSiteId Error::Site() const noexcept { return head_ ? head_->site() : ErrorSiteId{}; }

std::u16string Error::Describe() const { return head_ ? head_->Describe() : std::u16string(); }

uint64_t Error::IntegerField(std::string_view name) const noexcept {
  return head_ ? head_->Field<uint64_t>(name).value_or(0) : 0;
}

std::string_view Error::NarrowField(std::string_view name) const noexcept {
  if (!head_) return {};
  if (name == kModuleField) return kModuleTag;
  return head_->Field<std::string_view, Text<char>>(name).value_or(std::string_view());
}

std::u16string_view Error::WideField(std::string_view name) const noexcept {
  if (!head_) return {};
  return head_->Field<std::u16string_view, Text<char16_t>>(name).value_or(std::u16string_view());
}

std::string Error::FieldNames() const {
  if (!head_) return {};
  std::string names;
  for (const NodeField& field : head_->fields()) names.append(field.name).append(",");
  return names.append(kModuleField);
}

}  // namespace Common
