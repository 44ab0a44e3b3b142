#include "fs_formats/ntfs/update_sequence.h"

#include "kernel/bytes.h"

namespace ntfs {

using namespace update_sequence;

bool RemoveUpdateSequence(std::span<uint8_t> record, uint32_t lowest_offset) {
  if (record.size() < kStride) return false;
  const uint32_t offset = kOffset.Get(record.data());
  const uint64_t count = kCount.Get(record.data());
  if (count != record.size() / kStride + 1) return false;
  if (offset < lowest_offset || offset + 2 * count > kStride - 2) return false;
  const uint8_t* array = record.data() + offset;
  const auto number = LoadLe<uint16_t>(array);
  if (number == 0) return false;
  for (uint64_t i = 1; i < count; ++i) {
    uint8_t* end = record.data() + i * kStride - 2;
    if (LoadLe<uint16_t>(end) != number) return false;
    StoreLe(end, LoadLe<uint16_t>(array + 2 * i));
  }
  return true;
}

void AddUpdateSequence(std::span<uint8_t> record) {
  uint8_t* array = record.data() + kOffset.Get(record.data());
  const uint16_t last = LoadLe<uint16_t>(array);
  const uint16_t number = last == 0xffff ? 1 : last + 1;
  StoreLe(array, number);
  for (uint32_t i = 1; i < kCount.Get(record.data()); ++i) {
    uint8_t* end = record.data() + i * kStride - 2;
    StoreLe(array + 2 * i, LoadLe<uint16_t>(end));
    StoreLe(end, number);
  }
}

}  // namespace ntfs
