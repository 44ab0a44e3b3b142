// The identity of a folder entry, as iterators hand it out and folders accept it.
//
// A folder accepts only identifiers of its own kind and refuses any other.
#pragma once

#include <cstdint>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

class file_identifier {
 public:
  virtual ~file_identifier() = default;
  virtual file_identifier* clone() const = 0;  // owned by the caller
};

// The identity that folders with names for identities use: a name, and bytes that only the
// folder's class understands. Copies share both.
class the_identifier : public file_identifier {
 public:
  explicit the_identifier(std::u16string_view name, std::vector<uint8_t> blob = {})
      : entry_(std::make_shared<const Entry>(Entry{std::u16string(name), std::move(blob)})) {}

  the_identifier* clone() const override { return new the_identifier(*this); }

  const std::u16string& name() const { return entry_->name; }
  const std::vector<uint8_t>& blob() const { return entry_->blob; }

 private:
  struct Entry {
    std::u16string name;
    std::vector<uint8_t> blob;
  };

  std::shared_ptr<const Entry> entry_;
};
