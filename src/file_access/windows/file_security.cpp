/*
 * Packs four byte vectors into one blob and takes them out again. Load() and Save() must go
 * through the parts in the same order, as nothing in the bytes names them.
 */
#include "file_access/windows/file_security.h"

#include "kernel/bytes.h"

bool FileSecurity::Load(std::span<const uint8_t> blob) {
  ByteReader reader(blob);
  for (Descriptor* part : {&access_list, &group, &owner, &system_access_list}) {
    const auto bytes = reader.ReadBytes(reader.Read<uint32_t>());
    part->assign(bytes.begin(), bytes.end());
  }
  return reader.ok();
}

std::vector<uint8_t> FileSecurity::Save() const {
  std::vector<uint8_t> blob;
  for (const Descriptor* part : {&access_list, &group, &owner, &system_access_list}) {
    uint8_t length[4];
    // Absent parts are written too, as length 0, so an empty FileSecurity gives 16 zero bytes.
    StoreLe(length, static_cast<uint32_t>(part->size()));
    blob.insert(blob.end(), length, length + sizeof(length));
    blob.insert(blob.end(), part->begin(), part->end());
  }
  return blob;
}
