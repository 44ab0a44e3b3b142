#include "encryption/keys/protection_header.h"

#include <zlib.h>

#include "kernel/bytes.h"

namespace {

constexpr uint8_t kEndMarker = 0xff;
constexpr size_t kMinimumSize = 8;
constexpr uint32_t kSealedCrc = 0xffffffff;

// Makes the CRC-32 of the whole header kSealedCrc. The CRC's register runs to zero over its own
// bytes, the lowest first, and is inverted at the end; once it is zero, no more bytes are needed.
void AppendHeaderCrc(std::vector<uint8_t>& header) {
  uint32_t patch = ~static_cast<uint32_t>(crc32_z(0, header.data(), header.size()));
  for (; patch != 0; patch >>= 8) header.push_back(static_cast<uint8_t>(patch));
}

}  // namespace

Common::Error ParseProtectionHeader(std::span<const uint8_t> header,
                                    std::vector<ProtectionItem>& items) {
  items.clear();
  if (header.size() < kMinimumSize || crc32_z(0, header.data(), header.size()) != kSealedCrc) {
    return Common::Error(Here(), file_errors::kFileCorrupted);
  }
  ByteReader reader(header);
  reader.Skip(1);  // the scheme
  for (;;) {
    const auto kind = reader.Read<uint8_t>();
    if (!reader.ok()) return Common::Error(Here(), file_errors::kFileCorrupted);
    if (kind == kEndMarker) return {};
    const size_t size = 4 * (size_t{reader.Read<uint8_t>()} + 1);
    const std::span<const uint8_t> payload = reader.ReadBytes(size);
    items.push_back({kind, {payload.begin(), payload.end()}});
  }
}

std::vector<uint8_t> BuildProtectionHeader(ProtectionScheme scheme,
                                           std::span<const ProtectionItem> items) {
  std::vector<uint8_t> header = {static_cast<uint8_t>(scheme)};
  for (const ProtectionItem& item : items) {
    header.push_back(item.kind);
    header.push_back(static_cast<uint8_t>(item.payload.size() / 4 - 1));
    header.insert(header.end(), item.payload.begin(), item.payload.end());
  }
  header.push_back(kEndMarker);
  AppendHeaderCrc(header);
  return header;
}
