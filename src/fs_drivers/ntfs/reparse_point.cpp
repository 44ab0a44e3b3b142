/*
 * Builds the reparse data of a mount point and reads the target out of that of a mount point or
 * symbolic link. In both, UTF-16 names follow a fixed head, which gives their offsets and lengths
 * in bytes. The substitute name of an absolute target begins with kPrefix, which is added when
 * building and taken off when reading.
 */
#include "fs_drivers/ntfs/reparse_point.h"

#include <algorithm>
#include <cstring>

#include "fs_formats/fields.h"

namespace ntfs {

namespace {

using fs_formats::Field;

constexpr Field<uint32_t> kTag{0x00};
constexpr Field<uint16_t> kDataLength{0x04};
constexpr uint32_t kHeader = 8;
constexpr Field<uint16_t> kSubstituteOffset{0x08};  // the names' places count from their buffer
constexpr Field<uint16_t> kSubstituteLength{0x0a};
constexpr Field<uint16_t> kPrintOffset{0x0c};
constexpr Field<uint16_t> kPrintLength{0x0e};
constexpr uint32_t kMountPointNames = 0x10;
constexpr Field<uint32_t> kLinkFlags{0x10};
constexpr uint32_t kLinkNames = 0x14;
constexpr uint32_t kRelative = 1;

constexpr std::u16string_view kPrefix = u"\\??\\";

bool IsDrive(std::u16string_view text) {
  // Setting bit 0x20 turns a capital into its small letter, so "C:" and "c:" both pass.
  const char16_t letter = text.empty() ? u'\0' : text[0] | 0x20;
  return text.size() == 2 && text[1] == u':' && letter >= u'a' && letter <= u'z';
}

}  // namespace

std::optional<std::vector<uint8_t>> MakeMountPoint(std::u16string_view target) {
  std::u16string names(kPrefix);
  names += target;
  const size_t substitute = names.size();
  names += u'\0';
  names += target;
  names += u'\0';
  // For C:\a the names take 8 + 1 + 4 + 1 = 14 characters, so the data has 16 + 28 = 44 bytes. The
  // data length is then 36, the substitute length 16, the print offset 18 and the print length 8;
  // the substitute offset stays 0.
  std::vector<uint8_t> data(kMountPointNames + 2 * names.size());
  // This limit also keeps the lengths and offsets below within their 16 bits.
  if (data.size() > kLargestReparsePoint) return std::nullopt;
  kTag.Set(data.data(), kMountPoint);
  kDataLength.Set(data.data(), data.size() - kHeader);
  kSubstituteLength.Set(data.data(), 2 * substitute);
  kPrintOffset.Set(data.data(), 2 * (substitute + 1));
  kPrintLength.Set(data.data(), 2 * target.size());
  std::memcpy(data.data() + kMountPointNames, names.data(), 2 * names.size());
  return data;
}

std::optional<std::u16string> ReadLinkTarget(std::span<const uint8_t> data) {
  if (data.size() < kHeader) return std::nullopt;
  const uint32_t tag = kTag.Get(data.data());
  if (tag != kMountPoint && tag != kSymbolicLink) return u"";
  if (data.size() < kLinkNames) return std::nullopt;
  const size_t begin = (tag == kMountPoint ? kMountPointNames : kLinkNames) +
                       size_t{kSubstituteOffset.Get(data.data())};
  const size_t length = kSubstituteLength.Get(data.data()) / 2;
  // The start is tested first, as the subtraction would wrap for one past the end.
  if (begin > data.size() || 2 * length > data.size() - begin) return std::nullopt;
  std::u16string target(length, u'\0');
  std::memcpy(target.data(), data.data() + begin, 2 * length);
  // Without a null character find gives npos, and the minimum keeps the whole length.
  target.resize(std::min(target.find(u'\0'), length));  // some count the end

  // A relative target carries no prefix and is returned as stored.
  if (tag == kSymbolicLink && (kLinkFlags.Get(data.data()) & kRelative)) return target;
  if (!target.starts_with(kPrefix)) return std::nullopt;
  target.erase(0, kPrefix.size());
  const std::u16string_view volume = std::u16string_view(target).substr(0, target.find(u'\\'));
  if (!IsDrive(volume)) {
    target.insert(0, u"\\\\?\\");
  } else if (target.size() == volume.size()) {
    target += u'\\';
  }
  return target;
}

}  // namespace ntfs
