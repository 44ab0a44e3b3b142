/*
 * Translates link targets to and from reparse data, and searches backup data for the streams that
 * carry it or a file's content. Symbolic links are written with the target in two forms, but only
 * the form meant for the system is read back. Links and mount points are both understood when
 * reading. The last functions let a caller learn what backup data holds, and whether a link can be
 * made of it, before anything is changed.
 */
#include "platform/backup/reparse_data.h"

#include <algorithm>
#include <climits>
#include <initializer_list>
#include <string_view>

#include "platform/backup_calls.h"
#include "platform/backup_stream_id.h"
#include "platform/internal/failure.h"
#include "platform/internal/little_endian.h"
#include "platform/last_error.h"
#include "platform/paths.h"

namespace platform {
namespace {

// u32 tag, u16 length of what follows, u16 0; then offset and length of the target as the system
// resolves it and as people read it, u32 flags (of links, not of mount points), and both texts.
constexpr uint32_t kMountPoint = 0xa0000003;
constexpr size_t kHeaderSize = 8;
constexpr size_t kNamesSize = 8;
constexpr uint32_t kRelative = 1;
constexpr std::u16string_view kAbsolutePrefix = u"\\??\\";
constexpr std::u16string_view kLongPrefix = u"\\\\?\\";  // the same, as paths have it

void Append(std::vector<uint8_t>& bytes, std::u16string_view text) {
  for (char16_t unit : text) AppendNumber(bytes, 2, unit);
}

struct FoundStream {
  uint64_t size;
  std::span<const uint8_t> content;  // and what follows, as far as it is there
};

// The first one of these kinds.
std::optional<FoundStream> FindStream(std::span<const uint8_t> backup_data,
                                      std::initializer_list<BackupStream> kinds) {
  constexpr size_t kHeader = BackupStreamId::kSize;
  // Goes from header to header over names and contents, and ends where one of them is cut off.
  while (backup_data.size() >= kHeader) {
    const auto stream = BackupStreamId::FromBytes(backup_data.first<kHeader>());
    backup_data = backup_data.subspan(kHeader);
    if (stream.name_size > backup_data.size()) break;
    backup_data = backup_data.subspan(stream.name_size);
    // Answered before the size is compared with what is there, so a stream with incomplete content
    // is found too.
    if (std::ranges::count(kinds, stream.id) != 0) return {{stream.size, backup_data}};
    if (stream.size > backup_data.size()) break;
    backup_data = backup_data.subspan(stream.size);
  }
  return {};
}

}  // namespace

std::vector<uint8_t> ReparseDataOf(const LinkTarget& target) {
  const std::u16string resolved =
      target.relative ? target.text : std::u16string(kAbsolutePrefix) + target.text;
  const size_t resolved_size = 2 * resolved.size();
  const size_t shown_size = 2 * target.text.size();

  std::vector<uint8_t> bytes;
  AppendNumber(bytes, 4, IO_REPARSE_TAG_SYMLINK);
  // Counts what follows the first 8 bytes. A relative target of two characters gives 8 + 4 + 4 + 4
  // = 20.
  AppendNumber(bytes, 2, kNamesSize + 4 + resolved_size + shown_size);
  AppendNumber(bytes, 2, 0);
  // Offsets count in bytes from the start of the texts: the resolved one lies at 0 and the shown
  // one directly behind it.
  for (size_t field : {size_t{0}, resolved_size, resolved_size, shown_size}) {
    AppendNumber(bytes, 2, field);
  }
  AppendNumber(bytes, 4, target.relative ? kRelative : 0);
  Append(bytes, resolved);
  Append(bytes, target.text);
  return bytes;
}

std::optional<LinkTarget> LinkTargetOf(std::span<const uint8_t> data) {
  // At least 20 bytes, so the fixed fields, including a link's flags, can be read without further
  // checks.
  if (data.size() < kHeaderSize + kNamesSize + 4) return {};
  const uint64_t tag = LoadNumber(data.subspan(0, 4));
  if (tag != IO_REPARSE_TAG_SYMLINK && tag != kMountPoint) return {};
  // Mount points have no flags, so their texts begin at byte 16 instead of 20.
  const size_t flags_size = tag == IO_REPARSE_TAG_SYMLINK ? 4 : 0;
  const uint64_t offset = LoadNumber(data.subspan(8, 2));
  const uint64_t size = LoadNumber(data.subspan(10, 2));
  const auto names = data.subspan(kHeaderSize + kNamesSize + flags_size);
  // Both numbers have 16 bits and are added in 64, so the sum cannot overflow. An odd size would
  // split a character.
  if (size == 0 || size % 2 != 0 || offset + size > names.size()) return {};

  LinkTarget target{.text = {}, .relative = false};
  for (size_t i = 0; i < size; i += 2) {
    target.text += static_cast<char16_t>(LoadNumber(names.subspan(offset + i, 2)));
  }
  // Without a zero, find answers npos and the minimum keeps the whole text.
  target.text.resize(std::min(target.text.find(u'\0'), target.text.size()));  // some count the end
  if (flags_size) target.relative = LoadNumber(data.subspan(16, 4)) & kRelative;
  if (target.relative) return target;
  if (!target.text.starts_with(kAbsolutePrefix)) return {};
  target.text.replace(0, kAbsolutePrefix.size(), kLongPrefix);
  return target;
}

std::optional<std::span<const uint8_t>> FindReparseData(std::span<const uint8_t> backup_data) {
  const auto link = FindStream(backup_data, {BackupStream::reparse_data});
  // Reparse data that is not there in full counts as not found.
  if (!link || link->size > link->content.size()) return {};
  return link->content.first(link->size);
}

// The header is enough, so an empty file's data stream counts as well.
bool HoldsContent(std::span<const uint8_t> backup_data) {
  return FindStream(backup_data, {BackupStream::data, BackupStream::sparse_block}).has_value();
}

// Makes the checks that need no change on the disk, with the same parser that the writer uses for
// the link.
bool CanBecomeLink(std::span<const uint8_t> reparse_data) {
  std::string path;
  const auto target = LinkTargetOf(reparse_data);
  if (!target) return Fail(ERROR_NOT_SUPPORTED);
  // The path must be shorter than PATH_MAX, which includes the terminating zero.
  return PathToLinux(target->text, path) &&
         (path.size() < PATH_MAX || Fail(ERROR_FILENAME_EXCED_RANGE));
}

}  // namespace platform
