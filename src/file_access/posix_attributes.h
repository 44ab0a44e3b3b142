// The record of an entry's Unix side: what it is, who owns it, where it leads.
#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <string>
#include <vector>

#include "file_access/object_kind.h"

struct PosixAttributes {
  object_kind kind = object_kind::file;
  uint32_t user = 0;
  uint32_t group = 0;
  uint32_t mode = 0;   // permission bits
  uint32_t major = 0;  // of a device
  uint32_t minor = 0;
  std::u16string link_target;  // of a symbolic link

  // Nothing for damaged bytes.
  static std::optional<PosixAttributes> FromBytes(std::span<const uint8_t> record);
  std::vector<uint8_t> ToBytes() const;
};

// The permission bits of an entry that loses its access list, which is in the form that Linux
// answers. Beside a list, the group's bits tell the most that it gives to anybody; without it, they
// are what the owning group gets.
uint32_t ModeWithoutAccessList(uint32_t mode, std::span<const uint8_t> list);

// The access list in a record of named data; empty when it has none.
std::span<const uint8_t> FindAccessList(std::span<const uint8_t> named_data);
