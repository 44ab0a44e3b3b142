// Puts numbers at the end of a backup record.
#pragma once

#include <concepts>
#include <cstdint>
#include <vector>

#include "kernel/bytes.h"

template <std::integral T>
void Append(std::vector<uint8_t>& record, T value) {
  record.resize(record.size() + sizeof(T));
  StoreLe(&record[record.size() - sizeof(T)], value);
}
