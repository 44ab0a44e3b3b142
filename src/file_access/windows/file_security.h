// A file's Windows security as it travels in bytes: four security descriptors, each behind its
// 32-bit length. Files of this system have none, so nothing here reads or applies them.
#pragma once

#include <cstdint>
#include <span>
#include <vector>

struct FileSecurity {
  using Descriptor = std::vector<uint8_t>;  // empty: absent

  Descriptor access_list;
  Descriptor group;
  Descriptor owner;
  Descriptor system_access_list;

  // False when the bytes end within a part; that part and those after it are then absent.
  bool Load(std::span<const uint8_t> blob);
  std::vector<uint8_t> Save() const;
};
